/*
 * Turns an uploaded package into stored notes, or into a preview of what would change. A caller
 * first writes the stream with `receive`, then hands the returned path to `importPackage`, or to
 * `discard` if it is not needed. The import runs under a new batch id, which ties its records to
 * `history` for a rollback after a failure. Creating the object already starts work: interrupted
 * imports are rolled back, and pending notes are indexed.
 */
import { randomUUID } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { PackageImportPreview } from '@/api/routes/packageImports'
import type { OnProgress } from '@/lib/transferProgress'
import { openWorkFolder } from '../../exports/workFolder'
import { createPendingFiles } from '../../files/pendingFiles'
import { errorTextOf, HttpError } from '../../httpError'
import type { NodeLibrary } from '../../notes/nodeLibrary'
import { indexPendingNotes } from '../../notes/searchIndex'
import { serverTimestamp } from '../../notes/time'
import { createFairSemaphore } from '../../scheduling/fairQueue'
import type { Services } from '../../services'
import { inspectMembers, openFolderWarnings, type PackageImportOptions } from './members'
import { findOrigins, type Plan, planImport } from './plan'
import { checkFiles, type OpenedPackage, openPackage } from './read'
import { createImportHistory } from './undo'
import { writePackage } from './write'

export type { PackageImportOptions } from './members'

