import { isOtherPageOpen, pageId } from './page'
import { getOfflineScope } from './scope'
import { removeKey, storeText, unsentStorePrefix } from './storageQuota'
import { dropUnsentFiles, keepUnsentFile, readUnsentFile } from './unsentFiles'

/*
 * "Keep this on the device": where every feature puts words that the server hasn't got. A record is what one window has
 * written about one thing, so that windows never write over each other. It is in local storage before `keep` returns,
 * and a moment later where it outlives the browser's death.
 *
 *   const shelf = openUnsentStore<Draft>('moments')   // one for each kind of thing; of whoever is signed in
 *   shelf.keep(id, draft)                       // with every key; false: the device is full, so say it
 *   shelf.listLeft(id)                          // what windows left that are no longer open
 *   shelf.takeOver(record)                      // offered again: it is this window's now
 *   shelf.drop(id)                              // once the words are on the server
 *   await shelf.keepFile(id, fileId, photo)     // before the words that name it
 *
 * What was left is taken over where somebody looks at the thing again, not at the start: they may look in another window.
 * What must not be sent twice at once is sent `withWindowLock(name, work)`, after `await recovered`: by then local storage holds
 * again what it had lost when the browser died. `onPageGone` tells when another window has left something,
 * `onSendOpportunity` also when the line is back, and `classifyFailure(error)` whether to wait or to tell. A thing that goes to the
 * server carries a key, kept with its words, by which the server knows it again.
 */

/** `Words`: whatever JSON can hold. */
export interface UnsentRecord<T> {
  id: string
  words: T
  /** The window that wrote them. */
  page: string
  keptAt: number
}

export interface UnsentStore<T> {
  /** This window's words of the thing, in place of its former ones. `false`: the device has no room, those stay. */
  keep(id: string, words: T): boolean
  /** What this window has kept of the thing. */
  read(id: string): T | null
  /** What all windows have kept, the oldest first. */
  list(id?: string): UnsentRecord<T>[]
  /** Only what no open window looks after: whoever comes next sends it, or offers it. */
  listLeft(id?: string): UnsentRecord<T>[]
  /** A record that was left is this window's from here on. `false`: it stays, since this window has words of its own. */
  takeOver(record: UnsentRecord<T>): boolean
  /** To be called once the words are elsewhere. Without a record, this window's own go. */
  drop(id: string, record?: UnsentRecord<T>): void

  /** Pictures and other files that belong to the thing go with its last record. Keep the file first, then the words. */
  keepFile(id: string, name: string, file: Blob): Promise<boolean>
  readFile(id: string, name: string): Promise<Blob | null>
}

const read = new Map<string, { raw: string; record: unknown }>()

/** `name`: one for each kind of thing. `scope`: for work that may outlive the session in which it began. */
export function openUnsentStore<T>(name: string, scope: () => string = getOfflineScope): UnsentStore<T> {
  const prefix = () => `${unsentStorePrefix}${name}:${scope()}:`
  const thing = (id: string) => `${prefix()}${encodeURIComponent(id)}:`

  function readKey(key: string): UnsentRecord<T> | null {
    const raw = localStorage.getItem(key)
    if (raw === null) return null
    const known = read.get(key)
    if (known?.raw === raw) return known.record as UnsentRecord<T>
    const [id = '', page = ''] = key.slice(prefix().length).split(':')
    const record = { ...JSON.parse(raw), id: decodeURIComponent(id), page } as UnsentRecord<T>
    read.set(key, { raw, record })
    return record
  }

  function list(id?: string): UnsentRecord<T>[] {
    const start = id === undefined ? prefix() : thing(id)
    try {
      const keys = Object.keys(localStorage).filter((key) => key.startsWith(start))
      return keys
        .flatMap((key) => {
          try {
            return readKey(key) ?? []
          } catch {
            return [] // Not ours: whoever wrote it may still read it.
          }
        })
        .sort((a, b) => a.keptAt - b.keptAt)
    } catch {
      return [] // Unavailable storage holds none.
    }
  }

  const isLeft = ({ page }: UnsentRecord<T>) => page !== pageId && !isOtherPageOpen(page)

  function keep(id: string, words: T, keptAt = Date.now()): boolean {
    try {
      storeText(thing(id) + pageId, JSON.stringify({ words, keptAt }))
      return true
    } catch (error) {
      console.error(`[offline] ${name}: no room`, error)
      return false
    }
  }

  function remove(id: string, page: string): void {
    const key = thing(id) + page
    removeKey(key)
    read.delete(key)
  }

  return {
    keep,
    read: (id) => list(id).find(({ page }) => page === pageId)?.words ?? null,
    list,
    listLeft: (id) => list(id).filter(isLeft),
    takeOver(record) {
      if (record.page === pageId) return true
      if (localStorage.getItem(thing(record.id) + pageId) !== null) return false
      if (!keep(record.id, record.words, record.keptAt)) return false
      remove(record.id, record.page)
      return true
    },
    drop(id, record) {
      remove(id, record?.page ?? pageId)
      if (list(id).length === 0) void dropUnsentFiles(thing(id))
    },
    keepFile: (id, file, blob) => keepUnsentFile(thing(id) + file, blob),
    readFile: (id, file) => readUnsentFile(thing(id) + file),
  }
}
