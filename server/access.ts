import type { NotePermission } from '@/api/records'
import type { Database } from './db'
import { forbidden, notFound } from './refusal'

/** Whose a thing is. Every stored notebook, note and tag says it in these two columns. */
export interface Space {
  userId: string
  /** null: the user's personal space. */
  workspaceId: string | null
}

export type Right = NotePermission

const rights: readonly Right[] = ['read', 'comment', 'write', 'manage']
const rightOfRole: Record<string, Right> = {
  owner: 'manage',
  admin: 'manage',
  editor: 'write',
  commenter: 'comment',
  viewer: 'read',
}

export type Access = ReturnType<typeof createAccess>

/** The one place that decides who may do what. Routes ask here; none compares owners itself. */
export function createAccess(db: Database) {
  const findRole = db.prepare('SELECT role FROM workspace_members WHERE workspaceId = ? AND userId = ?').pluck()
  const findNoteSpace = db.prepare('SELECT userId, workspaceId FROM notes WHERE id = ?')
  const findFile = db.prepare('SELECT userId, noteId FROM attachments WHERE id = ?')
  const findFileSpaces = db.prepare(
    `SELECT notes.userId, notes.workspaceId FROM notes
     WHERE notes.id IN (SELECT noteId FROM note_files WHERE attachmentId = @id
                        UNION SELECT noteId FROM attachments WHERE id = @id)`,
  )

  /** The user's highest right on what lies in this space; undefined: none at all. */
  function rightOn(user: { id: string }, thing: Space): Right | undefined {
    if (thing.workspaceId === null) return thing.userId === user.id ? 'manage' : undefined
    return rightOfRole[findRole.get(thing.workspaceId, user.id) as string]
  }

  function may(user: { id: string }, right: Right, thing: Space): boolean {
    const held = rightOn(user, thing)
    return held !== undefined && rights.indexOf(held) >= rights.indexOf(right)
  }

  /** Gives the thing back, or refuses: 404 for what the user may not even see, 403 for the rest. */
  function require<T extends Space>(user: { id: string }, right: Right, thing: T | undefined): T {
    if (!thing || !may(user, 'read', thing)) throw notFound()
    if (!may(user, right, thing)) throw forbidden()
    return thing
  }

  /** The space that a request's `workspaceId` names; absent, empty or "personal" is the user's own. */
  function openSpace(user: { id: string }, workspaceId: string | null | undefined, right: Right = 'read'): Space {
    if (!workspaceId || workspaceId === 'personal') return { userId: user.id, workspaceId: null }
    const space = { userId: user.id, workspaceId }
    if (!may(user, right, space)) throw forbidden()
    return space
  }

  function noteSpace(noteId: string): Space | undefined {
    return findNoteSpace.get(noteId) as Space | undefined
  }

  /** A file is readable for whoever uploaded it, and for whoever may read a note that names it. */
  function mayReadFile(user: { id: string }, attachmentId: string): boolean {
    const file = findFile.get(attachmentId) as { userId: string } | undefined
    if (!file) return false
    return (
      file.userId === user.id ||
      (findFileSpaces.all({ id: attachmentId }) as Space[]).some((space) => may(user, 'read', space))
    )
  }

  return { rightOn, may, require, openSpace, noteSpace, mayReadFile }
}
