/*
 * Brings one space, personal or a workspace, up to date in the local database. A plan from the
 * server decides between fetching the changes since the stored sequence number and downloading all
 * notes page by page, after which the changes made meanwhile are applied too. Both ways store
 * notes through the same function and record their position in markers after each page, so an
 * aborted run continues there. The markers must never be ahead of the stored data, hence data is
 * written first.
 */
import {
  type OfflineDeletion,
  type OfflineNoteItem,
  type OfflineSyncPlan,
  offlineSyncRequests,
} from '@/api/offlineSync'
import { dropUnneededFiles } from '../store/attachments'
import type { LocalDb } from '../store/db'
import { readMeta, writeMeta } from '../store/lists'
import {
  clearSpace,
  type DownloadedNote,
  dropNotesOfSpace,
  type ListUnsentNotes,
  pruneSpace,
  putDownloadedNotes,
  putListsOfSpace,
} from '../store/spaces'
import { getOfflineSyncState, setOfflineSyncState } from './progress'
import { getOfflineSyncClientId, type OfflineWorkspaceSettings, wantsOfflineAttachment } from './settings'

export interface OfflineSyncScope {
  /** "personal", or "workspace:" and its id. */
  scopeKey: string
  label: string
  workspaceId: string | null
}

/**
 * `settings` is a copy taken before the scopes are synced. A change made meanwhile has no effect
 * on this pass; the caller compares the policies afterwards and runs again.
 */
export interface RunContext {
  db: LocalDb
  settings: OfflineWorkspaceSettings
  signal: AbortSignal
  listUnsentNotes: ListUnsentNotes
}

/**
 * Forces a full download from the first page: no complete snapshot, no position and nothing to
 * resume.
 */
const clearedMarkers = { snapshotComplete: false, sequence: 0, fingerprint: '', unfinished: null }

/** Identifies the settings that determine what is downloaded. If it changes, a full comparison is needed. */
export function policyOf(settings: OfflineWorkspaceSettings): string {
  // The ids are sorted in a copy, so their order doesn't matter: images, selected and the ids b
  // and a give "images:selected:a,b". The size limit and the Wi-Fi setting are left out, so
  // changing them causes no full download.
  const { attachmentMode, workspaceMode, workspaceIds } = settings
  return [attachmentMode, workspaceMode, [...workspaceIds].sort().join()].join(':')
}

/** Deletes the local data of a workspace that is no longer kept offline. */
export async function forgetSpace(scopeKey: string, { db, listUnsentNotes }: RunContext): Promise<void> {
  // Cleared before the data, so that an interrupted deletion can't leave a partly emptied space
  // marked as complete.
  await markersOf(db, scopeKey).write(clearedMarkers)
  await clearSpace(db, scopeKey.replace(/^workspace:/, ''), listUnsentNotes)
}

type Marker = 'snapshotComplete' | 'sequence' | 'fingerprint' | 'policy' | 'unfinished'

/**
 * Markers are stored per space, for example under "offlineWorkspaceSync:sequence:workspace:42".
 * Writing some of them leaves the others unchanged.
 */
function markersOf(db: LocalDb, scopeKey: string) {
  const keyOf = (marker: string) => `offlineWorkspaceSync:${marker}:${scopeKey}`
  return {
    read: (marker: Marker) => readMeta(db, keyOf(marker)),
    write: (markers: Partial<Record<Marker, unknown>>) =>
      writeMeta(db, Object.fromEntries(Object.entries(markers).map(([marker, value]) => [keyOf(marker), value]))),
  }
}

/** Updates one workspace: by its changes if possible, or else by a full download. */
export async function syncSpace(space: OfflineSyncScope, run: RunContext): Promise<void> {
  const { scopeKey, label, workspaceId } = space
  const { db, signal, settings } = run
  const markers = markersOf(db, scopeKey)
  setOfflineSyncState({ state: 'planning', scopeKey, scopeLabel: label, completedNotes: 0, totalNotes: 0 })
  const after = Number(await markers.read('sequence')) || 0
  const plan = await offlineSyncRequests.plan(workspaceId, after, signal)
  await putListsOfSpace(db, workspaceId, plan.notebooks, plan.tags)
  const policy = policyOf(settings)
  const canApplyChanges =
    !plan.resetRequired &&
    (await markers.read('snapshotComplete')) === true &&
    (await markers.read('fingerprint')) === plan.accessFingerprint &&
    (await markers.read('policy')) === policy
  // `after` is only usable if the earlier download was complete and made with the same access and
  // policy. Otherwise, the full download returns the number from which to go on.
  let sequence = await applyChanges(space, canApplyChanges ? after : await downloadSpace(space, plan, run), run)
  if (sequence === 'reset') {
    await markers.write(clearedMarkers)
    sequence = await applyChanges(space, await downloadSpace(space, plan, run), run)
    // A second reset directly after a full download ends the run with an error instead of looping.
    if (sequence === 'reset') throw new Error('OFFLINE_SYNC_RESET_REQUIRED')
  }
  await markers.write({ fingerprint: plan.accessFingerprint, policy, sequence })
  // Acknowledged last, so that the server isn't told of a sequence number that this device hasn't
  // stored.
  await offlineSyncRequests.acknowledge({ clientId: getOfflineSyncClientId(), scopeKey, sequence }, signal)
}

