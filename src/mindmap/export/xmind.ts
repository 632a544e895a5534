import { crc32 } from '@/lib/crc32'
import type { MindMapDocument, MindMapNode } from '../document'

/** Creates an XMind file: a ZIP archive with three uncompressed entries. */
export function buildXmind({ root }: MindMapDocument, title: string): Uint8Array<ArrayBuffer> {
  return storedZip({
    'content.json': [{ id: 'sheet-1', title, rootTopic: topicOf(root) }],
    'metadata.json': { creator: { name: 'sorna-note', version: '1.0.0' } },
    'manifest.json': { 'file-entries': { 'content.json': {}, 'metadata.json': {} } },
  })
}

interface Topic {
  id: string
  title: string
  children?: { attached: Topic[] }
}

function topicOf({ id, text, children }: MindMapNode): Topic {
  return { id, title: text, ...(children.length > 0 && { children: { attached: children.map(topicOf) } }) }
}

function storedZip(entries: Record<string, unknown>): Uint8Array<ArrayBuffer> {
  const encoder = new TextEncoder()
  const [files, directory]: [Uint8Array[], Uint8Array[]] = [[], []]
  let offset = 0
  for (const [name, value] of Object.entries(entries)) {
    const [nameBytes, bytes] = [encoder.encode(name), encoder.encode(JSON.stringify(value))]
    // Version, flags, method, time, date; checksum and sizes; name and extra field.
    const common = [half(20), half(0), half(0), half(0), half(0), whole(crc32(bytes)), whole(bytes.length)]
    const rest = [whole(bytes.length), half(nameBytes.length), half(0)]
    const header = joined([whole(0x04034b50), ...common, ...rest, nameBytes])
    const placement = [half(0), half(0), half(0), whole(0), whole(offset), nameBytes]
    directory.push(joined([whole(0x02014b50), half(20), ...common, ...rest, ...placement]))
    files.push(header, bytes)
    offset += header.length + bytes.length
  }
  const listing = joined(directory)
  const count = directory.length
  const end = [whole(0x06054b50), half(0), half(0), half(count), half(count)]
  return joined([...files, listing, ...end, whole(listing.length), whole(offset), half(0)])
}

const half = (value: number) => Uint8Array.of(value & 0xff, value >>> 8)

const whole = (value: number) => Uint8Array.of(value, value >>> 8, value >>> 16, value >>> 24)

function joined(parts: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const all = new Uint8Array(parts.reduce((sum, part) => sum + part.length, 0))
  let at = 0
  for (const part of parts) {
    all.set(part, at)
    at += part.length
  }
  return all
}
