/*
 * Opens and shares one IndexedDB connection for the selected user and gives the other store
 * modules their ways to reach it. `setCurrentUser` sets the module-wide `selected`, and the first
 * `getLocalDb` after that fills `opening`, which later callers reuse until the user, the server or
 * the connection changes. Operations that may fail quietly go through `runWithFallback`, while
 * `requireLocalDb` rejects instead.
 */
import { type DBSchema, type IDBPDatabase, openDB } from 'idb'
import type { Notebook, Tag } from '@/api/records'
import type { LocalNote } from '@/api/services'
import { t } from '@/i18n'
import { type Account, getServerScope } from '../device/scope'

export interface OfflineAttachment {
  id: string
  noteId: string
  filename: string
  mimeType: string
  size: number
  blob: Blob
  /** When the file was stored or last shown: the oldest is deleted first. */
  cachedAt: number
}

/**
 * Describes a queued file without its content. A job has its own store but the same key as the
 * attachment, so the two can be matched by `id`.
 */
export interface OfflineAttachmentJob extends Omit<OfflineAttachment, 'blob' | 'cachedAt'> {
  queuedAt: number
  retryCount: number
  lastAttemptAt?: number
  lastError?: string
}

export interface LocalSchema extends DBSchema {
  notebooks: { key: string; value: Notebook; indexes: { 'by-parent': string; 'by-updated': string } }
  notes: {
    key: string
    value: LocalNote
    indexes: { 'by-notebook': string; 'by-updated': string; 'by-trashed': number }
  }
  tags: { key: string; value: Tag }
  offlineAttachments: {
    key: string
    value: OfflineAttachment
    indexes: { 'by-note': string; 'by-cached': number }
  }
  offlineAttachmentJobs: {
    key: string
    value: OfflineAttachmentJob
    indexes: { 'by-note': string; 'by-queued': number }
  }
  /**
   * Holds values of unrelated shapes under string keys, so every reader must cast `value` itself.
   * Workspace listings live here too, under keys with their own prefix.
   */
  meta: { key: string; value: { key: string; value: unknown; updatedAt: number } }
}

export type LocalDb = IDBPDatabase<LocalSchema>

/**
 * The browser runs `upgrade` only when this number is higher than the version on the device, so a
 * new store or index also needs a higher number.
 */
const version = 2
const batchSize = 200
let selected: { userId: string; name: string } | null = null
let opening: Promise<LocalDb> | null = null

/** Replaces characters that aren't allowed in database names. */
export const namePart = (value: string) => (value || 'unknown').replace(/[^A-Za-z0-9_-]/g, '_').slice(0, 120)

/**
 * Unusual characters become underscores: user `a@b` gives a name that ends in `-a_b`.
 */
export const localDbName = ({ server, userId }: Account) => `sorna-cache-v2-${namePart(server)}-${namePart(userId)}`

/** Prefix of the databases of collaboratively edited notes; the note id follows. */
export const documentDbPrefix = ({ server, userId }: Account) => `sorna-y-v2-${namePart(server)}-${namePart(userId)}-`

export const isReady = () => selected !== null

export const getCurrentUserId = () => selected?.userId ?? null

/** Selects the database of this user on the current server; null selects none. */
export function setCurrentUser(userId: string | null): void {
  const name = userId && localDbName({ server: getServerScope(), userId })
  // The name is compared as well, because the same user on another server needs another database.
  if (userId === getCurrentUserId() && (selected?.name ?? null) === name) return
  // Closing waits for an open that is still under way. Its failure is ignored here because
  // `openLocalDb` has already logged it.
  opening?.then((db) => db.close()).catch(() => {})
  opening = null
  selected = userId && name ? { userId, name } : null
}

/** The open database, or null while no user is selected. A failed open stays failed for this selection. */
export async function getLocalDb(): Promise<LocalDb | null> {
  if (!selected) return null
  // The promise is stored, not the database, so that calls made while it is opening share one
  // connection.
  opening ??= openLocalDb(selected.name)
  return opening
}

