import type { Habit, HabitCheckin, HabitStats } from '@/api/routes/habits'
import type { Task, TaskStats } from '@/api/routes/tasks'
import { decodeTokenPayload, getAuthToken } from '@/api/session'
import { t } from '@/i18n'
import { announce } from '@/lib/events'
import { randomUuid } from '@/lib/randomUuid'
import { isDone } from '../model/tree'

/** A change that waits for the server. */
export interface TaskOfflineOp {
  /** Also the `clientKey` of what it creates: a repeated attempt makes no second record. */
  id: string
  kind:
    | 'task.create'
    | 'task.update'
    | 'task.delete'
    | 'habit.create'
    | 'habit.update'
    | 'habit.archive'
    | 'habit.delete'
    | 'habit.checkin'
  /** A local id for what was made on this device. */
  entityId: string
  data?: Record<string, unknown>
  archived?: boolean
  /** Of a new task: minutes before it is due, and ids of its pictures. */
  reminders?: number[]
  pictures?: string[]
  queuedAt: number
  retryCount: number
  lastError?: string
  /** Refused: it waits for a decision, and holds back only what builds on it. */
  blocked?: boolean
  /** On its way: nothing merges into it, nothing drops it. */
  sending?: boolean
  /** The page that sends it now. When that page has gone, whoever comes next sends it again. */
  sender?: string
  /** A creation that the server may have stored though no answer came. It stays as it was, and later changes follow. */
  sent?: boolean
}

const pageId = randomUuid()

/** For a change that this page sends right now. It is kept here meanwhile: the page may be closed before the answer. */
export const underWay = { sending: true, sender: pageId } as const

export function isUnderWayHere({ sending, sender }: TaskOfflineOp): boolean {
  return sending === true && sender === pageId
}

/** Later changes may join it, and a deletion may drop it. */
export function isStillOurs(op: TaskOfflineOp): boolean {
  return !op.sending && !op.sent
}

export type OfflineTask = Task
export type OfflineHabit = Habit & { icon?: string; sortOrder?: number }
export type OfflineCheckin = HabitCheckin & {
  habitColor?: string
  habitIcon?: string
  habitArchivedAt?: string | null
  userId?: string
  workspaceId?: string | null
}

/** What this device knows of the tasks and habits of one space, its own changes included. */
export interface TaskOfflineState {
  version: 2
  tasks: OfflineTask[]
  taskStats: TaskStats | null
  habits: OfflineHabit[]
  habitStats: HabitStats | null
  checkins: OfflineCheckin[]
  queue: TaskOfflineOp[]
  /** From local ids to the server's. */
  idMap: Record<string, string>
  /** 0: never written */
  updatedAt: number
}

/** One space of one user on one server. */
export interface TaskScope {
  server: string
  user: string
  workspace: string
}

export const TASK_OFFLINE_STATE_EVENT = 'sorna:task-offline-state-changed'

const prefix = 'sorna-task-offline:v2:'
const formerPrefix = 'sorna-task-offline:v1:'
const queuePrefix = 'sorna-task-queue:v2:'
/** The copy shares local storage with drafts and queues of notes, and gives way to them. */
const roomForCopy = 1_000_000

export function getTaskOfflineUserId(): string {
  try {
    const token = getAuthToken()
    const payload = token ? (decodeTokenPayload(token) as { userId?: unknown; sub?: unknown } | null) : null
    return String(payload?.userId || payload?.sub || 'anonymous')
  } catch {
    return 'anonymous'
  }
}

const part = (value: string) => encodeURIComponent((value || 'default').replace(/\/+$/, '').toLowerCase())

export function scopeKey({ server, user, workspace }: TaskScope): string {
  return [server || 'same-origin', user, workspace || 'personal'].map(part).join(':')
}

/** All spaces of this user in which something waits. */
export function waitingScopes(scope: TaskScope): TaskScope[] {
  const owner = scopeKey(scope).replace(/[^:]*$/, '')
  const keys = Object.keys(localStorage)
  const workspaces = [prefix, queuePrefix].flatMap((start) =>
    keys.filter((key) => key.startsWith(start + owner)).map((key) => key.slice(start.length + owner.length)),
  )
  return [...new Set(workspaces)]
    .map((workspace) => ({ ...scope, workspace: decodeURIComponent(workspace) }))
    .filter((found) => loadTaskOfflineState(found).queue.length > 0)
}

const emptyState: TaskOfflineState = {
  version: 2,
  tasks: [],
  taskStats: null,
  habits: [],
  habitStats: null,
  checkins: [],
  queue: [],
  idMap: {},
  updatedAt: 0,
}

/** Each change reads the state several times, and with thousands of tasks that takes long. Nobody changes it in place. */
let lastRead: { key: string; copyText: string | null; queueText: string | null; state: TaskOfflineState } | undefined

