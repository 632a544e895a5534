import type { IDBPObjectStore } from 'idb'
import type { ListedPart, SpaceListing } from '@/api/listingRecords'
import type { LocalNote } from '@/api/services'
import { getTokenUserId } from '@/api/session'
import { applyListing, isTrashed, listedNotebooks, requestListing, toNoteListItem } from '@/api/spaceListing'
import { randomUuid } from '@/lib/randomUuid'
import { getOfflineScope } from '../device/scope'
import { notesWithUnsentChanges } from '../drafts/unsent'
import { getCurrentUserId, getLocalDb, isReady, type LocalSchema, setCurrentUser } from '../store/db'
import { openListings, readListing, writeListing } from '../store/listings'
import { mergeListItems } from '../store/notes'

/*
 * The listing of a workspace that lists, tree and sync engine share. It is loaded completely once, then only its
 * changes.
 */

interface Known {
  space: string
  listing: SpaceListing
  /** The listing that the local store has. */
  stored: SpaceListing | undefined
}

interface Load {
  /** The request was sent. Later callers need a new load, which includes their own changes. */
  hasAsked: boolean
  result: Promise<SpaceListing | null>
}

let known: Known | null = null
const loads = new Map<string, Load>()
/** Later loads wait no longer than this (ms) for an earlier one. */
const loadTimeout = 15_000
const clientKey = 'sorna-lists-client'
/** Changes within this time (ms) are stored together. */
const storingDelay = 2000
const piece = 200
let storing: ReturnType<typeof setTimeout> | undefined

/** Returns the server's current listing, or null if the server is too old to support it. */
export function readSpaceListing(workspaceId: string): Promise<SpaceListing | null> {
  const space = spaceKey(workspaceId)
  const last = loads.get(space)
  if (last && !last.hasAsked) return last.result
  const load: Load = { hasAsked: false, result: Promise.resolve(null) }
  function forget(): void {
    if (loads.get(space) === load) loads.delete(space)
  }
  load.result = bring(load, workspaceId, last?.result)
  load.result.then(forget, forget)
  loads.set(space, load)
  return load.result
}

/** Returns the last known listing without a request. */
export async function recallSpaceListing(workspaceId: string): Promise<SpaceListing | undefined> {
  return known?.space === spaceKey(workspaceId) ? known.listing : readStored(workspaceId)
}

/** Returns the title of a note that isn't in the trash, if this page has it in its listing. Works offline. */
export function findListedTitle(noteId: string): string | undefined {
  if (!known?.space.startsWith(`${getOfflineScope()} `)) return undefined
  const note = known.listing.parts.map(({ notes }) => notes.get(noteId)).find((found) => found)
  return note && !isTrashed(note) ? note.title : undefined
}

const spaceKey = (workspaceId: string) => `${getOfflineScope()} ${workspaceId}`

async function bring(
  load: Load,
  workspaceId: string,
  before: Promise<unknown> | undefined,
): Promise<SpaceListing | null> {
  // Lists and tree often ask at the same time.
  if (before) await giveWay(before, spaceKey(workspaceId))
  const space = spaceKey(workspaceId)
  if (known?.space !== space) {
    const stored = await readStored(workspaceId)
    if (stored) known = { space, listing: stored, stored }
  }
  const at = known?.space === space ? known : undefined
  load.hasAsked = true
  const client = getClientId()
  const answer = await requestListing(workspaceId, client, at?.listing)
  if (answer.mark === undefined) return null
  let listing = applyListing(at?.listing, answer)
  if (answer.isWhole) {
    // A complete listing may have taken minutes to load: fetch the changes since.
    const rest = await requestListing(workspaceId, client, listing)
    if (rest.mark !== undefined) listing = applyListing(listing, rest)
  }
  const others = known?.space === space ? known : undefined
  if (others?.listing.rights === listing.rights && others.listing.mark > listing.mark) return others.listing
  if (spaceKey(workspaceId) === space) known = { space, listing, stored: others?.stored ?? at?.stored }
  storeSoon(workspaceId)
  return listing
}

/**
 * Waits for an earlier load. A complete listing may take minutes on a slow connection, and two at once twice as long.
 */
