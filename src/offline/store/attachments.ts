import { announce } from '@/lib/events'
import { forEachRecord, type LocalDb, type OfflineAttachment, runWithFallback } from './db'

/* Several notes may use one file: each has a list of its files, and a file is kept as long as a list contains it. */

export type WantedFile = Pick<OfflineAttachment, 'id' | 'noteId' | 'filename' | 'mimeType' | 'size'>

const listsPrefix = 'offlineWorkspaceSync:files:'
/** Precision of `cachedAt` (ms): the browser rewrites the whole file for each new value. */
const day = 86_400_000

export const isFileListKey = (metaKey: string) => metaKey.startsWith(listsPrefix)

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
    async function updateAccessTime(id: string): Promise<void> {
      const attachment = await store.get(id)
      if (attachment && attachment.cachedAt < Date.now() - day) await store.put({ ...attachment, cachedAt: Date.now() })
    }
    await Promise.all([...ids.map(updateAccessTime), done])
  })
}

export function isSameFile(cached: OfflineAttachment | undefined, { filename, mimeType, size }: WantedFile): boolean {
  return cached?.filename === filename && cached.mimeType === mimeType && cached.size === size
}

type FileStores = ReturnType<typeof openFileStores>

export function openFileStores(db: LocalDb) {
  return db.transaction(['notes', 'meta', 'offlineAttachments', 'offlineAttachmentJobs'], 'readwrite')
}

/** Stores the list of files that the note needs, and queues the download of missing ones. */
export async function setNoteFiles(stores: FileStores, noteId: string, files: readonly WantedFile[]): Promise<void> {
  const meta = stores.objectStore('meta')
  const jobs = stores.objectStore('offlineAttachmentJobs')
  const key = listKey(noteId)
  if (files.length === 0) {
    await meta.delete(key)
    return
  }
  await meta.put({ key, value: files.map(({ id }) => id), updatedAt: Date.now() })
  async function queueIfMissing(file: WantedFile): Promise<void> {
    if (isSameFile(await stores.objectStore('offlineAttachments').get(file.id), file)) {
      await jobs.delete(file.id)
      return
    }
    const existingJob = await jobs.get(file.id)
    await jobs.put({ queuedAt: Date.now(), retryCount: 0, ...existingJob, ...file })
  }
  await Promise.all(files.map(queueIfMissing))
}

/** Deletes files and queued downloads that no note needs any more. */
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
  const deleted = fileIds.filter(isUnneeded)
  await Promise.all([
    ...lists.flatMap(({ key }) => (notes.has(key) ? [] : meta.delete(key))),
    ...deleted.map((id) => files.delete(id)),
    ...jobIds.filter(isUnneeded).map((id) => jobs.delete(id)),
    stores.done,
  ])
  notifyOfflineAttachmentsRemoved(deleted)
}

/** Notifies pages that show a removed file, so that they release its object URL. */
function notifyOfflineAttachmentsRemoved(ids: string[]): void {
  if (ids.length === 0) return
  announce('sorna:offline-attachments-removed', { ids })
}

const allLists = () => IDBKeyRange.bound(listsPrefix, `${listsPrefix}\uffff`)

/**
 * Deletes the files shown least recently until `bytes` are free, and queues them for download again. Only files last
 * shown before `usedBefore`, and none if that wouldn't free enough. Returns the number of bytes freed.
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
