/*
 * Connects the application with the thread that indexes notes and compares vectors. Requests go to
 * the worker with a number, and its answers settle the promise stored under that number. The
 * configuration is checked before a search or a status request, so the worker isn't asked if no
 * model is usable. When the worker fails, searches return nothing and the status names a problem,
 * so that the rest of the application keeps working. The worker starts at once if an index file
 * exists, otherwise with the first request that needs it.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { getLoadablePath } from 'sqlite-vec'
import type { AiReliableStatus } from '@/api/records'
import type { Localize, LocalizedText } from '../../httpError'
import type { Secrets } from '../../rights/secrets'
import type { Access, Database, Principal, Space } from '../../types'
import { createConfiguration } from '../configuration'
import type { IndexAnswer, IndexRequests, IndexStatus } from './messages'
import { indexFile } from './store'

export type VectorIndex = ReturnType<typeof createVectorIndex>

interface IndexServices {
  db: Database
  access: Access
  secrets: Secrets
  folder: string
}

/** Milliseconds to wait for a slow provider before using only the full-text search. */
const searchTimeout = 8000

/**
 * A dimension of 0 means that there are no vectors, so the status reports them as unavailable.
 */
const emptyStatus: IndexStatus = {
  dimension: 0,
  indexed: 0,
  total: 0,
  pending: 0,
  processing: 0,
  failed: 0,
  lastIndexedAt: null,
  problem: null,
}

const unsupported = {
  en: 'This server has no vector engine for its system. Search by words works.',
  zh: '服务器所在系统没有可用的向量引擎，将使用关键词检索',
}

/** Shown if the index can't be opened. The reason is in the log. */
const cannotOpen = {
  en: 'The search index cannot be opened. Search by words works.',
  zh: '无法打开检索索引，将使用关键词检索',
}

const profileDeleted = {
  en: 'The AI profile for embeddings no longer exists.',
  zh: 'Embedding 绑定的 AI 配置已被删除',
}

const missingUrl = {
  en: 'The embedding service has no address yet.',
  zh: 'Embedding 服务尚未填写地址',
}

/**
 * Undefined until the first check. The result is then kept until the process ends.
 */
let isExtensionInstalled: boolean | undefined

