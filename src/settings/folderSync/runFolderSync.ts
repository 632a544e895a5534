/*
 * Carries out one sync of a folder: it checks the owner, lets the shell scan, fetches the pending
 * files and applies them one after another. Each file is imported or treated as deleted, its
 * outcome is reported to the shell, and its counters are added to the totals. The steps share one
 * run object, whose preferences change when a conflict excludes a file, so later files see the new
 * patterns. Errors of single files become outcomes and don't stop the run, while a failed scan or
 * a change of user does.
 */
import { api } from '@/api'
import type { FolderSyncImportResult } from '@/api/routes/transfer'
import { getTokenUserId } from '@/api/session'
import { t } from '@/i18n'
import { codeOf, messageOf } from '@/lib/errors'
import {
  type DesktopFolderSync,
  type FolderSyncConfig,
  type FolderSyncOutcome,
  type FolderSyncPendingItem,
  type FolderSyncScanResult,
  getDesktopFolderSync,
} from '@/platform/desktopBridge'
import { matchesAnyExcludePattern, normalizeExcludePatterns } from './excludePatterns'
import {
  assignFolderToCurrentUser,
  type FolderSyncPrefs,
  getFolderSyncAccount,
  loadFolderSyncPrefs,
  saveFolderSyncPrefs,
} from './prefs'
import './texts'

interface FolderSyncCounters {
  imported: number
  updated: number
  skipped: number
  failed: number
  conflicts: number
  deleted: number
  detached: number
}

interface FolderSyncRunResult extends FolderSyncCounters {
  /**
   * True once all pending files were handled, even if some of them failed; the counts tell about
   * those.
   */
  ok: boolean
  folderId: string
  scanResult: FolderSyncScanResult | null
  error?: string
}

type SyncTrigger = 'manual' | 'auto'

/**
 * Shared by all runs, so it is spread into a new object before anything is counted.
 */
const zeroCounts: FolderSyncCounters = {
  imported: 0,
  updated: 0,
  skipped: 0,
  failed: 0,
  conflicts: 0,
  deleted: 0,
  detached: 0,
}

/**
 * Runs in progress by folder id. An entry goes away when its run settles, whether it succeeded or
 * threw.
 */
const activeRuns = new Map<string, Promise<FolderSyncRunResult>>()

/** Syncs a folder. Calls during a run share its result. */
export function runFolderSync(
  folderId: string,
  { reason = 'manual' }: { reason?: SyncTrigger } = {},
): Promise<FolderSyncRunResult> {
  // Nothing is awaited between this lookup and the set below, so two calls can't both start a run.
  // The reason given by a joining call has no effect.
  const current = activeRuns.get(folderId)
  if (current) return current
  const run = syncFolder(folderId, reason).finally(() => activeRuns.delete(folderId))
  activeRuns.set(folderId, run)
  return run
}

interface SyncRun {
  folderSync: DesktopFolderSync
  folderId: string
  log(type: 'sync' | 'warn' | 'error', message: string): Promise<void>
  /** Updated during the run when files are excluded. */
  prefs: FolderSyncPrefs
  /**
   * While this is null, files to import are skipped, but deletions are still applied.
   */
  targetNotebookId: string | null
  config: FolderSyncConfig | undefined
}

async function syncFolder(folderId: string, reason: SyncTrigger): Promise<FolderSyncRunResult> {
  const folderSync = getDesktopFolderSync()
  if (!folderSync) return failedFolderSyncResult(folderId, t('folderSyncRun.desktopOnly'))
  const account = getFolderSyncAccount(folderId)
  if (account === 'other') return failedFolderSyncResult(folderId, t('folderSyncRun.otherAccount'))
  // The first sync of a folder without an owner claims it for the signed-in user.
  if (account === 'unknown') assignFolderToCurrentUser(folderId)
  // Remembered so that the loop below can notice a change of user between two files.
  const userId = getTokenUserId()

  const log = (type: 'sync' | 'warn' | 'error', message: string) => appendFolderSyncLog(folderId, type, message)

  // The error goes into the result, and the message, which may say more, into the log.
  async function fail(error: string, scanResult: FolderSyncScanResult, message = error): Promise<FolderSyncRunResult> {
    await log('error', message)
    return failedFolderSyncResult(folderId, error, scanResult)
  }

  const prefs = loadFolderSyncPrefs(folderId)
  try {
    // A failure here only gives a warning, because the run works with the preferences already
    // loaded.
    await saveFolderSyncPrefs(folderSync, folderId, prefs)
  } catch (error) {
    console.warn('[folder-sync] failed to push advanced preferences:', error)
  }
  await log('sync', `${reason} sync started`)
  const scanResult = await folderSync.runNow(folderId)
  if (!scanResult.ok) {
    const message = scanResult.message || t('folderSyncRun.scanFailed')
    return fail(message, scanResult, `${reason} scan failed: ${message}`)
  }
  const { ok, error, config, pending = [] } = await folderSync.getPendingUploads(folderId)
  if (!ok) return fail(error || t('folderSyncRun.pendingFailed'), scanResult)

  // If the list can't be read, the configuration that came with the pending files is used instead.
  const configs = await folderSync.getConfigs().catch(() => [])
  const run: SyncRun = {
    folderSync,
    folderId,
    log,
    prefs,
    targetNotebookId: config?.targetNotebookId ?? null,
    config: configs.find((one) => one.folderId === folderId) ?? config,
  }
  const counts = { ...zeroCounts }
  for (const item of pending) {
    // The account has changed: the rest would go to another user's notes.
    if (getTokenUserId() !== userId) return fail(t('folderSyncRun.otherAccount'), scanResult)
    // Files are handled strictly in turn. In parallel, two conflicts could each add their path to
    // the same old pattern list, and one exclusion would be lost.
    const { outcome, counters } = await applyItem(run, item)
    await folderSync.markUploadResult(folderId, item.relativePath, outcome)
    // One file can raise several counters: two detached conflicts give skipped 2 and detached 2.
    for (const counter of counters) counts[counter] += 1
  }
  const { imported, updated, deleted, detached, skipped, conflicts, failed } = counts
  await log(
    failed || conflicts ? 'warn' : 'sync',
    `Sync completed: +${imported} ~${updated} -${deleted} detach${detached} skip${skipped} conflict${conflicts} fail${failed}`,
  )
  return { ok: true, folderId, scanResult, ...counts }
}

