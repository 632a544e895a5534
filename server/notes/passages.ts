import type { ContentFormat } from '@/api/records'
import type { RichTextNode } from '@/content/formats'
import { parseRichTextTopLevel } from '@/content/headingSections'
import { withLineFeeds } from '@/lib/withLineFeeds'
import { type CommentAnchor, parseCommentAnchor } from '@/share/comments/anchor'
import { anchorAt, followPassage, maxPassage, type Passage, readTurn, type TextTurn } from '@/share/comments/passages'
import { type AnchoredText, anchoredText, locateAnchor } from '@/share/comments/relocate'
import { parseOwn } from '../requests/json'
import type { Database } from '../types'

/*
 * Where the passages stand that somebody has remarked on. What was stored with the remark stays; beside it stands what
 * has become of the passage, which is written anew with the note's text.
 */

interface Text {
  content: string
  contentFormat: ContentFormat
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
  const rows = db
    .prepare(
      `SELECT id, anchorData, anchorNow, anchorPast FROM note_comments
       WHERE noteId = ? AND anchorData IS NOT NULL ORDER BY isResolved, createdAt DESC LIMIT ?`,
    )
    .all(noteId, maxFollowed) as Row[]
  if (rows.length === 0) return
  const [before, after] = [readAnchored(from), readAnchored(to)]
  if (!before || !after) return
  const turn = before.kind === after.kind ? readTurn(before.text, after.text) : null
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
function search({ now, past }: Passage, before: AnchoredText, after: AnchoredText, turn: TextTurn | null): Passage {
  const found = turn && now && find(now, before)
  if (found) return followPassage({ now: found, past }, turn)
  const next = now && find(now, after)
  return { now: next, past: now && !next ? [...past, now] : past }
}

const passageOf = ({ anchorData, anchorNow, anchorPast }: Row): Passage => ({
  now: parseCommentAnchor(anchorNow ?? anchorData, maxPassage),
  past: parseOwn<CommentAnchor[]>(anchorPast ?? '[]'),
})

function find(anchor: CommentAnchor, note: AnchoredText): CommentAnchor | null {
  const match = locateAnchor(note, anchor)
  return match && anchorAt({ ...anchor, editor: note.kind }, note.text, match)
}

/** As the editors count it. null: nobody marks passages there. */
function readAnchored({ content, contentFormat }: Text): AnchoredText | null {
  if (contentFormat === 'markdown') return anchoredText('markdown', withLineFeeds(content))
  const nodes = parseRichTextTopLevel(content)
  return nodes && anchoredText('tiptap', nodes.map(wordsOf).join(''))
}

const wordsOf = ({ text, content }: RichTextNode): string =>
  text ?? (Array.isArray(content) ? content.map(wordsOf).join('') : '')
