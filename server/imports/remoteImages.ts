/*
 * Finds pictures on other servers in notes, downloads them in background jobs, stores them as
 * attachments and puts the new paths into the notes. A scan returns the notes that have such
 * pictures with their versions, and a job can be started from this snapshot, from a list of notes
 * or from a folder. The jobs of one user run one after another. While a job is active, its object
 * in memory is the current state and its row in `image_jobs` lags behind; afterwards the row is
 * all that remains. A note is only saved if it is unchanged since its text was read, and is
 * reported as a conflict otherwise.
 */
import { createHash, randomUUID } from 'node:crypto'
import { setImmediate as yieldToOthers } from 'node:timers/promises'
import type {
  ImageLocalizationJob,
  ImageLocalizationScan,
  ImageLocalizationScope,
  NoteSelection,
} from '@/api/imageLocalization'
import { forEachConcurrent } from '@/lib/forEachConcurrent'
import { createAttachments } from '../files/attachments'
import { isFileInUse } from '../files/fileUses'
import { HttpError, invalid, type Localize, notFound, serverError } from '../httpError'
import { fetchPicture } from '../network/webPictures'
import type { NodeLibrary } from '../notes/nodeLibrary'
import { findNoteHead, type StoredNote, saveText } from '../notes/notes'
import { serverTimestamp } from '../notes/time'
import { notebookKey, splitNodeKey, subtree } from '../notes/tree'
import { beginVersion } from '../notes/versions'
import { parseStoredJson } from '../requests/json'
import { createLruCache, type LruCache } from '../scheduling/lruCache'
import { tooManyRequests } from '../scheduling/scheduler'
import type { Services } from '../services'
import type { SignedInUser } from '../types'
import { findRemotePictures, replacePictures } from './pictureAddresses'

export interface ImageImportOptions {
  user: SignedInUser
  /** Ids of folders that the user hasn't unlocked. Their notes are skipped. */
  locked: ReadonlySet<string>
  localize: Localize
}

/**
 * What a queued or running job keeps in memory. `readJob` hands out this very `job` object, so
 * progress and cancellation are visible on both sides.
 */
interface ActiveJob {
  job: ImageLocalizationJob
  options: ImageImportOptions
  /** Downloads by URL, so that each picture is only fetched once per job. */
  downloads: LruCache<Promise<DownloadResult>>
  /**
   * Files that this job has stored itself. Duplicates that it found are not in here, which keeps
   * `deleteUnused` from removing them.
   */
  createdFileIds: Set<string>
}

/**
 * A failure is a value and not a rejection, so a cached one also answers later notes of the job
 * without another request.
 */
type DownloadResult = { fileId: string } | { code: string; message: string }
type NoteResult = ImageLocalizationJob['noteResults'][number]['status']

/**
 * Both columns contain JSON. The selection is needed to tell which notes an interrupted job didn't
 * reach.
 */
interface StoredJob {
  job: string
  selection: string
}

/** Milliseconds since the last edit. Notes edited more recently are processed last. */
const recentEditPeriod = 60_000
/** Stored jobs per user, and their total length in characters. */
const maxStoredJobs = 50
const maxStoredLength = 16 * 2 ** 20
/** Queued and running jobs per user. */
const maxActive = 5
/** Notes in the active jobs of all users. */
const maxActiveNotes = 500_000
/**
 * Per job. Failures beyond this are not listed, but still affect the status of their note.
 */
const maxFailures = 500
const maxCachedDownloads = 10_000
/** Milliseconds between updates of a job's record. */
const storeInterval = 2000
/** The pause after an update, as a multiple of its duration: the records of long jobs are large. */
const pauseFactor = 100
const summaryOfChange = '网络图片本地化'

