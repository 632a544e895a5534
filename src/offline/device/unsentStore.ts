import { isOtherPageOpen, pageId } from './page'
import { getOfflineScope } from './scope'
import { removeKey, storeText, unsentStorePrefix } from './storageQuota'
import { dropUnsentFiles, keepUnsentFile, readUnsentFile } from './unsentFiles'

/*
 * The unsent store: content of all features that the server doesn't have yet. Every window has its own record of an
 * item, so that windows never overwrite each other. A record is in local storage before `save` returns, and a moment
 * later in IndexedDB, where it survives a browser crash. Take over orphaned records when the user opens the item again,
 * not at startup: they may open it in another window. To send records only once, `await recovered`, use
 * `withWindowLock`, and store an idempotency key with the content. `onSendOpportunity` says when to send, and
 * `classifyFailure` whether to retry or to notify the user.
 */

/** `T`: any JSON value. `page`: the page that stored it (`page.ts`). */
export interface UnsentRecord<T> {
  id: string
  content: T
  page: string
  savedAt: number
}

export interface UnsentStore<T> {
  /** Stores this window's record of the item. Returns `false` if storage is full; the previous record is kept then. */
  save(id: string, content: T): boolean
  /** This window's record of the item. */
  read(id: string): T | null
  /** The records of all windows, oldest first. */
  list(id?: string): UnsentRecord<T>[]
  /** Orphaned records, whose windows are closed. The caller sends them, or offers them to the user. */
  listOrphaned(id?: string): UnsentRecord<T>[]
  /** Makes an orphaned record this window's own. Returns `false` and changes nothing if this window has one. */
  takeOver(record: UnsentRecord<T>): boolean
  /** Deletes a record, by default this window's own. Call once its content is stored elsewhere. */
  delete(id: string, record?: UnsentRecord<T>): void

  /** Stores a file, which is deleted with the item's last record. Store the file first, then the record. */
  saveFile(id: string, name: string, file: Blob): Promise<boolean>
  readFile(id: string, name: string): Promise<Blob | null>
}

const parsedRecords = new Map<string, { raw: string; record: unknown }>()

/** `name`: unique for each kind of item. `scope`: server and user; fixed for work that continues after sign-out. */
export function openUnsentStore<T>(name: string, scope: () => string = getOfflineScope): UnsentStore<T> {
  const prefix = () => `${unsentStorePrefix}${name}:${scope()}:`
  const itemPrefix = (id: string) => `${prefix()}${encodeURIComponent(id)}:`

  function readKey(key: string): UnsentRecord<T> | null {
    const raw = localStorage.getItem(key)
    if (raw === null) return null
    const cached = parsedRecords.get(key)
    if (cached?.raw === raw) return cached.record as UnsentRecord<T>
    const [id = '', page = ''] = key.slice(prefix().length).split(':')
    // The names in stored records stay, so that later versions can read them.
    const { words: content, keptAt: savedAt } = JSON.parse(raw)
    const record: UnsentRecord<T> = { id: decodeURIComponent(id), content, page, savedAt }
    parsedRecords.set(key, { raw, record })
    return record
  }

  function list(id?: string): UnsentRecord<T>[] {
    const keyPrefix = id === undefined ? prefix() : itemPrefix(id)
    try {
      const keys = Object.keys(localStorage).filter((key) => key.startsWith(keyPrefix))
      return keys
        .flatMap((key) => {
          try {
            return readKey(key) ?? []
          } catch {
            return [] // Kept: the version of the app that wrote it may be able to read it.
          }
        })
        .sort((a, b) => a.savedAt - b.savedAt)
    } catch {
      return [] // The storage is unavailable.
    }
  }

  const isOrphaned = ({ page }: UnsentRecord<T>) => page !== pageId && !isOtherPageOpen(page)

  function save(id: string, content: T, savedAt = Date.now()): boolean {
    try {
      storeText(itemPrefix(id) + pageId, JSON.stringify({ words: content, keptAt: savedAt }))
      return true
    } catch (error) {
      console.error(`[offline] ${name}: storage is full`, error)
      return false
    }
  }

  function remove(id: string, page: string): void {
    const key = itemPrefix(id) + page
    removeKey(key)
    parsedRecords.delete(key)
  }

  return {
    save,
    read: (id) => list(id).find(({ page }) => page === pageId)?.content ?? null,
    list,
    listOrphaned: (id) => list(id).filter(isOrphaned),
    takeOver(record) {
      if (record.page === pageId) return true
      if (localStorage.getItem(itemPrefix(record.id) + pageId) !== null) return false
      if (!save(record.id, record.content, record.savedAt)) return false
      remove(record.id, record.page)
      return true
    },
    delete(id, record) {
      remove(id, record?.page ?? pageId)
      if (list(id).length === 0) void dropUnsentFiles(itemPrefix(id))
    },
    saveFile: (id, fileName, blob) => keepUnsentFile(itemPrefix(id) + fileName, blob),
    readFile: (id, fileName) => readUnsentFile(itemPrefix(id) + fileName),
  }
}
