/*
 * Reads and writes whole notebooks, tags and `meta` values. Most functions go through
 * `runWithFallback`, so a failure is logged and reads return an empty result; `writeMeta` and
 * `readMeta` take an open database and pass errors on.
 */
import type { Notebook, Tag } from '@/api/records'
import { compareNotebooks } from '@/api/spaceListing'
import { type LocalDb, runWithFallback } from './db'

type ListStore = 'notebooks' | 'tags'

export function deleteRecords(storeName: ListStore, ids: readonly string[]): Promise<void> {
  return runWithFallback(storeName === 'notebooks' ? 'deleteNotebook' : 'deleteTag', undefined, async (db) => {
    const { store, done } = db.transaction(storeName, 'readwrite')
    // Waiting for `done` means the promise resolves only after the commit. Ids that aren't stored
    // cause no error.
    await Promise.all([...ids.map((id) => store.delete(id)), done])
  })
}

export const getAllNotebooks = () =>
  runWithFallback<Notebook[]>('getAllNotebooks', [], async (db) =>
    (await db.getAll('notebooks')).sort(compareNotebooks),
  )

export const putNotebooks = (notebooks: readonly Notebook[]) => putAll('notebooks', notebooks, 'putNotebooks')

/**
 * Adds or overwrites by id. Stored records that are missing from `records` stay.
 */
function putAll<T extends ListStore>(
  storeName: T,
  records: readonly (T extends 'notebooks' ? Notebook : Tag)[],
  name: string,
): Promise<void> {
  return runWithFallback<void>(name, undefined, async (db) => {
    const { store, done } = db.transaction(storeName, 'readwrite')
    await Promise.all([...records.map((record) => store.put(record as Notebook & Tag)), done])
  })
}

export const getAllTags = () => runWithFallback<Tag[]>('getAllTags', [], (db) => db.getAll('tags'))

export const putTags = (tags: readonly Tag[]) => putAll('tags', tags, 'putTags')

/**
 * Writes all entries in one transaction with the same time, so either all of them are stored or
 * none.
 */
export async function writeMeta(db: LocalDb, values: Record<string, unknown>): Promise<void> {
  const { store, done } = db.transaction('meta', 'readwrite')
  const updatedAt = Date.now()
  await Promise.all([...Object.entries(values).map(([key, value]) => store.put({ key, value, updatedAt })), done])
}

export const readMeta = async (db: LocalDb, key: string): Promise<unknown> => (await db.get('meta', key))?.value

export function setMeta(values: Record<string, unknown>): Promise<void> {
  return runWithFallback<void>('setMeta', undefined, (db) => writeMeta(db, values))
}

export const getMeta = (key: string) => runWithFallback<unknown>('getMeta', undefined, (db) => readMeta(db, key))
