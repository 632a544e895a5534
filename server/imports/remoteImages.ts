import { createHash, randomUUID } from 'node:crypto'
import { setImmediate as nextTurn } from 'node:timers/promises'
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
import type { Library } from '../notes/library'
import { findNoteHead, type StoredNote, saveText } from '../notes/notes'
import { serverTimestamp } from '../notes/time'
import { notebookKey, splitNodeKey, subtree } from '../notes/tree'
import { beginVersion } from '../notes/versions'
import { parseStoredJson } from '../requests/json'
import { createLruCache, type LruCache } from '../scheduling/lruCache'
import { tooMuchAtOnce } from '../scheduling/scheduler'
import type { Services } from '../services'
import type { SignedInUser } from '../types'
import { remotePictures, replacePictures } from './pictureAddresses'

export interface ImageImportOptions {
  user: SignedInUser
  /** Ids of folders that the user hasn't unlocked. Their notes are skipped. */
  locked: ReadonlySet<string>
  localize: Localize
}

interface ActiveJob {
  job: ImageLocalizationJob
  order: ImageImportOptions
  /** Downloads by URL, so that each picture is only fetched once per job. */
  fetched: LruCache<Promise<Fetched>>
  /** Ids of files that this job has created. */
  brought: Set<string>
}

type Fetched = { fileId: string } | { code: string; message: string }
type NoteResult = ImageLocalizationJob['noteResults'][number]['status']

interface StoredJob {
  job: string
  selection: string
}

/** Milliseconds since the last edit. Notes edited more recently are processed last. */
const quietDelay = 60_000
/** Stored jobs per user, and their total length in characters. */
const keptJobs = 50
const maxKept = 16 * 2 ** 20
/** Queued and running jobs per user. */
const maxActive = 5
/** Notes in the active jobs of all users. */
const maxNotesUnderWay = 500_000
const maxFailures = 500
const maxFetched = 10_000
/** Milliseconds between updates of a job's record. */
const storeEvery = 2000
/** The pause after an update, as a multiple of its duration: the records of long jobs are large. */
const shareOfTime = 100
const summaryOfChange = '网络图片本地化'

