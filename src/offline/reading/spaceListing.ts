import type { IDBPObjectStore } from 'idb'
import { getUnlockedFolderIds } from '@/api/folderUnlock'
import type { ListedFolder, ListedNote, ListedPart, SpaceListing } from '@/api/listingRecords'
import type { LocalNote } from '@/api/services'
import { getTokenUserId } from '@/api/session'
import { applyListing, getListedNotebooks, isTrashed, requestListing, toNoteListItem } from '@/api/spaceListing'
import { randomUuid } from '@/lib/randomUuid'
import { getOfflineScope } from '../device/scope'
import { notesWithUnsentChanges } from '../drafts/unsentText'
import { getCurrentUserId, getLocalDb, isReady, type LocalSchema, setCurrentUser } from '../store/db'
import { openListings, readListing, writeListing } from '../store/listings'
import { mergeListItems } from '../store/notes'

/* A workspace's listing, shared by lists, tree and sync engine. Loaded completely once, then only its changes. */

interface CachedListing {
  key: string
  listing: SpaceListing
  /** The listing that the local store has. */
  stored: SpaceListing | undefined
}

interface Load {
  /** The request was sent. Later callers need a new load, which includes their own changes. */
  isRequestSent: boolean
  result: Promise<SpaceListing | null>
}

let cached: CachedListing | null = null
const loads = new Map<string, Load>()
/** Later loads wait no longer than this (ms) for an earlier one. */
const loadTimeout = 15_000
const clientKey = 'sorna-lists-client'
/** Changes within this time (ms) are stored together. */
const storingDelay = 2000
const batchSize = 200
let storeTimer: ReturnType<typeof setTimeout> | undefined

/** Returns the server's current listing, or null if the server is too old to support it. */
export function readSpaceListing(workspaceId: string): Promise<SpaceListing | null> {
  const key = spaceKey(workspaceId)
  const last = loads.get(key)
  if (last && !last.isRequestSent) return last.result
  const load: Load = { isRequestSent: false, result: Promise.resolve(null) }
  function removeLoad(): void {
    if (loads.get(key) === load) loads.delete(key)
  }
  load.result = loadListing(load, workspaceId, last?.result)
  load.result.then(removeLoad, removeLoad)
  loads.set(key, load)
  return load.result
}

/** Returns the last known listing without a request. */
export async function recallSpaceListing(workspaceId: string): Promise<SpaceListing | undefined> {
  return cached?.key === spaceKey(workspaceId) ? cached.listing : readStored(workspaceId)
}

/** Returns the title of a note in this page's listing, except in the trash and in locked folders. Works offline. */
export function findListedTitle(noteId: string): string | undefined {
  if (!cached?.key.startsWith(`${getOfflineScope()} `)) return undefined
  const part = cached.listing.parts.find(({ notes }) => notes.has(noteId))
  const note = part?.notes.get(noteId)
  return part && note && !isTrashed(note) && !isInLockedFolder(note, part.folders) ? note.title : undefined
}

function isInLockedFolder({ folderId }: ListedNote, folders: ListedPart['folders']): boolean {
  const path = new Set<ListedFolder>()
  let folder = folders.get(folderId ?? '')
  while (folder && !path.has(folder)) {
    if (folder.isPasswordProtected && !getUnlockedFolderIds().has(`notebook:${folder.id}`)) return true
    path.add(folder)
    folder = folders.get(folder.parentId ?? '')
  }
  return false
}

const spaceKey = (workspaceId: string) => `${getOfflineScope()} ${workspaceId}`

