import { createHash } from 'node:crypto'
import type {
  OfflineAttachmentDescriptor,
  OfflineDeletion,
  OfflineNoteItem,
  OfflineSyncChangePage,
  OfflineSyncPlan,
  OfflineSyncSnapshotPage,
} from '@/api/offlineSync'
import { readSetting } from '../data/siteSettings'
import { filesOfNote } from '../files/fileUses'
import type { Services } from '../services'
import type { Database, Principal, SignedInUser, Space } from '../types'
import { listNotebooks } from './folders'
import { createNodeLibrary } from './nodeLibrary'
import type { StoredNote } from './notes'
import { listTags } from './tags'
import { spaceIdOf } from './tree'

/*
 * Serves the offline copies that devices keep of a space (`src/offline/workspaceSync/`). Database triggers log each
 * change in `note_changes`. If notes are sent with data of another table, it needs a trigger, too (`migrations.ts`).
 */

/** The user of an offline copy. `locked`: folders that they haven't unlocked. */
export interface SyncClient {
  user: SignedInUser
  space: Space
  locked: ReadonlySet<string>
}

/** Characters of one response, which ends with the note that exceeds them. */
const maxPageLength = 4 * 2 ** 20
/** Devices that didn't sync for longer fetch everything again. */
const maxAbsence = '-90 days'
/** Time for a device's first copy, which is registered only when it is complete. */
const maxFirstCopyAge = '-7 days'

/**
 * A copy contains the readable notes of a space, except those in locked folders and the recycle bin. Notes that leave
 * this set are sent as deletions.
 */
export function createSpaceSync(services: Services) {
  const { db, access } = services
  const library = createNodeLibrary(services)
  const findFiles = db.prepare(`SELECT id, filename, mimeType, size FROM attachments WHERE id IN (${filesOfNote})`)

  /** Whether the user may read notes of the space. false if the workspace has switched off its notes. */
  const mayReadNotes = (user: Principal, space: Space) => library.access.may(user, 'read', { ...space, node: null })

  function visibleNotesFilter({ user, space, locked }: SyncClient): { where: string; values: string[] } {
    if (!mayReadNotes(user, space)) return { where: '0', values: [] }
    const { where, values } = access.rowFilter(user, space, 'read', { locked })
    return { where: `${where} AND notes.isTrashed = 0`, values }
  }

  function plan(client: SyncClient, after: number): OfflineSyncPlan {
    const { user, space, locked } = client
    // Includes the latest changes of collaborative editing.
    services.documents.flush()
    const { where, values } = visibleNotesFilter(client)
    const isOpen = mayReadNotes(user, space)
    const history = readSetting(db, 'notes.history')
    const rights = `${history} ${isOpen} ${access.rightsFingerprint(user, space, locked)}`
    return {
      notebooks: isOpen ? listNotebooks(services, user, space) : [],
      tags: isOpen ? listTags(services, user, space) : [],
      noteCount: db
        .prepare(`SELECT COUNT(*) FROM notes WHERE ${where}`)
        .pluck()
        .get(...values) as number,
      serverSequence: newestChange(db),
      accessFingerprint: createHash('sha256').update(rights).digest('base64url'),
      resetRequired: isOutdated(space, after),
    }
  }

  /** The copy can't be updated: the log lacks deletions after `after`, or the sequence is from another database. */
  function isOutdated(space: Space, after: number): boolean {
    return after > newestChange(db) || (after > 0 && after < newestPrunedChange(db, space))
  }

  function readItem(user: SignedInUser, noteId: string): OfflineNoteItem {
    const stored = library.find(noteId) as StoredNote
    const files = findFiles.all({ noteId }) as Omit<OfflineAttachmentDescriptor, 'noteId'>[]
    return {
      note: library.toResponse(user, stored),
      attachments: files.map((file) => ({ ...file, noteId })),
      attachmentDownloadAllowed: library.access.mayDownload(user, stored),
    }
  }

  /** All notes, ordered by id. For changes in the meantime, devices then fetch `changes` after `snapshotSequence`. */
  function snapshot(
    client: SyncClient,
    { cursor, limit, snapshotSequence }: { cursor: string; limit: number; snapshotSequence: number | undefined },
  ): OfflineSyncSnapshotPage {
    const { where, values } = visibleNotesFilter(client)
    const ids = db
      // With any other index, SQLite would sort the whole space for each page.
      .prepare(
        `SELECT id FROM notes INDEXED BY notes_listed
         WHERE COALESCE(workspaceId, userId) = ? AND id > ? AND ${where} ORDER BY id LIMIT ?`,
      )
      .pluck()
      .all(spaceIdOf(client.space), cursor, ...values, limit + 1) as string[]
    const items = fillPage(ids.slice(0, limit), (id) => readItem(client.user, id))
    const hasMore = items.length < ids.length
    return {
      items,
      hasMore,
      nextCursor: hasMore ? (ids[items.length - 1] ?? null) : null,
      snapshotSequence: snapshotSequence ?? newestChange(db),
    }
  }

  function changes(client: SyncClient, after: number, limit: number): OfflineSyncChangePage {
    const { user, space } = client
    if (isOutdated(space, after)) return { items: [], nextSequence: after, hasMore: false, resetRequired: true }
    const { where, values } = visibleNotesFilter(client)
    const rows = db
      .prepare(
        `SELECT sequence, noteId, noteId IN (SELECT id FROM notes WHERE ${where}) AS isThere FROM note_changes
         WHERE space = ? AND sequence > ? AND noteId NOT LIKE 'notebook:%' ORDER BY sequence LIMIT ?`,
      )
      .all(...values, spaceIdOf(space), after, limit + 1) as { sequence: number; noteId: string; isThere: 0 | 1 }[]
    const items = fillPage(rows.slice(0, limit), ({ noteId, isThere }) =>
      isThere ? readItem(user, noteId) : { operation: 'delete' as const, noteId },
    )
    const hasMore = items.length < rows.length
    return { items, hasMore, nextSequence: rows[items.length - 1]?.sequence ?? after, resetRequired: false }
  }

  /** The device has stored all changes up to `sequence`. */
  function acknowledge({ user, space }: SyncClient, clientId: string, sequence: number): void {
    db.prepare(
      `INSERT INTO offline_copies VALUES (?, ?, ?, ?, CURRENT_TIMESTAMP)
       ON CONFLICT DO UPDATE SET sequence = excluded.sequence, seenAt = excluded.seenAt`,
    ).run(user.id, clientId, spaceIdOf(space), sequence)
  }

  return { plan, snapshot, changes, acknowledge }
}