/** Jobs that download the remote pictures of notes and store them as files. */
export function createImageJobs(services: Services, library: NodeLibrary) {
  const { db, access, transaction, scheduler, realtime, files } = services
  const attachments = createAttachments(services)
  // Queued and running jobs by id. A row that says `queued` or `running` without an entry here
  // belongs to an interrupted job.
  const active = new Map<string, ActiveJob>()
  /** The latest job of each user, which the next one waits for. */
  const latestJobs = new Map<string, Promise<void>>()
  let isStopped = false

  const selectJob = db.prepare('SELECT job, selection FROM image_jobs WHERE id = ? AND userId = ?')
  const listJobs = db.prepare('SELECT job, selection FROM image_jobs WHERE userId = ? ORDER BY createdAt DESC LIMIT ?')
  const update = db.prepare('UPDATE image_jobs SET job = ? WHERE id = ?')
  // Numbers the user's jobs from the newest on, with a running total of their length. Rows from
  // place 51 on are deleted, and rows from place 6 on if the total up to them exceeds the limit.
  // The newest five stay whatever their size, because that many can be active and still need their
  // row.
  const deleteOldJobs = db.prepare(
    `DELETE FROM image_jobs WHERE id IN (
       SELECT id FROM (
         SELECT id, ROW_NUMBER() OVER latest AS place, SUM(LENGTH(selection) + LENGTH(job)) OVER latest AS size
         FROM image_jobs WHERE userId = @id WINDOW latest AS (ORDER BY createdAt DESC, id))
       WHERE place > ${maxStoredJobs} OR (place > ${maxActive} AND size > ${maxStoredLength}))`,
  )
  const findDuplicate = db
    .prepare("SELECT id FROM attachments WHERE userId = ? AND hash = ? AND mimeType LIKE 'image/%'")
    .pluck()

  // Returns undefined if the note is missing, trashed or locked, if its folder was locked when the
  // job was requested, or if the user may not write it. `download` calls this again before saving,
  // as most of this can change in the meantime.
  function findWritableNote({ user, locked }: ImageImportOptions, id: string): StoredNote | undefined {
    const note = library.find(id)
    const isUnlocked = note && !note.isTrashed && !note.isLocked && !(note.notebookId && locked.has(note.notebookId))
    return isUnlocked && access.forFeature('notes').may(user, 'write', note) ? note : undefined
  }

  /** Filters out notes that don't exist or that the user may not read. */
  async function filterReadable({ user }: ImageImportOptions, ids: readonly string[]): Promise<string[]> {
    // Notes that the user may read but not write stay in the list. They fail in `download` and so
    // get a result, while unknown ids disappear here.
    const readableIds: string[] = []
    await scheduler.runInPortions(user.id, ids, (portion) => {
      for (const id of portion) {
        const note = access.noteResource(id)
        if (note && access.forFeature('notes').may(user, 'read', note)) readableIds.push(id)
      }
    })
    return readableIds
  }

  function findNoteIds({ user }: ImageImportOptions, scope: ImageLocalizationScope): string[] {
    if ('noteIds' in scope) return [...new Set(scope.noteIds)]
    const { id } = library.notebook(user, scope.notebookId, 'read')
    // The subtree has keys of folders and notes, and only the notes are kept. Whether the user may
    // read each of them is left to the caller.
    return subtree(db, notebookKey(id)).flatMap((key) => {
      const node = splitNodeKey(key)
      return node?.table === 'notes' ? node.id : []
    })
  }

  async function scan(
    options: ImageImportOptions,
    scope: ImageLocalizationScope,
  ): Promise<ImageLocalizationScan & { snapshot: NoteSelection }> {
    const snapshot: NoteSelection = { noteIds: [], expectedVersions: {} }
    const addresses = new Set<string>()
    let remoteReferenceCount = 0
    let skippedNoteCount = 0
    const ids = findNoteIds(options, scope)
    const readableIds = await filterReadable(options, ids)
    skippedNoteCount += ids.length - readableIds.length
    for (const id of readableIds) {
      await yieldToOthers()
      const note = findWritableNote(options, id)
      // Undefined means no access or unreadable text, and counts as skipped. An empty list only
      // means that there is nothing to download. With 10 ids, 2 of them not readable and 1 with
      // invalid text, 3 are skipped and `noteCount` is 7.
      const found = note && (await picturesOf(note))
      if (!found) {
        skippedNoteCount += 1
        continue
      }
      if (found.length === 0) continue
      snapshot.noteIds.push(id)
      // The version of the text that was searched, so that a job started from this snapshot
      // notices later edits.
      snapshot.expectedVersions[id] = note.version
      remoteReferenceCount += found.length
      for (const address of found) addresses.add(address)
    }
    return {
      snapshot,
      noteCount: ids.length - skippedNoteCount,
      notesWithRemoteImages: snapshot.noteIds.length,
      remoteReferenceCount,
      uniqueRemoteUrlCount: addresses.size,
      skippedNoteCount,
    }
  }

  async function create(options: ImageImportOptions, scope: ImageLocalizationScope): Promise<ImageLocalizationJob> {
    const { user } = options
    checkLimits(user)
    // A list of ids keeps its expected versions. A folder is scanned first, so only its notes with
    // remote pictures become part of the job.
    const selection =
      'noteIds' in scope
        ? { ...scope, noteIds: await filterReadable(options, [...new Set(scope.noteIds)]) }
        : (await scan(options, scope)).snapshot
    if (selection.noteIds.length === 0) {
      throw invalid('There is nothing to do in these notes.', '没有需要处理的笔记')
    }
    // Checked again, since other jobs may have been created during the awaits above. Nothing is
    // awaited from here until the job is in `active`, so parallel requests can't exceed the limit
    // per user.
    checkLimits(user)
    const job: ImageLocalizationJob = {
      id: randomUUID(),
      status: 'queued',
      cancelRequested: false,
      summary: {
        totalNotes: selection.noteIds.length,
        processedNotes: 0,
        updatedNotes: 0,
        localizedReferences: 0,
        deduplicatedAttachments: 0,
        failedUrls: 0,
        downloadedBytes: 0,
        reusedDownloads: 0,
      },
      noteResults: [],
      failures: [],
    }
    transaction(() => {
      db.prepare('INSERT INTO image_jobs (id, userId, createdAt, selection, job) VALUES (?, ?, ?, ?, ?)').run(
        job.id,
        user.id,
        new Date().toISOString(),
        JSON.stringify(selection),
        JSON.stringify(job),
      )
      deleteOldJobs.run({ id: user.id })
    })
    const running: ActiveJob = {
      job,
      options,
      downloads: createLruCache(maxCachedDownloads),
      createdFileIds: new Set(),
    }
    active.set(job.id, running)
    // Waits for the user's previous job. Errors are caught in this chain, so a job that breaks off
    // doesn't keep the next one from starting.
    const queuedRun = (latestJobs.get(user.id) ?? Promise.resolve())
      .then(() => run(running, selection))
      .catch((error: unknown) => {
        if (!isStopped) console.error('Keeping pictures from the web has failed:', error)
        // The row may still say `queued` or `running`. Without the entry in `active`, `readJob`
        // reports such a job as failed.
        active.delete(job.id)
      })
      .then(() => {
        // If another job was created in the meantime, the entry belongs to that one and has to
        // stay.
        if (latestJobs.get(user.id) === queuedRun) latestJobs.delete(user.id)
      })
    latestJobs.set(user.id, queuedRun)
    // A copy of the queued state, since `run` goes on changing the object.
    return structuredClone(job)
  }

  /** Throws if there are too many active jobs, since each keeps its list in memory. */
  function checkLimits(user: SignedInUser): void {
    const all = [...active.values()]
    const notes = all.reduce((sum, { job }) => sum + job.summary.totalNotes, 0)
    // Counts the jobs that are already active, not the notes of the new one: with 499,999 active
    // notes, one more job of any length may start.
    if (all.filter(({ options }) => options.user.id === user.id).length < maxActive && notes < maxActiveNotes) return
    throw tooManyRequests()
  }

  async function run(running: ActiveJob, selection: NoteSelection): Promise<void> {
    const { job } = running
    let storeAt = performance.now() + storeInterval
    function storeNow(): void {
      const startedAt = performance.now()
      update.run(JSON.stringify(job), job.id)
      const now = performance.now()
      // An update of 50 ms postpones the next one by 5 seconds. After one of 5 ms, the product is
      // only 500 ms, so the minimum of 2 seconds applies.
      storeAt = now + Math.max(storeInterval, (now - startedAt) * pauseFactor)
    }
    async function processNote(id: string): Promise<void> {
      job.currentNoteTitle = findNoteHead(db, id)?.title
      // An error in one note becomes its result, and the job goes on with the next note.
      const status = await download(running, id, selection.expectedVersions[id]).catch((error: unknown): NoteResult => {
        if (!isStopped) report(running, id, error)
        return 'failed'
      })
      if (isStopped) return
      job.noteResults.push({ noteId: id, status })
      job.summary.processedNotes += 1
      if (performance.now() > storeAt) storeNow()
    }
    const shouldStop = () => isStopped || job.cancelRequested
    if (!shouldStop()) job.status = 'running'
    // Notes that are probably being edited, and come last.
    const recentlyEdited: string[] = []
    for (const id of selection.noteIds) {
      // Lets other requests run, also if there is nothing to download.
      await yieldToOthers()
      if (shouldStop()) break
      const { updatedAt = '' } = findNoteHead(db, id) ?? {}
      // Compared as strings, which needs the same sortable format on both sides.
      if (updatedAt > serverTimestamp(new Date(Date.now() - recentEditPeriod))) recentlyEdited.push(id)
      else await processNote(id)
    }
    // These are processed now even if they were edited again. The delay only makes conflicts less
    // likely, and the check before saving finds the rest.
    for (const id of recentlyEdited) {
      await yieldToOthers()
      if (!shouldStop()) await processNote(id)
    }
    if (isStopped) return
    const isComplete = job.noteResults.every(({ status }) => status === 'completed')
    // A cancellation takes precedence over the results. `partial` needs at least one saved note:
    // if one note had no pictures and the other failed, nothing was updated and the job is
    // `failed`.
    job.status = job.cancelRequested
      ? 'cancelled'
      : isComplete
        ? 'completed'
        : job.summary.updatedNotes > 0
          ? 'partial'
          : 'failed'
    job.currentNoteTitle = undefined
    job.currentUrl = undefined
    // Stored before the job leaves `active`, because from then on `readJob` relies on the row.
    update.run(JSON.stringify(job), job.id)
    active.delete(job.id)
  }

  async function download(running: ActiveJob, id: string, expected: number | undefined): Promise<NoteResult> {
    const { job, options } = running
    const { user } = options
    const note = findWritableNote(options, id)
    if (!note) throw notFound()
    // Without an expected version, as in a retry, the note is accepted as it is now.
    if (expected !== undefined && expected !== note.version) return reportConflict(running, id)
    const pictureUrls = await picturesOf(note)
    if (!pictureUrls) {
      report(running, id, invalid('This text can not be read.', '无法解析笔记内容', 'PARSE_ERROR'))
      return 'parse_error'
    }
    const newUrls = new Map<string, string>()
    await forEachConcurrent([...new Set(pictureUrls)], async (address) => {
      // A cancellation only prevents downloads that haven't begun. Pictures that did arrive are
      // still put into the current note.
      if (isStopped || job.cancelRequested) return
      job.currentUrl = address
      const cached = running.downloads.get(address)
      if (cached) job.summary.reusedDownloads += 1
      const fetching = cached ?? storePicture(running, address, id)
      running.downloads.set(address, fetching)
      const result = await fetching
      if ('fileId' in result) newUrls.set(address, `/api/attachments/${result.fileId}`)
      else if (job.failures.length < maxFailures) job.failures.push({ noteId: id, ...result, url: address })
    })
    if (isStopped) return 'failed'
    // A note without remote pictures is done, whereas one whose downloads have all failed is not.
    // Neither is saved.
    if (newUrls.size === 0) return pictureUrls.length === 0 ? 'completed' : 'failed'
    // URLs that failed are missing in the map, so they stay in the text.
    const content = await replacePictures(note, (address) => newUrls.get(address))
    // Reads the note again, since it may have been edited, moved or locked during the downloads.
    // The check and the save share a transaction, so no edit can come between them.
    const saved = transaction(() => {
      const current = findWritableNote(options, id)
      if (!current || current.version !== note.version || current.content !== note.content) return undefined
      beginVersion(services, current, 'edit', summaryOfChange)
      saveText(library, user, current, { content }, current.version, 'edit', summaryOfChange)
      return current
    })
    if (!saved) {
      await deleteUnused(running, newUrls)
      return reportConflict(running, id)
    }
    // Without a connection, so that the requesting client is notified as well.
    const actor = { id: user.id, connectionId: null }
    realtime.publishNoteUpdated(saved, actor)
    library.publishListItem(actor, saved)
    job.summary.updatedNotes += 1
    // Counts places in the text, not URLs: a picture that is used three times adds 3.
    job.summary.localizedReferences += pictureUrls.filter((address) => newUrls.has(address)).length
    return pictureUrls.every((address) => newUrls.has(address)) ? 'completed' : 'partial'
  }

  async function storePicture(
    { job, options: { user, localize }, createdFileIds }: ActiveJob,
    address: string,
    noteId: string,
  ): Promise<DownloadResult> {
    try {
      const { bytes, ...picture } = await fetchPicture(address)
      // Leaves before the database is used. `processNote` drops the result after a stop.
      if (isStopped) throw notFound()
      job.summary.downloadedBytes += bytes.length
      const duplicate = findDuplicate.get(user.id, createHash('sha256').update(bytes).digest('hex')) as
        | string
        | undefined
      // A matching row is not enough. If the stored file doesn't have the length of the download,
      // the picture is stored again.
      if (duplicate && (await files.sizeOf(duplicate)) === bytes.length) {
        job.summary.deduplicatedAttachments += 1
        return { fileId: duplicate }
      }
      const { id } = await attachments.storeContent(user, bytes, picture, { noteId })
      createdFileIds.add(id)
      return { fileId: id }
    } catch (error) {
      // Counted once per download, whereas `failures` can get an entry for each note with this
      // URL.
      job.summary.failedUrls += 1
      return toFailure(error, localize)
    }
  }

  /** Deletes new files if their note could not be saved. Files that existed before the job stay. */
  async function deleteUnused(
    { downloads, createdFileIds }: ActiveJob,
    newUrls: ReadonlyMap<string, string>,
  ): Promise<void> {
    for (const [address, place] of newUrls) {
      const id = place.split('/').at(-1) ?? ''
      // An earlier note of this job may have had the same URL and use the file already.
      if (!createdFileIds.has(id) || isFileInUse(db, id)) continue
      // Otherwise a later note with this URL would get the path of the deleted file from the
      // cache.
      downloads.forget(address)
      // The row goes first, so a failure between the two steps leaves a file without a row, and
      // not a row without a file.
      db.prepare('DELETE FROM attachments WHERE id = ?').run(id)
      await files.remove(id)
    }
  }

  function reportConflict(running: ActiveJob, noteId: string): NoteResult {
    const message = { en: 'This note was changed in the meantime.', zh: '笔记在此期间已被修改' }
    report(running, noteId, new HttpError(409, 'VERSION_CONFLICT', message))
    return 'conflict'
  }

  // For errors that concern a whole note. Those of single pictures are added in `download`, with
  // their URL.
  function report({ job, options }: ActiveJob, noteId: string, error: unknown): void {
    if (job.failures.length < maxFailures) job.failures.push({ noteId, ...toFailure(error, options.localize) })
  }

  /** The current state of a job. A job that a restart has interrupted has failed, and so have its remaining notes. */
  function readJob({ job: text, selection }: StoredJob): ImageLocalizationJob {
    const job = parseStoredJson<ImageLocalizationJob>(text)
    const running = active.get(job.id)
    // The live object and not a copy, since `cancel` sets its flag on it.
    if (running) return running.job
    if (job.status !== 'queued' && job.status !== 'running') return job
    const done = new Set(job.noteResults.map(({ noteId }) => noteId))
    // The row may be some seconds old, so a note finished just before the stop can appear as
    // failed here. A retry finds its pictures replaced already and completes it.
    const unprocessed = parseStoredJson<NoteSelection>(selection).noteIds.filter((id) => !done.has(id))
    const failedResults = unprocessed.map((noteId) => ({ noteId, status: 'failed' as const }))
    return { ...job, status: 'failed', noteResults: [...job.noteResults, ...failedResults] }
  }

  function find(user: SignedInUser, id: string): ImageLocalizationJob {
    const row = selectJob.get(id, user.id) as StoredJob | undefined
    if (!row) throw notFound()
    return readJob(row)
  }

  function cancel(user: SignedInUser, id: string): ImageLocalizationJob {
    const job = find(user, id)
    // An ended job was parsed from its row, and a change to it would be lost. A queued job with
    // this flag still gets its turn, but processes no notes and ends as `cancelled`.
    if (active.has(id)) job.cancelRequested = true
    return job
  }

  function retry(options: ImageImportOptions, id: string): Promise<ImageLocalizationJob> {
    const job = find(options.user, id)
    if (active.has(id)) throw invalid('This job is still running.', '任务仍在进行中')
    // Contains notes that a restart has interrupted, as `readJob` adds them as failed. Notes that
    // a cancelled job didn't reach have no result and are not included. If nothing is left,
    // `create` refuses the empty list.
    const noteIds = job.noteResults.filter(({ status }) => status !== 'completed').map(({ noteId }) => noteId)
    return create(options, { noteIds, expectedVersions: {} })
  }

  return {
    scan,
    create,
    find,
    list: (user: SignedInUser, limit: number) => (listJobs.all(user.id, limit) as StoredJob[]).map(readJob),
    cancel,
    retry,
    /** Call before the database is closed. */
    stop() {
      // Doesn't wait for running jobs, which notice this at their next check. Their rows keep the
      // last stored state.
      isStopped = true
    },
  }
}

/**
 * Also returns undefined for a text with more than 20,000 pictures, which is then reported like
 * unreadable text.
 */
async function picturesOf(note: StoredNote): Promise<string[] | undefined> {
  try {
    return await findRemotePictures(note)
  } catch {
    // Invalid rich text, which the caller reports.
    return undefined
  }
}

function toFailure(error: unknown, localize: Localize): { code: string; message: string } {
  // Only errors of this class have a text for users. Others are logged, and the user gets a
  // general message.
  if (error instanceof HttpError) return { code: error.code, message: localize(error.text) }
  console.error('A picture from the web could not be kept:', error)
  return { code: 'SERVER_ERROR', message: localize(serverError) }
}