/** The progress of an interrupted download, which continues there unless the settings have changed. */
interface Unfinished {
  fingerprint: string
  policy: string
  cursor: string
  sequence: number
  completedNotes: number
}

/** Downloads all notes in the order of their ids. Returns the sequence number after which changes are missing. */
async function downloadSpace(space: OfflineSyncScope, plan: OfflineSyncPlan, run: RunContext): Promise<number> {
  const { scopeKey, workspaceId } = space
  const { db, signal, listUnsentNotes, settings } = run
  const markers = markersOf(db, scopeKey)
  const conditions = { fingerprint: plan.accessFingerprint, policy: policyOf(settings) }
  const unfinished = (await markers.read('unfinished')) as Unfinished | null | undefined
  const canResume = unfinished?.fingerprint === conditions.fingerprint && unfinished.policy === conditions.policy
  // A resumed download keeps its old sequence number instead of the plan's, since the pages stored
  // earlier may lack changes made since then.
  let { cursor, sequence, completedNotes } = canResume
    ? unfinished
    : { cursor: '', sequence: plan.serverSequence, completedNotes: 0 }
  setOfflineSyncState({ state: 'downloading-notes', completedNotes, totalNotes: plan.noteCount })
  // Until the last page is stored, an interrupted run must not be taken for a complete copy, or
  // the next one would only fetch changes.
  await markers.write({ snapshotComplete: false })
  for (let hasMore = true; hasMore; ) {
    const page = await offlineSyncRequests.snapshot(workspaceId, cursor, sequence, signal)
    await storeNotes(page.items, run)
    // Undefined on the last page, which also ends the loop.
    const upTo = page.hasMore ? (page.nextCursor ?? undefined) : undefined
    const listed = new Set(page.items.map(({ note }) => note.id))
    // Limited to the range of ids that this page covers, since a note missing from the page may
    // still be listed on another. With the cursor "c" and the next cursor "f", the range goes from
    // after "c" up to "f"; on the last page it has no upper end.
    await pruneSpace(db, workspaceId, listed, listUnsentNotes, { after: cursor, upTo })
    hasMore = upTo !== undefined
    cursor = upTo ?? ''
    sequence = page.snapshotSequence
    completedNotes += page.items.length
    // Written after the page is stored and pruned, so an interruption repeats this page at most.
    await markers.write({ unfinished: hasMore ? { ...conditions, cursor, sequence, completedNotes } : null })
  }
  await dropUnneededFiles(db)
  await markers.write({ snapshotComplete: true, ...conditions, sequence })
  return sequence
}

/** Returns "reset" if the server no longer has all changes since then. */
async function applyChanges(space: OfflineSyncScope, since: number, run: RunContext): Promise<number | 'reset'> {
  const { scopeKey, workspaceId } = space
  const { db, signal, listUnsentNotes } = run
  setOfflineSyncState({ state: 'applying-changes' })
  let sequence = since
  let hasMore = true
  while (hasMore) {
    const page = await offlineSyncRequests.changes(workspaceId, sequence, signal)
    // Pages applied before the reset stay stored. The caller clears the markers and downloads
    // everything again.
    if (page.resetRequired) return 'reset'
    const isDeletion = (item: OfflineNoteItem | OfflineDeletion) => item.operation === 'delete'
    await storeNotes(
      page.items.filter((item): item is OfflineNoteItem => !isDeletion(item)),
      run,
    )
    // `flatMap` drops the empty arrays, so only the ids of deleted notes remain.
    const deleted = page.items.flatMap((item) => (item.operation === 'delete' ? item.noteId : []))
    await dropNotesOfSpace(db, workspaceId, deleted, listUnsentNotes)
    sequence = page.nextSequence
    hasMore = page.hasMore
    // Saved once both the notes and the deletions of the page are stored. An interruption before
    // this fetches the same page again.
    await markersOf(db, scopeKey).write({ sequence })
  }
  // An unchanged number means that there was nothing to apply, so the search for unneeded files is
  // skipped.
  if (sequence !== since) await dropUnneededFiles(db)
  return sequence
}

async function storeNotes(
  items: readonly OfflineNoteItem[],
  { db, settings, signal, listUnsentNotes }: RunContext,
): Promise<void> {
  // The run may have been aborted while the page was loading, and must not write after that.
  signal.throwIfAborted()
  if (items.length === 0) return
  // Notes whose files may not be downloaded, or aren't wanted by the settings, are still stored,
  // with an empty list of files.
  const downloaded = items.map(
    ({ note, attachments, attachmentDownloadAllowed }): DownloadedNote => ({
      note,
      files: attachmentDownloadAllowed ? attachments.filter((file) => wantsOfflineAttachment(file, settings)) : [],
    }),
  )
  await putDownloadedNotes(db, downloaded, listUnsentNotes)
  setOfflineSyncState({ completedNotes: getOfflineSyncState().completedNotes + items.length })
}
