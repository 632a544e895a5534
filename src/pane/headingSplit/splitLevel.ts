/*
 * Finds the heading level at which a note can be split and remembers the answer per note id. A
 * cached level counts only while the note's fingerprint matches.
 */
import type { Note } from '@/api/records'
import { detectSectionLevel, type SectionLevel } from '@/content/headingSections'

type SplitNote = Pick<Note, 'id' | 'version' | 'updatedAt' | 'contentFormat' | 'content'>

const maxCached = 32
const cache = new Map<string, { fingerprint: string; level: SectionLevel | null }>()

/** Returns the heading level to split this note at, or null. Cached, since menus call it on every render. */
export function detectSplitLevel(note: SplitNote): SectionLevel | null {
  const fingerprint = splitLevelFingerprint(note)
  const cached = cache.get(note.id)
  const isCached = cached?.fingerprint === fingerprint
  const level = isCached ? cached.level : readLevel(note)
  // Deleting first moves the note to the end of the map's insertion order, so the first key is the
  // least recently used one.
  cache.delete(note.id)
  cache.set(note.id, { fingerprint, level })
  const [oldest] = cache.keys()
  if (cache.size > maxCached && oldest) cache.delete(oldest)
  return level
}

function readLevel({ content, contentFormat }: SplitNote): SectionLevel | null {
  return contentFormat === 'markdown' || contentFormat === 'tiptap-json'
    ? detectSectionLevel(content, contentFormat)
    : null
}

function splitLevelFingerprint({ version, updatedAt, contentFormat, content }: SplitNote): string {
  // Up to 64 characters, the start already covers the whole text.
  const end = content.length > 64 ? content.slice(-64) : ''
  return [version, updatedAt, contentFormat, content.length, content.slice(0, 64), end].join('|')
}
