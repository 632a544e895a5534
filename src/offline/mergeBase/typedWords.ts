import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import { wordsIn } from '@/lib/textWords'
import { contentFingerprint } from './snapshots'

/*
 * Which words of titles were typed on this device, in any of its windows: one may finish what another has begun, while
 * somebody else's word may begin alike and be another one. Only their fingerprints are kept.
 */

const wordsKey = 'sorna-title-words'
const maxWords = 300

/** `title` has been typed on `base`. */
export function keepTypedWords(noteId: string, base: string, title: string): void {
  const known = wordsIn(base)
  const typed = wordsIn(title).filter((word) => !known.includes(word))
  if (typed.length === 0) return
  const marks = new Set([...readMarks(), ...typed.map((word) => markOf(noteId, word))])
  writeLocalStorage(wordsKey, JSON.stringify([...marks].slice(-maxWords)))
}

const markOf = (noteId: string, word: string) => contentFingerprint(`${noteId} ${word}`)

function readMarks(): string[] {
  try {
    return JSON.parse(readLocalStorage(wordsKey) ?? '[]')
  } catch {
    return []
  }
}

export const isTypedHere = (noteId: string, word: string) => readMarks().includes(markOf(noteId, word))
