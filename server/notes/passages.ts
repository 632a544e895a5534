import type { ContentFormat } from '@/api/records'
import type { RichTextNode } from '@/content/formats'
import { parseRichTextTopLevel } from '@/content/headingSections'
import { normalizeLineEndings } from '@/lib/normalizeLineEndings'
import { type CommentAnchor, parseCommentAnchor } from '@/share/comments/anchor'
import { anchorAt, diffTexts, followPassage, maxPassage, type Passage, type TextDiff } from '@/share/comments/passages'
import { type AnchoredText, anchoredText, locateAnchor } from '@/share/comments/relocate'
import { parseStoredJson } from '../requests/json'
import type { Database } from '../types'

/* `anchorData` is a comment's passage as it was written, and never changes; `anchorNow` follows the note's text. */

interface Text {
  content: string
  contentFormat: ContentFormat
}

type NoteText = Text & { id: string }

/** Character offsets, as in `CommentAnchor`. */
interface TextRange {
  start: number
  end: number
}

interface Row {
  id: string
  anchorData: string
  anchorNow: string | null
  anchorPast: string | null
}

/** Comments per note whose passages are tracked, latest first. Pages search the others by their text. */
const maxFollowed = 500
/** Maximum number of full-text searches for lost passages per save. */
const maxSearched = 50

/** Updates the passages after a change of the note's text. Call in the transaction that stores it. */
export function followPassages(db: Database, noteId: string, from: Text, to: Text): void {
  if (from.content === to.content) return
  const rows = listAnchored(db, noteId)
  if (rows.length === 0) return
  const [before, after] = [readAnchored(from), readAnchored(to)]
  if (!before || !after) return
  const diff = before.kind === after.kind ? diffTexts(before, after) : null
  const store = db.prepare('UPDATE note_comments SET anchorNow = ?, anchorPast = COALESCE(?, anchorPast) WHERE id = ?')
  let searches = 0
  for (const row of rows) {
    const passage = passageOf(row)
    const isFollowed = row.anchorNow !== null && (!passage.now || passage.now.editor === before.kind)
    if (!diff || !isFollowed) searches += 1
    if (searches > maxSearched) continue
    const next = diff && isFollowed ? followPassage(passage, diff) : findByText(passage, before, after, diff)
    const now = next.now ? JSON.stringify(next.now) : ''
    const past = next.past === passage.past ? null : JSON.stringify(next.past)
    if (now !== row.anchorNow || past) store.run(now, past, row.id)
  }
}

/** Finds a passage by its text. It may be missing in `before`: comments can refer to text that wasn't saved yet. */
function findByText({ now, past }: Passage, before: AnchoredText, after: AnchoredText, diff: TextDiff | null): Passage {
  const found = diff && now && locate(now, before)
  if (found) return followPassage({ now: found, past }, diff)
  const next = now && locate(now, after)
  return { now: next, past: now && !next ? [...past, now] : past }
}

function listAnchored(db: Database, noteId: string): Row[] {
  const select = db.prepare(
    `SELECT id, anchorData, anchorNow, anchorPast FROM note_comments
     WHERE noteId = ? AND anchorData IS NOT NULL ORDER BY isResolved, createdAt DESC LIMIT ?`,
  )
  return select.all(noteId, maxFollowed) as Row[]
}

/** Call in the split's transaction, before the source's text is saved. Comments on a heading lose their passage. */
export function movePassages(
  db: Database,
  from: NoteText,
  sections: readonly { note: NoteText; place: TextRange & { heading: number } }[],
): void {
  const rows = listAnchored(db, from.id)
  const before = rows.length > 0 && readAnchored(from)
  if (!before) return
  const found = rows.flatMap((row) => {
    const { now, past } = passageOf(row)
    const anchor = now && locate(now, before)
    return anchor ? [{ id: row.id, anchor, past }] : []
  })
  const move = db.prepare('UPDATE note_comments SET noteId = @noteId WHERE id = @id OR parentId = @id')
  for (const { note, place } of sections) {
    const inside = found.filter(({ anchor: { start } }) => start >= place.heading && start < place.end)
    const after = inside.length > 0 && readAnchored(note)
    if (!after) continue
    const mapAnchor = anchorMapper([before.text, place], [after.text, { start: 0, end: after.text.length }])
    for (const { id, anchor, past } of inside) {
      const now = mapAnchor(anchor)
      move.run({ id, noteId: note.id })
      storePassage(db, id, { now, past: now?.quote === anchor.quote ? past : [...past, anchor] })
    }
  }
}

/** Undoes `movePassages` after the source's text was restored. Also moves comments that were added since. */
export function restorePassages(db: Database, section: NoteText, to: NoteText, place: TextRange | undefined): void {
  const rows = listAnchored(db, section.id)
  db.prepare('UPDATE note_comments SET noteId = ? WHERE noteId = ?').run(to.id, section.id)
  const [before, after] = rows.length > 0 ? [readAnchored(section), readAnchored(to)] : []
  if (!before || !after) return
  const whole = { start: 0, end: before.text.length }
  const mapAnchor = anchorMapper([before.text, whole], [after.text, place ?? { start: 0, end: after.text.length }])
  for (const row of rows) {
    const { now, past } = passageOf(row)
    const anchor = now && locate(now, before)
    const last = past.at(-1)
    storePassage(db, row.id, { now: anchor ? mapAnchor(anchor) : last ? locate(last, after) : null, past })
  }
}

/** Returns a function that maps anchors from a range of one text to a range of another, which only has other links. */
function anchorMapper([before, fromRange]: [string, TextRange], [after, toRange]: [string, TextRange]) {
  const section = before.slice(fromRange.start, fromRange.end)
  const diff = diffTexts({ text: section }, { text: after.slice(toRange.start, toRange.end) })
  return (anchor: CommentAnchor): CommentAnchor | null => {
    const start = Math.max(0, anchor.start - fromRange.start)
    const end = Math.max(start, anchor.start + anchor.quote.length - fromRange.start)
    const inside = anchorAt(anchor, section, { start, end })
    const { now } = followPassage({ now: inside, past: [] }, diff)
    return now && anchorAt(now, after, { start: toRange.start + now.start, end: toRange.start + now.end })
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

function locate(anchor: CommentAnchor, note: AnchoredText): CommentAnchor | null {
  const match = locateAnchor(note, anchor)
  return match && anchorAt({ ...anchor, editor: note.kind }, note.text, match)
}

/** The text with the same offsets as in the editors. null for formats without comments on passages. */
function readAnchored({ content, contentFormat }: Text): AnchoredText | null {
  if (contentFormat === 'markdown') return anchoredText('markdown', normalizeLineEndings(content))
  const nodes = parseRichTextTopLevel(content)
  return nodes && anchoredText('tiptap', nodes.map(textOfNode).join(''), listBlockStarts(nodes))
}

function listBlockStarts(nodes: readonly RichTextNode[]): number[] {
  const starts: number[] = []
  let offset = 0
  function visit({ text, content }: RichTextNode): void {
    if (text) offset += text.length
    if (!Array.isArray(content)) return
    starts.push(offset)
    content.forEach(visit)
  }
  nodes.forEach(visit)
  return starts
}

export const textOfNode = ({ text, content }: RichTextNode): string =>
  text ?? (Array.isArray(content) ? content.map(textOfNode).join('') : '')
