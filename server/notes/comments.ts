import { randomUUID } from 'node:crypto'
import type { Flag } from '@/api/records'
import type { NoteComment } from '@/api/routes/sharing'
import { invalid, notFound } from '../httpError'
import { anyLength, type Input, idOf, textOf } from '../requests/input'
import { limitRowsBySize } from '../requests/limitRowsBySize'
import { isFirstDelivery } from '../requests/newestWriteCheck'
import type { Database } from '../types'
import type { StoredNote } from './notes'
import { serverTimestamp } from './time'
import { beginVersion, isCommentNewest } from './versions'

/* Comments are deleted with their note, but stay when their share link is deleted. */

export const maxCommentLength = 1000
/** Characters of the JSON with the commented passage and its context. */
const maxAnchorLength = 16_000

/** `guestName` also has the names of authors whose account was deleted. Only guests have a `shareId`. */
const selectComments = `
  SELECT comments.id, comments.userId, COALESCE(users.username, comments.guestName, '') AS username,
    COALESCE(NULLIF(users.displayName, ''), comments.guestName) AS displayName,
    comments.shareId IS NOT NULL AS isGuest, comments.guestName, comments.content, comments.parentId,
    comments.anchorData, comments.anchorNow, comments.isResolved, comments.createdAt
  FROM note_comments AS comments LEFT JOIN users ON users.id = comments.userId`

/** Oldest first. Very long lists lose their oldest comments. */
export function listComments(db: Database, noteId: string): NoteComment[] {
  const latest = `${selectComments} WHERE noteId = ? ORDER BY comments.createdAt DESC, comments.rowid DESC`
  return limitRowsBySize(db.prepare(latest).iterate(noteId) as IterableIterator<NoteComment>).reverse()
}

export function findComment(db: Database, noteId: string, id: string): NoteComment {
  const found = db.prepare(`${selectComments} WHERE noteId = ? AND comments.id = ?`).get(noteId, id)
  if (!found) throw notFound()
  return found as NoteComment
}

interface CommentText {
  /** Chosen by the client, so that a retry doesn't create a second comment. */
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

type ExistingComment = { noteId: string; userId: string | null; shareId: string | null } | undefined

type Commenter = { userId: string } | { guestName: string; shareId: string }

/** Call inside a transaction. Doesn't change the note's text or `version`. */
export function addComment(
  db: Database,
  note: StoredNote,
  author: Commenter,
  { id: requestedId, content, parentId, anchorData }: CommentText,
): NoteComment {
  const find = db.prepare('SELECT noteId, userId, shareId FROM note_comments WHERE id = ?')
  const existing = requestedId && (find.get(requestedId) as ExistingComment)
  if (existing && existing.noteId === note.id) {
    const isByAuthor = 'userId' in author ? existing.userId === author.userId : existing.shareId === author.shareId
    if (isByAuthor) return findComment(db, note.id, requestedId)
  }
  if (parentId && findComment(db, note.id, parentId).parentId) {
    throw invalid('A reply answers a comment, not another reply.', '只能回复评论，不能回复他人的回复')
  }
  const isDeleted = requestedId !== undefined && !existing && !isFirstDelivery(db, `comment ${requestedId}`, content)
  const isAfterGuestComment = 'shareId' in author && isLastByGuest(db, note.id)
  const id = (!existing && requestedId) || randomUUID()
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
  // A retry of a comment that was deleted since: the client gets its comment as confirmation, but it isn't kept.
  if (isDeleted) deleteComment(db, id)
  else if (!isAfterGuestComment || !isCommentNewest(db, note.id)) beginVersion({ db }, note, 'comment')
  return comment
}

/** Consecutive comments by guests share a version, whatever their names: one person may use several. */
function isLastByGuest(db: Database, noteId: string): boolean {
  const last = 'SELECT shareId FROM note_comments WHERE noteId = ? ORDER BY createdAt DESC, rowid DESC LIMIT 1'
  return !!db.prepare(last).pluck().get(noteId)
}

/** Also deletes its replies. */
export function deleteComment(db: Database, id: string): void {
  db.prepare('DELETE FROM note_comments WHERE id = ?').run(id)
}

export function resolveComment(db: Database, id: string, isResolved: Flag): void {
  db.prepare('UPDATE note_comments SET isResolved = ? WHERE id = ?').run(isResolved, id)
}
