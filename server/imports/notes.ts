import { randomUUID } from 'node:crypto'
import type { ImportBatchResult } from '@/api/importBatches'
import { createArrivals } from '../arrivingFiles'
import type { ArrivedFile, Attachments } from '../attachments'
import { arrivedWith, filesNamedIn } from '../fileUses'
import { mediaEnding, mediaTypeOf } from '../mediaType'
import { insertNotebook, type StoredNotebook } from '../notes/folders'
import { crossWorkspace, type Library, sameSpace } from '../notes/library'
import { findNote, firstOrder, insertNote, type NoteFields, type StoredNote } from '../notes/notes'
import { indexRest } from '../notes/searchIndex'
import { joinTags } from '../notes/tags'
import { listedFolder, notebookKey, noteKey, spaceFilter, spaceValue } from '../notes/tree'
import type { Services } from '../services'
import type { Asker, NodeKey, SignedInUser, Space, Thing } from '../types'
import { repeatedly } from './repeatedly'
import { tellImported } from './tellImported'

/** A note from elsewhere. Pictures may stand in its text as data. */
export interface ArrivingNote extends Omit<NoteFields, 'notebookId'> {
  /** Folder names from the top; none: it lies in the target itself. */
  folders?: readonly string[]
  /** For the last of them, where it is new. */
  folderIcon?: string
  /** Where other notes of the list name it already. */
  id?: string
  /** The note before it in the list that it hangs on; its folders don't count then. */
  below?: string
  icon?: string
  tags?: readonly string[]
}

interface ImportTarget {
  /** Everything goes below this folder; with the space's own id, to its top. */
  notebookId?: string
  /** Where notes go that come without a folder, when there is no target either. */
  folder: string
  /** So many notes come in all, in lists of their own: they are to stand below one another. */
  room?: number
  /** What the notes show, on the disk already and expected there. The caller drops them after a failure. */
  files?: readonly ArrivedFile[]
  /** In the transaction that stores the notes, in the order of their list: what has to be known with them. */
  alsoStore?(notes: readonly StoredNote[]): void
}

/** What every import works with. */
export interface Filing {
  services: Services
  library: Library
  attachments: Attachments
}

interface FiledNotes extends ImportBatchResult {
  stored: StoredNote[]
}

/** More would hold up everybody else. */
const indexedAtOnce = 100

/**
 * Where every import ends: folders are made or used again, pictures become files of their notes, and all notes are
 * stored in one transaction, in the order of the list. Afterwards the others hear of it.
 */
export async function fileNotes(
  { services, library, attachments }: Filing,
  user: SignedInUser,
  space: Thing,
  notes: readonly ArrivingNote[],
  target: ImportTarget,
): Promise<FiledNotes> {
  const { access, db, transaction, realtime } = services
  access.requireTransfer(user, space, 'import')
  const pictures = new Map<string, ArrivedFile>()
  try {
    const texts: string[] = []
    for (const note of notes) texts.push(await withoutData(note.content ?? '', pictures, attachments))
    const quick = repeatedly(library)
    const stored = transaction(() => {
      const { db } = quick
      const isAtTop = target.notebookId === spaceValue(space)
      const root = targetFolder(library, user, space, target.notebookId)
      const { parent, ...place } = library.placeFor(user, root, space.workspaceId)
      const files = [...pictures.values(), ...(target.files ?? [])]
      for (const file of files) file.record(user, { workspaceId: place.workspaceId })
      if (target.files) createArrivals(services).arrived(target.files.map(({ id }) => id))
      const fileIds = new Set(files.map(({ id }) => id))
      const first = firstOrder(db, place) - Math.max(notes.length, target.room ?? 0) + 1
      const folders = folderFinder(quick, place)
      const isIndexedLater = notes.length > indexedAtOnce
      const giveFile = db.prepare('UPDATE attachments SET noteId = ? WHERE id = ? AND noteId IS NULL')
      const all = notes.map(({ folders: path = [], folderIcon, below, icon, tags = [], ...note }, index) => {
        const names = namesBelow(path, root, isAtTop ? [] : [target.folder])
        const id = note.id ?? randomUUID()
        const filed = insertNote(quick, user, {
          ...note,
          ...place,
          id,
          isIndexedLater,
          sortOrder: note.sortOrder ?? first + index,
          content: texts[index] ?? '',
          origin: arrivedWith(texts[index] ?? '', fileIds),
          parent: below
            ? noteKey(below)
            : names.reduce(
                (above, name, at) => folders(above, name, at === names.length - 1 ? folderIcon : ''),
                parent,
              ),
        })
        for (const fileId of fileIds.size > 0 ? filesNamedIn(filed.content) : []) {
          if (fileIds.has(fileId)) giveFile.run(id, fileId)
        }
        if (icon) db.prepare('INSERT INTO note_icons (userId, noteId, icon) VALUES (?, ?, ?)').run(user.id, id, icon)
        joinTags(
          db,
          place,
          id,
          tags.map((name) => ({ name, color: '#58a6ff' })),
        )
        return filed
      })
      target.alsoStore?.(all)
      return all
    })
    if (notes.length > indexedAtOnce) {
      indexRest(db).catch((error) => {
        if (db.open) console.error('Search does not know all notes yet:', error)
      })
    }
    tellImported(realtime, space)
    return { ...answerFor(space, stored), stored }
  } catch (error) {
    for (const picture of pictures.values()) await picture.drop()
    throw error
  }
}