async function loadListing(
  load: Load,
  workspaceId: string,
  earlierLoad: Promise<unknown> | undefined,
): Promise<SpaceListing | null> {
  // Lists and tree often ask at the same time.
  if (earlierLoad) await waitForEarlierLoad(earlierLoad, spaceKey(workspaceId))
  const key = spaceKey(workspaceId)
  if (cached?.key !== key) {
    const stored = await readStored(workspaceId)
    if (stored) cached = { key, listing: stored, stored }
  }
  const previous = cached?.key === key ? cached : undefined
  load.isRequestSent = true
  const client = getClientId()
  const answer = await requestListing(workspaceId, client, previous?.listing)
  if (answer.mark === undefined) return null
  let listing = applyListing(previous?.listing, answer)
  if (answer.isWhole) {
    // A complete listing may have taken minutes to load: fetch the changes since.
    const rest = await requestListing(workspaceId, client, listing)
    if (rest.mark !== undefined) listing = applyListing(listing, rest)
  }
  const latest = cached?.key === key ? cached : undefined
  if (latest?.listing.rights === listing.rights && latest.listing.mark > listing.mark) return latest.listing
  if (spaceKey(workspaceId) === key) cached = { key, listing, stored: latest?.stored ?? previous?.stored }
  storeSoon(workspaceId)
  return listing
}

/** A complete listing may take minutes on a slow connection, and two at once twice as long. */
async function waitForEarlierLoad(earlierLoad: Promise<unknown>, key: string): Promise<void> {
  const ended = earlierLoad.then(
    () => true,
    () => true,
  )
  let hasEnded = false
  do {
    const timeout = new Promise<boolean>((resolve) => setTimeout(resolve, loadTimeout, false))
    hasEnded = await Promise.race([ended, timeout])
  } while (!hasEnded && cached?.key !== key)
}

async function readStored(workspaceId: string): Promise<SpaceListing | undefined> {
  // Lists are read before the sync engine has started.
  if (!isReady()) setCurrentUser(getTokenUserId())
  try {
    const db = await getLocalDb()
    return db ? await readListing(db, workspaceId) : undefined
  } catch (error) {
    console.warn('[offline] nothing read from the device:', error)
    return undefined
  }
}

function getStoredListing(workspaceId: string): SpaceListing | undefined {
  return cached?.key === spaceKey(workspaceId) ? cached.stored : undefined
}

function setStoredListing(workspaceId: string, listing: SpaceListing): void {
  if (cached?.key === spaceKey(workspaceId)) cached.stored = listing
}

/** Identifies this device, so that the server knows how long to remember deletions for it. */
function getClientId(): string {
  try {
    const id = localStorage.getItem(clientKey) ?? randomUuid()
    localStorage.setItem(clientKey, id)
    return id
  } catch {
    return ''
  }
}

// ---- updating the local store ----

function storeSoon(workspaceId: string): void {
  clearTimeout(storeTimer)
  storeTimer = setTimeout(() => {
    const listing = cached?.key === spaceKey(workspaceId) ? cached.listing : undefined
    if (listing) storeListing(workspaceId, listing).catch((error) => console.warn('[offline] not stored:', error))
  }, storingDelay)
}

/**
 * Updates the local copies of notes and folders to match the listing, which is stored in the same transaction. Notes
 * with unsent changes are kept unchanged; all other data of deleted notes is removed.
 */
export async function storeListing(workspaceId: string, listing: SpaceListing): Promise<void> {
  const stored = getStoredListing(workspaceId)
  const db = stored === listing ? null : await getLocalDb()
  if (!db) return
  const { transaction, meta } = openListings(db)
  const notes = transaction.objectStore('notes')
  const written = await writeListing(meta, workspaceId, stored, listing)
  let deleted: string[] = []
  if (written) {
    const before = written.previous?.parts
    const waiting = notesWithUnsentChanges()
    const scanned = before ? undefined : await scanStoredNotes(notes, listing)
    const unlisted = [
      ...(scanned?.unlisted ?? []),
      ...(stored ? await findUnlistedSince(stored.parts, listing.parts, notes) : []),
    ]
    deleted = unlisted.filter((id) => !waiting.has(id))
    const [part] = listing.parts
    const changed = [...(part?.notes.values() ?? [])].filter((note) => before?.[0]?.notes.get(note.id) !== note)
    const updated = part ? changed.filter((note) => !isTrashed(note)).map((note) => toNoteListItem(part, note)) : []
    await Promise.all([
      ...deleted.map((id) => notes.delete(id)),
      mergeListItems(notes, updated, scanned?.ids),
      ...(await updateFolders(transaction.objectStore('notebooks'), listing, before)),
    ])
  }
  await transaction.done
  setStoredListing(workspaceId, listing)
  if (deleted.length > 0) void forgetOnDevice(deleted)
}

