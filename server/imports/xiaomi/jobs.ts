/*
 * Runs imports of selected Mi Cloud notes in the background. `start` answers at once with a job
 * object that `run` goes on changing while it fetches, converts and stores one note after another.
 * The object in memory is the current state, and the row in `cloud_jobs` is what survives a
 * restart. The row is written at the start, with each stored note and at the end, along with the
 * ids from which `retry` starts a new job. The loop notices cancelling and stopping between notes.
 */
import { randomUUID } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import type { MiCloudImportJob } from '@/api/routes/phoneImports'
import { sliceText } from '@/lib/sliceText'
import { HttpError, invalid, type Localize, notFound, serverError } from '../../httpError'
import { serverTimestamp } from '../../notes/time'
import { parseStoredJson } from '../../requests/json'
import { convertText } from '../../scheduling/contentWorker'
import type { Resource, SignedInUser } from '../../types'
import { importFiles } from '../importFiles'
import { type ImportContext, storeImportedNotes } from '../notes'
import { listNotes, RefusedCookie, readFile, readNote, verifyCookie } from './service'
import { cloudTextToHtml, titleFromContent } from './text'

export interface CloudImportOptions {
  user: SignedInUser
  space: Resource
  notebookId?: string
  localize: Localize
}

interface ActiveJob {
  job: MiCloudImportJob
  options: CloudImportOptions
  failed: string[]
}

interface StoredJob {
  job: string
  /** Ids of failed and remaining notes. */
  rest: string
  target: string
}

export interface CloudTarget {
  workspaceId: string | null
  notebookId?: string
}

/** Milliseconds between requests to the cloud. */
const requestDelay = 300
/**
 * Further failures are only counted, in `failed`.
 */
const maxErrors = 100
/** Milliseconds that finished jobs stay in memory. */
const retentionTime = 60 * 60_000
const importFolderName = { en: 'Mi Cloud Notes', zh: '小米云笔记' }
const refusedNote = { en: 'The cloud refused access to this note.', zh: '小米云拒绝提供这篇笔记' }

