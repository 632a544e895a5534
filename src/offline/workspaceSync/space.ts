import {
  type OfflineDeletion,
  type OfflineNoteItem,
  type OfflineSyncPlan,
  offlineSyncRequests,
} from '@/api/offlineSync'
import { dropUnneededFiles } from '../store/attachments'
import { getMeta, setMeta } from '../store/lists'
import {
  clearSpace,
  type DownloadedNote,
  dropNotesOfSpace,
  type KeptNotes,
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

/** What one run goes by from its beginning to its end. */
export interface RunContext {
  settings: OfflineWorkspaceSettings
  signal: AbortSignal
  keeps: KeptNotes
}

type Marker = 'snapshotComplete' | 'sequence' | 'fingerprint' | 'policy'

const markerKey = (scopeKey: string, marker: Marker) => `offlineWorkspaceSync:${marker}:${scopeKey}`
const readMarker = (scopeKey: string, marker: Marker) => getMeta(markerKey(scopeKey, marker))

const writeMarkers = (scopeKey: string, markers: Partial<Record<Marker, unknown>>) =>
  setMeta(
    Object.fromEntries(Object.entries(markers).map(([name, value]) => [markerKey(scopeKey, name as Marker), value])),
  )

/** Other choices need notes, or files of notes, that the last run passed over. */
export function policyOf(settings: OfflineWorkspaceSettings): string {
  const { attachmentMode, workspaceMode, workspaceIds } = settings
  return [attachmentMode, workspaceMode, [...workspaceIds].sort().join()].join(':')
}

/** The space isn't kept here any more. */
export async function forgetSpace(scopeKey: string, { keeps, signal }: RunContext): Promise<void> {
  signal.throwIfAborted()
  await writeMarkers(scopeKey, { snapshotComplete: false, sequence: 0, fingerprint: '' })
  await clearSpace(scopeKey.replace(/^workspace:/, ''), keeps)
}

/** Brings one space up to date: by its changes where that is enough, else whole. */
export async function syncSpace(space: OfflineSyncScope, run: RunContext): Promise<void> {
  const { scopeKey, label, workspaceId } = space
  const { signal, settings } = run
  setOfflineSyncState({ state: 'planning', scopeKey, scopeLabel: label, completedNotes: 0, totalNotes: 0 })
  const after = Number(await readMarker(scopeKey, 'sequence')) || 0
  const plan = await offlineSyncRequests.plan(workspaceId, after, signal)
  signal.throwIfAborted()
  await putListsOfSpace(workspaceId, plan.notebooks, plan.tags)

  const policy = policyOf(settings)
  const isWhole = (await readMarker(scopeKey, 'snapshotComplete')) === true
  const isSameRight = (await readMarker(scopeKey, 'fingerprint')) === plan.accessFingerprint
  const isSamePolicy = (await readMarker(scopeKey, 'policy')) === policy
  const isUsable = isWhole && isSameRight && isSamePolicy && !plan.resetRequired

  let sequence = await applyChanges(space, isUsable ? after : await downloadSpace(space, plan, run), run)
  if (sequence === 'reset') {
    await writeMarkers(scopeKey, { snapshotComplete: false })
    sequence = await applyChanges(space, await downloadSpace(space, plan, run), run)
    if (sequence === 'reset') throw new Error('OFFLINE_SYNC_RESET_REQUIRED')
  }
  signal.throwIfAborted()
  await writeMarkers(scopeKey, { fingerprint: plan.accessFingerprint, policy, sequence })
  await offlineSyncRequests.acknowledge({ clientId: getOfflineSyncClientId(), scopeKey, sequence }, signal)
}

/** Gives the sequence from which on changes are missing. */
async function downloadSpace(space: OfflineSyncScope, plan: OfflineSyncPlan, run: RunContext): Promise<number> {
  const { scopeKey, workspaceId } = space
  const { signal, keeps } = run
  setOfflineSyncState({ state: 'downloading-notes', completedNotes: 0, totalNotes: plan.noteCount })
  const seen = new Set<string>()
  let sequence = plan.serverSequence
  for (let cursor: string | null = ''; cursor !== null; ) {
    const page = await offlineSyncRequests.snapshot(workspaceId, cursor, sequence, signal)
    await takeNotes(page.items, run)
    for (const { note } of page.items) seen.add(note.id)
    sequence = page.snapshotSequence
    cursor = page.hasMore ? page.nextCursor || null : null
  }
  signal.throwIfAborted()
  await pruneSpace(workspaceId, seen, keeps)
  await writeMarkers(scopeKey, { snapshotComplete: true, fingerprint: plan.accessFingerprint, sequence })
  return sequence
}

/** "reset": the server no longer knows all that has changed since. */
async function applyChanges(space: OfflineSyncScope, since: number, run: RunContext): Promise<number | 'reset'> {
  const { scopeKey, workspaceId } = space
  const { signal, keeps } = run
  setOfflineSyncState({ state: 'applying-changes' })
  let sequence = since
  let hasMore = true
  while (hasMore) {
    const page = await offlineSyncRequests.changes(workspaceId, sequence, signal)
    if (page.resetRequired) return 'reset'
    const isDeletion = (item: OfflineNoteItem | OfflineDeletion) => item.operation === 'delete'
    await takeNotes(
      page.items.filter((item): item is OfflineNoteItem => !isDeletion(item)),
      run,
    )
    const deleted = page.items.flatMap((item) => (item.operation === 'delete' ? item.noteId : []))
    signal.throwIfAborted()
    await dropNotesOfSpace(workspaceId, deleted, keeps)
    sequence = page.nextSequence
    hasMore = page.hasMore
    signal.throwIfAborted()
    await writeMarkers(scopeKey, { sequence })
  }
  signal.throwIfAborted()
  if (sequence !== since) await dropUnneededFiles()
  return sequence
}

async function takeNotes(items: readonly OfflineNoteItem[], { settings, signal, keeps }: RunContext): Promise<void> {
  signal.throwIfAborted()
  if (items.length === 0) return
  const downloaded = items.map(
    ({ note, attachments, attachmentDownloadAllowed }): DownloadedNote => ({
      note,
      files: attachmentDownloadAllowed ? attachments.filter((file) => wantsOfflineAttachment(file, settings)) : [],
    }),
  )
  await putDownloadedNotes(downloaded, keeps)
  setOfflineSyncState({ completedNotes: getOfflineSyncState().completedNotes + items.length })
}