export function openLocalDb(name: string): Promise<LocalDb> {
  // Clears the shared promise only if it is still this one. A late event from an old connection
  // must not discard the connection of a newly selected user.
  function resetOpening(): void {
    if (opening === opened) opening = null
  }
  const opened: Promise<LocalDb> = openDB<LocalSchema>(name, version, {
    upgrade(db) {
      // Creating a store that exists throws and aborts the upgrade. Indexes are created only along
      // with their store, so a new index on an existing store needs a step of its own.
      const has = (store: Parameters<typeof db.createObjectStore>[0]) => db.objectStoreNames.contains(store)
      if (!has('notebooks')) {
        const store = db.createObjectStore('notebooks', { keyPath: 'id' })
        store.createIndex('by-parent', 'parentId')
        store.createIndex('by-updated', 'updatedAt')
      }
      if (!has('notes')) {
        const store = db.createObjectStore('notes', { keyPath: 'id' })
        store.createIndex('by-notebook', 'notebookId')
        store.createIndex('by-updated', 'updatedAt')
        store.createIndex('by-trashed', 'isTrashed')
      }
      if (!has('tags')) db.createObjectStore('tags', { keyPath: 'id' })
      if (!has('offlineAttachments')) {
        const store = db.createObjectStore('offlineAttachments', { keyPath: 'id' })
        store.createIndex('by-note', 'noteId')
        store.createIndex('by-cached', 'cachedAt')
      }
      if (!has('offlineAttachmentJobs')) {
        const store = db.createObjectStore('offlineAttachmentJobs', { keyPath: 'id' })
        store.createIndex('by-note', 'noteId')
        store.createIndex('by-queued', 'queuedAt')
      }
      if (!has('meta')) db.createObjectStore('meta', { keyPath: 'key' })
    },
    blocked() {
      console.warn('[localStore] db blocked by another tab/version')
    },
    blocking(_current, _blocked, event) {
      console.warn('[localStore] db blocking newer version, will close')
      ;(event.target as IDBDatabase).close()
      resetOpening()
    },
    // The browser closed it, for example when the user cleared the site's data.
    terminated: resetOpening,
  })
  // This only logs. The returned promise still rejects for whoever awaits it.
  opened.catch((error) => console.error('[localStore] openDB failed:', error))
  return opened
}

/**
 * Gives `fallback` both when no user is selected and when the operation fails, so a caller can't
 * tell these cases from an empty result.
 */
export function runWithFallback<T>(name: string, fallback: T, operation: (db: LocalDb) => Promise<T>): Promise<T> {
  return tryLocalStoreOp(
    async () => {
      const db = await getLocalDb()
      return db ? operation(db) : fallback
    },
    fallback,
    name,
  )
}

async function tryLocalStoreOp<T>(operation: () => Promise<T>, fallback: T, name: string): Promise<T> {
  try {
    // Without `await`, a rejected operation would bypass the `catch` below.
    return await operation()
  } catch (error) {
    console.error(`[localStore] ${name} failed:`, error)
    return fallback
  }
}

export async function requireLocalDb(): Promise<LocalDb> {
  const db = await getLocalDb()
  if (!db) throw new Error(t('offline.store.notReady'))
  return db
}

/** Visits records in batches: all texts or files at once may exceed a phone's memory. */
export async function forEachRecord<T extends 'notes' | 'offlineAttachments'>(
  db: LocalDb,
  store: T,
  visit: (record: LocalSchema[T]['value']) => void,
  { after = '', upTo = '\uffff' } = {},
): Promise<void> {
  // With 450 records the batches hold 200, 200 and 50, and the short one ends the loop. After
  // exactly 400 records, one more read returns nothing and ends it.
  for (let last = after; last < upTo; ) {
    // The lower bound is exclusive, so the last record of a batch isn't visited twice. `after`
    // itself is skipped too, while `upTo` is included.
    const rest = IDBKeyRange.bound(last, upTo, true)
    const batch: LocalSchema[T]['value'][] = await db.getAll(store, rest, batchSize)
    for (const record of batch) visit(record)
    last = batch.length < batchSize ? upTo : (batch.at(-1)?.id ?? upTo)
  }
}
