import { createHash } from 'node:crypto'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { constants, createBrotliCompress, createGzip } from 'node:zlib'
import type { FolderRow, ListedRights, ListingAnswer, ListingPart, NoteRow } from '@/api/listingRecords'
import { readSetting } from '../data/siteSettings'
import { noteRightsFieldsOf } from '../rights/access'
import { createFairSemaphore } from '../scheduling/fairQueue'
import type { Services } from '../services'
import type { EffectiveRights, NodeKey, Principal, SignedInUser, Space } from '../types'
import { readListedLinks } from './listedLinks'
import { newestChange, newestPrunedChange } from './spaceSync'
import { notebookKey, noteKey, spaceFilter, spaceIdOf } from './tree'
import { capabilitiesOf } from './treeNodes'

/* To add a field, extend the index `notes_listed`, the rows here and those in `src/api/spaceListing.ts`. */

/** A row of the database. The author's id is replaced by indexes into `people` and `rights` (`toListedRow`). */
type RawRow = [id: string, ...unknown[], userId: string]

interface CachedListing {
  /** Sequence number of the newest change that it contains. */
  mark: number
  compressed: Buffer
}

/** Notes per query. Other requests run between the queries. */
const pageSize = 500
/** With more changes, the whole listing is sent. */
const maxChanges = 2000
/** Listings that are built at the same time. */
const maxBuilds = 2
/** Without a size hint, Brotli assumes that each chunk is the whole input. */
const largeText = { [constants.BROTLI_PARAM_SIZE_HINT]: 2 ** 23 }
/** Brotli compresses better, but browsers accept it only over HTTPS and from localhost. */
const compressors = {
  br: () => createBrotliCompress({ params: { [constants.BROTLI_PARAM_QUALITY]: 4, ...largeText } }),
  gzip: () => createGzip({ level: 4 }),
}

export type ContentEncoding = keyof typeof compressors
/** Bytes of all cached listings. */
const maxCacheSize = 48 * 2 ** 20

/** All columns are in the covering index `notes_listed`. */
const noteColumns = `notes.id, notes.title, substr(notes.contentText, 1, 100), length(notes.contentText), notes.treeParent,
  CASE WHEN notes.treeParent = 'notebook:' || notes.notebookId THEN 0 ELSE notes.notebookId END,
  notes.contentFormat, notes.version, notes.createdAt, notes.updatedAt,
  notes.isPinned | (notes.isFavorite << 1) | (notes.isLocked << 2) | (notes.isArchived << 3) | (notes.isTrashed << 4)
    | (notes.isExpanded << 5),
  notes.trashedAt, notes.sortOrder, notes.userId`

const inSpace = 'COALESCE(notes.workspaceId, notes.userId) = ?'
const folderColumns = `id, name, icon, treeParent, parentId, sortOrder, isExpanded, passwordHash IS NOT NULL, createdAt,
  updatedAt, userId`

