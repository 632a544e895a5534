import type { ContentFormat } from '@/api/records'
import type { RichTextNode } from '@/content/formats'
import { parseRichTextTopLevel } from '@/content/headingSections'
import { normalizeLineEndings } from '@/lib/normalizeLineEndings'
import { type CommentAnchor, parseCommentAnchor } from '@/share/comments/anchor'
import { anchorAt, diffTexts, followPassage, maxPassage, type Passage, type TextDiff } from '@/share/comments/passages'
import { type AnchoredText, anchoredText, locateAnchor } from '@/share/comments/relocate'
import { parseStoredJson } from '../requests/json'
import type { Database } from '../types'

/*
 * Where the passages stand that somebody has remarked on. What was stored with the remark stays; beside it stands what
 * has become of the passage, which is written anew with the note's text.
 */

interface Text {
  content: string
  contentFormat: ContentFormat
}

type NoteText = Text & { id: string }

/** Counted as anchors are. */
interface Stretch {
  start: number
  end: number
}

interface Row {
  id: string
  anchorData: string
  anchorNow: string | null
  anchorPast: string | null
}

/** Of more than anybody makes in one note, the latest. The rest are looked for by their words. */
const maxFollowed = 500
/** Passages that are looked for in all of the text, once each: at most so many with one save. */
const maxSearched = 50

/** Inside the transaction that stores the text. */
export function followPassages(db: Database, noteId: string, from: Text, to: Text): void {
  if (from.content === to.content) return
  const rows = listAnchored(db, noteId)
  if (rows.length === 0) return
  const [before, after] = [readAnchored(from), readAnchored(to)]
  if (!before || !after) return
  const turn = before.kind === after.kind ? diffTexts(before.text, after.text) : null
  const store = db.prepare('UPDATE note_comments SET anchorNow = ?, anchorPast = COALESCE(?, anchorPast) WHERE id = ?')
  let searches = 0
  for (const row of rows) {
    const known = passageOf(row)
    const isFollowed = row.anchorNow !== null && (!known.now || known.now.editor === before.kind)
    if (!turn || !isFollowed) searches += 1
    if (searches > maxSearched) continue
    const next = turn && isFollowed ? followPassage(known, turn) : search(known, before, after, turn)
    const now = next.now ? JSON.stringify(next.now) : ''
    const past = next.past === known.past ? null : JSON.stringify(next.past)
    if (now !== row.anchorNow || past) store.run(now, past, row.id)
  }
}

/** Somebody may have remarked on words that were not stored yet: they come with the new text. */
function search({ now, past }: Passage, before: AnchoredText, after: AnchoredText, turn: TextDiff | null): Passage {
  const found = turn && now && find(now, before)
  if (found) return followPassage({ now: found, past }, turn)
  const next = now && find(now, after)
  return { now: next, past: now && !next ? [...past, now] : past }
}

function listAnchored(db: Database, noteId: string): Row[] {
  const find = db.prepare(
    `SELECT id, anchorData, anchorNow, anchorPast FROM note_comments
     WHERE noteId = ? AND anchorData IS NOT NULL ORDER BY isResolved, createdAt DESC LIMIT ?`,
  )
  return find.all(noteId, maxFollowed) as Row[]
}

/**
 * Inside the transaction that cuts a note, before its text is stored: remarks on a section go along with it, and so does
 * what was answered. One on a heading, which is a title now, has no passage there.
 */
export function movePassages(
  db: Database,
  from: NoteText,
  sections: readonly { note: NoteText; place: Stretch & { heading: number } }[],
): void {
  const rows = listAnchored(db, from.id)
  const before = rows.length > 0 && readAnchored(from)
  if (!before) return
  const found = rows.flatMap((row) => {
    const { now, past } = passageOf(row)
    const anchor = now && find(now, before)
    return anchor ? [{ id: row.id, anchor, past }] : []
  })
  const move = db.prepare('UPDATE note_comments SET noteId = @noteId WHERE id = @id OR parentId = @id')
  for (const { note, place } of sections) {
    const inside = found.filter(({ anchor: { start } }) => start >= place.heading && start < place.end)
    const after = inside.length > 0 && readAnchored(note)
    if (!after) continue
    const carry = carrier([before.text, place], [after.text, { start: 0, end: after.text.length }])
    for (const { id, anchor, past } of inside) {
      const now = carry(anchor)
      move.run({ id, noteId: note.id })
      storePassage(db, id, { now, past: now?.quote === anchor.quote ? past : [...past, anchor] })
    }
  }
}

/** The way back, once the text is whole again: with all that was said beside the section since. */
export function bringPassagesBack(db: Database, section: NoteText, to: NoteText, place: Stretch | undefined): void {
  const rows = listAnchored(db, section.id)
  db.prepare('UPDATE note_comments SET noteId = ? WHERE noteId = ?').run(to.id, section.id)
  const [before, after] = rows.length > 0 ? [readAnchored(section), readAnchored(to)] : []
  if (!before || !after) return
  const whole = { start: 0, end: before.text.length }
  const carry = carrier([before.text, whole], [after.text, place ?? { start: 0, end: after.text.length }])
  for (const row of rows) {
    const { now, past } = passageOf(row)
    const anchor = now && find(now, before)
    const last = past.at(-1)
    storePassage(db, row.id, { now: anchor ? carry(anchor) : last ? find(last, after) : null, past })
  }
}

/** The same words stand in both texts, but for links that lead elsewhere now. */
function carrier([before, taken]: [string, Stretch], [after, given]: [string, Stretch]) {
  const words = before.slice(taken.start, taken.end)
  const turn = diffTexts(words, after.slice(given.start, given.end))
  return (anchor: CommentAnchor): CommentAnchor | null => {
    const start = Math.max(0, anchor.start - taken.start)
    const end = Math.max(start, anchor.start + anchor.quote.length - taken.start)
    const inside = anchorAt(anchor, words, { start, end })
    const { now } = followPassage({ now: inside, past: [] }, turn)
    return now && anchorAt(now, after, { start: given.start + now.start, end: given.start + now.end })
  }
}

function storePassage(db: Database, id: string, { now, past }: Passage): void {
  const values = [now ? JSON.stringify(now) : '', JSON.stringify(past), id]
  db.prepare('UPDATE note_comments SET anchorNow = ?, anchorPast = ? WHERE id = ?').run(...values)
}

const passageOf = ({ anchorData, anchorNow, anchorPast }: Row): Passage => ({
  now: parseCommentAnchor(anchorNow ?? anchorData, maxPassage),
  past: parseStoredJson<CommentAnchor[]>(anchorPast ?? '[]'),
})

function find(anchor: CommentAnchor, note: AnchoredText): CommentAnchor | null {
  const match = locateAnchor(note, anchor)
  return match && anchorAt({ ...anchor, editor: note.kind }, note.text, match)
}

/** As the editors count it. null: nobody marks passages there. */
function readAnchored({ content, contentFormat }: Text): AnchoredText | null {
  if (contentFormat === 'markdown') return anchoredText('markdown', normalizeLineEndings(content))
  const nodes = parseRichTextTopLevel(content)
  return nodes && anchoredText('tiptap', nodes.map(wordsOf).join(''))
}

export const wordsOf = ({ text, content }: RichTextNode): string =>
  text ?? (Array.isArray(content) ? content.map(wordsOf).join('') : '')
