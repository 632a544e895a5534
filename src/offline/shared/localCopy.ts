import { type DBSchema, type IDBPDatabase, openDB } from 'idb'
import * as Y from 'yjs'
import { getServerScope } from '../device/scope'
import { documentDbPrefix, namePart } from '../store/db'

const maxStoredUpdates = 500

export function buildYjsDatabaseName(noteId: string, userId: string): string {
  return documentDbPrefix({ server: getServerScope(), userId }) + namePart(noteId)
}

/** Whether two documents have a common origin. Merging independent ones would duplicate the text. */
export function haveCommonHistory(doc: Y.Doc, state: Uint8Array): boolean {
  const local = doc.store.clients
  const others = Y.decodeStateVector(Y.encodeStateVectorFromUpdate(state))
  return local.size === 0 || others.size === 0 || [...others.keys()].some((client) => local.has(client))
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
  /** The latest version of the note that this document is known to include, and its title. */
  version = 0
  title = ''
  /** A change couldn't be stored: only the document in memory is complete. */
  isIncomplete = false
  private db: IDBPDatabase<CopySchema> | null = null
  private storedUpdates = 0
  private isClosed = false

  constructor(
    name: string,
    private readonly doc: Y.Doc,
  ) {
    doc.on('update', this.storeUpdate)
    this.loaded = this.open(name)
  }

  private async open(name: string): Promise<void> {
    const db = await openDB<CopySchema>(name, 1, {
      upgrade(db) {
        db.createObjectStore('updates', { autoIncrement: true })
        db.createObjectStore('custom')
      },
      terminated: () => this.disconnect(),
      // The database is being deleted, because the user has lost access or signed out.
      blocking: () => this.disconnect(),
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
    const hasContent = this.doc.store.clients.size > 0
    if (hasContent && updates.length > 0 && !haveCommonHistory(this.doc, Y.mergeUpdates(updates))) {
      db.close()
      throw new Error('The copy opened late, and is that of another document')
    }
    this.db = db
    this.version = Number(version) || 0
    this.title = String(title ?? '')
    this.storedUpdates = updates.length
    const applyAll = () => {
      for (const update of updates) Y.applyUpdate(this.doc, update, this)
    }
    Y.transact(this.doc, applyAll, this, false)
    if (hasContent) await this.writeDocument()
    else if (this.storedUpdates >= maxStoredUpdates) await this.mergeUpdates()
  }

  private disconnect(): void {
    this.db?.close()
    this.db = null
    this.isIncomplete = true
  }

  private readonly storeUpdate = (update: Uint8Array, origin: unknown): void => {
    if (origin !== this && this.db) void (this.isIncomplete ? this.writeDocument() : this.addUpdate(update))
  }

  /** Stores the complete document. Needed after a change that couldn't be stored, even if later ones could. */
  private async writeDocument(): Promise<void> {
    if (!(await this.addUpdate(Y.encodeStateAsUpdate(this.doc)))) return
    this.isIncomplete = false
    await this.writeVersionAndTitle()
  }

  /** Loads changes that other windows have stored since. Returns whether there were any, or `null` if reading fails. */
  async loadNewUpdates(): Promise<boolean | null> {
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
  async storeIfIncomplete(): Promise<void> {
    if (this.isIncomplete) await this.writeDocument()
  }

  private async addUpdate(update: Uint8Array): Promise<boolean> {
    if (!this.db) return false
    try {
      const transaction = this.db.transaction('updates', 'readwrite', { durability: 'relaxed' })
      const adding = transaction.store.add(update)
      // An explicit commit completes even if the page is closed now.
      transaction.commit()
      await Promise.all([adding, transaction.done])
      this.storedUpdates += 1
      if (this.storedUpdates >= maxStoredUpdates) await this.mergeUpdates()
      return true
    } catch (error) {
      this.isIncomplete = true
      console.warn('[offline] write failed:', error)
      return false
    }
  }

  /** Merges the stored updates, in one transaction so that no change of another window is lost. */
  private async mergeUpdates(): Promise<void> {
    if (!this.db) return
    this.storedUpdates = 1
    const { store, done } = this.db.transaction('updates', 'readwrite')
    const [keys, updates] = await Promise.all([store.getAllKeys(), store.getAll()])
    const mergedDoc = new Y.Doc()
    for (const update of updates) Y.applyUpdate(mergedDoc, update)
    const writes = [store.delete(IDBKeyRange.upperBound(keys.at(-1))), store.add(Y.encodeStateAsUpdate(mergedDoc))]
    mergedDoc.destroy()
    await Promise.all([...writes, done])
  }

  async setVersionAndTitle(version: number, title: string): Promise<void> {
    if (!this.db || (version === this.version && title === this.title)) return
    this.version = version
    this.title = title
    await this.writeVersionAndTitle()
  }

  private async writeVersionAndTitle(): Promise<void> {
    if (!this.db) return
    const { version, title } = this
    const { store, done } = this.db.transaction('custom', 'readwrite')
    await Promise.all([store.put(version, 'version'), store.put(title, 'title'), done]).catch(() => {})
  }

  close(): void {
    this.isClosed = true
    this.doc.off('update', this.storeUpdate)
    this.db?.close()
    this.db = null
  }

  /** Empties the database. Call once the text is stored elsewhere. Other windows must store their documents again. */
  async discard(): Promise<void> {
    const { db } = this
    this.doc.off('update', this.storeUpdate)
    if (db) {
      const transaction = db.transaction(['updates', 'custom'], 'readwrite')
      const clearing = [transaction.objectStore('updates').clear(), transaction.objectStore('custom').clear()]
      transaction.commit()
      await Promise.all([...clearing, transaction.done])
    }
    this.close()
  }
}
