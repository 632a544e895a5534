import { announce, type SornaEvents } from '@/lib/events'

/* Fingerprints of notes loaded from the local copy, to check edits based on it against the server's text. */

type OfflineNoteSnapshot = SornaEvents['sorna:offline-note-snapshot']

const snapshots = new Map<string, OfflineNoteSnapshot>()
/** Caches fingerprints: every save needs those of the same few long texts several times. */
const longTexts: { text: string; fingerprint: string }[] = []
const minLongText = 10_000
const maxLongTexts = 4

/** Length and FNV-1a hash of a text: small enough to keep with every queued edit. */
export function contentFingerprint(text: string): string
export function contentFingerprint(text: unknown): string | undefined
export function contentFingerprint(text: unknown): string | undefined {
  if (typeof text !== 'string') return undefined
  const cached = text.length > minLongText && longTexts.find((long) => long.text === text)
  if (cached) return cached.fingerprint
  let hash = 2166136261
  for (let i = 0; i < text.length; i += 1) hash = Math.imul(hash ^ text.charCodeAt(i), 16777619)
  const fingerprint = `${text.length}:${(hash >>> 0).toString(16).padStart(8, '0')}`
  if (text.length > minLongText) {
    longTexts.splice(maxLongTexts - 1, 1)
    longTexts.unshift({ text, fingerprint })
  }
  return fingerprint
}

export function recordOfflineNoteSnapshot(note: {
  id: string
  version?: unknown
  updatedAt?: string
  content?: unknown
}): void {
  const previous = snapshots.get(note.id)
  const version = typeof note.version === 'number' && Number.isFinite(note.version) ? note.version : 0
  const snapshot: OfflineNoteSnapshot = {
    noteId: note.id,
    version,
    updatedAt: note.updatedAt || previous?.updatedAt,
    capturedAt: Date.now(),
    contentFingerprint:
      contentFingerprint(note.content) ?? (previous?.version === version ? previous.contentFingerprint : undefined),
  }
  snapshots.set(note.id, snapshot)
  announce('sorna:offline-note-snapshot', snapshot)
}

export const getOfflineSnapshot = (noteId: string): OfflineNoteSnapshot | null => snapshots.get(noteId) ?? null

export function clearOfflineSnapshot(noteId: string): void {
  snapshots.delete(noteId)
}
