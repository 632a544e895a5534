import { randomUUID } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import type { MiCloudImportJob } from '@/api/miCloudImport'
import type { Thing } from '../../access'
import type { createAttachments } from '../../attachments'
import type { SignedInUser } from '../../auth'
import { convertText } from '../../contentWorker'
import type { Library } from '../../notes/library'
import { serverTimestamp } from '../../notes/time'
import { invalid, notFound, Refusal, type Said } from '../../refusal'
import type { Services } from '../../services'
import { bringFiles } from '../bringFiles'
import { fileNotes } from '../notes'
import { listNotes, RefusedCookie, readFile, readNote } from './service'
import { cloudTextToHtml } from './text'

interface Filing {
  services: Services
  library: Library
  attachments: ReturnType<typeof createAttachments>
}

export interface CloudOrder {
  user: SignedInUser
  space: Thing
  notebookId?: string
  say(said: Said): string
}

interface Held {
  job: MiCloudImportJob
  order: CloudOrder
  failed: string[]
}

const pause = 300
const mostErrors = 100
const keptFor = 60 * 60_000
const ownFolder = { en: 'Mi Cloud Notes', zh: '小米云笔记' }

const isOver = ({ status }: MiCloudImportJob) => !/^(?:queued|running|cancelling)$/.test(status)

/** Each user's latest job. The cookie lives as long as its job runs, and nowhere else. */
export function createCloudJobs(filing: Filing) {
  const jobs = new Map<string, Held>()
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
    void run(held, cookie, ids)
      .catch((error: unknown) => {
        job.error = reasonOf(error, order)
        job.status = 'failed'
      })
      .then(() => {
        setTimeout(() => jobs.get(order.user.id) === held && jobs.delete(order.user.id), keptFor).unref()
      })
    return { job, isNew: true }
  }

  async function run(held: Held, cookie: string, ids: readonly string[]) {
    const { job, order } = held
    job.status = 'running'
    const { folders } = await listNotes(cookie)
    const isCancelled = () => job.status === 'cancelling'
    let first: number | undefined
    let refused: unknown
    for (const [index, id] of ids.entries()) {
      if (isStopped || isCancelled()) break
      job.currentExternalId = id
      try {
        // Without its cookie the cloud gives nothing more.
        if (refused) throw refused
        if (index > 0) await wait(pause)
        const place = await bring(held, cookie, id, folders, { index, first })
        first ??= place === undefined ? undefined : place - index
        job.succeeded += 1
      } catch (error) {
        if (error instanceof RefusedCookie) refused = error
        held.failed.push(id)
        job.failed += 1
        if (job.errors.length < mostErrors) job.errors.push(`${id}: ${reasonOf(error, order)}`)
      }
      job.processed += 1
    }
    job.currentExternalId = undefined
    job.status = isCancelled() ? 'cancelled' : job.failed === 0 ? 'completed' : job.succeeded > 0 ? 'partial' : 'failed'
  }

  /** Answers where the note stands in its list. */
  async function bring(
    { job, order }: Held,
    cookie: string,
    id: string,
    folders: Readonly<Record<string, string>>,
    { index, first }: { index: number; first?: number },
  ): Promise<number | undefined> {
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
      const { notes } = await fileNotes(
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
        { notebookId, folder: say(ownFolder), files: brought.files, room: job.total - index },
      )
      if (brought.failed.length > 0 && job.errors.length < mostErrors) {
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

  const active = (user: SignedInUser): MiCloudImportJob | undefined => {
    const job = jobs.get(user.id)?.job
    return job && !isOver(job) ? job : undefined
  }

  function find(user: SignedInUser, id: string): Held {
    const held = jobs.get(user.id)
    if (held?.job.id !== id) throw notFound()
    return held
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
    retry(user: SignedInUser, id: string, cookie: string) {
      const running = active(user)
      if (running) return { job: running, isNew: false }
      const { order, failed } = find(user, id)
      return start({ ...order, user }, cookie, failed)
    },
    stop() {
      isStopped = true
    },
  }
}

function reasonOf(error: unknown, { say }: CloudOrder): string {
  if (error instanceof Refusal) return say(error.said)
  console.error('A note of the cloud could not be imported:', error)
  return say({ en: 'Something went wrong on the server.', zh: '服务器内部错误' })
}