/** Semantic search. It runs in a `Worker` that starts with the first index. */
export function createVectorIndex({ db, access, secrets, folder }: IndexServices) {
  const configuration = createConfiguration(db, secrets)
  // Requests without an answer, by their number. Each leaves the map when it is answered or when
  // the worker exits.
  const pendingRequests = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  let worker: Worker | undefined
  let lastId = 0

  // The worker counts too, because a first rebuild starts it before the file exists.
  const hasIndex = () => worker !== undefined || existsSync(join(folder, indexFile))

  function start(): Worker {
    // Without `execArgv`, the options of the server would load the TypeScript loader twice.
    const newWorker = new Worker(new URL('./start.mjs', import.meta.url), { execArgv: [], workerData: { folder } })
    // The worker alone must not keep the process running.
    newWorker.unref()
    newWorker.on('message', ({ id, result, error }: IndexAnswer) => {
      const request = pendingRequests.get(id)
      pendingRequests.delete(id)
      if (error === undefined) request?.resolve(result)
      else request?.reject(new Error(error))
    })
    newWorker.on('error', (error) => console.error('The search index:', error))
    // Without this, callers would wait forever for a worker that has ended. Clearing `worker` lets
    // the next request start a new one.
    newWorker.on('exit', () => {
      if (worker === newWorker) worker = undefined
      for (const { reject } of pendingRequests.values()) reject(new Error('The search index has ended.'))
      pendingRequests.clear()
    })
    return newWorker
  }

  function callWorker<T extends keyof IndexRequests>(
    name: T,
    params: IndexRequests[T]['params'],
  ): Promise<IndexRequests[T]['result']> {
    worker ??= start()
    const id = ++lastId
    // The answer can't arrive before the promise is stored below, since messages are only
    // delivered once this code has finished.
    worker.postMessage({ id, name, params })
    return new Promise((resolve, reject) => {
      pendingRequests.set(id, { resolve: resolve as (value: unknown) => void, reject })
    })
  }

  // Unlike a search, this passes a failure on to the caller.
  async function rebuild({ id: userId }: Pick<Principal, 'id'>, { workspaceId }: Space): Promise<void> {
    await callWorker('rebuild', { userId, workspaceId })
  }

  /** Finds notes similar to a question among those matching the condition `notes`. */
  async function search(
    { id: userId }: Pick<Principal, 'id'>,
    question: string,
    notes: { where: string; values: string[] },
  ): Promise<IndexRequests['search']['result']> {
    const emptyResult = { similarNotes: [], isStale: false }
    // Not stale, because without a usable model a rebuild wouldn't help.
    if (!configuration.embeddingModel(userId) || findProblem(userId)) return emptyResult
    if (!hasIndex()) return { similarNotes: [], isStale: true }
    // A failure counts as finding nothing. The caller can't tell it from a search without matches.
    const result = callWorker('search', { userId, question, notes }).catch(() => emptyResult)
    const timeout = new Promise<typeof emptyResult>((resolve) => {
      setTimeout(resolve, searchTimeout, emptyResult).unref()
    })
    // An answer after the timeout still clears its entry in `pendingRequests`, but its result is
    // dropped.
    return Promise.race([result, timeout])
  }

  async function getStatus(user: Pick<Principal, 'id'>, space: Space, localize: Localize): Promise<AiReliableStatus> {
    const settings = configuration.settingsOf(user.id)
    const active = configuration.activeProfile(user.id)
    const unavailable = findProblem(user.id)
    // Both checks are needed: `findProblem` also returns undefined if no model has been chosen.
    const isUsable = configuration.embeddingModel(user.id) !== undefined && unavailable === undefined
    const index =
      isUsable && hasIndex()
        ? await callWorker('status', { userId: user.id, workspaceId: space.workspaceId }).catch(() => {
            return { ...getStatusWithoutIndex(user, space, isUsable), problem: cannotOpen }
          })
        : getStatusWithoutIndex(user, space, isUsable)
    // A problem of the configuration comes first, as the index can't work before it is solved.
    const problem = unavailable ?? index.problem
    // The index is stale as long as any note is missing: with 24 of 25 indexed, even if the last
    // one was rejected.
    return {
      enabled: !!settings.isEnabled,
      provider: active?.provider ?? '',
      model: active?.model ?? '',
      embeddingModel: settings.embeddingModel,
      embedding: {
        source: configuration.sourceOf(settings),
        profileId: settings.embeddingProfileId,
        error: problem ? localize(problem) : '',
      },
      index: {
        configured: isUsable,
        vectorAvailable: isUsable && index.dimension > 0,
        vectorDimension: index.dimension,
        pending: index.pending,
        processing: index.processing,
        failed: index.failed,
        stale: index.indexed < index.total,
        lastIndexedAt: index.lastIndexedAt,
        indexedNotes: index.indexed,
        totalNotes: index.total,
        indexedAttachments: 0,
        totalAttachments: 0,
      },
    }
  }

  /** The status without an index. Locked notes are never indexed and therefore not counted. */
  function getStatusWithoutIndex(user: Pick<Principal, 'id'>, space: Space, isUsable: boolean): IndexStatus {
    const locked = isUsable ? access.lockedFolders() : undefined
    const { where, values } = access.rowFilter(user, space, 'read', { locked })
    const total = db
      .prepare(`SELECT COUNT(*) FROM notes WHERE ${where} AND isTrashed = 0`)
      .pluck()
      .get(...values) as number
    // Without a usable model, all notes count as indexed, so that nothing appears stale: 2 of 2
    // instead of 0 of 2.
    return { ...emptyStatus, total, indexed: isUsable ? 0 : total }
  }

  /** The reason why semantic search isn't available although a model is configured. */
  function findProblem(userId: string): LocalizedText | undefined {
    const { embeddingModel, embeddingProfileId, isEnabled } = configuration.settingsOf(userId)
    // Having no model or having AI disabled is a choice, not a problem to report.
    if (!embeddingModel || !isEnabled) return undefined
    if (!hasExtension()) return unsupported
    if (embeddingProfileId && !configuration.profile(userId, embeddingProfileId)) return profileDeleted
    return configuration.embeddingEndpoint(userId) ? undefined : missingUrl
  }

  // Without an index there is nothing to continue, and the call would start a worker needlessly.
  function wake(): void {
    if (hasIndex()) callWorker('wake', null).catch(() => {})
  }

  async function close(): Promise<void> {
    const closingWorker = worker
    if (!closingWorker) return
    // Listens before asking the worker to close, so that a quick exit isn't missed. After two
    // seconds it is terminated even if it is still busy.
    const exited = new Promise((resolve) => closingWorker.once('exit', resolve))
    callWorker('close', null).catch(() => {})
    await Promise.race([exited, new Promise((resolve) => setTimeout(resolve, 2000))])
    await closingWorker.terminate()
  }

  // Starts the worker at once if there is an index to continue.
  if (hasIndex() && hasExtension()) worker = start()

  return { rebuild, search, getStatus, wake, close }
}

/**
 * Only looks for the file of the extension, without loading it. An error while determining its
 * path also counts as not installed.
 */
function hasExtension(): boolean {
  if (isExtensionInstalled === undefined) {
    try {
      isExtensionInstalled = existsSync(getLoadablePath())
    } catch {
      isExtensionInstalled = false
    }
  }
  return isExtensionInstalled
}
