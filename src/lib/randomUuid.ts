/** A version-4 UUID. Browsers offer `crypto.randomUUID` only on HTTPS pages, `getRandomValues` everywhere. */
export function randomUuid(): string {
  return typeof crypto.randomUUID === 'function' ? crypto.randomUUID() : uuidFromRandomBytes()
}

export const uuidFromRandomBytes = () => toVersion4Uuid(crypto.getRandomValues(new Uint8Array(16)))

/**
 * Changes the given bytes in place. The high half of byte 6 becomes the version, 4.
 */
export function toVersion4Uuid(bytes: Uint8Array): ReturnType<Crypto['randomUUID']> {
  bytes[6] = ((bytes[6] as number) & 0x0f) | 0x40
  // The top two bits become 10, the variant: 0xff turns into 0xbf, so this group starts with 8, 9,
  // a or b.
  bytes[8] = ((bytes[8] as number) & 0x3f) | 0x80
  const hex = Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')
  const part = (start: number, end: number) => hex.slice(start, end)
  return `${part(0, 8)}-${part(8, 12)}-${part(12, 16)}-${part(16, 20)}-${part(20, 32)}`
}
