import { announce } from '@/lib/events'
import { forEachRecord, type LocalDb, type OfflineAttachment, runWithFallback } from './db'

/*
 * Files of notes, kept for times without the server. Several notes may show one file: each note has a list of those it
 * needs, and a file stays as long as it stands in one of them.
 */

export type WantedFile = Pick<OfflineAttachment, 'id' | 'noteId' | 'filename' | 'mimeType' | 'size'>

const listsPrefix = 'offlineWorkspaceSync:files:'
/** To the day is exact enough: the browser writes the whole file again for each new time. */
const day = 86_400_000

export const isListOfFiles = (metaKey: string) => metaKey.startsWith(listsPrefix)

export async function measureOfflineAttachments(
  db: LocalDb,
): Promise<{ attachmentCount: number; attachmentBytes: number }> {
  const measured = { attachmentCount: 0, attachmentBytes: 0 }
  await forEachRecord(db, 'offlineAttachments', (file) => {
    measured.attachmentCount += 1
    measured.attachmentBytes += attachmentSize(file)
  })
  return measured
}

const attachmentSize = (file: OfflineAttachment) => file.size || file.blob?.size || 0

export function getOfflineAttachment(id: string): Promise<OfflineAttachment | undefined> {
  return runWithFallback<OfflineAttachment | undefined>('getOfflineAttachment', undefined, (db) =>
    db.get('offlineAttachments', id),
  )
}

export function getOfflineAttachmentsByNote(noteId: string): Promise<OfflineAttachment[]> {
  return runWithFallback<OfflineAttachment[]>('getOfflineAttachmentsByNote', [], async (db) => {
    const ids = ((await db.get('meta', listKey(noteId)))?.value ?? []) as string[]
    const files = await Promise.all(ids.map((id) => db.get('offlineAttachments', id)))
    return files.filter((file) => file !== undefined)
  })
}

const listKey = (noteId: string) => listsPrefix + noteId

export async function markOfflineAttachmentsAccessed(ids: readonly string[]): Promise<void> {
  if (ids.length === 0) return
  await runWithFallback('markOfflineAttachmentsAccessed', undefined, async (db) => {
    const { store, done } = db.transaction('offlineAttachments', 'readwrite')
    async function mark(id: string): Promise<void> {
      const attachment = await store.get(id)
      if (attachment && attachment.cachedAt < Date.now() - day) await store.put({ ...attachment, cachedAt: Date.now() })
    }
    await Promise.all([...ids.map(mark), done])
  })
}

export function isSameFile(cached: OfflineAttachment | undefined, { filename, mimeType, size }: WantedFile): boolean {
  return cached?.filename === filename && cached.mimeType === mimeType && cached.size === size
}

type FileStores = ReturnType<typeof openFileStores>

/** The stores that a note and its files are written to, in one transaction. */
export function openFileStores(db: LocalDb) {
  return db.transaction(['notes', 'meta', 'offlineAttachments', 'offlineAttachmentJobs'], 'readwrite')
}

/** These are the files that the note needs. What isn't here yet waits to be downloaded. */
export async function listFilesOfNote(stores: FileStores, noteId: string, files: readonly WantedFile[]): Promise<void> {
  const meta = stores.objectStore('meta')
  const jobs = stores.objectStore('offlineAttachmentJobs')
  const key = listKey(noteId)
  if (files.length === 0) {
    await meta.delete(key)
    return
  }
  await meta.put({ key, value: files.map(({ id }) => id), updatedAt: Date.now() })
  async function wish(file: WantedFile): Promise<void> {
    if (isSameFile(await stores.objectStore('offlineAttachments').get(file.id), file)) {
      await jobs.delete(file.id)
      return
    }
    const known = await jobs.get(file.id)
    await jobs.put({ queuedAt: Date.now(), retryCount: 0, ...known, ...file })
  }
  await Promise.all(files.map(wish))
}

/** Drops files and waiting downloads that no note needs any more. */
export async function dropUnneededFiles(db: LocalDb): Promise<void> {
  const stores = openFileStores(db)
  const meta = stores.objectStore('meta')
  const files = stores.objectStore('offlineAttachments')
  const jobs = stores.objectStore('offlineAttachmentJobs')
  const [noteIds, lists, fileIds, jobIds] = await Promise.all([
    stores.objectStore('notes').getAllKeys(),
    meta.getAll(allLists()),
    files.getAllKeys(),
    jobs.getAllKeys(),
  ])
  const notes = new Set(noteIds.map(listKey))
  const needed = new Set(lists.flatMap(({ key, value }) => (notes.has(key) ? (value as string[]) : [])))
  const isUnneeded = (id: string) => !needed.has(id)
  const gone = fileIds.filter(isUnneeded)
  await Promise.all([
    ...lists.flatMap(({ key }) => (notes.has(key) ? [] : meta.delete(key))),
    ...gone.map((id) => files.delete(id)),
    ...jobIds.filter(isUnneeded).map((id) => jobs.delete(id)),
    stores.done,
  ])
  notifyOfflineAttachmentsRemoved(gone)
}

/** Pages showing a removed file must let go of its address. */
function notifyOfflineAttachmentsRemoved(ids: string[]): void {
  if (ids.length === 0) return
  announce('sorna:offline-attachments-removed', { ids })
}

const allLists = () => IDBKeyRange.bound(listsPrefix, `${listsPrefix}\uffff`)

/**
 * Frees room with the files that were shown longest ago, as long as that was before `usedBefore`. They wait again, in case
 * there is more room one day, and in turn make nobody leave who was shown later. Takes nothing when even all of them are
 * too small. Gives the bytes that are free now.
 */
export async function evictOfflineAttachmentsToFit(db: LocalDb, bytes: number, usedBefore: number): Promise<number> {
  const stores = db.transaction(['offlineAttachments', 'offlineAttachmentJobs'], 'readwrite')
  const files = stores.objectStore('offlineAttachments')
  const jobs = stores.objectStore('offlineAttachmentJobs')
  const evicted: OfflineAttachment[] = []
  let freed = 0
  let cursor = await files.index('by-cached').openCursor(IDBKeyRange.upperBound(usedBefore, true))
  while (cursor && freed < bytes) {
    freed += attachmentSize(cursor.value)
    evicted.push(cursor.value)
    cursor = await cursor.continue()
  }
  if (freed < bytes) return 0
  function evict({ blob: _, cachedAt, ...file }: OfflineAttachment): (Promise<void> | Promise<string>)[] {
    return [files.delete(file.id), jobs.put({ ...file, queuedAt: cachedAt, retryCount: 0 })]
  }
  await Promise.all([...evicted.flatMap(evict), stores.done])
  notifyOfflineAttachmentsRemoved(evicted.map(({ id }) => id))
  return freed
}
