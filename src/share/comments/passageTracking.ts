import type { NoteComment } from '@/api/routes/sharing'
import { type CommentAnchor, parseCommentAnchor } from './anchor'
import { anchorAt, diffTexts, followPassage, maxPassage, type Passage, type TextDiff } from './passages'
import { type AnchorMatch, locateAnchor } from './relocate'
import type { CommentEditorSurface } from './surface'

/* Tracks the commented passages of the open note while its text changes or is converted, ahead of the server. */

/** `anchorNow`: the passage as the server tracks it. */
export type AnchoredComment = Pick<NoteComment, 'id' | 'anchorData' | 'anchorNow'>

interface TrackedPassage {
  /** The server's anchor, serialized, when the passage was located. */
  serverAnchor: string
  kind: CommentAnchor['editor']
  text: string
  blockStarts: readonly number[]
  passage: Passage
  /** The text matched the server's anchor exactly. If not, a newer anchor of the server replaces this one. */
  isExact: boolean
}

const tracked = new Map<string, TrackedPassage>()
let trackedNoteId = ''
let lastDiff: TextDiff | undefined

/** Cached for each text, since highlights are painted at every scroll. Returns null if the passage was deleted. */
export function locatePassage(surface: CommentEditorSurface, comment: AnchoredComment): AnchorMatch | null {
  const serverAnchor = comment.anchorNow ?? comment.anchorData ?? ''
  const key = `${comment.id} ${serverAnchor}`
  const cached = surface.matches.get(key)
  if (cached !== undefined) return cached
  const match = locate(surface, comment.id, serverAnchor)
  surface.matches.set(key, match)
  return match
}

export const currentAnchorOf = (id: string): CommentAnchor | null => tracked.get(id)?.passage.now ?? null

function locate(surface: CommentEditorSurface, id: string, serverAnchor: string): AnchorMatch | null {
  const { kind, text, blockStarts, editor } = surface
  if (editor.noteId !== trackedNoteId) {
    tracked.clear()
    trackedNoteId = editor.noteId
  }
  const anchor = parseCommentAnchor(serverAnchor, maxPassage)
  const last = tracked.get(id)
  const isExact = anchor !== null && anchor.editor === kind && matchesExactly(text, anchor)
  if (last && (last.serverAnchor === serverAnchor || !isExact || (last.isExact && last.passage.now)))
    return updateTracked(surface, id, last)
  const match = anchor && locateAnchor(surface, anchor)
  const now = match && anchorAt({ ...anchor, editor: kind }, text, match)
  const passage = { now, past: last?.passage.past ?? [] }
  if (now) tracked.set(id, { serverAnchor, kind, text, blockStarts, passage, isExact })
  return now && match
}

function updateTracked(
  { kind, text, blockStarts, ...surface }: CommentEditorSurface,
  id: string,
  last: TrackedPassage,
): AnchorMatch | null {
  const { now, past } = last.passage
  let passage = last.passage
  if (last.kind !== kind) {
    // The note was converted.
    const match = now && locateAnchor({ kind, text, blockStarts, readLetters: surface.readLetters }, now)
    passage = { now: match && anchorAt({ ...now, editor: kind }, text, match), past }
  } else if (last.text !== text) {
    if (lastDiff?.before !== last.text || lastDiff.after !== text) lastDiff = diffTexts(last, { text, blockStarts })
    passage = followPassage(last.passage, lastDiff)
  }
  tracked.set(id, { ...last, kind, text, blockStarts, passage })
  return passage.now && { start: passage.now.start, end: passage.now.end, exact: false }
}

const matchesExactly = (text: string, { prefix, quote, suffix, start }: CommentAnchor) =>
  text.startsWith(prefix + quote + suffix, start - prefix.length)