/** Imports packages: validates them, plans the changes, and stores all or none of them. `history` can undo imports. */
export function createPackageImports(services: Services, library: NodeLibrary) {
  const { db, realtime, settings } = services
  const workFolder = openWorkFolder(settings.dataFolder, 'imports')
  const pendingFiles = createPendingFiles(services)
  const history = createImportHistory(services, library)
  /** At most two imports run at the same time, since each keeps the lists of its package in memory. */
  const withSlot = createFairSemaphore(2)
  // Called before the functions below are returned, so this instance has not inserted a batch of
  // its own yet.
  history.rollBackInterrupted()
  indexInBackground()

  // Not awaited: callers go on at once, and a failure is only logged. After the database was
  // closed, an error is expected and stays silent.
  function indexInBackground(): void {
    indexPendingNotes(db).catch((error) => {
      if (db.open) console.error('Search does not know all notes yet:', error)
    })
  }

  /** Writes an upload to the disk, and returns its path for `importPackage` or `discard`. */
  async function receive(stream: Readable): Promise<string> {
    // A random name keeps simultaneous uploads apart.
    const path = join(workFolder, `${randomUUID()}.zip`)
    try {
      await pipeline(stream, createWriteStream(path, { mode: 0o600 }))
      return path
    } catch (error) {
      // A broken upload can leave a partial file behind, and the caller never learns its path.
      await discard(path)
      throw error
    }
  }

  // `force` ignores a missing file, so this also works if the upload was never created or is
  // already gone.
  const discard = (path: string) => rm(path, { force: true })

  /** Previews or imports an uploaded package, and deletes the upload. */
  function importPackage(
    path: string,
    options: PackageImportOptions,
    onProgress: OnProgress,
  ): Promise<PackageImportPreview> {
    // Previews take a slot too. The upload stays on the disk while it waits.
    return withSlot(options.user.id, () => processZip(path, options, onProgress))
  }

  async function processZip(
    path: string,
    options: PackageImportOptions,
    onProgress: OnProgress,
  ): Promise<PackageImportPreview> {
    // Two nested blocks, because `opened` exists only if `openPackage` succeeds. The upload is
    // deleted in both cases, and only after the package was closed.
    try {
      const opened = await openPackage(path, join(workFolder, randomUUID()), options.localize, onProgress)
      try {
        // The `await` matters: without it, `finally` would close the package while it is still
        // being read.
        return options.dryRun
          ? await preview(opened, options, onProgress)
          : await runImport(opened, options, onProgress)
      } finally {
        await opened.close()
      }
    } finally {
      await discard(path)
    }
  }

  async function preview(
    opened: OpenedPackage,
    options: PackageImportOptions,
    onProgress: OnProgress,
  ): Promise<PackageImportPreview> {
    await checkFiles(opened, options.localize, onProgress)
    const plan = planImport(library, opened, options)
    // Has to come before `describeImport`, which copies the warnings of the plan into its result.
    plan.warnings.push(...openFolderWarnings(library, opened, plan.steps.values(), options))
    return describeImport(opened, options, plan)
  }

  async function runImport(opened: OpenedPackage, options: PackageImportOptions, onProgress: OnProgress) {
    const { user, space, mode, mappings } = options
    // A single error refuses the import before a batch is inserted. A preview returns the same
    // list as part of its result instead.
    const [first] = opened.errors
    if (first) throw new HttpError(400, 'PACKAGE_DAMAGED', { en: first, zh: first }, { errors: opened.errors })
    const { packageKind, sourceInstanceId, exportBatchId } = opened.manifest
    const batchId = randomUUID()
    // Inserted before the writing starts, so that the batch id already has a record when a failed
    // import is rolled back. Empty source ids are stored as NULL.
    db.prepare(
      `INSERT INTO import_batches (id, userId, workspaceId, status, importMode, packageKind, sourceInstanceId,
         sourceExportBatchId, counts, result, createdAt)
       VALUES (@batchId, @userId, @workspaceId, 'running', @mode, @packageKind, @sourceInstanceId, @exportBatchId,
         '{}', '{}', @now)`,
    ).run({
      batchId,
      userId: user.id,
      workspaceId: space.workspaceId,
      mode,
      now: serverTimestamp(),
      packageKind,
      sourceInstanceId: sourceInstanceId || null,
      exportBatchId: exportBatchId || null,
    })
    const plan = await writePackage(services, library, pendingFiles, opened, options, batchId, onProgress).catch(
      async (error: unknown) => {
        // An error of the rollback is only logged, so that the client still receives the original
        // error, which is thrown again below.
        await history.rollBackFailed(user, batchId, options.localize, errorTextOf(error)).catch((rollbackError) => {
          console.error('A failed import will be rolled back at the next start:', rollbackError)
        })
        throw error
      },
    )
    // Committed. Nothing below may fail the request.
    realtime.publishTreeChanged(space, 'notes-imported')
    // Skipped for a space without a workspace id.
    if (mappings && space.workspaceId) realtime.publishWorkspaceUpdated(space.workspaceId)
    indexInBackground()
    return { ...describeImport(opened, options, plan), importBatch: { id: batchId } }
  }

  function describeImport(opened: OpenedPackage, options: PackageImportOptions, plan: Plan): PackageImportPreview {
    const { packageKind, formatVersion, schemaVersion, exportedAt, sourceInstanceId } = opened.manifest
    return {
      success: true,
      errors: opened.errors,
      warnings: [...opened.warnings, ...plan.warnings],
      conflicts: plan.conflicts,
      conflictCount: plan.conflictCount,
      strategy: options.mode === 'merge' || options.mode === 'sync' ? options.mode : 'copy',
      counts: plan.counts,
      package: {
        packageKind,
        formatVersion,
        schemaVersion,
        exportedAt,
        sourceInstanceId,
        counts: opened.manifest.counts,
        formatStats: opened.manifest.formatStats,
        sync: describeSync(opened, options),
        permissions: inspectMembers(library, opened, options, plan.movedUpCount),
      },
    }
  }

  // Counts the nodes of the package whose record id has an origin in the target space. If 3 of 10
  // nodes have one, sync is available with 3 linked resources; if none has, the answer carries a
  // reason and 0.
  function describeSync(opened: OpenedPackage, { space, localize }: PackageImportOptions) {
    const origins = findOrigins(library, opened, { space })
    const linkedResources = opened.nodes.filter(({ record }) => origins.has(record.id)).length
    if (linkedResources > 0) return { available: true, linkedResources }
    const reason = localize({
      en: 'Nothing from this package has been imported into this space yet.',
      zh: '目标空间中还没有从该数据包来源导入过的内容',
    })
    return { available: false, reason, linkedResources }
  }

  return { receive, discard, importPackage, history }
}
