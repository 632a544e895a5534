import { createHash, randomUUID } from 'node:crypto'
import { setImmediate as yieldToOthers } from 'node:timers/promises'
import type { ImportBatchResult } from '@/api/importBatches'
import type { ConvertedText } from '@/content/conversionJobs'
import { fitsNote } from '@/content/noteLimits'
import { type PictureData, replacePictureData } from '@/lib/pictureData'
import type { Attachments, ReceivedFile } from '../files/attachments'
import { fileIdsIn, inheritedFilesFrom } from '../files/fileUses'
import { mediaExtension, mediaTypeOf } from '../files/mediaType'
import { createPendingFiles } from '../files/pendingFiles'
import type { StoredNotebook } from '../notes/folderFields'
import { insertNotebook } from '../notes/folders'
import { crossWorkspace, type NodeLibrary } from '../notes/nodeLibrary'
import { findNoteHead, firstSortOrder, insertNote, type NoteFields, type NoteHead } from '../notes/notes'
import { indexPendingNotes } from '../notes/searchIndex'
import { addTagsByName } from '../notes/tags'
import {
  clientFolderId,
  findTreeRow,
  isSameSpace,
  maxDepth,
  notebookKey,
  noteKey,
  pathOf,
  spaceFilter,
  spaceIdOf,
} from '../notes/tree'
import type { Services } from '../services'
import type { NodeKey, Principal, Resource, SignedInUser, Space } from '../types'
import { notifyImported } from './notifyImported'
import { listEmbeddedPictures } from './pictureAddresses'
import { confirmProvisional, markProvisional, rollBackProvisional } from './provisionalRecords'
import { withStatementCache } from './statementCache'
import { textTooLong } from './textLimit'

export interface ImportedNote extends Omit<NoteFields, 'notebookId'> {
  /** Reads the text when the note is stored. Use this instead of `content` if all texts may exceed the memory. */
  text?: () => Promise<ConvertedText>
  /** Folder names from the top. Empty: the note goes into the target itself. */
  folders?: string[]
  /** Icon of the last folder, if it is created. */
  folderIcon?: string
  /** For notes that other notes of the list link to. */
  id?: string
  /** Id of the parent note, which has to come earlier in the list. `folders` is ignored then. */
  parentNoteId?: string
  icon?: string
  tags?: string[]
}

interface ImportTarget {
  /** The folder to import into. The id of the space stands for its top level. */
  notebookId?: string
  /** Name of the folder for notes without one, if there is no target. */
  folder: string
  /** Number of notes in this list and all later ones: reserves positions for them in the sort order. */
  remainingCount?: number
  /** The notes' files, from `importFiles`. The caller deletes them after a failure. */
  files?: ReceivedFile[]
  /** Called in the last transaction, with all notes in their order, to store further records. */
  storeRelated?(notes: readonly NoteHead[]): void
}

export interface ImportContext {
  services: Services
  library: NodeLibrary
  attachments: Attachments
}

interface StoredNotes extends ImportBatchResult {
  stored: NoteHead[]
}

/** A text whose embedded pictures were replaced by files. */
type ImportedText = Pick<NoteFields, 'content' | 'contentText' | 'contentFormat'> & { content: string }

// Limits per transaction, so that other requests can run. Names are those of folders and tags.
const maxNotesAtOnce = 100
const maxFilesAtOnce = 500
const maxNamesAtOnce = 1000
const maxCharactersAtOnce = 8 * 2 ** 20
/** Longer imports are added to the search index afterwards. */
const maxIndexedAtOnce = 100
const maxTags = 1000
/** Pictures per import that are converted to files. Others stay embedded. */
const maxPictures = 20_000
const runningImports = new Map<string, Promise<unknown>>()

/**
 * Stores the notes of any import, in the order of the list: all of them or none. Creates missing folders, and converts
 * embedded pictures to files. Long lists are stored in several transactions, so that other requests can run. Notifies
 * other clients at the end.
 */