export function loadTaskOfflineState(scope: TaskScope): TaskOfflineState {
  try {
    const key = scopeKey(scope)
    const copyText = localStorage.getItem(prefix + key) ?? localStorage.getItem(formerPrefix + key)
    const queueText = localStorage.getItem(queuePrefix + key)
    const known = lastRead?.key === key && lastRead.copyText === copyText ? lastRead : undefined
    if (known?.queueText === queueText) return known.state
    const copy = known?.state ?? JSON.parse(copyText ?? '{}')
    // In older copies the queue stands among the tasks.
    const state: TaskOfflineState = { ...emptyState, ...copy, ...JSON.parse(queueText ?? '{}') }
    for (const name of ['tasks', 'habits', 'checkins', 'queue'] as const) {
      if (!Array.isArray(state[name])) Object.assign(state, { [name]: [] })
    }
    if (!state.idMap || typeof state.idMap !== 'object') state.idMap = {}
    lastRead = { key, copyText, queueText, state }
    return state
  } catch {
    return { ...emptyState }
  }
}

/** `strict`: somebody's change is in it, so a refusal of the storage must be heard. */
export function saveTaskOfflineState(scope: TaskScope, changed: TaskOfflineState, strict = false): void {
  const key = scopeKey(scope)
  const before = loadTaskOfflineState(scope)
  const { queue, idMap, ...copy } = changed
  const state: TaskOfflineState = { ...changed, version: 2, updatedAt: Date.now() }
  let former: string | null = null
  try {
    former = localStorage.getItem(queuePrefix + key)
    // What waits is short and changes with every tick, the tasks are many and change seldom: each has its own place.
    const queueText = JSON.stringify({ queue, idMap })
    if (queueText !== former) storeQueue(key, queueText, before)
    const isChanged = before.updatedAt === 0 || copyMembers.some((name) => changed[name] !== before[name])
    if (isChanged) storeCopy(key, { ...copy, version: 2, updatedAt: state.updatedAt })
    localStorage.removeItem(formerPrefix + key)
    lastRead = { key, copyText: localStorage.getItem(prefix + key), queueText, state }
  } catch (error) {
    if (strict) {
      if (typeof localStorage === 'undefined') throw new Error(t('fixed.tasks.noStorage'))
      // Both or neither: a change that is reported as lost must not be sent later.
      if (former === null) localStorage.removeItem(queuePrefix + key)
      else localStorage.setItem(queuePrefix + key, former)
      throw new Error(t('fixed.tasks.storageFull'))
    }
    console.error('[task-offline] cache write failed', error)
    return
  }
  const pending = queue.filter((op) => !isUnderWayHere(op)).length
  const blocked = queue.filter((op) => op.blocked).length
  announce(TASK_OFFLINE_STATE_EVENT, { pending, blocked, updatedAt: state.updatedAt })
}

type Copy = Omit<TaskOfflineState, 'queue' | 'idMap'>
const copyMembers = ['tasks', 'taskStats', 'habits', 'habitStats', 'checkins'] as const

/** The time is the last member. */
const withoutTime = (text: string) => text.slice(0, text.lastIndexOf('"updatedAt":'))

const withoutDone = <T extends Copy>(copy: T): T => ({ ...copy, tasks: copy.tasks.filter((task) => !isDone(task)) })
/** Ever less of what is done, until there is room. */
const sizes: readonly ((copy: Copy) => Copy)[] = [
  (copy) => copy,
  (copy) => ({ ...copy, tasks: copy.tasks.map((task) => (isDone(task) ? { ...task, description: '' } : task)) }),
  withoutDone,
]

/** On a full device, the stored copy makes room for what waits. `before`: with its queue, which may stand only there. */
function storeQueue(key: string, text: string, before: TaskOfflineState): void {
  try {
    localStorage.setItem(queuePrefix + key, text)
  } catch {
    localStorage.setItem(prefix + key, JSON.stringify({ ...withoutDone(before), checkins: [] }))
    localStorage.setItem(queuePrefix + key, text)
  }
}

function storeCopy(key: string, copy: Copy): void {
  const isAllOpen = !copy.tasks.some(isDone)
  let text = ''
  for (const size of isAllOpen ? sizes.slice(0, 1) : sizes) {
    text = JSON.stringify(size(copy))
    if (text.length <= roomForCopy) break
  }
  // Most answers bring nothing new, and storing thousands of tasks takes longer than all else.
  if (withoutTime(text) === withoutTime(localStorage.getItem(prefix + key) ?? '')) return
  try {
    localStorage.setItem(prefix + key, text)
  } catch {
    localStorage.setItem(prefix + key, JSON.stringify({ ...withoutDone(copy), checkins: [] }))
  }
}

export function resolveMappedId(idMap: Record<string, string>, id: string): string {
  const seen = new Set<string>()
  let at = id
  for (let next = idMap[at]; next && !seen.has(at); next = idMap[at]) {
    seen.add(at)
    at = next
  }
  return at
}

/** Made on this device, and not known to the server yet. */
export function isLocalEntityId(id: unknown): boolean {
  return typeof id === 'string' && /^local-(task|habit):/.test(id)
}
