import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import { splitWords } from '@/lib/textWords'
import { contentFingerprint } from './snapshots'

/*
 * Remembers which title words were typed on this device, in any window. One window may complete a word that another has
 * begun, while another user's word with the same beginning is a different one. Only fingerprints are stored.
 */

const wordsKey = 'sorna-title-words'
const maxWords = 300

export function keepTypedWords(noteId: string, base: string, title: string): void {
  const baseWords = splitWords(base)
  const typed = splitWords(title).filter((word) => !baseWords.includes(word))
  if (typed.length === 0) return
  const fingerprints = new Set([...readFingerprints(), ...typed.map((word) => fingerprintOf(noteId, word))])
  writeLocalStorage(wordsKey, JSON.stringify([...fingerprints].slice(-maxWords)))
}

const fingerprintOf = (noteId: string, word: string) => contentFingerprint(`${noteId} ${word}`)

function readFingerprints(): string[] {
  try {
    return JSON.parse(readLocalStorage(wordsKey) ?? '[]')
  } catch {
    return []
  }
}

export const isTypedHere = (noteId: string, word: string) => readFingerprints().includes(fingerprintOf(noteId, word))