export async function storeImportedNotes(
  { services, library, attachments }: ImportContext,
  user: SignedInUser,
  space: Resource,
  notes: readonly ImportedNote[],
  target: ImportTarget,
): Promise<StoredNotes> {
  const { access, db, transaction, scheduler } = services
  access.requireTransferEnabled(user, space, 'import')
  const pictures = new Map<string, ReceivedFile>()
  const stored: NoteHead[] = []
  /** Records of the portions so far, which are rolled back after a failure. */
  const provisional: string[] = []
  const isIndexedLater = notes.length > maxIndexedAtOnce
  try {
    const fileIds = new Set(target.files?.map(({ id }) => id))
    const cachedLibrary = withStatementCache(library)
    let topSortOrder = 0
    /** A text that was read already, but didn't fit into the last portion. */
    let pendingText: ImportedText | undefined

    /** Reads the texts of the next portion, and writes their embedded pictures to the disk. */
    async function readPortion(from: number): Promise<ImportedText[]> {
      const texts: ImportedText[] = []
      let size = 0
      let nameCount = 0
      for (const note of notes.slice(from, from + maxNotesAtOnce)) {
        const { content = '', contentText, contentFormat } = pendingText ?? (await note.text?.()) ?? note
        const extracted = await extractPictures({ content, contentFormat }, pictures, attachments)
        pendingText = { content: extracted, contentText, contentFormat }
        if (!fitsNote(pendingText.content)) throw textTooLong(note.title)
        size += pendingText.content.length
        nameCount += (note.folders?.length ?? 0) + (note.tags?.length ?? 0)
        if (texts.length > 0 && (size > maxCharactersAtOnce || nameCount > maxNamesAtOnce)) return texts
        texts.push(pendingText)
        pendingText = undefined
      }
      return texts
    }

    function storePortion(from: number, texts: readonly ImportedText[], files: readonly ReceivedFile[]) {
      const to = from + texts.length
      const { db } = cachedLibrary
      const keys: string[] = []
      const isAtTop = target.notebookId === spaceIdOf(space)
      const root = targetFolder(library, user, space, target.notebookId)
      const { parent, ...location } = library.locationForNewNode(user, root, space.workspaceId)
      // Levels of folders that fit above the notes.
      const levelsLeft = Math.max(0, maxDepth - pathOf(db, parent).length)
      keys.push(...storeFileRecords(files, location))
      if (from === 0) {
        topSortOrder = firstSortOrder(db, location) - Math.max(notes.length, target.remainingCount ?? 0) + 1
      }
      const isWritable = (node: NodeKey) => library.access.may(user, 'write', { ...location, node })
      const ensureFolder = createFolderFinder(cachedLibrary, location, isWritable, (folder) => keys.push(folder))
      const assignFile = db.prepare('UPDATE attachments SET noteId = ? WHERE id = ? AND noteId IS NULL')
      const storedNotes = notes.slice(from, to).map((importedNote, offset) => {
        const { folders: path = [], folderIcon, parentNoteId, icon, tags = [], text: _, ...note } = importedNote
        const text = texts[offset] as ImportedText
        const index = from + offset
        const folderNames = joinDeepest(relativeFolderNames(path, root, isAtTop ? [] : [target.folder]), levelsLeft)
        const id = note.id ?? randomUUID()
        const {
          content: __,
          contentText: ___,
          ...head
        } = insertNote(cachedLibrary, user, {
          ...note,
          ...text,
          ...location,
          id,
          isIndexedLater,
          sortOrder: note.sortOrder ?? topSortOrder + index,
          origin: inheritedFilesFrom(text.content, fileIds),
          parent:
            // The parent may have been deleted since it was stored.
            parentNoteId && findTreeRow(db, noteKey(parentNoteId))?.isTrashed === 0
              ? noteKey(parentNoteId)
              : folderNames.reduce(
                  (parentFolder, name, offset) =>
                    ensureFolder(parentFolder, name, offset === folderNames.length - 1 ? folderIcon : ''),
                  parent,
                ),
        })
        for (const fileId of fileIds.size > 0 ? fileIdsIn(text.content) : []) {
          if (fileIds.has(fileId)) assignFile.run(id, fileId)
        }
        if (icon) db.prepare('INSERT INTO note_icons (userId, noteId, icon) VALUES (?, ?, ?)').run(user.id, id, icon)
        addTagsByName(
          db,
          location,
          id,
          tags.slice(0, maxTags).map((name) => ({ name, color: '#58a6ff' })),
        )
        keys.push(noteKey(id))
        return head
      })
      if (to < notes.length) markProvisional(db, keys)
      else {
        target.storeRelated?.([...stored, ...storedNotes])
        if (provisional.length > 0) confirmProvisional(db, provisional)
      }
      return { storedNotes, keys }
    }

    function storeFileRecords(files: readonly ReceivedFile[], { workspaceId }: Pick<Space, 'workspaceId'>): string[] {
      for (const file of files) file.storeRecord(user, { workspaceId })
      createPendingFiles(services).confirm(files.map(({ id }) => id))
      return files.map(({ id }) => `file:${id}`)
    }

    async function storeFilesFirst(files: readonly ReceivedFile[]): Promise<void> {
      await scheduler.runInPortions(user.id, files, (portion) => {
        const storedKeys = transaction(() => {
          const root = targetFolder(library, user, space, target.notebookId)
          const fileKeys = storeFileRecords(portion, library.locationForNewNode(user, root, space.workspaceId))
          markProvisional(db, fileKeys)
          return fileKeys
        })
        provisional.push(...storedKeys)
      })
    }

    do {
      const from = stored.length
      const known = pictures.size
      const texts = await readPortion(from)
      const newFiles = [...(from === 0 ? (target.files ?? []) : []), ...[...pictures.values()].slice(known)]
      for (const { id } of newFiles) fileIds.add(id)
      const hasManyFiles = newFiles.length > maxFilesAtOnce
      if (hasManyFiles) await storeFilesFirst(newFiles)
      const store = () => transaction(() => storePortion(from, texts, hasManyFiles ? [] : newFiles))
      const { storedNotes, keys } = from === 0 ? store() : await scheduler.runTask(user.id, store)
      stored.push(...storedNotes)
      provisional.push(...keys)
    } while (stored.length < notes.length)
  } catch (error) {
    if (provisional.length > 0) {
      await rollBackProvisional(services, user, provisional)
      notifyImported(services, space)
    }
    const known = new Set(provisional)
    for (const picture of pictures.values()) if (!known.has(`file:${picture.id}`)) await picture.deleteFile()
    throw error
  }
  if (isIndexedLater) {
    indexPendingNotes(db).catch((error) => {
      if (db.open) console.error('Search does not know all notes yet:', error)
    })
  }
  notifyImported(services, space)
  return { ...toResult(space, stored), stored }
}