export const newestChange = (db: Database) =>
  db.prepare("SELECT COALESCE(MAX(seq), 0) FROM sqlite_sequence WHERE name = 'note_changes'").pluck().get() as number

/** Up to this change, the log may lack deletions. */
export const newestPrunedChange = (db: Database, space: Space) =>
  db
    .prepare('SELECT COALESCE(MAX(sequence), 0) FROM forgotten_changes WHERE space = ?')
    .pluck()
    .get(spaceIdOf(space)) as number

/** Deletes log entries about deleted nodes that all offline copies have received. Called when the server starts. */
export function pruneDeletionLog({ db, transaction }: Pick<Services, 'db' | 'transaction'>): void {
  const isObsolete = `changedAt < datetime(CURRENT_TIMESTAMP, '${maxFirstCopyAge}')
    AND sequence <= COALESCE((SELECT MIN(sequence) FROM offline_copies WHERE space = note_changes.space), sequence)
    AND NOT EXISTS (
      SELECT 1 FROM notes WHERE id = note_changes.noteId AND COALESCE(workspaceId, userId) = note_changes.space)
    AND NOT EXISTS (
      SELECT 1 FROM notebooks
      WHERE 'notebook:' || id = note_changes.noteId AND COALESCE(workspaceId, userId) = note_changes.space)`
  transaction(() => {
    db.prepare('DELETE FROM offline_copies WHERE seenAt < datetime(CURRENT_TIMESTAMP, ?)').run(maxAbsence)
    db.prepare(
      `INSERT INTO forgotten_changes SELECT space, MAX(sequence) FROM note_changes WHERE ${isObsolete} GROUP BY space
       ON CONFLICT DO UPDATE SET sequence = MAX(sequence, excluded.sequence)`,
    ).run()
    db.prepare(`DELETE FROM note_changes WHERE ${isObsolete}`).run()
  })
}

/** Makes items until the response is full. */
function fillPage<Row, Item extends OfflineNoteItem | OfflineDeletion>(
  rows: readonly Row[],
  createItem: (row: Row) => Item,
): Item[] {
  const items: Item[] = []
  let size = 0
  for (const row of rows) {
    if (size >= maxPageLength) break
    const item = createItem(row)
    if ('note' in item) size += item.note.content.length
    items.push(item)
  }
  return items
}
