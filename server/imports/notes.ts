import { createHash, randomUUID } from 'node:crypto'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { ImportBatchResult } from '@/api/importBatches'
import type { ConvertedText } from '@/content/conversionJobs'
import { fitsNote } from '@/content/noteLimits'
import { listPictureData, replacePictureData } from '@/lib/pictureData'
import { createArrivals } from '../files/arrivingFiles'
import type { ArrivedFile, Attachments } from '../files/attachments'
import { filesNamedIn, inheritedFilesFrom } from '../files/fileUses'
import { mediaEnding, mediaTypeOf } from '../files/mediaType'
import type { StoredNotebook } from '../notes/folderFields'
import { insertNotebook } from '../notes/folders'
import { crossWorkspace, type Library } from '../notes/library'
import { findNoteHead, firstOrder, insertNote, type NoteFields, type NoteHead } from '../notes/notes'
import { indexRest } from '../notes/searchIndex'
import { addTagsByName } from '../notes/tags'
import {
  findPlaced,
  isSameSpace,
  listedFolder,
  maxDepth,
  notebookKey,
  noteKey,
  pathOf,
  spaceFilter,
  spaceValue,
} from '../notes/tree'
import type { Services } from '../services'
import type { NodeKey, Principal, Resource, SignedInUser, Space } from '../types'
import { notifyImported } from './notifyImported'
import { confirmProvisional, markProvisional, rollBackProvisional } from './provisionalRecords'
import { withStatementCache } from './statementCache'
import { textTooLong } from './textLimit'

/** A note from elsewhere. Pictures may stand in its text as data. */
export interface ArrivingNote extends Omit<NoteFields, 'notebookId'> {
  /** In place of a text at hand: of thousands, each is read when its turn comes. */
  text?: () => Promise<ConvertedText>
  /** Folder names from the top; none: it lies in the target itself. */
  folders?: string[]
  /** For the last of them, where it is new. */
  folderIcon?: string
  /** Where other notes of the list name it already. */
  id?: string
  /** The note before it in the list that it hangs on; its folders don't count then. */
  below?: string
  icon?: string
  tags?: string[]
}

interface ImportTarget {
  /** Everything goes below this folder; with the space's own id, to its top. */
  notebookId?: string
  /** Where notes go that come without a folder, when there is no target either. */
  folder: string
  /** So many notes come in all, in lists of their own: they are to stand below one another. */
  room?: number
  /** What the notes show, on the disk already and expected there. The caller drops them after a failure. */
  files?: ArrivedFile[]
  /** In the transaction that stores the notes, in the order of their list: what has to be known with them. */
  alsoStore?(notes: readonly NoteHead[]): void
}

/** What every import works with. */
export interface ImportContext {
  services: Services
  library: Library
  attachments: Attachments
}

interface FiledNotes extends ImportBatchResult {
  stored: NoteHead[]
}

/** With its pictures as files. */
type ReadText = Pick<NoteFields, 'content' | 'contentText' | 'contentFormat'> & { content: string }

/** More would hold up everybody else. */
const maxIndexedAtOnce = 100
const maxAtOnce = 100
const maxFilesAtOnce = 500
/** Each note may have a path of its own, and tags that nobody else has. */
const maxNamesAtOnce = 1000
/** Nobody gives a note more. */
const maxTags = 1000
/** Pictures in the texts of one import; the others stay where they are. */
const maxPictures = 20_000
const maxCharactersAtOnce = 8 * 2 ** 20
/** The last list of each account that is being stored. */
const underWay = new Map<string, Promise<unknown>>()

/**
 * Where every import ends: folders are made or used again, pictures become files of their notes, and the notes are stored
 * in the order of the list: all of them, or none. Long lists are stored in portions, between which everybody else gets
 * their turn. Afterwards the others hear of it.
 */
