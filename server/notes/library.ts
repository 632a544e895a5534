/*
 * Builds the set of helpers through which notes and folders are loaded with a check of rights,
 * completed for a reader and announced to clients. The helpers share the services and a few
 * statements prepared once per library. It also keeps `note_files` in step with the attachments
 * that a note's text names, and finds or creates folders along a path of names.
 */
import type { Note } from '@/api/records'
import type { Space } from '../access'
import type { SignedInUser } from '../auth'
import { notFound, Refusal } from '../refusal'
import type { Services } from '../services'
import { findNotebook, insertFirstNotebook, insertNotebook, type StoredNotebook } from './folders'
import { completeNote, findNote, type StoredNote } from './notes'
import { type NodeKey, notebookFor, notebookKey, spaceFilter, spaceValue } from './tree'

/**
 * The id is 36 characters long: 8 hex digits, a hyphen and 27 more digits or hyphens. Either case
 * matches, so ids are lowercased before they are compared.
 */
const fileAddress = /\/api\/attachments\/([0-9a-f]{8}-[0-9a-f-]{27})/gi

export type Library = ReturnType<typeof createLibrary>

/** What the routes of notes, folders and the tree share: finding with rights, and telling others of a change. */
export function createLibrary({ db, access, realtime, transaction }: Services) {
  function note(user: SignedInUser, id: string, right: 'read' | 'write'): StoredNote {
    return access.require(user, right, findNote(db, id))
  }

  function notebook(user: SignedInUser, id: string, right: 'read' | 'write'): StoredNotebook {
    const found = access.require(user, right, findNotebook(db, id))
    // Checked after the rights, so a deleted folder is "not found" even for its owner.
    if (found.isDeleted) throw notFound()
    return found
  }

  function makeFirst(space: Space): () => string {
    // Nothing is inserted until the returned function is called.
    return () => insertFirstNotebook(db, space)
  }

  function notebookOf(space: Space, parent: NodeKey | null): string {
    return notebookFor(db, space, parent, makeFirst(space))
  }

  /** The note with the reader's right on it, which owners don't need to be told. */
  function answer(user: SignedInUser, stored: StoredNote): Note {
    const complete = completeNote(db, stored)
    const right = access.rightOn(user, stored)
    return right && stored.userId !== user.id ? { ...complete, permission: right } : complete
  }

  function tellListed(user: SignedInUser, stored: StoredNote) {
    // Lists get neither the content nor the tree position, and at most 300 characters of the plain
    // text.
    const { content: _, treeParent: __, ...row } = stored
    realtime.publishListUpdated({ ...row, contentText: row.contentText.slice(0, 300) }, user)
  }

  const forgetFiles = db.prepare('DELETE FROM note_files WHERE noteId = ?')
  // Selecting from `attachments` means that an id without a file there inserts nothing.
  const rememberFile = db.prepare(
    'INSERT OR IGNORE INTO note_files (noteId, attachmentId) SELECT ?, id FROM attachments WHERE id = ?',
  )
  const knownFiles = db.prepare('SELECT attachmentId FROM note_files WHERE noteId = ?').pluck()

  /** Which files a text shows, and its writer may read: readers of the note get them with it. */
  function recordFiles(user: SignedInUser, stored: StoredNote) {
    const named = new Set([...stored.content.matchAll(fileAddress)].map((match) => (match[1] ?? '').toLowerCase()))
    const known = new Set(knownFiles.all(stored.id) as string[])
    // Equal sizes and no unknown id mean equal sets, so an unchanged selection of files costs no
    // write.
    if (named.size === known.size && [...named].every((id) => known.has(id))) return
    // Files already recorded stay without a new check, so a writer who can't read them doesn't
    // take them from other readers. If the text names a and b, b and c are recorded, and the
    // writer may not read a, only b remains.
    const readable = [...named].filter((id) => known.has(id) || access.mayReadFile(user, id))
    forgetFiles.run(stored.id)
    for (const id of readable) rememberFile.run(stored.id, id)
  }

  /** The folder at the end of a path of names, made as far as it is missing. */
  function folderPath(space: Space, from: string | null, names: readonly string[]): string | null {
    // Each name is looked up below the folder found or made for the previous one; an empty path
    // returns `from`. `IS` is needed because `=` never matches the null parent of top folders.
    // Names are trimmed for both search and creation, so " Work " finds "Work".
    return names.reduce<string | null>((above, name) => {
      const parent = above ? notebookKey(above) : null
      const known = db
        .prepare(
          `SELECT id FROM notebooks WHERE ${spaceFilter(space)} AND isDeleted = 0 AND treeParent IS ? AND name = ?`,
        )
        .pluck()
        .get(spaceValue(space), parent, name.trim()) as string | undefined
      return known ?? insertNotebook(db, space, { name: name.trim(), parent })
    }, from)
  }

  return {
    db,
    access,
    realtime,
    transaction,
    note,
    notebook,
    notebookOf,
    makeFirst,
    folderPath,
    answer,
    tellListed,
    recordFiles,
  }
}

/**
 * Returns the refusal without throwing it; that is up to the caller.
 */
export function crossWorkspace(): Refusal {
  return new Refusal(400, 'CROSS_WORKSPACE_MOVE_FORBIDDEN', {
    en: 'CROSS_WORKSPACE_MOVE_FORBIDDEN: notes and folders stay in their space.',
    zh: 'CROSS_WORKSPACE_MOVE_FORBIDDEN：不能跨空间移动笔记或文件夹',
  })
}

/**
 * Inside a workspace the users don't matter: two people's items in the same one share a space.
 * Without a workspace the owners must be equal.
 */
export function sameSpace(a: Space, b: Space): boolean {
  return a.workspaceId === b.workspaceId && (a.workspaceId !== null || a.userId === b.userId)
}