/** Deletes the local data of notes that were deleted, or that the user has lost access to. */
export async function forgetOnDevice(noteIds: readonly string[]): Promise<void> {
  const userId = getCurrentUserId()
  if (!userId) return
  try {
    const { forgetNotes } = await import('../device/forgetAccounts')
    await forgetNotes(userId, noteIds)
  } catch (error) {
    console.warn('[offline] something of notes that are gone stays on the device:', error)
  }
}

/** Returns notes deleted or trashed since the last listing, and earlier ones that the device has stored again since. */
async function findUnlistedSince(
  before: readonly ListedPart[],
  after: readonly ListedPart[],
  store: Store<'notes'>,
): Promise<string[]> {
  const unlisted = before.flatMap((part, index) =>
    part === after[index] ? [] : [...part.notes.keys()].filter((id) => !isListed(after, id)),
  )
  const storedIds = new Set(unlisted.length > 0 ? await store.getAllKeys() : [])
  return unlisted.filter((id) => isListed(before, id) || storedIds.has(id))
}

function isListed(parts: readonly ListedPart[], id: string): boolean {
  return parts.some(({ notes }) => {
    const note = notes.get(id)
    return note !== undefined && !isTrashed(note)
  })
}

type Store<T extends 'notes' | 'notebooks'> = IDBPObjectStore<
  LocalSchema,
  ('meta' | 'notes' | 'notebooks')[],
  T,
  'readwrite'
>

/** Checks all stored notes of the workspace. Only needed once, if the listing that they belong to is unknown. */
async function scanStoredNotes(
  store: Store<'notes'>,
  listing: SpaceListing,
): Promise<{ ids: ReadonlySet<string>; unlisted: string[] }> {
  const ids = new Set<string>()
  const unlisted: string[] = []
  for (let last: string | undefined = ''; last !== undefined; ) {
    const records: LocalNote[] = await store.getAll(IDBKeyRange.lowerBound(last, true), batchSize)
    for (const note of records) {
      ids.add(note.id)
      if (belongsToWorkspace(listing, note) && !isListed(listing.parts, note.id)) unlisted.push(note.id)
    }
    last = records.length < batchSize ? undefined : records.at(-1)?.id
  }
  return { ids, unlisted }
}

function belongsToWorkspace(
  { parts: [part] }: SpaceListing,
  { userId, workspaceId }: { userId?: string; workspaceId?: string | null },
): boolean {
  return (
    (workspaceId ?? null) === part?.workspaceId ||
    (!workspaceId && userId !== part?.userId && part?.workspaceId === null)
  )
}

async function updateFolders(
  store: Store<'notebooks'>,
  listing: SpaceListing,
  before: readonly ListedPart[] | undefined,
): Promise<Promise<unknown>[]> {
  const listed = getListedNotebooks(listing.parts)
  const stored = new Map(before && getListedNotebooks(before).map((folder) => [folder.id, JSON.stringify(folder)]))
  const changed = listed.filter((folder) => stored.get(folder.id) !== JSON.stringify(folder))
  const ids = new Set(listed.map(({ id }) => id))
  const local = before
    ? [...stored.keys()]
    : (await store.getAll()).filter((one) => belongsToWorkspace(listing, one)).map(({ id }) => id)
  return [
    ...local.filter((id) => !ids.has(id)).map((id) => store.delete(id)),
    ...changed.map((folder) => store.put(folder)),
  ]
}
