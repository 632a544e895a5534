import type { NoteComment } from '@/api/routes/sharing'
import { type CommentAnchor, parseCommentAnchor } from './anchor'
import { anchorAt, diffTexts, followPassage, maxPassage, type Passage, type TextDiff } from './passages'
import { type AnchorMatch, locateAnchor } from './relocate'
import type { CommentEditorSurface } from './surface'

/* Where this page has seen the passages of a note go, from one text to the next and from one view to another. */

/** A remark on a passage. */
export type AnchoredComment = Pick<NoteComment, 'id' | 'anchorData' | 'anchorNow'>

interface Followed {
  /** What the server said of it when it was found. */
  told: string
  kind: CommentAnchor['editor']
  text: string
  passage: Passage
  /** It was found where the server had it. Else the server may know better. */
  isSure: boolean
}

const followed = new Map<string, Followed>()
let followedNote = ''
let lastTurn: TextDiff | undefined

/** A text is searched once for each passage, however often it is asked: highlights follow every scroll. */
export function locatePassage(surface: CommentEditorSurface, comment: AnchoredComment): AnchorMatch | null {
  const told = comment.anchorNow ?? comment.anchorData ?? ''
  const key = `${comment.id} ${told}`
  const known = surface.matches.get(key)
  if (known !== undefined) return known
  const match = locate(surface, comment.id, told)
  surface.matches.set(key, match)
  return match
}

/** What the passage says by now, and what stands around it. */
export const currentAnchorOf = (id: string): CommentAnchor | null => followed.get(id)?.passage.now ?? null

function locate(surface: CommentEditorSurface, id: string, told: string): AnchorMatch | null {
  const { kind, text, editor } = surface
  if (editor.noteId !== followedNote) {
    followed.clear()
    followedNote = editor.noteId
  }
  const anchor = parseCommentAnchor(told, maxPassage)
  const last = followed.get(id)
  const isSure = anchor !== null && anchor.editor === kind && standsIn(text, anchor)
  if (last && (last.told === told || !isSure || (last.isSure && last.passage.now))) return follow(surface, id, last)
  const match = anchor && locateAnchor(surface, anchor)
  const now = match && anchorAt({ ...anchor, editor: kind }, text, match)
  if (now) followed.set(id, { told, kind, text, passage: { now, past: last?.passage.past ?? [] }, isSure })
  return now && match
}

function follow({ kind, text, ...surface }: CommentEditorSurface, id: string, last: Followed): AnchorMatch | null {
  const { now, past } = last.passage
  let passage = last.passage
  if (last.kind !== kind) {
    // The note was converted.
    const match = now && locateAnchor({ kind, text, readLetters: surface.readLetters }, now)
    passage = { now: match && anchorAt({ ...now, editor: kind }, text, match), past }
  } else if (last.text !== text) {
    if (lastTurn?.before !== last.text || lastTurn.after !== text) lastTurn = diffTexts(last.text, text)
    passage = followPassage(last.passage, lastTurn)
  }
  followed.set(id, { ...last, kind, text, passage })
  return passage.now && { start: passage.now.start, end: passage.now.end, exact: false }
}

/** The server speaks of this very text. */
const standsIn = (text: string, { prefix, quote, suffix, start }: CommentAnchor) =>
  text.startsWith(prefix + quote + suffix, start - prefix.length)