/** One job per user, stored so that it can be retried after a restart. The cookie is only in memory while it runs. */
export function createCloudJobs(context: ImportContext) {
  const { db } = context.services
  const jobs = new Map<string, ActiveJob>()
  const insertJob = db.prepare('INSERT OR REPLACE INTO cloud_jobs (userId, job, rest, target) VALUES (?, ?, ?, ?)')
  const findJob = db.prepare('SELECT job, rest, target FROM cloud_jobs WHERE userId = ?')
  let isStopped = false

  function start(
    options: CloudImportOptions,
    cookie: string,
    ids: readonly string[],
  ): { job: MiCloudImportJob; isNew: boolean } {
    const previousJob = jobs.get(options.user.id)
    // The ids of this call are dropped then, which the caller sees by `isNew: false`.
    if (previousJob && !isOver(previousJob.job)) return { job: previousJob.job, isNew: false }
    if (ids.length === 0) throw invalid('Select notes first.', '请选择要导入的笔记')
    const job: MiCloudImportJob = {
      id: randomUUID(),
      status: 'queued',
      processed: 0,
      total: ids.length,
      succeeded: 0,
      failed: 0,
      errors: [],
    }
    const activeJob: ActiveJob = { job, options, failed: [] }
    jobs.set(options.user.id, activeJob)
    // All ids count as remaining until the first note is stored, so a crash before that loses
    // none.
    storeJob(activeJob, ids)
    void run(activeJob, cookie, ids)
      .catch((error: unknown) => {
        // The row keeps its last state, from which `find` works out the result after the restart.
        if (isStopped) return
        // The list of notes could not be read, so nothing was imported.
        activeJob.failed = [...ids]
        Object.assign(job, { status: 'failed', error: reasonOf(error, options), failed: ids.length })
        storeJob(activeJob, ids)
      })
      .then(() => {
        // A newer job of the user may have taken the place by then, and must stay.
        setTimeout(() => jobs.get(options.user.id) === activeJob && jobs.delete(options.user.id), retentionTime).unref()
      })
    return { job, isNew: true }
  }

  // `job` can be given separately to store counts that the object in memory doesn't have yet.
  function storeJob({ job: currentJob, options }: ActiveJob, rest: readonly string[], job = currentJob): void {
    const { user, space, notebookId } = options
    const target: CloudTarget = { workspaceId: space.workspaceId, notebookId }
    insertJob.run(user.id, JSON.stringify(job), JSON.stringify(rest), JSON.stringify(target))
  }

  async function run(activeJob: ActiveJob, cookie: string, ids: readonly string[]): Promise<void> {
    const { job, options } = activeJob
    job.status = 'running'
    const { folders, notes } = await listNotes(cookie)
    const names = new Map(notes.map(({ id, title, content }) => [id, title || titleFromContent(content)]))
    const isCancelled = () => job.status === 'cancelling'
    let firstSortOrder: number | undefined
    let cookieError: unknown
    for (const [index, id] of ids.entries()) {
      if (isStopped || isCancelled()) break
      job.currentExternalId = id
      try {
        // The cookie was refused before, so all other notes fail as well.
        if (cookieError) throw cookieError
        if (index > 0) await wait(requestDelay)
        // What a retry has to do once this note is stored: with a, b and c selected and a failed,
        // it's a and c while b is imported.
        const rest = [...activeJob.failed, ...ids.slice(index + 1)]
        const sortOrder = await importNote(activeJob, cookie, id, folders, { index, firstSortOrder, rest })
        // The sort order that index 0 has or would have had. If the first two notes failed and the
        // third got 12, it's 10, and the fourth note gets 13, so the selection keeps its order.
        firstSortOrder ??= sortOrder === undefined ? undefined : sortOrder - index
        job.succeeded += 1
      } catch (error) {
        // The cloud may refuse a single note while the cookie still works. Then the job goes on;
        // otherwise `cookieError` makes the remaining notes fail without further requests. Once it
        // is set, the cookie isn't checked again.
        const isOnlyNoteRefused = error instanceof RefusedCookie && !cookieError && (await isCookieAccepted(cookie))
        // The last stored row still lists this note, so it isn't counted as failed here.
        if (isStopped) return
        if (error instanceof RefusedCookie && !isOnlyNoteRefused) cookieError = error
        activeJob.failed.push(id)
        job.failed += 1
        const reason = isOnlyNoteRefused ? options.localize(refusedNote) : reasonOf(error, options)
        if (job.errors.length < maxErrors) job.errors.push(`${names.get(id) || id}: ${reason}`)
      }
      job.processed += 1
    }
    if (isStopped) return
    job.currentExternalId = undefined
    // Cancelling wins over the counts. Without it, 3 of 5 notes imported gives `partial`, and 0 of
    // 5 `failed`.
    job.status = isCancelled() ? 'cancelled' : job.failed === 0 ? 'completed' : job.succeeded > 0 ? 'partial' : 'failed'
    storeJob(activeJob, activeJob.failed)
  }

  /** Imports one note. Returns its sort order. */
  async function importNote(
    activeJob: ActiveJob,
    cookie: string,
    id: string,
    folders: Readonly<Record<string, string>>,
    { index, firstSortOrder, rest }: { index: number; firstSortOrder?: number; rest: readonly string[] },
  ): Promise<number | undefined> {
    const { job, options } = activeJob
    const { user, space, notebookId, localize } = options
    const note = await readNote(cookie, id)
    const fileIds = new Set<string>()
    // Called twice: the first pass only collects the file ids, and the second puts in the URLs,
    // which exist only after the files have been imported.
    const toHtml = (findFileUrl: (fileId: string) => string | undefined) =>
      cloudTextToHtml(note.content, findFileUrl, note.mindMap)
    toHtml((fileId) => {
      if (fileId) fileIds.add(fileId)
      return undefined
    })
    const importedFiles = await importFiles(context, fileIds, (fileId) =>
      readFile(cookie, fileId, note.fileTypes.get(fileId)),
    )
    // The files are imported already, so whatever fails from here on must discard them, or they
    // would remain without a note.
    try {
      const text = await convertText({
        text: toHtml((fileId) => importedFiles.urls.get(fileId)),
        from: 'html',
        to: 'tiptap-json',
      })
      const [line = ''] = text.contentText.trim().split('\n')
      const title = note.title || sliceText(line, 0, 50) || localize({ en: 'Untitled', zh: '未命名笔记' })
      const folder = folders[note.folderId]
      // Without a chosen notebook, the note goes below the import folder, and then into its folder
      // of the cloud if that is in the list. `remainingCount` includes this note: at index 2 of 5
      // it's 3.
      const { notes } = await storeImportedNotes(
        context,
        user,
        space,
        [
          {
            ...text,
            title,
            folders: [...(notebookId ? [] : [localize(importFolderName)]), ...(folder ? [folder] : [])],
            createdAt: note.createdAt && serverTimestamp(note.createdAt),
            updatedAt: note.modifiedAt && serverTimestamp(note.modifiedAt),
            ...(firstSortOrder !== undefined && { sortOrder: firstSortOrder + index }),
          },
        ],
        {
          notebookId,
          folder: localize(importFolderName),
          files: importedFiles.files,
          remainingCount: job.total - index,
          // In the same transaction as the note, so that a retry after a crash doesn't import it twice.
          storeRelated: () =>
            storeJob(activeJob, rest, { ...job, processed: job.processed + 1, succeeded: job.succeeded + 1 }),
        },
      )
      // The note itself counts as succeeded, so a job can be `completed` and still have errors.
      if (importedFiles.failed.length > 0 && job.errors.length < maxErrors) {
        const count = importedFiles.failed.length
        job.errors.push(
          `${title}: ${localize({ en: `files that could not be downloaded: ${count}`, zh: `${count} 个文件未能下载` })}`,
        )
      }
      return notes?.[0]?.sortOrder
    } catch (error) {
      await importedFiles.discard()
      throw error
    }
  }

  function findActive(user: SignedInUser): MiCloudImportJob | undefined {
    const job = jobs.get(user.id)?.job
    return job && !isOver(job) ? job : undefined
  }

  /** Jobs that a restart has interrupted count as finished. */
  function find(user: SignedInUser, id: string): { job: MiCloudImportJob; rest: string[]; target: CloudTarget } {
    const row = findJob.get(user.id) as StoredJob | undefined
    const activeJob = jobs.get(user.id)
    const stored = row && parseStoredJson<MiCloudImportJob>(row.job)
    // A new job replaces the user's row, so the id of an earlier one is no longer found.
    if (!row || stored?.id !== id) throw notFound()
    const rest = parseStoredJson<string[]>(row.rest)
    const target = parseStoredJson<CloudTarget>(row.target)
    // Fresher than the row, which isn't written after a failed note. It's also the object that
    // `run` reads, so `cancel` can change it.
    if (activeJob?.job.id === id) return { job: activeJob.job, rest, target }
    if (isOver(stored)) return { job: stored, rest, target }
    const status = stored.succeeded > 0 ? 'partial' : 'failed'
    // Everything not stored counts as failed: of 10 notes with 4 stored, 1 failed and 5 to go,
    // `rest` has 6 ids, so the job shows 10 processed, 4 succeeded and 6 failed.
    return { job: { ...stored, status, processed: stored.total, failed: rest.length }, rest, target }
  }

  return {
    start,
    findActive,
    isOver,
    find: (user: SignedInUser, id: string) => find(user, id).job,
    cancel(user: SignedInUser, id: string) {
      const { job } = find(user, id)
      if (!isOver(job)) job.status = 'cancelling'
      return job
    },
    /** `createOptions` checks the user's rights on the target again. */
    retry(user: SignedInUser, id: string, cookie: string, createOptions: (target: CloudTarget) => CloudImportOptions) {
      const running = findActive(user)
      if (running) return { job: running, isNew: false }
      const { rest, target } = find(user, id)
      // The new job counts only these ids. If there are none, `start` refuses it.
      return start(createOptions(target), cookie, rest)
    },
    stop() {
      isStopped = true
    },
  }
}

const isOver = ({ status }: MiCloudImportJob) => !/^(?:queued|running|cancelling)$/.test(status)

/** Whether the cookie still works. Also true if the cloud can't be reached. */
function isCookieAccepted(cookie: string): Promise<boolean> {
  return verifyCookie(cookie).then(
    () => true,
    (error) => !(error instanceof RefusedCookie),
  )
}

function reasonOf(error: unknown, { localize }: CloudImportOptions): string {
  // Errors of this kind carry a text for users. Others are logged and shown as a general server
  // error.
  if (error instanceof HttpError) return localize(error.text)
  console.error('A note of the cloud could not be imported:', error)
  return localize(serverError)
}
