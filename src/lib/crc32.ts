/**
 * Computes CRC-32 checksums byte by byte, with a table built once on loading.
 */
const table = Uint32Array.from({ length: 256 }, (_, index) => {
  let value = index
  for (let bit = 0; bit < 8; bit += 1) value = value & 1 ? (value >>> 1) ^ 0xedb88320 : value >>> 1
  return value
})

export function crc32(bytes: Uint8Array): number {
  let value = 0xffffffff
  for (const byte of bytes) value = (value >>> 8) ^ (table[(value ^ byte) & 0xff] as number)
  // Bitwise operators give signed numbers; `>>> 0` makes the result unsigned.
  return (value ^ 0xffffffff) >>> 0
}