function failedFolderSyncResult(
  folderId: string,
  error: string,
  scanResult: FolderSyncScanResult | null = null,
): FolderSyncRunResult {
  // The 1 must follow the spread, which would otherwise set it back to 0.
  return { ok: false, folderId, scanResult, ...zeroCounts, failed: 1, error }
}

interface ItemResult {
  outcome: FolderSyncOutcome
  counters: (keyof FolderSyncCounters)[]
}

async function applyItem(run: SyncRun, item: FolderSyncPendingItem): Promise<ItemResult> {
  // Comes before the check for a target notebook, since a deletion needs only the hash of the
  // source.
  if (item.action === 'delete') return applyDeletion(run, item)
  const skipReason = !run.targetNotebookId ? t('folderSyncRun.noTarget') : item.skipReason
  if (skipReason) return { outcome: { success: false, skipped: true, error: skipReason }, counters: ['skipped'] }
  let answer: FolderSyncImportResult
  try {
    answer = await importItem(run, item)
  } catch (error) {
    return applyFailure(run, item, error)
  }
  // Below, skipped wins over created, and created over updated. An answer with none of them counts
  // nowhere, though the file is still marked as successful.
  const { created, updated, skipped, noteId, attachmentId, conflictCopyNoteId, extractionError, isTrashed } = answer
  if (isTrashed) await run.log('warn', `${item.relativePath}: its note is in the trash, and was updated there`)
  if (conflictCopyNoteId) {
    await run.log('warn', `${item.relativePath}: preserved edited Sorna content as an independent conflict copy`)
  }
  if (extractionError) await run.log('warn', `${item.filename}: text extraction failed (${extractionError})`)
  return {
    outcome: definedOnly({ success: true, skipped, noteId, attachmentId }),
    counters: skipped ? ['skipped'] : created ? ['imported'] : updated ? ['updated'] : [],
  }
}

async function importItem(run: SyncRun, item: FolderSyncPendingItem): Promise<FolderSyncImportResult> {
  const { filename, relativePath, sha256, sourcePathHash, existingNoteId } = item
  // The "detach" policy is sent as "protect", so that the server reports a conflict; applyFailure
  // then does the detaching on this side.
  const { conflictPolicy, extractAttachmentText: extractText } = run.prefs
  const source = {
    filename,
    relativePath,
    sha256,
    sourcePathHash,
    targetNotebookId: run.targetNotebookId ?? '',
    existingNoteId: existingNoteId || undefined,
    conflictPolicy: conflictPolicy === 'detach' ? ('protect' as const) : conflictPolicy,
  }
  // PDF and DOCX files, in any letter case, are sent as files with their bytes. Others go as text,
  // which is empty if the shell supplied none.
  if (!/^\.(?:pdf|docx)$/i.test(item.ext)) {
    return api.folderSync.importFile({ ...source, contentText: item.contentText ?? '' })
  }
  const { ok, buffer, mimeType, message } = await run.folderSync.getUploadFile(run.folderId, relativePath)
  // Thrown inside the try block of applyItem, so an unreadable file counts as failed and the next
  // one is still handled.
  if (!ok || !buffer) throw new Error(message || t('folderSyncRun.readFailed'))
  // The shell passes the content as base64. atob returns one character per byte, so the character
  // codes are the bytes.
  const bytes = Uint8Array.from(atob(buffer), (character) => character.charCodeAt(0))
  const file = new File([bytes], filename, { type: mimeType || 'application/octet-stream' })
  return api.folderSync.importAttachment({ ...source, file, extractText })
}