async function giveWay(before: Promise<unknown>, space: string): Promise<void> {
  const ended = before.then(
    () => true,
    () => true,
  )
  let hasEnded = false
  do {
    const tired = new Promise<boolean>((resolve) => setTimeout(resolve, loadTimeout, false))
    hasEnded = await Promise.race([ended, tired])
  } while (!hasEnded && known?.space !== space)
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

/** The workspace's listing that the local store is known to have. */
function getStoredListing(workspaceId: string): SpaceListing | undefined {
  return known?.space === spaceKey(workspaceId) ? known.stored : undefined
}

function setStoredListing(workspaceId: string, listing: SpaceListing): void {
  if (known?.space === spaceKey(workspaceId)) known.stored = listing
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
  clearTimeout(storing)
  storing = setTimeout(() => {
    const listing = known?.space === spaceKey(workspaceId) ? known.listing : undefined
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
  const followed = await writeListing(meta, workspaceId, stored, listing)
  let deleted: string[] = []
  if (followed) {
    const before = followed.since?.parts
    const waiting = notesWithUnsentChanges()
    const there = before ? undefined : await lookThrough(notes, listing)
    const unlisted = [
      ...(there?.unlisted ?? []),
      ...(stored ? await findGoneSince(stored.parts, listing.parts, notes) : []),
    ]
    deleted = unlisted.filter((id) => !waiting.has(id))
    const [own] = listing.parts
    const changed = [...(own?.notes.values() ?? [])].filter((note) => before?.[0]?.notes.get(note.id) !== note)
    const living = own ? changed.filter((note) => !isTrashed(note)).map((note) => toNoteListItem(own, note)) : []
    await Promise.all([
      ...deleted.map((id) => notes.delete(id)),
      mergeListItems(notes, living, there?.ids),
      ...(await followFolders(transaction.objectStore('notebooks'), listing, before)),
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

/**
 * Returns notes removed or trashed since the last listing. Older ones only if the device has stored them again since.
 */
async function findGoneSince(
  before: readonly ListedPart[],
  now: readonly ListedPart[],
  store: Store<'notes'>,
): Promise<string[]> {
  const unlisted = before.flatMap((part, index) =>
    part === now[index] ? [] : [...part.notes.keys()].filter((id) => !isListed(now, id)),
  )
  const there = new Set(unlisted.length > 0 ? await store.getAllKeys() : [])
  return unlisted.filter((id) => isListed(before, id) || there.has(id))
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
async function lookThrough(
  store: Store<'notes'>,
  listing: SpaceListing,
): Promise<{ ids: ReadonlySet<string>; unlisted: string[] }> {
  const ids = new Set<string>()
  const unlisted: string[] = []
  for (let last: string | undefined = ''; last !== undefined; ) {
    const records: LocalNote[] = await store.getAll(IDBKeyRange.lowerBound(last, true), piece)
    for (const note of records) {
      ids.add(note.id)
      if (isOf(listing, note) && !isListed(listing.parts, note.id)) unlisted.push(note.id)
    }
    last = records.length < piece ? undefined : records.at(-1)?.id
  }
  return { ids, unlisted }
}

function isOf(
  { parts: [own] }: SpaceListing,
  { userId, workspaceId }: { userId?: string; workspaceId?: string | null },
): boolean {
  return (
    (workspaceId ?? null) === own?.workspaceId || (!workspaceId && userId !== own?.userId && own?.workspaceId === null)
  )
}

async function followFolders(
  store: Store<'notebooks'>,
  listing: SpaceListing,
  before: readonly ListedPart[] | undefined,
): Promise<Promise<unknown>[]> {
  const listed = listedNotebooks(listing.parts)
  const known = new Map(before && listedNotebooks(before).map((folder) => [folder.id, JSON.stringify(folder)]))
  const changed = listed.filter((folder) => known.get(folder.id) !== JSON.stringify(folder))
  const ids = new Set(listed.map(({ id }) => id))
  const local = before
    ? [...known.keys()]
    : (await store.getAll()).filter((one) => isOf(listing, one)).map(({ id }) => id)
  return [
    ...local.filter((id) => !ids.has(id)).map((id) => store.delete(id)),
    ...changed.map((folder) => store.put(folder)),
  ]
}
