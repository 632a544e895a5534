import { randomUUID } from 'node:crypto'
import type { ImportBatchResult } from '@/api/importBatches'
import type { Asker, Space, Thing } from '../access'
import type { createAttachments } from '../attachments'
import type { SignedInUser } from '../auth'
import { mediaTypeOf } from '../mediaType'
import { insertNotebook, type StoredNotebook } from '../notes/folders'
import { crossWorkspace, type Library, sameSpace } from '../notes/library'
import { firstOrder, insertNote, type NoteFields, type StoredNote } from '../notes/notes'
import { looseFolder, type NodeKey, notebookKey, spaceFilter, spaceValue } from '../notes/tree'
import type { Services } from '../services'

/** A note from elsewhere. Pictures may stand in its text as data. */
export interface ArrivingNote extends Omit<NoteFields, 'notebookId'> {
  /** Folder names from the top; none: it lies in the target itself. */
  folders?: readonly string[]
}

export interface ImportTarget {
  /** Everything goes below this folder. */
  notebookId?: string
  /** Where notes go that come without a folder, when there is no target either. */
  folder: string
}

export interface FiledNotes extends ImportBatchResult {
  stored: StoredNote[]
}

type Attachments = ReturnType<typeof createAttachments>
type Arrived = Awaited<ReturnType<Attachments['arrive']>>

/**
 * Where every import ends: folders are made or used again, pictures become files of their notes, and all notes are
 * stored in one transaction, in the order of the list. Afterwards the others hear of it.
 */
export async function fileNotes(
  { services, library, attachments }: { services: Services; library: Library; attachments: Attachments },
  user: SignedInUser,
  space: Thing,
  notes: readonly ArrivingNote[],
  target: ImportTarget,
): Promise<FiledNotes> {
  const { access, db, transaction, realtime } = services
  access.requireTransfer(user, space, 'import')
  const pictures = new Map<string, Arrived>()
  try {
    const texts: string[] = []
    for (const note of notes) texts.push(await withoutData(note.content ?? '', pictures, attachments))
    const stored = transaction(() => {
      const root = target.notebookId ? library.notebook(user, target.notebookId, 'write') : undefined
      if (root && !sameSpace(space, root)) throw crossWorkspace()
      const { parent, ...place } = library.placeFor(user, root, space.workspaceId)
      for (const picture of pictures.values()) picture.record(user, { workspaceId: place.workspaceId })
      const first = firstOrder(db, place) - notes.length + 1
      const folders = folderFinder(services, place)
      return notes.map(({ folders: path = [], ...note }, index) => {
        const names = namesBelow(path, root, target.folder)
        const id = randomUUID()
        const filed = insertNote(library, user, {
          ...note,
          ...place,
          id,
          sortOrder: note.sortOrder ?? first + index,
          content: texts[index] ?? '',
          parent: names.reduce<NodeKey | null>(folders, parent),
        })
        for (const picture of pictures.values()) {
          if (filed.content.includes(picture.id)) {
            db.prepare('UPDATE attachments SET noteId = ? WHERE id = ? AND noteId IS NULL').run(id, picture.id)
          }
        }
        return filed
      })
    })
    realtime.publishNotesImported(space, 'notes-imported')
    const loose = looseFolder(db, space)
    const notebookIds = [...new Set(stored.map((note) => note.notebookId ?? loose))]
    return {
      success: true,
      count: stored.length,
      notebookId: notebookIds[0] ?? '',
      notebookIds,
      notes: stored.map(({ id, version }) => ({ id, version })),
      workspaceId: space.workspaceId,
      stored,
    }
  } catch (error) {
    for (const picture of pictures.values()) await picture.drop()
    throw error
  }
}

/** An archive of a folder begins with that folder's own name; it is not made again inside itself. */
function namesBelow(path: readonly string[], root: StoredNotebook | undefined, folder: string): readonly string[] {
  const names = path.map((name) => name.trim()).filter(Boolean)
  if (names.length === 0) return root ? [] : [folder]
  return root && names[0] === root.name.trim() ? names.slice(1) : names
}

/** The folder of that very name, made where it is missing. Folders behind a password are nobody's target unasked. */
function folderFinder({ db }: Pick<Services, 'db'>, place: Space) {
  const known = new Map<string, NodeKey>()
  const find = db
    .prepare(
      `SELECT id FROM notebooks WHERE ${spaceFilter(place)} AND isDeleted = 0 AND passwordHash IS NULL
         AND treeParent IS ? AND name = ?`,
    )
    .pluck()
  return (parent: NodeKey | null, name: string): NodeKey => {
    const key = `${parent}/${name}`
    const folder =
      known.get(key) ??
      notebookKey(
        (find.get(spaceValue(place), parent, name) as string | undefined) ??
          insertNotebook(db, place, { name, parent }),
      )
    known.set(key, folder)
    return folder
  }
}

const pictureData = /data:image\/[a-z+.-]+;base64,([A-Za-z0-9+/]+={0,2})/gi

/** A single photo as text would make a note too large to be edited. */
async function withoutData(text: string, pictures: Map<string, Arrived>, attachments: Attachments): Promise<string> {
  if (!text.includes('data:image/')) return text
  for (const [, data = ''] of text.matchAll(pictureData)) {
    if (pictures.has(data)) continue
    const bytes = Buffer.from(data, 'base64')
    const mimeType = mediaTypeOf(bytes.toString('latin1', 0, 512))
    if (!mimeType?.startsWith('image/')) continue
    const ending = mimeType.slice(6).replace('jpeg', 'jpg').replace('svg+xml', 'svg')
    pictures.set(data, await attachments.arrive(bytes, { filename: `image-${pictures.size + 1}.${ending}`, mimeType }))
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