async function applyDeletion(run: SyncRun, item: FolderSyncPendingItem): Promise<ItemResult> {
  try {
    // Without a hash there is no request to make, and the item still counts as deleted.
    if (item.sourcePathHash) {
      // Excluded files look like deleted ones. Notes of excluded files, and of unclear cases, are kept.
      const isOutOfScope = !run.config || isOutsideFolderSyncScope(item, run.config, run.prefs.excludePatterns)
      // The user's policy applies only to files that are in scope: with "trash", "a.md" is
      // trashed, while a file under an excluded "drafts/" is detached.
      await api.folderSync.sourceDeleted(item.sourcePathHash, isOutOfScope ? 'detach' : run.prefs.deletionPolicy)
      if (isOutOfScope) {
        await run.log(
          'warn',
          `${item.relativePath}: removed from sync scope; preserved Sorna note and detached source mapping`,
        )
      }
    }
    return { outcome: definedOnly({ success: true, noteId: item.existingNoteId }), counters: ['deleted'] }
  } catch (error) {
    return failed(t('folderSyncRun.deletionFailed') + messageOf(error, t('folderSyncRun.unknown')))
  }
}

async function applyFailure(run: SyncRun, item: FolderSyncPendingItem, error: unknown): Promise<ItemResult> {
  // Other errors end here as failures. Only a conflict can lead to an exclusion.
  if (codeOf(error) !== 'SYNC_CONFLICT') return failed(messageOf(error, t('folderSyncRun.syncFailed')))
  function createConflictResult(message: string): ItemResult {
    return {
      outcome: { success: false, error: `SYNC_CONFLICT:${message}` },
      counters: ['conflicts'],
    }
  }
  if (run.prefs.conflictPolicy !== 'detach') return createConflictResult(messageOf(error, t('folderSyncRun.edited')))
  const excludePatterns = normalizeExcludePatterns([...run.prefs.excludePatterns, item.relativePath])
  // Normalizing may drop or alter the path: it is left out if ten patterns exist already, and cut
  // if it is longer than 64 characters. It would then not exclude this file, so the conflict is
  // reported and the note stays attached.
  if (!excludePatterns.includes(item.relativePath)) return createConflictResult(t('folderSyncRun.patternsFull'))
  try {
    // Excludes the file before detaching its note, or the next run would import it again.
    run.prefs = await saveFolderSyncPrefs(run.folderSync, run.folderId, { ...run.prefs, excludePatterns })
    // Read back from storage, because the returned value alone doesn't prove that the exclusion
    // will be there in the next run.
    const stored = loadFolderSyncPrefs(run.folderId).excludePatterns
    if (!stored.includes(item.relativePath)) throw new Error(t('folderSyncRun.notStored'))
    // Reached only once the exclusion is known to be stored. If this request fails, the file
    // counts as failed but remains excluded.
    await api.folderSync.sourceDeleted(item.sourcePathHash, 'detach')
  } catch (error) {
    return failed(t('folderSyncRun.detachFailed') + messageOf(error, t('folderSyncRun.unknown')))
  }
  await run.log(
    'warn',
    `${item.relativePath}: conflict detected; kept Sorna content and stopped tracking this source path`,
  )
  // Reported as a success that was skipped, with the reason in the error field, so it adds nothing
  // to conflicts or failures.
  return {
    outcome: definedOnly({
      success: true,
      skipped: true,
      noteId: item.existingNoteId,
      error: t('folderSyncRun.kept'),
    }),
    counters: ['skipped', 'detached'],
  }
}

function isOutsideFolderSyncScope(
  { relativePath, ext }: Pick<FolderSyncPendingItem, 'relativePath' | 'ext'>,
  config: Pick<FolderSyncConfig, 'includeSubfolders' | 'fileTypes'> | undefined,
  patterns: readonly string[],
): boolean {
  // Patterns are checked first, as they apply even without a configuration.
  if (matchesAnyExcludePattern(relativePath, patterns)) return true
  if (!config) return false
  // Any slash means a subfolder, so "below/b.md" is outside when subfolders are off. Backslashes
  // count as well.
  if (!config.includeSubfolders && relativePath.replaceAll('\\', '/').includes('/')) return true
  const types = config.fileTypes.map((type) => type.toLowerCase())
  // An empty list of types allows every type. Otherwise the extension must be listed, ignoring
  // case, with its dot as in ".md".
  return types.length > 0 && !types.includes(ext.toLowerCase())
}

/** Failures are ignored. */
async function appendFolderSyncLog(folderId: string, type: string, message: string): Promise<void> {
  try {
    // The cut applies to messages of the run only. Preferences are sent by saveFolderSyncPrefs
    // directly, so their JSON isn't shortened here.
    await getDesktopFolderSync()?.appendLog(folderId, type, message.slice(0, 1000))
  } catch {
    // The result of the run contains it, too.
  }
}

const failed = (error: string): ItemResult => ({ outcome: { success: false, error }, counters: ['failed'] })

/** Removes undefined members, which some shells refuse. */
function definedOnly(outcome: FolderSyncOutcome): FolderSyncOutcome {
  // Only undefined is removed; false, null and empty strings stay in the outcome.
  return Object.fromEntries(Object.entries(outcome).filter(([, value]) => value !== undefined)) as never
}
