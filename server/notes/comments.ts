import { randomUUID } from 'node:crypto'
import type { Flag } from '@/api/records'
import type { NoteComment } from '@/api/routes/sharing'
import { invalid, notFound } from '../refusal'
import { anyLength, type Input, idOf, textOf } from '../requests/input'
import { limitRowsBySize } from '../requests/limitRowsBySize'
import { isFirstDelivery } from '../requests/newestWriteCheck'
import type { Database } from '../types'
import type { StoredNote } from './notes'
import { serverTimestamp } from './time'
import { beginVersion, isCommentNewest } from './versions'

/*
 * Remarks beside a note: of its people, and of the guests of its share links. They belong to the note and go with it;
 * the link that a guest came by may go before.
 */

export const maxCommentLength = 1000
/** The quote with what stands around it, written as JSON. */
const maxAnchorLength = 16_000

/** Authors whose account is gone leave their name in `guestName`; only guests have a `shareId`. */
const shown = `
  SELECT comments.id, comments.userId, COALESCE(users.username, comments.guestName, '') AS username,
    COALESCE(NULLIF(users.displayName, ''), comments.guestName) AS displayName,
    comments.shareId IS NOT NULL AS isGuest, comments.guestName, comments.content, comments.parentId,
    comments.anchorData, comments.anchorNow, comments.isResolved, comments.createdAt
  FROM note_comments AS comments LEFT JOIN users ON users.id = comments.userId`

/** In order. Of more than anybody reads, the latest. */
export function listComments(db: Database, noteId: string): NoteComment[] {
  const latest = `${shown} WHERE noteId = ? ORDER BY comments.createdAt DESC, comments.rowid DESC`
  return limitRowsBySize(db.prepare(latest).iterate(noteId) as IterableIterator<NoteComment>).reverse()
}

export function findComment(db: Database, noteId: string, id: string): NoteComment {
  const found = db.prepare(`${shown} WHERE noteId = ? AND comments.id = ?`).get(noteId, id)
  if (!found) throw notFound()
  return found as NoteComment
}

interface CommentText {
  /** As the page has named it: sent again after a lost answer, it is the same comment. */
  id?: string
  content: string
  parentId?: string
  anchorData?: string
}

export function commentOf(input: Input): CommentText {
  const content = textOf(input, 'content', anyLength)?.trim()
  if (!content) throw invalid('A comment needs some text.', '请输入评论内容')
  const anchorData = textOf(input, 'anchorData', anyLength)
  if (content.length > maxCommentLength || (anchorData?.length ?? 0) > maxAnchorLength) {
    throw invalid(`A comment has at most ${maxCommentLength} characters.`, `评论最多 ${maxCommentLength} 个字符`)
  }
  return { id: idOf(input, 'id'), content, parentId: idOf(input, 'parentId'), anchorData }
}

type Known = { noteId: string; userId: string | null; shareId: string | null } | undefined

/** Who writes: a user, or a guest with the nickname given and the link that let them in. */
type Commenter = { userId: string } | { guestName: string; shareId: string }

/** Inside a transaction. The note's text and its `version` stay as they are. */
export function addComment(
  db: Database,
  note: StoredNote,
  author: Commenter,
  { id: wanted, content, parentId, anchorData }: CommentText,
): NoteComment {
  const find = db.prepare('SELECT noteId, userId, shareId FROM note_comments WHERE id = ?')
  const known = wanted && (find.get(wanted) as Known)
  if (known && known.noteId === note.id) {
    const isTheirs = 'userId' in author ? known.userId === author.userId : known.shareId === author.shareId
    if (isTheirs) return findComment(db, note.id, wanted)
  }
  if (parentId && findComment(db, note.id, parentId).parentId) {
    throw invalid('A reply answers a comment, not another reply.', '只能回复评论，不能回复他人的回复')
  }
  const isDeleted = wanted !== undefined && !known && !isFirstDelivery(db, `comment ${wanted}`, content)
  const isByGuestAgain = 'shareId' in author && isLastByGuest(db, note.id)
  const id = (!known && wanted) || randomUUID()
  db.prepare(
    `INSERT INTO note_comments (id, noteId, userId, guestName, shareId, content, parentId, anchorData, createdAt)
     VALUES (@id, @noteId, @userId, @guestName, @shareId, @content, @parentId, @anchorData, @createdAt)`,
  ).run({
    id,
    noteId: note.id,
    userId: null,
    guestName: null,
    shareId: null,
    ...author,
    content,
    parentId: parentId ?? null,
    anchorData: (!parentId && anchorData) || null,
    createdAt: serverTimestamp(),
  })
  const comment = findComment(db, note.id, id)
  // Whoever sends it learns that it has arrived, and finds it gone with the next list.
  if (isDeleted) deleteComment(db, id)
  else if (!isByGuestAgain || !isCommentNewest(db, note.id)) beginVersion({ db }, note, 'comment')
  return comment
}

/** Guests may call themselves something else each time, and come by several links. */
function isLastByGuest(db: Database, noteId: string): boolean {
  const last = 'SELECT shareId FROM note_comments WHERE noteId = ? ORDER BY createdAt DESC, rowid DESC LIMIT 1'
  return !!db.prepare(last).pluck().get(noteId)
}

/** Its replies go along. */
export function deleteComment(db: Database, id: string): void {
  db.prepare('DELETE FROM note_comments WHERE id = ?').run(id)
}

export function resolveComment(db: Database, id: string, isResolved: Flag): void {
  db.prepare('UPDATE note_comments SET isResolved = ? WHERE id = ?').run(isResolved, id)
}