function answerFor(space: Thing, stored: readonly StoredNote[]): ImportBatchResult {
  const notebookIds = [...new Set(stored.map(listedFolder))]
  return {
    success: true,
    count: stored.length,
    notebookId: notebookIds[0] ?? '',
    notebookIds,
    notes: stored.map(({ id, version, sortOrder }) => ({ id, version, sortOrder })),
    workspaceId: space.workspaceId,
  }
}

/** For senders who try again when an answer got lost: what they have stored under its id already is there once. */
export async function fileNotesOnce(
  filing: Filing,
  user: SignedInUser,
  space: Thing,
  notes: readonly ArrivingNote[],
  target: ImportTarget,
): Promise<ImportBatchResult> {
  const { services } = filing
  const holders = notes.map(({ id }) => (id ? findNote(services.db, id) : undefined))
  const known = holders.map((note) =>
    note && note.userId === user.id && !note.isTrashed && sameSpace(space, note) ? note : undefined,
  )
  // An id that is taken otherwise gives way to a new one.
  const rest = notes
    .map((note, index) => (holders[index] ? { ...note, id: undefined } : note))
    .filter((_, index) => !known[index])
  const stored =
    rest.length > 0 || notes.length === 0 ? (await fileNotes(filing, user, space, rest, target)).stored : []
  const fresh = stored.values()
  return answerFor(
    space,
    known.flatMap((note) => note ?? fresh.next().value ?? []),
  )
}

/** The folder that an import names, if it is one: notes outside all folders name their space. */
export function targetFolder(
  library: Library,
  user: SignedInUser,
  space: Thing,
  notebookId: string | undefined,
): StoredNotebook | undefined {
  if (!notebookId || notebookId === spaceValue(space)) return undefined
  const folder = library.notebook(user, notebookId, 'write')
  if (!sameSpace(space, folder)) throw crossWorkspace()
  return folder
}

/** An archive of a folder begins with that folder's own name; it is not made again inside itself. */
function namesBelow(
  path: readonly string[],
  root: StoredNotebook | undefined,
  otherwise: readonly string[],
): readonly string[] {
  const names = path.map((name) => name.trim().normalize('NFC')).filter(Boolean)
  if (names.length === 0) return root ? [] : otherwise
  return root && names[0] === root.name.trim() ? names.slice(1) : names
}

/** The folder of that very name, made where it is missing. Folders behind a password are nobody's target unasked. */
function folderFinder(
  { db }: Pick<Services, 'db'>,
  place: Space,
): (parent: NodeKey | null, name: string, icon?: string) => NodeKey {
  const known = new Map<string, NodeKey>()
  const find = db
    .prepare(
      `SELECT id FROM notebooks WHERE ${spaceFilter(place)} AND isDeleted = 0 AND passwordHash IS NULL
         AND treeParent IS ? AND name = ?`,
    )
    .pluck()
  return (parent: NodeKey | null, name: string, icon = ''): NodeKey => {
    const key = `${parent}/${name}`
    const folder =
      known.get(key) ??
      notebookKey(
        (find.get(spaceValue(place), parent, name) as string | undefined) ??
          insertNotebook(db, place, { name, icon, parent }),
      )
    known.set(key, folder)
    return folder
  }
}

const pictureData = /data:image\/[a-z+.-]+;base64,([A-Za-z0-9+/]+={0,2})/gi

/** A single photo as text would make a note too large to be edited. */
async function withoutData(
  text: string,
  pictures: Map<string, ArrivedFile>,
  attachments: Attachments,
): Promise<string> {
  if (!text.includes('data:image/')) return text
  for (const [, data = ''] of text.matchAll(pictureData)) {
    if (pictures.has(data)) continue
    const bytes = Buffer.from(data, 'base64')
    const mimeType = mediaTypeOf(bytes.toString('latin1', 0, 512))
    if (!mimeType?.startsWith('image/')) continue
    const filename = `image-${pictures.size + 1}.${mediaEnding(mimeType)}`
    pictures.set(data, await attachments.arrive(bytes, { filename, mimeType }))
  }
  return text.replace(pictureData, (address, data: string) => {
    const picture = pictures.get(data)
    return picture ? `/api/attachments/${picture.id}` : address
  })
}

/** Whoever may write in the space, as far as imports into it are open. */
export function importSpace({ access }: Pick<Services, 'access'>, user: Asker, workspaceId?: string): Thing {
  const space = access.of('notes').openSpace(user, workspaceId, 'write')
  access.requireTransfer(user, space, 'import')
  return space
}
