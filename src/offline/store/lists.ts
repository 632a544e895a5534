import type { Notebook, Tag } from '@/api/records'
import { requireLocalDb, softly } from './db'

type ListStore = 'notebooks' | 'tags'

const putAll = <S extends ListStore>(storeName: S, records: (S extends 'notebooks' ? Notebook : Tag)[], name: string) =>
  softly<void>(name, undefined, async () => putAllStrictly(storeName, records))

async function putAllStrictly(storeName: ListStore, records: (Notebook | Tag)[]): Promise<void> {
  const { store, done } = (await requireLocalDb()).transaction(storeName, 'readwrite')
  await Promise.all([...records.map((record) => store.put(record as Notebook & Tag)), done])
}

export function deleteAllOf(storeName: ListStore, ids: string[]): Promise<void> {
  return softly(storeName === 'notebooks' ? 'deleteNotebook' : 'deleteTag', undefined, async (db) => {
    const { store, done } = db.transaction(storeName, 'readwrite')
    await Promise.all([...ids.map((id) => store.delete(id)), done])
  })
}

export const getAllNotebooks = () => softly<Notebook[]>('getAllNotebooks', [], (db) => db.getAll('notebooks'))
export const putNotebooks = (notebooks: Notebook[]) => putAll('notebooks', notebooks, 'putNotebooks')
export const deleteNotebook = (id: string) => deleteAllOf('notebooks', [id])

export const getAllTags = () => softly<Tag[]>('getAllTags', [], (db) => db.getAll('tags'))
export const putTags = (tags: Tag[]) => putAll('tags', tags, 'putTags')
export const deleteTag = (id: string) => deleteAllOf('tags', [id])

/** For downloads that must know whether everything was stored. */
export const putCompleteOfflineNotebooks = (notebooks: Notebook[]) => putAllStrictly('notebooks', notebooks)
export const putCompleteOfflineTags = (tags: Tag[]) => putAllStrictly('tags', tags)

export function setMeta(key: string, value: unknown): Promise<void> {
  return softly('setMeta', undefined, async (db) => {
    await db.put('meta', { key, value, updatedAt: Date.now() })
  })
}

export const getMeta = (key: string) =>
  softly<unknown>('getMeta', undefined, async (db) => (await db.get('meta', key))?.value)
