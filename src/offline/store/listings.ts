/*
 * Splits each listing into a head record and many small note bundles in the `meta` store, and
 * joins them again on reading. `writeListing` works inside a transaction from `openListings`,
 * compares the new listing with an earlier one and stores only the bundles that differ. The head
 * and its bundles must change together, because a bundle refers to its part by position.
 */
import type { ListedFolder, ListedNote, ListedPart, SpaceListing } from '@/api/listingRecords'
import { type LocalDb, runWithFallback } from './db'

/*
 * Stores the listings of workspaces (`api/spaceListing.ts`) for the next start. Notes whose ids begin with the same
 * characters form a bundle, so that a change rewrites only a few entries.
 */

interface Head extends Pick<SpaceListing, 'mark' | 'rights'> {
  parts: (Pick<ListedPart, 'userId' | 'workspaceId' | 'looseFolder'> & { folders: ListedFolder[] })[]
}

interface Bundle {
  /**
   * Index into the `parts` of the head.
   */
  part: number
  notes: ListedNote[]
}

const prefix = 'spaceListing:'

export async function readListing(db: LocalDb, workspaceId: string): Promise<SpaceListing | undefined> {
  // One transaction covers both reads, so the head and the bundles come from the same state of the
  // store.
  const { store } = db.transaction('meta')
  const [head, bundles] = await Promise.all([store.get(headKey(workspaceId)), store.getAll(allBundles(workspaceId))])
  const stored = head?.value as Head | undefined
  if (!stored) return undefined
  const notes = stored.parts.map((): ListedNote[] => [])
  for (const { value } of bundles) {
    const bundle = value as Bundle
    // A bundle whose part the head doesn't have is skipped.
    notes[bundle.part]?.push(...bundle.notes)
  }
  const parts = stored.parts.map((part, index) => ({
    ...part,
    folders: byId(part.folders),
    notes: byId(notes[index] ?? []),
  }))
  return { mark: stored.mark, rights: stored.rights, parts }
}

const headKey = (workspaceId: string) => `${prefix}${workspaceId}`

function allBundles(workspaceId: string): IDBKeyRange {
  // For workspace `w1` the range starts at `spaceListing:w1:`. The colon at the end keeps out the
  // head `spaceListing:w1` and the entries of a workspace `w10`.
  return IDBKeyRange.bound(bundlesKey(workspaceId), `${bundlesKey(workspaceId)}\uffff`)
}

const bundlesKey = (workspaceId: string) => `${prefix}${workspaceId}:`

const byId = <T extends { id: string }>(records: readonly T[]) =>
  new Map(records.map((resource) => [resource.id, resource]))

type MetaStore = ReturnType<typeof openListings>['meta']

/** Opens a transaction in which a listing and the records that depend on it can be stored together. */
export function openListings(db: LocalDb) {
  const transaction = db.transaction(['meta', 'notes', 'notebooks'], 'readwrite')
  return { transaction, meta: transaction.objectStore('meta') }
}

/** Returns null if another window has stored a newer listing. `previous`: the one that the stored notes match. */
export async function writeListing(
  meta: MetaStore,
  workspaceId: string,
  before: SpaceListing | undefined,
  listing: SpaceListing,
): Promise<{ previous: SpaceListing | undefined } | null> {
  // Read inside the write transaction: other windows' writes to these stores wait for it, so the
  // head can't change between this check and the writes.
  const head = (await meta.get(headKey(workspaceId)))?.value as Head | undefined
  const hasSameRights = head?.rights === listing.rights
  // Marks are compared only under equal rights. With mark 7 stored, a listing with mark 7 is
  // refused and one with mark 8 is written.
  if (head && hasSameRights && head.mark >= listing.mark) return null
  // `before` is a usable base only if the stored listing is at least as new. With 4 stored and
  // `before` at 5, a comparison would miss what changed from 4 to 5, so `previous` stays undefined
  // and all bundles are rewritten.
  const previous =
    head && hasSameRights && before?.rights === listing.rights && head.mark >= before.mark ? before : undefined
  const changed = listing.parts.map((part, index) => changedBundles(index, previous?.parts[index], part))
  const updatedAt = Date.now()
  const put = (key: string, value: Head | Bundle) => meta.put({ key, value, updatedAt })
  // This request must come before the puts, since requests run in order and it would otherwise
  // delete the new bundles.
  const writes: Promise<unknown>[] = previous ? [] : [meta.delete(allBundles(workspaceId))]
  listing.parts.forEach(({ notes }, part) => {
    const bundles = new Map([...(changed[part] ?? [])].map((name): [string, ListedNote[]] => [name, []]))
    // Collects unchanged notes of a changed bundle too, because the put replaces the whole bundle.
    // A bundle that lost its last note is stored empty.
    for (const note of notes.values()) bundles.get(bundleOf(part, note.id))?.push(note)
    for (const [name, members] of bundles) writes.push(put(bundlesKey(workspaceId) + name, { part, notes: members }))
  })
  const parts = listing.parts.map(({ notes: _, folders, ...part }) => ({ ...part, folders: [...folders.values()] }))
  writes.push(put(headKey(workspaceId), { mark: listing.mark, rights: listing.rights, parts }))
  await Promise.all(writes)
  return { previous }
}

/**
 * Note `a3f9` in part 0 belongs to bundle `0:a3`.
 */
const bundleOf = (part: number, noteId: string) => `${part}:${noteId.slice(0, 2)}`

/**
 * Notes are compared by object identity, so an equal copy also counts as changed. Removed notes
 * mark their bundle as well.
 */
function changedBundles(index: number, before: ListedPart | undefined, after: ListedPart): Set<string> {
  const names = new Set<string>()
  if (before === after) return names
  for (const [id, note] of after.notes) if (before?.notes.get(id) !== note) names.add(bundleOf(index, id))
  for (const id of before?.notes.keys() ?? []) if (!after.notes.has(id)) names.add(bundleOf(index, id))
  return names
}

export function listCachedWorkspaceIds(): Promise<string[]> {
  return runWithFallback<string[]>('listCachedWorkspaceIds', [], async (db) => {
    const keys = await db.getAllKeys('meta', IDBKeyRange.bound(prefix, `${prefix}\uffff`))
    // `spaceListing:w1` yields `w1`, while a bundle key yields `w1:0:a3` and is dropped for its
    // colon. Workspace ids must therefore contain none.
    return keys.map((key) => key.slice(prefix.length)).filter((rest) => !rest.includes(':'))
  })
}

export async function forgetListings(shouldForget: (workspaceId: string) => boolean): Promise<void> {
  const deleted = (await listCachedWorkspaceIds()).filter(shouldForget)
  await runWithFallback('forgetListings', undefined, async (db) => {
    const { store, done } = db.transaction('meta', 'readwrite')
    // The head and the bundles go in one transaction, so no bundles remain without their head.
    await Promise.all([...deleted.flatMap((id) => [store.delete(headKey(id)), store.delete(allBundles(id))]), done])
  })
}
