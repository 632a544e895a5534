import { type DBSchema, type IDBPDatabase, openDB } from 'idb'
import { isOtherPageOpen, pageId } from './page'
import { unsentStorePrefix } from './storageQuota'

/*
 * Files beside the words of the cellar: a photo that waits for the server with its moment. Their keys begin with that of
 * their thing.
 */

interface KeptFile {
  file: Blob
  keptAt: number
  /** The window that has kept it. */
  page?: string
}

interface FilesSchema extends DBSchema {
  files: { key: string; value: KeptFile }
}

/** Stands in local storage while there may be files, so that words without any needn't ask. */
const filesKey = 'sorna-kept-files'
/** A file is kept before the words that name it. One that still has none by then never gets any. */
const maxOrphanAge = 86_400_000
/** By then, the words that name it are there, and known to all windows. */
const namingTime = 60_000
let opening: Promise<IDBPDatabase<FilesSchema>> | null = null

/** false: the device has no room. */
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
  const things = new Set(
    Object.keys(localStorage)
      .filter((key) => key.startsWith(unsentStorePrefix))
      .map(thingOf),
  )
  for (const key of await db.getAllKeys('files')) {
    if (things.has(thingOf(key))) continue
    const kept = await db.get('files', key)
    if (kept && Date.now() - kept.keptAt > maxOrphanAge) await db.delete('files', key)
  }
}

const thingOf = (key: string) => key.slice(0, key.lastIndexOf(':') + 1)

export async function readUnsentFile(key: string): Promise<Blob | null> {
  const db = await openFiles()
  return (await db.get('files', key))?.file ?? null
}

export async function dropUnsentFiles(thing: string): Promise<void> {
  try {
    if (localStorage.getItem(filesKey) === null) return
    const db = await openFiles()
    const { store, done } = db.transaction('files', 'readwrite')
    const range = IDBKeyRange.bound(thing, `${thing}\uffff`)
    for (let cursor = await store.openCursor(range); cursor; cursor = await cursor.continue()) {
      if (!isBeingNamed(cursor.value)) await cursor.delete()
    }
    await done
    if ((await db.count('files')) === 0) localStorage.removeItem(filesKey)
  } catch {
    // Without their words, they go at a later start.
  }
}

/** Another window has just kept it, and is about to write the words that name it. */
const isBeingNamed = ({ page, keptAt }: KeptFile) => isOtherPageOpen(page) && Date.now() - keptAt < namingTime
