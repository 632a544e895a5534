import { type DBSchema, type IDBPDatabase, openDB } from 'idb'
import { discoverOtherPages, onPageClosed } from './page'

/*
 * Browsers write local storage to the disk with a delay: a crash loses minutes of text. So its texts are also written
 * to IndexedDB, where a completed write is on the disk. At startup, newer values are restored from there.
 */

interface DiskSchema extends DBSchema {
  texts: { key: string; value: string }
  /** When a key was last written or removed. */
  times: { key: string; value: number }
}

/** Key of the newest write's time in this local storage. Every write increases it, even if the clock was set back. */
const timeKey = 'sorna-disk-copy-at'
const stores = ['texts', 'times'] as const
const maxRemovalAge = 86_400_000
/** The application starts after this time (ms) even if the database doesn't open. */
const startTimeout = 3000
/** After this time (ms), other windows see what a closing window has written last. */
const closingDelay = 100

/** Keys that are copied: unsent text and what belongs to it, but no settings. */
const copiedKeys =
  /^sorna-(?:draft-|confirmed-draft-|typed-draft-|note-sync-conflicts|offline-queue|offline-id-map|shared-text|kept:)/

const pendingWrites = new Map<string, { text: string | null; time: number }>()
let opening: Promise<IDBPDatabase<DiskSchema>> | null = null
let isWriting = false
/** Time of this page's newest write: another window may have stored an earlier one since. */
let lastTime = 0
/** Texts that are only in IndexedDB because local storage is full. Other pages see them after their next start. */
const diskOnlyTexts = new Map<string, string>()

/** Call after the same change to local storage. `null`: the key was removed. */
export function copyToDisk(key: string, text: string | null): void {
  const time = Math.max(Date.now(), newestTime() + 1, lastTime + 1)
  lastTime = time
  try {
    localStorage.setItem(timeKey, String(time))
  } catch {
    // Local storage is full: the next start restores the value from IndexedDB.
  }
  pendingWrites.set(key, { text, time })
  if (!isWriting) void writePending()
}

const newestTime = () => Number(localStorage.getItem(timeKey)) || 0

async function writePending(): Promise<void> {
  isWriting = true
  try {
    while (pendingWrites.size > 0) {
      const db = await openDisk()
      const changes = [...pendingWrites]
      pendingWrites.clear()
      const transaction = db.transaction(stores, 'readwrite', { durability: 'strict' })
      const [texts, times] = [transaction.objectStore('texts'), transaction.objectStore('times')]
      const writes = changes.map(async ([key, { text, time }]) => {
        // Another window may have written the key since.
        if (((await times.get(key)) ?? 0) > time) return
        await Promise.all([times.put(time, key), text === null ? texts.delete(key) : texts.put(text, key)])
      })
      await Promise.all([...writes, transaction.done])
    }
  } catch (error) {
    // The values are still in local storage.
    pendingWrites.clear()
    console.error('[offline] write failed:', error)
  } finally {
    isWriting = false
  }
}

function openDisk(): Promise<IDBPDatabase<DiskSchema>> {
  function forget(): void {
    opening = null
  }
  opening ??= openDB<DiskSchema>('sorna-disk-copy', 1, {
    upgrade(db) {
      for (const name of stores) db.createObjectStore(name)
    },
    terminated: forget,
  })
  opening.catch(forget)
  return opening
}

/** Stores a short text in IndexedDB only, when local storage is full. For entries that point to other databases. */
export function keepOnlyOnDisk(key: string, text: string): void {
  diskOnlyTexts.set(key, text)
  copyToDisk(key, text)
}

/** Call when the text could be written to local storage after all. */
export const unmarkDiskOnly = (key: string) => diskOnlyTexts.delete(key)

export function dropDiskOnly(key: string): void {
  if (diskOnlyTexts.delete(key)) copyToDisk(key, null)
}

export function readDiskOnly(prefix: string): string[] {
  return [...diskOnlyTexts].flatMap(([key, text]) => (key.startsWith(prefix) ? text : []))
}

let resolveRecovered = () => {}

/** Resolves when local storage is complete again. Await it before sending text from an earlier session. */
export const recovered = new Promise<void>((resolve) => {
  resolveRecovered = resolve
})

