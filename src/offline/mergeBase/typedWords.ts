import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import { wordsIn } from '@/lib/textWords'
import { contentFingerprint } from './snapshots'

/*
 * Remembers which title words were typed on this device, in any window. One window may complete a word that another has
 * begun, while another user's word with the same beginning is a different one. Only fingerprints are stored.
 */

const wordsKey = 'sorna-title-words'
const maxWords = 300

/** Remembers the words of `title` that `base` doesn't have. */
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