export async function storeImportedNotes(
  { services, library, attachments }: ImportContext,
  user: SignedInUser,
  space: Resource,
  notes: readonly ArrivingNote[],
  target: ImportTarget,
): Promise<FiledNotes> {
  const { access, db, transaction, turns, realtime } = services
  access.requireTransfer(user, space, 'import')
  const pictures = new Map<string, ArrivedFile>()
  const stored: NoteHead[] = []
  /** What the portions so far have brought. */
  const onTrial: string[] = []
  const isIndexedLater = notes.length > maxIndexedAtOnce
  try {
    const fileIds = new Set(target.files?.map(({ id }) => id))
    const quick = withStatementCache(library)
    let first = 0
    /** Read for a portion that it was too long for. */
    let ahead: ReadText | undefined

    /** The texts of the next portion. Their pictures are on the disk by then. */
    async function readPortion(from: number): Promise<ReadText[]> {
      const texts: ReadText[] = []
      let size = 0
      let names = 0
      for (const note of notes.slice(from, from + maxAtOnce)) {
        const { content = '', contentText, contentFormat } = ahead ?? (await note.text?.()) ?? note
        ahead = { content: await withoutData(content, pictures, attachments), contentText, contentFormat }
        if (!fitsNote(ahead.content)) throw textTooLong(note.title)
        size += ahead.content.length
        names += (note.folders?.length ?? 0) + (note.tags?.length ?? 0)
        if (texts.length > 0 && (size > maxCharactersAtOnce || names > maxNamesAtOnce)) return texts
        texts.push(ahead)
        ahead = undefined
      }
      return texts
    }

    function storePortion(from: number, texts: readonly ReadText[], files: readonly ArrivedFile[]) {
      const to = from + texts.length
      const { db } = quick
      const made: string[] = []
      const isAtTop = target.notebookId === spaceValue(space)
      const root = targetFolder(library, user, space, target.notebookId)
      const { parent, ...place } = library.placeFor(user, root, space.workspaceId)
      // The notes stand a level below the last folder.
      const room = Math.max(0, maxDepth - pathOf(db, parent).length)
      made.push(...recordFiles(files, place))
      if (from === 0) {
        first = firstOrder(db, place) - Math.max(notes.length, target.room ?? 0) + 1
      }
      const isOpen = (node: NodeKey) => library.access.may(user, 'write', { ...place, node })
      const folders = folderFinder(quick, place, isOpen, (folder) => made.push(folder))
      const giveFile = db.prepare('UPDATE attachments SET noteId = ? WHERE id = ? AND noteId IS NULL')
      const filed = notes.slice(from, to).map((arriving, at) => {
        const { folders: path = [], folderIcon, below, icon, tags = [], text: _, ...note } = arriving
        const text = texts[at] as ReadText
        const index = from + at
        const names = joinDeepest(namesBelow(path, root, isAtTop ? [] : [target.folder]), room)
        const id = note.id ?? randomUUID()
        const {
          content: __,
          contentText: ___,
          ...head
        } = insertNote(quick, user, {
          ...note,
          ...text,
          ...place,
          id,
          isIndexedLater,
          sortOrder: note.sortOrder ?? first + index,
          origin: inheritedFilesFrom(text.content, fileIds),
          parent:
            // Somebody may have deleted it since it came.
            below && findPlaced(db, noteKey(below))?.isTrashed === 0
              ? noteKey(below)
              : names.reduce(
                  (above, name, at) => folders(above, name, at === names.length - 1 ? folderIcon : ''),
                  parent,
                ),
        })
        for (const fileId of fileIds.size > 0 ? filesNamedIn(text.content) : []) {
          if (fileIds.has(fileId)) giveFile.run(id, fileId)
        }
        if (icon) db.prepare('INSERT INTO note_icons (userId, noteId, icon) VALUES (?, ?, ?)').run(user.id, id, icon)
        addTagsByName(
          db,
          place,
          id,
          tags.slice(0, maxTags).map((name) => ({ name, color: '#58a6ff' })),
        )
        made.push(noteKey(id))
        return head
      })
      if (to < notes.length) markProvisional(db, made)
      else {
        target.alsoStore?.([...stored, ...filed])
        if (onTrial.length > 0) confirmProvisional(db, onTrial)
      }
      return { filed, made }
    }

    function recordFiles(files: readonly ArrivedFile[], { workspaceId }: Pick<Space, 'workspaceId'>): string[] {
      for (const file of files) file.record(user, { workspaceId })
      createArrivals(services).arrived(files.map(({ id }) => id))
      return files.map(({ id }) => `file:${id}`)
    }

    /** More files than one portion takes. */
    async function storeEarly(files: readonly ArrivedFile[]): Promise<void> {
      await turns.inPortions(user.id, files, (portion) => {
        const made = transaction(() => {
          const root = targetFolder(library, user, space, target.notebookId)
          const things = recordFiles(portion, library.placeFor(user, root, space.workspaceId))
          markProvisional(db, things)
          return things
        })
        onTrial.push(...made)
      })
    }

    do {
      const from = stored.length
      const known = pictures.size
      const texts = await readPortion(from)
      const fresh = [...(from === 0 ? (target.files ?? []) : []), ...[...pictures.values()].slice(known)]
      for (const { id } of fresh) fileIds.add(id)
      const isMuch = fresh.length > maxFilesAtOnce
      if (isMuch) await storeEarly(fresh)
      const store = () => transaction(() => storePortion(from, texts, isMuch ? [] : fresh))
      const { filed, made } = from === 0 ? store() : await turns.inTurn(user.id, store)
      stored.push(...filed)
      onTrial.push(...made)
    } while (stored.length < notes.length)
  } catch (error) {
    if (onTrial.length > 0) {
      await rollBackProvisional(services, user, onTrial)
      notifyImported(realtime, space)
    }
    const known = new Set(onTrial)
    for (const picture of pictures.values()) if (!known.has(`file:${picture.id}`)) await picture.drop()
    throw error
  }
  if (isIndexedLater) {
    indexRest(db).catch((error) => {
      if (db.open) console.error('Search does not know all notes yet:', error)
    })
  }
  notifyImported(realtime, space)
  return { ...answerFor(space, stored), stored }
}