/** Empties the database when the device is reset. The caller clears local storage. */
export async function clearDiskCopy(): Promise<void> {
  pendingWrites.clear()
  const db = await openDisk()
  await Promise.all(stores.map((name) => db.clear(name)))
}

/** Restores what local storage lost when the browser crashed. Call before anything reads local storage. */
export async function recoverFromDisk(): Promise<void> {
  /** Local storage at the time when the start stopped waiting for the database. */
  let initialTexts: ReadonlyMap<string, string | null> | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  const timeout = new Promise<void>((resolve) => {
    timer = setTimeout(() => {
      initialTexts = new Map(listCopiedKeys().map((key) => [key, localStorage.getItem(key)]))
      resolve()
    }, startTimeout)
  })
  const recovery = readNewer().then(async ({ newer, isDatabaseOutdated }) => {
    const isUntouched = ([key]: Entry) => !initialTexts || (initialTexts.get(key) ?? null) === localStorage.getItem(key)
    restoreTexts(newer.filter(isUntouched))
    // Only from here on does a missing key mean that it was removed.
    onPageClosed(() => setTimeout(() => void tryCopyMissing(), closingDelay))
    if (isDatabaseOutdated) await tryCopyMissing()
  })
  try {
    await Promise.race([Promise.all([recovery, discoverOtherPages()]), timeout])
  } catch (error) {
    console.error('[offline] recovery failed:', error)
  }
  clearTimeout(timer)
  resolveRecovered()
}

const listCopiedKeys = () => Object.keys(localStorage).filter((key) => copiedKeys.test(key))

/** Copies texts that a closing page could write only to local storage. Runs in open windows, or at the next start. */
async function tryCopyMissing(): Promise<void> {
  try {
    await copyMissing()
  } catch (error) {
    console.error('[offline] not caught up:', error)
  }
}

async function copyMissing(): Promise<void> {
  const db = await openDisk()
  const [keys, texts] = await Promise.all([db.getAllKeys('texts'), db.getAll('texts')])
  const copied = new Map(keys.map((key, index) => [key, texts[index]]))
  for (const key of new Set([...listCopiedKeys(), ...keys])) {
    const text = localStorage.getItem(key)
    if (text !== (copied.get(key) ?? null)) copyToDisk(key, text)
  }
}

type Entry = [key: string, text: string | undefined, time: number]

interface Recovery {
  newer: Entry[]
  /** Determined before this page writes anything: its own writes would hide that an earlier one is missing. */
  isDatabaseOutdated: boolean
}

async function readNewer(): Promise<Recovery> {
  const db = await openDisk()
  const transaction = db.transaction(stores, 'readwrite')
  const [texts, times] = [transaction.objectStore('texts'), transaction.objectStore('times')]
  const [keys, values, keysWithText] = await Promise.all([times.getAllKeys(), times.getAll(), texts.getAllKeys()])
  const localTime = newestTime()
  const copies = keys.map((key, index): [string, number] => [key, values[index]!])
  const withText = new Set(keysWithText)
  function isExpiredRemoval([key, time]: [string, number]): boolean {
    return !withText.has(key) && time <= localTime && time < Date.now() - maxRemovalAge
  }
  for (const [key] of copies.filter(isExpiredRemoval)) void times.delete(key)
  const newer = copies.filter(([, time]) => time > localTime)
  const read = await Promise.all(newer.map(async ([key, time]): Promise<Entry> => [key, await texts.get(key), time]))
  await transaction.done
  return { newer: read, isDatabaseOutdated: copies.reduce((latest, [, time]) => Math.max(latest, time), 0) < localTime }
}

function restoreTexts(newer: readonly Entry[]): void {
  if (newer.length === 0) return
  // Removals first, to make room for the rest.
  for (const [key, text] of newer) if (text === undefined) localStorage.removeItem(key)
  for (const [key, text] of newer) {
    if (text === undefined) continue
    try {
      localStorage.setItem(key, text)
    } catch {
      diskOnlyTexts.set(key, text)
    }
  }
  // Texts that didn't fit are restored at a later start.
  if (diskOnlyTexts.size === 0) {
    localStorage.setItem(timeKey, String(Math.max(newestTime(), ...newer.map(([, , time]) => time))))
  }
}