/** Whole listings are cached for all users with the same rights. They may be outdated: pages then fetch the changes. */
export function createSpaceListing({ db, access }: Pick<Services, 'db' | 'access'>) {
  const findChanges = db.prepare('SELECT noteId FROM note_changes WHERE space = ? AND sequence > ? LIMIT ?').pluck()
  const findNames = db.prepare(
    `SELECT id, COALESCE(NULLIF(displayName, ''), username) AS name FROM users WHERE id = @userId
       OR id IN (SELECT userId FROM workspace_members WHERE workspaceId = @workspaceId) ORDER BY id`,
  )
  const findName = db.prepare("SELECT COALESCE(NULLIF(displayName, ''), username) FROM users WHERE id = ?").pluck()
  /** Registers the device, so that the log keeps the deletions that it hasn't received (`pruneDeletionLog`). */
  const registerDevice = db.prepare(
    `INSERT INTO offline_copies VALUES (?, ?, ?, ?, CURRENT_TIMESTAMP)
     ON CONFLICT DO UPDATE SET sequence = excluded.sequence, seenAt = excluded.seenAt
       WHERE seenAt < datetime(CURRENT_TIMESTAMP, '-1 hour')`,
  )

  /** The personal listing includes the spaces from which others share nodes with the user. */
  function listedSpacesOf(user: Principal, space: Space): Space[] {
    return space.workspaceId === null ? [space, ...access.sharedSpaces(user)] : [space]
  }

  /** Covers everything that affects the listing: rights, names, and `notes.history`, which changes with a restore. */
  function rightsFingerprint(user: Principal, parts: readonly Space[]): string {
    const described = parts.map((space) => [
      // Includes `looseFolder`, which devices store with each note at the root.
      spaceFieldsOf(space),
      access.rightsFingerprint(user, space, new Set()),
      space.workspaceId === null ? findName.get(space.userId) : findNames.all(space),
    ])
    return createHash('sha256')
      .update(JSON.stringify([readSetting(db, 'notes.history'), described]))
      .digest('base64url')
      .slice(0, 22)
  }

  function collectReferences(user: Principal, space: Space) {
    const rightsOn = access.rightsInTree(user, space)
    const people: ListingPart['people'] = []
    const indexes = new Map<string, number>()
    const rights: ListedRights[] = []

    function indexOfPerson(id: string): number {
      let index = indexes.get(id)
      if (index === undefined) {
        index = people.push([id, (findName.get(id) as string | undefined) ?? '']) - 1
        indexes.set(id, index)
      }
      return index
    }

    function indexOfRights(userRights: EffectiveRights): number {
      const key = JSON.stringify(userRights)
      const index = indexes.get(key) ?? rights.push(listedRights(user, space, userRights)) - 1
      indexes.set(key, index)
      return index
    }

    /** undefined: the user may not read the node. */
    function toListedRow(node: NodeKey, raw: RawRow): unknown[] | undefined {
      const userRights = rightsOn(node)
      return userRights && [...raw.slice(0, -1), indexOfPerson(raw.at(-1) as string), indexOfRights(userRights)]
    }

    return { people, rights, toListedRow }
  }

  function readFolders(space: Space, ids?: readonly string[]): RawRow[] {
    return db
      .prepare(
        `SELECT ${folderColumns} FROM notebooks WHERE ${spaceFilter(space)} AND isDeleted = 0
           ${ids ? 'AND id IN (SELECT value FROM json_each(?))' : ''}`,
      )
      .raw()
      .all(spaceIdOf(space), ...(ids ? [JSON.stringify(ids)] : [])) as RawRow[]
  }

  function readNotes(user: Principal, space: Space, condition: string, ...values: (string | number)[]): RawRow[] {
    const listed = access.rowFilter(user, space, 'read')
    return db
      .prepare(
        `SELECT ${noteColumns} FROM notes INDEXED BY notes_listed
         WHERE ${inSpace} AND ${listed.where} AND notes.id ${condition}`,
      )
      .raw()
      .all(spaceIdOf(space), ...listed.values, ...values) as RawRow[]
  }

  function addLinks(rows: NoteRow[]): NoteRow[] {
    const links = readListedLinks(
      db,
      rows.map(([id]) => id),
    )
    for (const row of rows) if (links.has(row[0])) row[15] = links.get(row[0])
    return rows
  }

  /** null: there are too many changes, or some were already deleted from the log. */
  function changesIn(user: Principal, space: Space, since: number): ListingPart | null {
    if (since < newestPrunedChange(db, space)) return null
    const changedKeys = findChanges.all(spaceIdOf(space), since, maxChanges + 1) as string[]
    if (changedKeys.length > maxChanges) return null
    const { people, rights, toListedRow } = collectReferences(user, space)
    const isFolder = (id: string) => id.startsWith('notebook:')
    const folderIds = changedKeys.filter(isFolder).map((key) => key.slice('notebook:'.length))
    const noteIds = changedKeys.filter((id) => !isFolder(id))
    function rows<T>(raws: readonly RawRow[], keyOf: (id: string) => NodeKey): T[] {
      return raws.map((raw) => toListedRow(keyOf(raw[0]), raw)).filter((row) => row !== undefined) as T[]
    }
    const folders = folderIds.length > 0 ? rows<FolderRow>(readFolders(space, folderIds), notebookKey) : []
    const found =
      noteIds.length > 0 ? readNotes(user, space, 'IN (SELECT value FROM json_each(?))', JSON.stringify(noteIds)) : []
    const notes = found.length > 0 ? addLinks(rows<NoteRow>(found, noteKey)) : []
    const readableIds = new Set([...folders, ...notes].map(([id]) => id))
    const deleted = [
      ...folderIds.filter((id) => !readableIds.has(id)).map(notebookKey),
      ...noteIds.filter((id) => !readableIds.has(id)).map(noteKey),
    ]
    return { ...spaceFieldsOf(space), people, rights, folders, notes, gone: deleted }
  }

  function changes(user: Principal, parts: readonly Space[], since: number): Omit<ListingAnswer, 'rights'> | null {
    const mark = newestChange(db)
    if (since > mark) return null
    const changedParts: ListingPart[] = []
    for (const space of parts) {
      const part = changesIn(user, space, since)
      if (!part) return null
      changedParts.push(part)
    }
    return { mark, isWhole: false, parts: changedParts }
  }

  const cache = new Map<string, CachedListing>()
  const building = new Map<string, Promise<Buffer | null>>()
  const limitBuilds = createFairSemaphore(maxBuilds)

  /** Rebuilds a cached listing from which nodes were removed: no other user may see them. null: rights changed. */
  function wholeListing(
    user: Principal,
    parts: readonly Space[],
    rights: string,
    encoding: ContentEncoding,
  ): Promise<Buffer | null> {
    const key = `${encoding} ${rights}`
    const cached = cache.get(key)
    const delta = cached && changes(user, parts, cached.mark)
    if (cached && delta?.parts.every(({ gone: deleted }) => deleted?.length === 0))
      return Promise.resolve(cached.compressed)
    cache.delete(key)
    const pending = building.get(key)
    if (pending) return pending
    const build = limitBuilds(user.id, async () => {
      const built = await buildWhole(user, parts, rights, encoding)
      if (built) store(key, built)
      return built?.compressed ?? null
    }).finally(() => building.delete(key))
    building.set(key, build)
    return build
  }

  async function buildWhole(
    user: Principal,
    parts: readonly Space[],
    rights: string,
    encoding: ContentEncoding,
  ): Promise<CachedListing | null> {
    const mark = newestChange(db)
    const pieces: Buffer[] = []
    const compressor = compressors[encoding]()
    compressor.on('data', (piece: Buffer) => pieces.push(piece))
    const finished = new Promise((resolve, reject) => compressor.once('end', resolve).once('error', reject))
    async function write(text: string): Promise<void> {
      if (!compressor.write(text)) await new Promise((resolve) => compressor.once('drain', resolve))
      await nextTurn()
    }
    await write(`{"mark":${mark},"rights":${JSON.stringify(rights)},"isWhole":true,"parts":[`)
    for (const [index, space] of parts.entries()) {
      const { people, rights: listed, toListedRow } = collectReferences(user, space)
      await write(`${index > 0 ? ',' : ''}{"notes":[`)
      let isFirst = true
      for (let last = '', hasMore = true; hasMore; ) {
        const raws = readNotes(user, space, `> ? ORDER BY notes.id LIMIT ${pageSize}`, last)
        hasMore = raws.length === pageSize
        last = raws.at(-1)?.[0] ?? last
        const readable = raws.map((raw) => toListedRow(noteKey(raw[0]), raw)).filter((row) => row !== undefined)
        const rows = addLinks(readable as unknown[] as NoteRow[]).map((row) => JSON.stringify(row))
        if (rows.length > 0) await write((isFirst ? '' : ',') + rows.join())
        isFirst &&= rows.length === 0
      }
      const folders = readFolders(space)
        .map((raw) => toListedRow(notebookKey(raw[0]), raw))
        .filter((row) => row !== undefined)
      const rest = JSON.stringify({ folders, people, rights: listed, ...spaceFieldsOf(space) })
      await write(`],${rest.slice(1)}`)
    }
    compressor.end(']}')
    await finished
    const compressed = Buffer.concat(pieces)
    if (rightsFingerprint(user, listedSpacesOf(user, parts[0] as Space)) !== rights) return null
    return { mark, compressed }
  }

  function store(key: string, built: CachedListing): void {
    cache.set(key, built)
    let size = 0
    for (const [one, { compressed }] of [...cache].reverse()) {
      size += compressed.length
      if (size > maxCacheSize) cache.delete(one)
    }
  }

  /** Returns the changes since `clientState.since`, or the whole listing as compressed JSON. */
  async function readListing(
    user: SignedInUser,
    space: Space,
    clientState: { since: number | undefined; rights: string; client: string; encoding: ContentEncoding },
  ): Promise<ListingAnswer | Buffer> {
    const parts = listedSpacesOf(user, space)
    const rights = rightsFingerprint(user, parts)
    const { since, client } = clientState
    const delta = since !== undefined && clientState.rights === rights ? changes(user, parts, since) : null
    const mark = since ?? newestChange(db)
    if (client) for (const part of parts) registerDevice.run(user.id, client, spaceIdOf(part), mark)
    return delta
      ? { ...delta, rights }
      : ((await wholeListing(user, parts, rights, clientState.encoding)) ?? readListing(user, space, clientState))
  }

  return { readListing }
}

function spaceFieldsOf(space: Space) {
  return {
    // Empty for workspaces, so that all members can share one response.
    userId: space.workspaceId === null ? space.userId : '',
    workspaceId: space.workspaceId,
    // The folder id of notes at the root, for pages of an earlier version.
    looseFolder: spaceIdOf(space),
  }
}

function listedRights(user: Principal, space: Space, userRights: EffectiveRights): ListedRights {
  return {
    folder: capabilitiesOf(userRights, 'notebook'),
    note: capabilitiesOf(userRights, 'note'),
    told: noteRightsFieldsOf(user, space, userRights),
  }
}
