import { randomUUID } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import type { MiCloudImportJob } from '@/api/routes/phoneImports'
import { serverTimestamp } from '../../notes/time'
import { invalid, type Localize, notFound, Refusal, serverError } from '../../refusal'
import { parseStoredJson } from '../../requests/json'
import { convertText } from '../../scheduling/contentWorker'
import type { Resource, SignedInUser } from '../../types'
import { bringFiles } from '../bringFiles'
import { type ImportContext, storeImportedNotes } from '../notes'
import { listNotes, RefusedCookie, readFile, readNote, verifyCookie } from './service'
import { cloudTextToHtml, plainStart } from './text'

export interface CloudOrder {
  user: SignedInUser
  space: Resource
  notebookId?: string
  say: Localize
}

interface Held {
  job: MiCloudImportJob
  order: CloudOrder
  failed: string[]
}

/** How a job is found again after the server was stopped. */
interface KeptJob {
  job: string
  /** What has failed, and what still waited. */
  rest: string
  target: string
}

export interface CloudTarget {
  workspaceId: string | null
  notebookId?: string
}

const requestDelay = 300
const maxErrors = 100
const keptFor = 60 * 60_000
const ownFolder = { en: 'Mi Cloud Notes', zh: '小米云笔记' }
const refusedNote = { en: 'The cloud does not give out this note.', zh: '小米云拒绝提供这篇笔记' }

/**
 * Each user's latest job, which outlives the server: stopped in the middle, it counts as failed and can be tried again. The
 * cookie lives as long as its job runs, and nowhere else.
 */
