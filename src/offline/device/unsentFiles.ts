import { type DBSchema, type IDBPDatabase, openDB } from 'idb'
import { isOtherPageOpen, pageId } from './page'
import { unsentStorePrefix } from './storageQuota'

/* Files of records in the unsent store, such as photos of a moment. Their keys begin with the record's key. */

interface KeptFile {
  file: Blob
  keptAt: number
  page?: string
}

interface FilesSchema extends DBSchema {
  files: { key: string; value: KeptFile }
}

/** Set in local storage while there may be files, so that the database isn't opened without need. */
const filesKey = 'sorna-kept-files'
/** A file is stored before the record that refers to it. Without a record after this time (ms), it is deleted. */
const maxOrphanAge = 86_400_000
/** After this time (ms), the record that refers to the file is stored and visible to all windows. */
const maxRecordDelay = 60_000
let opening: Promise<IDBPDatabase<FilesSchema>> | null = null

/** Returns false if the storage is full. */
export async function keepUnsentFile(key: string, file: Blob): Promise<boolean> {
  try {
    localStorage.setItem(filesKey, '1')
    const db = await openFiles()
    const transaction = db.transaction('files', 'readwrite', { durability: 'strict' })
    await Promise.all([transaction.store.put({ file, keptAt: Date.now(), page: pageId }, key), transaction.done])
    return true
  } catch (error) {
    console.error('[offline] file not kept:', error)
    return false
  }
}

function openFiles(): Promise<IDBPDatabase<FilesSchema>> {
  function forget(): void {
    opening = null
  }
  opening ??= openDB<FilesSchema>('sorna-kept-files', 1, {
    upgrade: (db) => void db.createObjectStore('files'),
    terminated: forget,
  }).then(async (db) => {
    await removeOrphans(db)
    return db
  })
  opening.catch(forget)
  return opening
}

async function removeOrphans(db: IDBPDatabase<FilesSchema>): Promise<void> {
  const recordPrefixes = new Set(
    Object.keys(localStorage)
      .filter((key) => key.startsWith(unsentStorePrefix))
      .map(recordPrefixOf),
  )
  for (const key of await db.getAllKeys('files')) {
    if (recordPrefixes.has(recordPrefixOf(key))) continue
    const stored = await db.get('files', key)
    if (stored && Date.now() - stored.keptAt > maxOrphanAge) await db.delete('files', key)
  }
}

const recordPrefixOf = (key: string) => key.slice(0, key.lastIndexOf(':') + 1)

export async function readUnsentFile(key: string): Promise<Blob | null> {
  const db = await openFiles()
  return (await db.get('files', key))?.file ?? null
}

export async function dropUnsentFiles(key: string): Promise<void> {
  try {
    if (localStorage.getItem(filesKey) === null) return
    const db = await openFiles()
    const { store, done } = db.transaction('files', 'readwrite')
    const range = IDBKeyRange.bound(key, `${key}\uffff`)
    for (let cursor = await store.openCursor(range); cursor; cursor = await cursor.continue()) {
      if (!isAwaitingRecord(cursor.value)) await cursor.delete()
    }
    await done
    if ((await db.count('files')) === 0) localStorage.removeItem(filesKey)
  } catch {
    // Files without a record are deleted at a later start.
  }
}

/** Whether another window has just stored the file, and is about to store the record that refers to it. */
const isAwaitingRecord = ({ page, keptAt }: KeptFile) => isOtherPageOpen(page) && Date.now() - keptAt < maxRecordDelay
