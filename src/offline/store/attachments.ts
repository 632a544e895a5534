import { announce } from '@/lib/events'
import { getLocalDb, type OfflineAttachment, type OfflineAttachmentJob, requireLocalDb, softly } from './db'

/** Pages showing a removed file must let go of its address. */
export function notifyOfflineAttachmentsRemoved(ids: string[]): void {
  if (ids.length === 0) return
  announce('sorna:offline-attachments-removed', { ids })
}

// ---- files ----

export const getOfflineAttachment = (id: string) =>
  softly<OfflineAttachment | undefined>('getOfflineAttachment', undefined, (db) => db.get('offlineAttachments', id))

export const getOfflineAttachmentsByNote = (noteId: string) =>
  softly<OfflineAttachment[]>('getOfflineAttachmentsByNote', [], (db) =>
    db.getAllFromIndex('offlineAttachments', 'by-note', noteId),
  )

export async function putOfflineAttachment(attachment: OfflineAttachment): Promise<void> {
  await (await requireLocalDb()).put('offlineAttachments', attachment)
}

export async function markOfflineAttachmentsAccessed(ids: string[]): Promise<void> {
  if (ids.length === 0) return
  await softly('markOfflineAttachmentsAccessed', undefined, async (db) => {
    const { store, done } = db.transaction('offlineAttachments', 'readwrite')
    const mark = async (id: string) => {
      const attachment = await store.get(id)
      if (attachment) await store.put({ ...attachment, cachedAt: Date.now() })
    }
    await Promise.all([...ids.map(mark), done])
  })
}

/** Deletes the files and tells the pages. */
async function deleteFiles(name: string, pick: () => Promise<string[]>): Promise<string[]> {
  return softly<string[]>(name, [], async (db) => {
    const ids = await pick()
    if (ids.length === 0) return []
    const { store, done } = db.transaction('offlineAttachments', 'readwrite')
    await Promise.all([...ids.map((id) => store.delete(id)), done])
    notifyOfflineAttachmentsRemoved(ids)
    return ids
  })
}

async function fileIdsOfNote(noteId: string): Promise<string[]> {
  return (await getLocalDb())?.getAllKeysFromIndex('offlineAttachments', 'by-note', noteId) ?? []
}

export async function deleteOfflineAttachment(id: string): Promise<void> {
  await deleteFiles('deleteOfflineAttachment', async () => [id])
}

export const deleteOfflineAttachmentsByNote = (noteId: string) =>
  deleteFiles('deleteOfflineAttachmentsByNote', () => fileIdsOfNote(noteId))

/** Deletes the note's cached files that are not among `ids`. */
export const reconcileOfflineAttachments = (noteId: string, ids: Set<string>) =>
  deleteFiles('reconcileOfflineAttachments', async () => (await fileIdsOfNote(noteId)).filter((id) => !ids.has(id)))

// ---- pending downloads: here, failures reach the caller ----

export const getAllOfflineAttachmentJobs = () =>
  softly<OfflineAttachmentJob[]>('getAllOfflineAttachmentJobs', [], (db) =>
    db.getAllFromIndex('offlineAttachmentJobs', 'by-queued'),
  )

export async function putOfflineAttachmentJob(job: OfflineAttachmentJob): Promise<void> {
  await (await requireLocalDb()).put('offlineAttachmentJobs', job)
}

export async function deleteOfflineAttachmentJob(id: string): Promise<void> {
  await (await getLocalDb())?.delete('offlineAttachmentJobs', id)
}

/** Deletes the note's jobs that are not among `ids`. */
export async function reconcileOfflineAttachmentJobs(noteId: string, ids: Set<string>): Promise<string[]> {
  const db = await getLocalDb()
  if (!db) return []
  const { store, done } = db.transaction('offlineAttachmentJobs', 'readwrite')
  const stored = await store.index('by-note').getAllKeys(noteId)
  const removed = stored.filter((id) => !ids.has(id))
  await Promise.all([...removed.map((id) => store.delete(id)), done])
  return removed
}

export const deleteOfflineAttachmentJobsByNote = (noteId: string) => reconcileOfflineAttachmentJobs(noteId, new Set())