/** Jobs that download the remote pictures of notes and store them as files. */
export function createImageJobs(services: Services, library: Library) {
  const { db, access, transaction, scheduler, realtime, files } = services
  const attachments = createAttachments(services)
  const active = new Map<string, ActiveJob>()
  /** The latest job of each user, which the next one waits for. */
  const lastOf = new Map<string, Promise<void>>()
  let isStopped = false

  const findOwn = db.prepare('SELECT job, selection FROM image_jobs WHERE id = ? AND userId = ?')
  const listOwn = db.prepare('SELECT job, selection FROM image_jobs WHERE userId = ? ORDER BY createdAt DESC LIMIT ?')
  const update = db.prepare('UPDATE image_jobs SET job = ? WHERE id = ?')
  const dropOld = db.prepare(
    `DELETE FROM image_jobs WHERE id IN (
       SELECT id FROM (
         SELECT id, ROW_NUMBER() OVER latest AS place, SUM(LENGTH(selection) + LENGTH(job)) OVER latest AS size
         FROM image_jobs WHERE userId = @id WINDOW latest AS (ORDER BY createdAt DESC, id))
       WHERE place > ${keptJobs} OR (place > ${maxActive} AND size > ${maxKept}))`,
  )
  const findDuplicate = db
    .prepare("SELECT id FROM attachments WHERE userId = ? AND hash = ? AND mimeType LIKE 'image/%'")
    .pluck()

  function writable({ user, locked }: ImageImportOptions, id: string): StoredNote | undefined {
    const note = library.find(id)
    const isOpen = note && !note.isTrashed && !note.isLocked && !(note.notebookId && locked.has(note.notebookId))
    return isOpen && access.of('notes').may(user, 'write', note) ? note : undefined
  }

  /** Filters out notes that don't exist or that the user may not read. */
  async function readableNotes({ user }: ImageImportOptions, ids: readonly string[]): Promise<string[]> {
    const there: string[] = []
    await scheduler.runInPortions(user.id, ids, (portion) => {
      for (const id of portion) {
        const note = access.noteResource(id)
        if (note && access.of('notes').may(user, 'read', note)) there.push(id)
      }
    })
    return there
  }

  function notesIn({ user }: ImageImportOptions, scope: ImageLocalizationScope): string[] {
    if ('noteIds' in scope) return [...new Set(scope.noteIds)]
    const { id } = library.notebook(user, scope.notebookId, 'read')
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
    const ids = notesIn(options, scope)
    const there = await readableNotes(options, ids)
    skippedNoteCount += ids.length - there.length
    for (const id of there) {
      await nextTurn()
      const note = writable(options, id)
      const found = note && (await picturesOf(note))
      if (!found) {
        skippedNoteCount += 1
        continue
      }
      if (found.length === 0) continue
      snapshot.noteIds.push(id)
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
    const selection =
      'noteIds' in scope
        ? { ...scope, noteIds: await readableNotes(options, [...new Set(scope.noteIds)]) }
        : (await scan(options, scope)).snapshot
    if (selection.noteIds.length === 0) {
      throw invalid('There is nothing to do in these notes.', '没有需要处理的笔记')
    }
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
      dropOld.run({ id: user.id })
    })
    const started: ActiveJob = { job, order: options, fetched: createLruCache(maxFetched), brought: new Set() }
    active.set(job.id, started)
    const turn = (lastOf.get(user.id) ?? Promise.resolve())
      .then(() => run(started, selection))
      .catch((error: unknown) => {
        if (!isStopped) console.error('Keeping pictures from the web has failed:', error)
        active.delete(job.id)
      })
      .then(() => {
        if (lastOf.get(user.id) === turn) lastOf.delete(user.id)
      })
    lastOf.set(user.id, turn)
    return structuredClone(job)
  }

  /** Throws if there are too many active jobs, since each keeps its list in memory. */
  function checkLimits(user: SignedInUser): void {
    const all = [...active.values()]
    const notes = all.reduce((sum, { job }) => sum + job.summary.totalNotes, 0)
    if (all.filter(({ order: options }) => options.user.id === user.id).length < maxActive && notes < maxNotesUnderWay)
      return
    throw tooMuchAtOnce()
  }

  async function run(started: ActiveJob, selection: NoteSelection): Promise<void> {
    const { job } = started
    let storeAt = performance.now() + storeEvery
    function storeNow(): void {
      const begun = performance.now()
      update.run(JSON.stringify(job), job.id)
      const now = performance.now()
      storeAt = now + Math.max(storeEvery, (now - begun) * shareOfTime)
    }
    async function work(id: string): Promise<void> {
      job.currentNoteTitle = findNoteHead(db, id)?.title
      const status = await localize(started, id, selection.expectedVersions[id]).catch((error: unknown): NoteResult => {
        if (!isStopped) report(started, id, error)
        return 'failed'
      })
      if (isStopped) return
      job.noteResults.push({ noteId: id, status })
      job.summary.processedNotes += 1
      if (performance.now() > storeAt) storeNow()
    }
    const isOver = () => isStopped || job.cancelRequested
    if (!isOver()) job.status = 'running'
    // Notes that are probably being edited, and come last.
    const later: string[] = []
    for (const id of selection.noteIds) {
      // Lets other requests run, also if there is nothing to download.
      await nextTurn()
      if (isOver()) break
      const { updatedAt = '' } = findNoteHead(db, id) ?? {}
      if (updatedAt > serverTimestamp(new Date(Date.now() - quietDelay))) later.push(id)
      else await work(id)
    }
    for (const id of later) {
      await nextTurn()
      if (!isOver()) await work(id)
    }
    if (isStopped) return
    const isAll = job.noteResults.every(({ status }) => status === 'completed')
    job.status = job.cancelRequested
      ? 'cancelled'
      : isAll
        ? 'completed'
        : job.summary.updatedNotes > 0
          ? 'partial'
          : 'failed'
    job.currentNoteTitle = undefined
    job.currentUrl = undefined
    update.run(JSON.stringify(job), job.id)
    active.delete(job.id)
  }

  async function localize(started: ActiveJob, id: string, expected: number | undefined): Promise<NoteResult> {
    const { job, order: options } = started
    const { user } = options
    const note = writable(options, id)
    if (!note) throw notFound()
    if (expected !== undefined && expected !== note.version) return conflict(started, id)
    const shown = await picturesOf(note)
    if (!shown) {
      report(started, id, invalid('This text can not be read.', '无法解析笔记内容', 'PARSE_ERROR'))
      return 'parse_error'
    }
    const places = new Map<string, string>()
    await forEachConcurrent([...new Set(shown)], async (address) => {
      if (isStopped || job.cancelRequested) return
      job.currentUrl = address
      const known = started.fetched.get(address)
      if (known) job.summary.reusedDownloads += 1
      const fetching = known ?? keepPicture(started, address, id)
      started.fetched.set(address, fetching)
      const fetched = await fetching
      if ('fileId' in fetched) places.set(address, `/api/attachments/${fetched.fileId}`)
      else if (job.failures.length < maxFailures) job.failures.push({ noteId: id, ...fetched, url: address })
    })
    if (isStopped) return 'failed'
    if (places.size === 0) return shown.length === 0 ? 'completed' : 'failed'
    const content = await replacePictures(note, (address) => places.get(address))
    const saved = transaction(() => {
      const now = writable(options, id)
      if (!now || now.version !== note.version || now.content !== note.content) return undefined
      beginVersion(services, now, 'edit', summaryOfChange)
      saveText(library, user, now, { content }, now.version, 'edit', summaryOfChange)
      return now
    })
    if (!saved) {
      await deleteUnused(started, places)
      return conflict(started, id)
    }
    // Without a connection, so that the requesting client is notified as well.
    const actor = { id: user.id, connectionId: null }
    realtime.publishNoteUpdated(saved, actor)
    library.tellListed(actor, saved)
    job.summary.updatedNotes += 1
    job.summary.localizedReferences += shown.filter((address) => places.has(address)).length
    return shown.every((address) => places.has(address)) ? 'completed' : 'partial'
  }

  async function keepPicture(
    { job, order: { user, localize }, brought }: ActiveJob,
    address: string,
    noteId: string,
  ): Promise<Fetched> {
    try {
      const { bytes, ...picture } = await fetchPicture(address)
      if (isStopped) throw notFound()
      job.summary.downloadedBytes += bytes.length
      const duplicate = findDuplicate.get(user.id, createHash('sha256').update(bytes).digest('hex')) as
        | string
        | undefined
      if (duplicate && (await files.sizeOf(duplicate)) === bytes.length) {
        job.summary.deduplicatedAttachments += 1
        return { fileId: duplicate }
      }
      const { id } = await attachments.keep(user, bytes, picture, { noteId })
      brought.add(id)
      return { fileId: id }
    } catch (error) {
      job.summary.failedUrls += 1
      return reasonOf(error, localize)
    }
  }

  /** Deletes new files if their note could not be saved. Files that existed before the job stay. */
  async function deleteUnused({ fetched, brought }: ActiveJob, places: ReadonlyMap<string, string>): Promise<void> {
    for (const [address, place] of places) {
      const id = place.split('/').at(-1) ?? ''
      if (!brought.has(id) || isFileInUse(db, id)) continue
      fetched.forget(address)
      db.prepare('DELETE FROM attachments WHERE id = ?').run(id)
      await files.remove(id)
    }
  }

  function conflict(started: ActiveJob, noteId: string): NoteResult {
    const message = { en: 'This note was changed in the meantime.', zh: '笔记在此期间已被修改' }
    report(started, noteId, new HttpError(409, 'VERSION_CONFLICT', message))
    return 'conflict'
  }

  function report({ job, order: options }: ActiveJob, noteId: string, error: unknown): void {
    if (job.failures.length < maxFailures) job.failures.push({ noteId, ...reasonOf(error, options.localize) })
  }

  /** The current state of a job. Jobs that a restart has interrupted count as failed, and so do their remaining notes. */
  function read({ job: text, selection }: StoredJob): ImageLocalizationJob {
    const job = parseStoredJson<ImageLocalizationJob>(text)
    const running = active.get(job.id)
    if (running) return running.job
    if (job.status !== 'queued' && job.status !== 'running') return job
    const done = new Set(job.noteResults.map(({ noteId }) => noteId))
    const rest = parseStoredJson<NoteSelection>(selection).noteIds.filter((id) => !done.has(id))
    const left = rest.map((noteId) => ({ noteId, status: 'failed' as const }))
    return { ...job, status: 'failed', noteResults: [...job.noteResults, ...left] }
  }

  function find(user: SignedInUser, id: string): ImageLocalizationJob {
    const row = findOwn.get(id, user.id) as StoredJob | undefined
    if (!row) throw notFound()
    return read(row)
  }

  function cancel(user: SignedInUser, id: string): ImageLocalizationJob {
    const job = find(user, id)
    if (active.has(id)) job.cancelRequested = true
    return job
  }

  function retry(options: ImageImportOptions, id: string): Promise<ImageLocalizationJob> {
    const job = find(options.user, id)
    if (active.has(id)) throw invalid('This job is still running.', '任务仍在进行中')
    const noteIds = job.noteResults.filter(({ status }) => status !== 'completed').map(({ noteId }) => noteId)
    return create(options, { noteIds, expectedVersions: {} })
  }

  return {
    scan,
    create,
    find,
    list: (user: SignedInUser, limit: number) => (listOwn.all(user.id, limit) as StoredJob[]).map(read),
    cancel,
    retry,
    /** Call before the database is closed. */
    stop() {
      isStopped = true
    },
  }
}

async function picturesOf(note: StoredNote): Promise<string[] | undefined> {
  try {
    return await remotePictures(note)
  } catch {
    // Invalid rich text, which the caller reports.
    return undefined
  }
}

function reasonOf(error: unknown, localize: Localize): { code: string; message: string } {
  if (error instanceof HttpError) return { code: error.code, message: localize(error.text) }
  console.error('A picture from the web could not be kept:', error)
  return { code: 'SERVER_ERROR', message: localize(serverError) }
}
