/*
 * Packs a map as an XMind file, which is a ZIP archive of three JSON entries. `toTopic` carries
 * over ids, texts and nesting, and `createUncompressedZip` writes the archive byte by byte.
 * Entries are stored as they are, so no compression code is needed.
 */
import { crc32 } from '@/lib/crc32'
import type { MindMapDocument, MindMapNode } from '../document'

export function buildXmind({ root }: MindMapDocument, title: string): Uint8Array<ArrayBuffer> {
  return createUncompressedZip({
    'content.json': [{ id: 'sheet-1', title, rootTopic: toTopic(root) }],
    'metadata.json': { creator: { name: 'sorna-note', version: '1.0.0' } },
    'manifest.json': { 'file-entries': { 'content.json': {}, 'metadata.json': {} } },
  })
}

interface Topic {
  id: string
  title: string
  children?: { attached: Topic[] }
}

function toTopic({ id, text, children }: MindMapNode): Topic {
  return { id, title: text, ...(children.length > 0 && { children: { attached: children.map(toTopic) } }) }
}

function createUncompressedZip(entries: Record<string, unknown>): Uint8Array<ArrayBuffer> {
  const encoder = new TextEncoder()
  const [files, directoryEntries]: [Uint8Array[], Uint8Array[]] = [[], []]
  // Bytes written so far. Each directory entry stores it as the position of its file header, and
  // the end record as the position of the directory.
  let offset = 0
  for (const [name, value] of Object.entries(entries)) {
    const [nameBytes, bytes] = [encoder.encode(name), encoder.encode(JSON.stringify(value))]
    // Version, flags, method, time, date; checksum and sizes; name and extra field.
    const common = [uint16(20), uint16(0), uint16(0), uint16(0), uint16(0), uint32(crc32(bytes)), uint32(bytes.length)]
    // The uncompressed size equals the compressed one at the end of `common`, as nothing is
    // compressed.
    const sizes = [uint32(bytes.length), uint16(nameBytes.length), uint16(0)]
    const header = concat([uint32(0x04034b50), ...common, ...sizes, nameBytes])
    const directoryFields = [uint16(0), uint16(0), uint16(0), uint32(0), uint32(offset), nameBytes]
    // Repeats the fields of the file header in the same order, so both are built from the same
    // arrays.
    directoryEntries.push(concat([uint32(0x02014b50), uint16(20), ...common, ...sizes, ...directoryFields]))
    files.push(header, bytes)
    offset += header.length + bytes.length
  }
  const directoryBytes = concat(directoryEntries)
  const count = directoryEntries.length
  const endRecord = [uint32(0x06054b50), uint16(0), uint16(0), uint16(count), uint16(count)]
  return concat([...files, directoryBytes, ...endRecord, uint32(directoryBytes.length), uint32(offset), uint16(0)])
}

const uint16 = (value: number) => Uint8Array.of(value & 0xff, value >>> 8)

/**
 * Lowest byte first, as ZIP requires: 0x04034b50 becomes 50 4b 03 04. `Uint8Array.of` keeps only
 * the low eight bits of each value, so no masks are needed.
 */
const uint32 = (value: number) => Uint8Array.of(value, value >>> 8, value >>> 16, value >>> 24)

function concat(parts: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const result = new Uint8Array(parts.reduce((sum, part) => sum + part.length, 0))
  let offset = 0
  for (const part of parts) {
    result.set(part, offset)
    offset += part.length
  }
  return result
}