export function createCloudJobs(filing: ImportContext) {
  const { db } = filing.services
  const jobs = new Map<string, Held>()
  const insertKept = db.prepare('INSERT OR REPLACE INTO cloud_jobs (userId, job, rest, target) VALUES (?, ?, ?, ?)')
  const findKept = db.prepare('SELECT job, rest, target FROM cloud_jobs WHERE userId = ?')
  let isStopped = false

  /** The one that is still running counts instead of a new one. */
  function start(order: CloudOrder, cookie: string, ids: readonly string[]): { job: MiCloudImportJob; isNew: boolean } {
    const before = jobs.get(order.user.id)
    if (before && !isOver(before.job)) return { job: before.job, isNew: false }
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
    const held: Held = { job, order, failed: [] }
    jobs.set(order.user.id, held)
    keep(held, ids)
    void run(held, cookie, ids)
      .catch((error: unknown) => {
        if (isStopped) return
        // Nothing was begun.
        held.failed = [...ids]
        Object.assign(job, { status: 'failed', error: reasonOf(error, order), failed: ids.length })
        keep(held, ids)
      })
      .then(() => {
        setTimeout(() => jobs.get(order.user.id) === held && jobs.delete(order.user.id), keptFor).unref()
      })
    return { job, isNew: true }
  }

  function keep({ job: now, order }: Held, rest: readonly string[], job = now): void {
    const { user, space, notebookId } = order
    const target: CloudTarget = { workspaceId: space.workspaceId, notebookId }
    insertKept.run(user.id, JSON.stringify(job), JSON.stringify(rest), JSON.stringify(target))
  }

  async function run(held: Held, cookie: string, ids: readonly string[]): Promise<void> {
    const { job, order } = held
    job.status = 'running'
    const { folders, notes } = await listNotes(cookie)
    const names = new Map(notes.map(({ id, title, content }) => [id, title || plainStart(content)]))
    const isCancelled = () => job.status === 'cancelling'
    let first: number | undefined
    let refused: unknown
    for (const [index, id] of ids.entries()) {
      if (isStopped || isCancelled()) break
      job.currentExternalId = id
      try {
        // Without its cookie the cloud gives nothing more.
        if (refused) throw refused
        if (index > 0) await wait(requestDelay)
        const rest = [...held.failed, ...ids.slice(index + 1)]
        const place = await bring(held, cookie, id, folders, { index, first, rest })
        first ??= place === undefined ? undefined : place - index
        job.succeeded += 1
      } catch (error) {
        const isNoteAlone = error instanceof RefusedCookie && !refused && (await isTaken(cookie))
        if (isStopped) return
        if (error instanceof RefusedCookie && !isNoteAlone) refused = error
        held.failed.push(id)
        job.failed += 1
        const reason = isNoteAlone ? order.say(refusedNote) : reasonOf(error, order)
        if (job.errors.length < maxErrors) job.errors.push(`${names.get(id) || id}: ${reason}`)
      }
      job.processed += 1
    }
    if (isStopped) return
    job.currentExternalId = undefined
    job.status = isCancelled() ? 'cancelled' : job.failed === 0 ? 'completed' : job.succeeded > 0 ? 'partial' : 'failed'
    keep(held, held.failed)
  }

  /** Answers where the note stands in its list. */
  async function bring(
    held: Held,
    cookie: string,
    id: string,
    folders: Readonly<Record<string, string>>,
    { index, first, rest }: { index: number; first?: number; rest: readonly string[] },
  ): Promise<number | undefined> {
    const { job, order } = held
    const { user, space, notebookId, say } = order
    const note = await readNote(cookie, id)
    const shown = new Set<string>()
    const read = (place: (fileId: string) => string | undefined) => cloudTextToHtml(note.content, place, note.mindMap)
    read((fileId) => {
      if (fileId) shown.add(fileId)
      return undefined
    })
    const brought = await bringFiles(filing, shown, (fileId) => readFile(cookie, fileId, note.fileTypes.get(fileId)))
    try {
      const text = await convertText({
        text: read((fileId) => brought.places.get(fileId)),
        from: 'html',
        to: 'tiptap-json',
      })
      const [line = ''] = text.contentText.trim().split('\n')
      const title = note.title || line.slice(0, 50) || say({ en: 'Untitled', zh: '未命名笔记' })
      const folder = folders[note.folderId]
      const { notes } = await storeImportedNotes(
        filing,
        user,
        space,
        [
          {
            ...text,
            title,
            folders: [...(notebookId ? [] : [say(ownFolder)]), ...(folder ? [folder] : [])],
            createdAt: note.createdAt && serverTimestamp(note.createdAt),
            updatedAt: note.modifiedAt && serverTimestamp(note.modifiedAt),
            ...(first !== undefined && { sortOrder: first + index }),
          },
        ],
        {
          notebookId,
          folder: say(ownFolder),
          files: brought.files,
          room: job.total - index,
          // With the note itself: another try after a sudden end must not bring it twice.
          alsoStore: () => keep(held, rest, { ...job, processed: job.processed + 1, succeeded: job.succeeded + 1 }),
        },
      )
      if (brought.failed.length > 0 && job.errors.length < maxErrors) {
        const count = brought.failed.length
        job.errors.push(
          `${title}: ${say({ en: `files that could not be had: ${count}`, zh: `${count} 个文件未能下载` })}`,
        )
      }
      return notes?.[0]?.sortOrder
    } catch (error) {
      await brought.giveUp()
      throw error
    }
  }

  function active(user: SignedInUser): MiCloudImportJob | undefined {
    const job = jobs.get(user.id)?.job
    return job && !isOver(job) ? job : undefined
  }

  /** Those that a stopped server has left are over. */
  function find(user: SignedInUser, id: string): { job: MiCloudImportJob; rest: string[]; target: CloudTarget } {
    const kept = findKept.get(user.id) as KeptJob | undefined
    const held = jobs.get(user.id)
    const stored = kept && parseStoredJson<MiCloudImportJob>(kept.job)
    if (!kept || stored?.id !== id) throw notFound()
    const rest = parseStoredJson<string[]>(kept.rest)
    const target = parseStoredJson<CloudTarget>(kept.target)
    if (held?.job.id === id) return { job: held.job, rest, target }
    if (isOver(stored)) return { job: stored, rest, target }
    const status = stored.succeeded > 0 ? 'partial' : 'failed'
    return { job: { ...stored, status, processed: stored.total, failed: rest.length }, rest, target }
  }

  return {
    start,
    active,
    isOver,
    find: (user: SignedInUser, id: string) => find(user, id).job,
    cancel(user: SignedInUser, id: string) {
      const { job } = find(user, id)
      if (!isOver(job)) job.status = 'cancelling'
      return job
    },
    /** `orderFor` asks again for the rights on where the notes go. */
    retry(user: SignedInUser, id: string, cookie: string, orderFor: (target: CloudTarget) => CloudOrder) {
      const running = active(user)
      if (running) return { job: running, isNew: false }
      const { rest, target } = find(user, id)
      return start(orderFor(target), cookie, rest)
    },
    stop() {
      isStopped = true
    },
  }
}

const isOver = ({ status }: MiCloudImportJob) => !/^(?:queued|running|cancelling)$/.test(status)

/** Only an answer tells that a cookie is refused: a bad line says nothing about it. */
function isTaken(cookie: string): Promise<boolean> {
  return verifyCookie(cookie).then(
    () => true,
    (error) => !(error instanceof RefusedCookie),
  )
}

function reasonOf(error: unknown, { say }: CloudOrder): string {
  if (error instanceof Refusal) return say(error.said)
  console.error('A note of the cloud could not be imported:', error)
  return say(serverError)
}