function answerFor(space: Resource, stored: readonly NoteHead[]): ImportBatchResult {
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

/**
 * For senders who try again when an answer got lost: what they have stored under its id already is there once. A list that
 * is still being stored is waited for.
 */
export function storeImportedNotesOnce(
  filing: ImportContext,
  user: SignedInUser,
  space: Resource,
  notes: readonly ArrivingNote[],
  target: ImportTarget,
): Promise<ImportBatchResult> {
  const before = underWay.get(user.id)?.catch(() => {}) // told to whoever sent it
  const own = fileMissing()
  underWay.set(user.id, own)
  const forget = () => {
    if (underWay.get(user.id) === own) underWay.delete(user.id)
  }
  own.then(forget, forget)
  return own

  async function fileMissing(): Promise<ImportBatchResult> {
    await before
    const { db } = withStatementCache(filing.services)
    const holders: (NoteHead | undefined)[] = []
    for (const { id } of notes) {
      holders.push(id ? findNoteHead(db, id) : undefined)
      if (holders.length % 500 === 0) await nextTurn()
    }
    const known = holders.map((note) =>
      note && note.userId === user.id && !note.isTrashed && isSameSpace(space, note) ? note : undefined,
    )
    // An id that is taken otherwise gives way to a new one.
    const rest = notes
      .map((note, index) => (holders[index] ? { ...note, id: undefined } : note))
      .filter((_, index) => !known[index])
    const stored =
      rest.length > 0 || notes.length === 0 ? (await storeImportedNotes(filing, user, space, rest, target)).stored : []
    const fresh = stored.values()
    return answerFor(
      space,
      known.flatMap((note) => note ?? fresh.next().value ?? []),
    )
  }
}

/** The folder that an import names, if it is one: notes outside all folders name their space. */
export function targetFolder(
  library: Library,
  user: SignedInUser,
  space: Resource,
  notebookId: string | undefined,
): StoredNotebook | undefined {
  if (!notebookId || notebookId === spaceValue(space)) return undefined
  const folder = library.notebook(user, notebookId, 'write')
  if (!isSameSpace(space, folder)) throw crossWorkspace()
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

/** What lies deeper than folders can is joined into the last name. */
function joinDeepest(names: readonly string[], room: number): readonly string[] {
  if (names.length <= room) return names
  return room === 0 ? [] : [...names.slice(0, room - 1), names.slice(room - 1).join(' / ')]
}

/**
 * The folder of that very name, made where it is missing, or closed to the user. Folders behind a password are nobody's
 * target unasked.
 */
function folderFinder(
  { db }: Pick<Services, 'db'>,
  place: Space,
  isOpen: (folder: NodeKey) => boolean,
  onMade: (folder: NodeKey) => void,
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
    const folder = known.get(key) ?? foundFolder(parent, name) ?? newFolder(parent, name, icon)
    known.set(key, folder)
    return folder
  }

  function foundFolder(parent: NodeKey | null, name: string): NodeKey | undefined {
    const ids = find.all(spaceValue(place), parent, name) as string[]
    return ids.map(notebookKey).find(isOpen)
  }

  function newFolder(parent: NodeKey | null, name: string, icon: string): NodeKey {
    const folder = notebookKey(insertNotebook(db, place, { name, icon, parent }))
    onMade(folder)
    return folder
  }
}

/** A single photo as text would make a note too large to be edited. */
async function withoutData(
  text: string,
  pictures: Map<string, ArrivedFile>,
  attachments: Attachments,
): Promise<string> {
  if (!text.includes('data:image/')) return text
  for (const { data } of listPictureData(text)) {
    if (pictures.size >= maxPictures) break
    const key = fingerprint(data)
    if (pictures.has(key)) continue
    const bytes = Buffer.from(data, 'base64')
    const mimeType = mediaTypeOf(bytes.toString('latin1', 0, 512))
    if (!mimeType?.startsWith('image/')) continue
    const filename = `image-${pictures.size + 1}.${mediaEnding(mimeType)}`
    pictures.set(key, await attachments.arrive(bytes, { filename, mimeType }))
  }
  return replacePictureData(text, ({ data }) => {
    const picture = pictures.get(fingerprint(data))
    return picture && `/api/attachments/${picture.id}`
  })
}

/** The data itself would keep all texts in memory that have pictures. */
const fingerprint = (data: string) => createHash('sha256').update(data).digest('base64')

/** Whoever may write in the space, as far as imports into it are open. */
export function requireImportSpace(
  { access }: Pick<Services, 'access'>,
  user: Principal,
  workspaceId?: string,
): Resource {
  const space = access.of('notes').openSpace(user, workspaceId, 'write')
  access.requireTransfer(user, space, 'import')
  return space
}
