import { type DBSchema, type IDBPDatabase, openDB } from 'idb'
import { discoverOtherPages, onPageGone } from './page'

/*
 * Local storage is written at once but reaches the disk late: if the browser itself dies, minutes of text are gone. So
 * what is stored there lies in the browser's database too, where a finished write is on the disk. Everybody reads local
 * storage; at the start it takes over what the database holds of a later time.
 */

interface DiskSchema extends DBSchema {
  texts: { key: string; value: string }
  /** When a key was last written or removed. */
  times: { key: string; value: number }
}

/** The time of the newest write that this local storage knows of. Every write moves it on, whatever the clock does. */
const timeKey = 'sorna-disk-copy-at'
const stores = ['texts', 'times'] as const
const maxRemovalAge = 86_400_000
/** A database that doesn't open keeps nobody from writing. */
const startTimeout = 3000
/** By then, what a window has written while it closed is known to the others. */
const partingDelay = 100

/** What this folder and the cellar keep; local storage holds choices, too. */
const keptKeys =
  /^sorna-(?:draft-|confirmed-draft-|typed-draft-|note-sync-conflicts|offline-queue|offline-id-map|shared-text|kept:)/

const waiting = new Map<string, { text: string | null; time: number }>()
let opening: Promise<IDBPDatabase<DiskSchema>> | null = null
let isWriting = false
/** Of this page's newest write: another window may have stored an earlier time since. */
let lastTime = 0
/** What lies on the disk, while local storage is full. Only this page sees it, and the next one after its start. */
const unplaced = new Map<string, string>()

/** To be called after the same change of local storage. `null`: the key was removed. */
export function copyToDisk(key: string, text: string | null): void {
  const time = Math.max(Date.now(), newestTime() + 1, lastTime + 1)
  lastTime = time
  try {
    localStorage.setItem(timeKey, String(time))
  } catch {
    // Full: the start then takes over what is there already.
  }
  waiting.set(key, { text, time })
  if (!isWriting) void writeWaiting()
}

const newestTime = () => Number(localStorage.getItem(timeKey)) || 0

async function writeWaiting(): Promise<void> {
  isWriting = true
  try {
    while (waiting.size > 0) {
      const db = await openDisk()
      const changes = [...waiting]
      waiting.clear()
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
    // Local storage has it all the same.
    waiting.clear()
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

/** For the few words without which nobody would look for what lies in another database. */
export function keepOnDiskAlone(key: string, text: string): void {
  unplaced.set(key, text)
  copyToDisk(key, text)
}

/** Local storage has found room for it after all. */
export const setPlaced = (key: string) => unplaced.delete(key)

export function dropUnplaced(key: string): void {
  if (unplaced.delete(key)) copyToDisk(key, null)
}

export function readUnplaced(prefix: string): string[] {
  return [...unplaced].flatMap(([key, text]) => (key.startsWith(prefix) ? text : []))
}

let tellRecovered = () => {}

/** Local storage holds all that this device has. For whoever sends words that an earlier visit has left. */
export const recovered = new Promise<void>((resolve) => {
  tellRecovered = resolve
})

/** For a device that begins anew. Local storage is emptied by whoever calls. */
export async function forgetDisk(): Promise<void> {
  waiting.clear()
  const db = await openDisk()
  await Promise.all(stores.map((name) => db.clear(name)))
}

/** Before anybody reads local storage: brings back what it had lost when the browser died. */
export async function recoverFromDisk(): Promise<void> {
  /** What was there when people began to write without having waited any longer. */
  let begun: ReadonlyMap<string, string | null> | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  const patience = new Promise<void>((resolve) => {
    timer = setTimeout(() => {
      begun = new Map(listHeldKeys().map((key) => [key, localStorage.getItem(key)]))
      resolve()
    }, startTimeout)
  })
  const recovery = readNewer().then(async ({ newer, isBehind }) => {
    const isUntouched = ([key]: Copy) => !begun || (begun.get(key) ?? null) === localStorage.getItem(key)
    takeOver(newer.filter(isUntouched))
    // Until now, what local storage lacks would have passed for removed.
    onPageGone(() => setTimeout(() => void catchUp(), partingDelay))
    if (isBehind) await catchUp()
  })
  try {
    await Promise.race([Promise.all([recovery, discoverOtherPages()]), patience])
  } catch (error) {
    console.error('[offline] recovery failed:', error)
  }
  clearTimeout(timer)
  tellRecovered()
}

const listHeldKeys = () => Object.keys(localStorage).filter((key) => keptKeys.test(key))

/**
 * A page that is left in the middle of a write takes that write along: local storage has the words, and nothing else. The
 * next start copies them, or at once whichever window is still open.
 */
async function catchUp(): Promise<void> {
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
  for (const key of new Set([...listHeldKeys(), ...keys])) {
    const text = localStorage.getItem(key)
    if (text !== (copied.get(key) ?? null)) copyToDisk(key, text)
  }
}

type Copy = [key: string, text: string | undefined, time: number]

interface Recovery {
  newer: Copy[]
  /** Asked before this page writes anything: its own writes would hide that an earlier one is missing. */
  isBehind: boolean
}

async function readNewer(): Promise<Recovery> {
  const db = await openDisk()
  const transaction = db.transaction(stores, 'readwrite')
  const [texts, times] = [transaction.objectStore('texts'), transaction.objectStore('times')]
  const [keys, values, kept] = await Promise.all([times.getAllKeys(), times.getAll(), texts.getAllKeys()])
  const known = newestTime()
  const copies = keys.map((key, index): [string, number] => [key, values[index]!])
  const withText = new Set(kept)
  function isForgotten([key, time]: [string, number]): boolean {
    return !withText.has(key) && time <= known && time < Date.now() - maxRemovalAge
  }
  for (const [key] of copies.filter(isForgotten)) void times.delete(key)
  const newer = copies.filter(([, time]) => time > known)
  const read = await Promise.all(newer.map(async ([key, time]): Promise<Copy> => [key, await texts.get(key), time]))
  await transaction.done
  return { newer: read, isBehind: copies.reduce((latest, [, time]) => Math.max(latest, time), 0) < known }
}

function takeOver(newer: readonly Copy[]): void {
  if (newer.length === 0) return
  // What was removed makes room for the rest.
  for (const [key, text] of newer) if (text === undefined) localStorage.removeItem(key)
  for (const [key, text] of newer) {
    if (text === undefined) continue
    try {
      localStorage.setItem(key, text)
    } catch {
      unplaced.set(key, text)
    }
  }
  // What found no room is taken over by a later start.
  if (unplaced.size === 0) {
    localStorage.setItem(timeKey, String(Math.max(newestTime(), ...newer.map(([, , time]) => time))))
  }
}
