import { type DBSchema, type IDBPDatabase, openDB } from 'idb'
import * as Y from 'yjs'
import { getServerScope } from '../device/scope'
import { documentDbPrefix, namePart } from '../store/db'

const maxUnmerged = 500

export function buildYjsDatabaseName(noteId: string, userId: string): string {
  return documentDbPrefix({ server: getServerScope(), userId }) + namePart(noteId)
}

/** Whether two documents have a common origin. Merging independent ones would duplicate the text. */
export function haveCommonHistory(doc: Y.Doc, state: Uint8Array): boolean {
  const own = doc.store.clients
  const others = Y.decodeStateVector(Y.encodeStateVectorFromUpdate(state))
  return own.size === 0 || others.size === 0 || [...others.keys()].some((client) => own.has(client))
}

/** The layout is fixed: existing browser databases use it. */
interface CopySchema extends DBSchema {
  updates: { key: number; value: Uint8Array }
  custom: { key: string; value: unknown }
}

/** The local copy of a shared note's document. Every change is stored immediately. */
export class LocalCopy {
  /** Resolves once the document holds what was stored; rejects when the database can't be opened. */
  readonly loaded: Promise<void>
  /** The note's version that this document is at least as new as, and its title then. */
  version = 0
  title = ''
  /** A change couldn't be stored: only the document in memory is complete. */
  isBehind = false
  private db: IDBPDatabase<CopySchema> | null = null
  private stored = 0
  private isClosed = false

  constructor(
    name: string,
    private readonly doc: Y.Doc,
  ) {
    doc.on('update', this.keep)
    this.loaded = this.open(name)
  }

  private async open(name: string): Promise<void> {
    const db = await openDB<CopySchema>(name, 1, {
      upgrade(db) {
        db.createObjectStore('updates', { autoIncrement: true })
        db.createObjectStore('custom')
      },
      terminated: () => this.lose(),
      // The database is being deleted, because the user has lost access or signed out.
      blocking: () => this.lose(),
    })
    if (this.isClosed) {
      db.close()
      return
    }
    const custom = (key: string) => db.get('custom', key)
    const [updates, version, title] = await Promise.all([db.getAll('updates'), custom('version'), custom('title')])
    if (this.isClosed) {
      db.close()
      return
    }
    const isOwn = this.doc.store.clients.size > 0
    if (isOwn && updates.length > 0 && !haveCommonHistory(this.doc, Y.mergeUpdates(updates))) {
      db.close()
      throw new Error('The copy opened late, and is that of another document')
    }
    this.db = db
    this.version = Number(version) || 0
    this.title = String(title ?? '')
    this.stored = updates.length
    const applyAll = () => {
      for (const update of updates) Y.applyUpdate(this.doc, update, this)
    }
    Y.transact(this.doc, applyAll, this, false)
    if (isOwn) await this.writeWhole()
    else if (this.stored >= maxUnmerged) await this.merge()
  }

  private lose(): void {
    this.db?.close()
    this.db = null
    this.isBehind = true
  }

  private readonly keep = (update: Uint8Array, origin: unknown): void => {
    if (origin !== this && this.db) void (this.isBehind ? this.writeWhole() : this.write(update))
  }

  /** Stores the complete document. Needed after a change that couldn't be stored, even if later ones could. */
  private async writeWhole(): Promise<void> {
    if (!(await this.write(Y.encodeStateAsUpdate(this.doc)))) return
    this.isBehind = false
    await this.writeDescription()
  }

  /** Loads changes that other windows have stored since. Returns whether there were any, or `null` if reading fails. */
  async catchUp(): Promise<boolean | null> {
    if (!this.db) return null
    const updates = await this.db.getAll('updates')
    let isNew = false
    function notice(): void {
      isNew = true
    }
    this.doc.on('update', notice)
    const applyAll = () => {
      for (const update of updates) Y.applyUpdate(this.doc, update, this)
    }
    Y.transact(this.doc, applyAll, this, false)
    this.doc.off('update', notice)
    return isNew
  }

  /** Stores the complete document if an earlier change couldn't be stored. */
  async tryAgain(): Promise<void> {
    if (this.isBehind) await this.writeWhole()
  }

  private async write(update: Uint8Array): Promise<boolean> {
    if (!this.db) return false
    try {
      const transaction = this.db.transaction('updates', 'readwrite', { durability: 'relaxed' })
      const adding = transaction.store.add(update)
      // An explicit commit completes even if the page is closed now.
      transaction.commit()
      await Promise.all([adding, transaction.done])
      this.stored += 1
      if (this.stored >= maxUnmerged) await this.merge()
      return true
    } catch (error) {
      this.isBehind = true
      console.warn('[offline] write failed:', error)
      return false
    }
  }

  /** Merges the stored updates, in one transaction so that no change of another window is lost. */
  private async merge(): Promise<void> {
    if (!this.db) return
    this.stored = 1
    const { store, done } = this.db.transaction('updates', 'readwrite')
    const [keys, updates] = await Promise.all([store.getAllKeys(), store.getAll()])
    const whole = new Y.Doc()
    for (const update of updates) Y.applyUpdate(whole, update)
    const writes = [store.delete(IDBKeyRange.upperBound(keys.at(-1))), store.add(Y.encodeStateAsUpdate(whole))]
    whole.destroy()
    await Promise.all([...writes, done])
  }

  async describe(version: number, title: string): Promise<void> {
    if (!this.db || (version === this.version && title === this.title)) return
    this.version = version
    this.title = title
    await this.writeDescription()
  }

  private async writeDescription(): Promise<void> {
    if (!this.db) return
    const { version, title } = this
    const { store, done } = this.db.transaction('custom', 'readwrite')
    await Promise.all([store.put(version, 'version'), store.put(title, 'title'), done]).catch(() => {})
  }

  close(): void {
    this.isClosed = true
    this.doc.off('update', this.keep)
    this.db?.close()
    this.db = null
  }

  /** Empties the database. Call once the text is stored elsewhere. Other windows must store their documents again. */
  async discard(): Promise<void> {
    const { db } = this
    this.doc.off('update', this.keep)
    if (db) {
      const transaction = db.transaction(['updates', 'custom'], 'readwrite')
      const clearing = [transaction.objectStore('updates').clear(), transaction.objectStore('custom').clear()]
      transaction.commit()
      await Promise.all([...clearing, transaction.done])
    }
    this.close()
  }
}