function toResult(space: Resource, stored: readonly NoteHead[]): ImportBatchResult {
  const notebookIds = [...new Set(stored.map(clientFolderId))]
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
 * Idempotent: for clients that repeat a request after a lost response. Notes that this user has already stored under
 * the same id are skipped. Waits for the user's previous import.
 */
export function storeImportedNotesOnce(
  context: ImportContext,
  user: SignedInUser,
  space: Resource,
  notes: readonly ImportedNote[],
  target: ImportTarget,
): Promise<ImportBatchResult> {
  const previousImport = runningImports.get(user.id)?.catch(() => {}) // Its own request reports the error.
  const currentImport = storeMissing()
  runningImports.set(user.id, currentImport)
  const removeEntry = () => {
    if (runningImports.get(user.id) === currentImport) runningImports.delete(user.id)
  }
  currentImport.then(removeEntry, removeEntry)
  return currentImport

  async function storeMissing(): Promise<ImportBatchResult> {
    await previousImport
    const { db } = withStatementCache(context.services)
    const notesWithId: (NoteHead | undefined)[] = []
    for (const { id } of notes) {
      notesWithId.push(id ? findNoteHead(db, id) : undefined)
      if (notesWithId.length % 500 === 0) await yieldToOthers()
    }
    const alreadyStored = notesWithId.map((note) =>
      note && note.userId === user.id && !note.isTrashed && isSameSpace(space, note) ? note : undefined,
    )
    // Notes whose id is taken by another note get a new one.
    const rest = notes
      .map((note, index) => (notesWithId[index] ? { ...note, id: undefined } : note))
      .filter((_, index) => !alreadyStored[index])
    const stored =
      rest.length > 0 || notes.length === 0 ? (await storeImportedNotes(context, user, space, rest, target)).stored : []
    const newlyStored = stored.values()
    return toResult(
      space,
      alreadyStored.flatMap((note) => note ?? newlyStored.next().value ?? []),
    )
  }
}

/** The folder to import into. undefined: the top level, also if `notebookId` is the id of the space. */
export function targetFolder(
  library: NodeLibrary,
  user: SignedInUser,
  space: Resource,
  notebookId: string | undefined,
): StoredNotebook | undefined {
  if (!notebookId || notebookId === spaceIdOf(space)) return undefined
  const folder = library.notebook(user, notebookId, 'write')
  if (!isSameSpace(space, folder)) throw crossWorkspace()
  return folder
}

/** Archives of a folder begin with its own name, which is left out. `fallback`: for notes without a folder. */
function relativeFolderNames(
  path: readonly string[],
  root: StoredNotebook | undefined,
  fallback: readonly string[],
): readonly string[] {
  const names = path.map((name) => name.trim().normalize('NFC')).filter(Boolean)
  if (names.length === 0) return root ? [] : fallback
  return root && names[0] === root.name.trim() ? names.slice(1) : names
}

/** Joins the names of folders that would be too deep: "a / b / c". */
function joinDeepest(names: readonly string[], levels: number): readonly string[] {
  if (names.length <= levels) return names
  return levels === 0 ? [] : [...names.slice(0, levels - 1), names.slice(levels - 1).join(' / ')]
}

/** Never returns folders that have a password or that the user may not write in. */
function createFolderFinder(
  { db }: Pick<Services, 'db'>,
  space: Space,
  isWritable: (folder: NodeKey) => boolean,
  onCreated: (folder: NodeKey) => void,
): (parent: NodeKey | null, name: string, icon?: string) => NodeKey {
  const cache = new Map<string, NodeKey>()
  const find = db
    .prepare(
      `SELECT id FROM notebooks WHERE ${spaceFilter(space)} AND isDeleted = 0 AND passwordHash IS NULL
         AND treeParent IS ? AND name = ?`,
    )
    .pluck()
  return (parent: NodeKey | null, name: string, icon = ''): NodeKey => {
    const key = `${parent}/${name}`
    const folder = cache.get(key) ?? findFolder(parent, name) ?? createFolder(parent, name, icon)
    cache.set(key, folder)
    return folder
  }

  function findFolder(parent: NodeKey | null, name: string): NodeKey | undefined {
    const ids = find.all(spaceIdOf(space), parent, name) as string[]
    return ids.map(notebookKey).find(isWritable)
  }

  function createFolder(parent: NodeKey | null, name: string, icon: string): NodeKey {
    const folder = notebookKey(insertNotebook(db, space, { name, icon, parent }))
    onCreated(folder)
    return folder
  }
}

/** Replaces pictures in data URLs by files, since a single photo would make the note too large to edit. Code stays. */
async function extractPictures(
  text: Pick<ImportedText, 'content' | 'contentFormat'>,
  pictures: Map<string, ReceivedFile>,
  attachments: Attachments,
): Promise<string> {
  const embedded = await listEmbeddedPictures(text)
  for (const { data } of embedded) {
    if (pictures.size >= maxPictures) break
    const key = fingerprint(data)
    if (pictures.has(key)) continue
    const bytes = Buffer.from(data, 'base64')
    const mimeType = mediaTypeOf(bytes.toString('latin1', 0, 512))
    if (!mimeType?.startsWith('image/')) continue
    const filename = `image-${pictures.size + 1}.${mediaExtension(mimeType)}`
    pictures.set(key, await attachments.receiveContent(bytes, { filename, mimeType }))
  }
  const urlOf = ({ data }: PictureData) => {
    const picture = pictures.get(fingerprint(data))
    return picture && `/api/attachments/${picture.id}`
  }
  return replacePictureData(text.content, urlOf, embedded)
}

/** Identifies a picture. The data itself as a key would keep all texts in memory. */
const fingerprint = (data: string) => createHash('sha256').update(data).digest('base64')

/** The space to import into. Throws if the user may not write there, or if imports are disabled. */
export function requireImportSpace(
  { access }: Pick<Services, 'access'>,
  user: Principal,
  workspaceId?: string,
): Resource {
  const space = access.forFeature('notes').openSpace(user, workspaceId, 'write')
  access.requireTransferEnabled(user, space, 'import')
  return space
}
