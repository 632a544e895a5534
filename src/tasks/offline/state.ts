import type { Habit, HabitCheckin, HabitStats } from '@/api/routes/habits'
import type { Task, TaskStats } from '@/api/routes/tasks'
import { decodeTokenPayload, getAuthToken, personalWorkspace } from '@/api/session'
import { t } from '@/i18n'
import { announce } from '@/lib/events'
import { areOthersOpen, isOtherPageOpen, openUnsentStore, pageId, withWindowLock } from '@/offline'
import { isDone } from '../model/tree'
import {
  emptyRecord,
  mergeWindowRecords,
  type PendingOps,
  recordAfter,
  type TaskOfflineOp,
  type WindowRecord,
} from './windowRecords'
import '../texts'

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
  /** 0: never written. */
  updatedAt: number
}

/** One space of one user on one server. */
export interface TaskScope {
  server: string
  user: string
  workspace: string
  /** Whose unsent changes they are (`getOfflineScope`). */
  owner: string
}

type Copy = Omit<TaskOfflineState, 'queue' | 'idMap'>

/** For a change that this page sends right now. It is kept here meanwhile: the page may be closed before the answer. */
export const underWay = { sending: true, sender: pageId } as const
const prefix = 'sorna-task-offline:v2:'
const formerPrefix = 'sorna-task-offline:v1:'
/** The copy shares local storage with drafts and queues of notes, and gives way to them. */
const maxCopyLength = 1_000_000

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

const copyMembers = ['tasks', 'taskStats', 'habits', 'habitStats', 'checkins'] as const
/** Each change reads the state several times, and with thousands of tasks that takes long. Nobody changes it in place. */
let lastRead: { key: string; copyText: string | null; records: WindowRecord[]; state: TaskOfflineState } | null = null

/** A window that is open sends it by itself, beside all that waits. */
export function isUnderWay({ sending, sender }: TaskOfflineOp): boolean {
  return !!sending && (sender === pageId || isOtherPageOpen(sender))
}

/** Later changes may join it, and a deletion may drop it. */
export const canAmendOp = (op: TaskOfflineOp) => !op.sending && !op.sent

export function getTaskOfflineUserId(): string {
  try {
    const token = getAuthToken()
    const payload = token ? (decodeTokenPayload(token) as { userId?: unknown; sub?: unknown } | null) : null
    return String(payload?.userId || payload?.sub || 'anonymous')
  } catch {
    return 'anonymous'
  }
}

export function scopeKey({ server, user, workspace }: TaskScope): string {
  return [server || 'same-origin', user, workspace || personalWorkspace].map(part).join(':')
}

/** Who sends what waits, or brings it elsewhere, is alone with it. */
export const withTaskQueueLock = <T>(scope: TaskScope, work: () => Promise<T>) =>
  withWindowLock(`sorna-task-queue:${scopeKey({ ...scope, workspace: '' })}`, work)

const part = (value: string) => encodeURIComponent((value || 'default').replace(/\/+$/, '').toLowerCase())

/** What no open window holds any more is this one's to send. To be called by one window at a time. */
export function takeOverOrphanedChanges(scope: TaskScope): void {
  const shelf = shelfOf(scope)
  for (const left of shelf.listLeft()) {
    const own = shelf.read(left.id) ?? emptyRecord
    const { ops, done, idMap } = left.words
    // Only a page that is open may still know a task by the id that it had here.
    const isNeeded = ops.length > 0 || done.length > 0 || areOthersOpen()
    const joined = { ops: [...own.ops, ...ops], done: [...own.done, ...done], idMap: { ...own.idMap, ...idMap } }
    if (!isNeeded || shelf.keep(left.id, joined)) shelf.drop(left.id, left)
  }
}

const shelfOf = ({ owner }: TaskScope) => openUnsentStore<WindowRecord>('tasks', () => owner)

/** All spaces of this user in which something waits. */
export function waitingScopes(scope: TaskScope): TaskScope[] {
  const owner = scopeKey(scope).replace(/[^:]*$/, '')
  const keys = Object.keys(localStorage)
  const former = [prefix, formerPrefix].flatMap((start) =>
    keys.filter((key) => key.startsWith(start + owner)).map((key) => key.slice(start.length + owner.length)),
  )
  const kept = shelfOf(scope).list()
  return [...new Set([...former.map(decodeURIComponent), ...kept.map(({ id }) => id)])]
    .map((workspace) => ({ ...scope, workspace }))
    .filter((found) => loadTaskOfflineState(found).queue.length > 0)
}

export function loadTaskOfflineState(scope: TaskScope): TaskOfflineState {
  try {
    const key = scopeKey(scope)
    const place = localStorage.getItem(prefix + key) === null ? formerPrefix + key : prefix + key
    const copyText = localStorage.getItem(place)
    const known = lastRead?.key === key && lastRead.copyText === copyText ? lastRead : undefined
    if (!known && copyText?.includes('"queue":[')) takeOverQueue(scope, place)
    const records = recordsOf(scope)
    const isSame =
      records.length === known?.records.length && records.every((one, index) => one === known.records[index])
    if (known && isSame) return known.state
    const copy = known?.state ?? JSON.parse(copyText ?? '{}')
    const state: TaskOfflineState = { ...emptyState, ...copy, ...mergeWindowRecords(records) }
    for (const name of ['tasks', 'habits', 'checkins'] as const) {
      if (!Array.isArray(state[name])) Object.assign(state, { [name]: [] })
    }
    lastRead = { key, copyText, records, state }
    return state
  } catch {
    return { ...emptyState }
  }
}

function recordsOf(scope: TaskScope): WindowRecord[] {
  return shelfOf(scope)
    .list(scope.workspace)
    .map(({ words }) => words)
}

/**
 * What may wait among the tasks themselves, as other pages write it. One may still be open, so this is asked at each reading.
 */
function takeOverQueue(scope: TaskScope, place: string): void {
  const text = localStorage.getItem(place)
  if (text === null) return
  const { queue, idMap, ...copy } = JSON.parse(text) as Partial<TaskOfflineState>
  if (!Array.isArray(queue)) return
  const before = mergeWindowRecords(recordsOf(scope))
  const known = new Set(before.queue.map(({ id }) => id))
  const added = queue.filter(({ id }) => !known.has(id))
  const after = { queue: [...before.queue, ...added], idMap: { ...idMap, ...before.idMap } }
  if (!keepChanges(scope, before, after)) return
  localStorage.setItem(place, JSON.stringify(copy))
}

/** false: the device has no room for them. */
function keepChanges(scope: TaskScope, before: PendingOps, after: PendingOps): boolean {
  const shelf = shelfOf(scope)
  const records = shelf.list(scope.workspace)
  const own = records.find(({ page }) => page === pageId)?.words ?? emptyRecord
  const others = records.flatMap(({ page, words }) => (page === pageId ? [] : words))
  const next = recordAfter(own, others, before, after)
  if (JSON.stringify(next) === JSON.stringify(own)) return true
  if (JSON.stringify(next) !== JSON.stringify(emptyRecord)) return shelf.keep(scope.workspace, next)
  shelf.drop(scope.workspace)
  return true
}

/** `strict`: somebody's change is in it, so a refusal of the storage must be heard. */
export function saveTaskOfflineState(scope: TaskScope, changed: TaskOfflineState, strict = false): void {
  const key = scopeKey(scope)
  const before = loadTaskOfflineState(scope)
  const { queue, idMap, ...copy } = changed
  const updatedAt = Date.now()
  // What waits is short and changes with every tick, the tasks are many and change seldom: each has its own place.
  if (!keepChanges(scope, before, { queue, idMap }) && strict) {
    throw new Error(t(typeof localStorage === 'undefined' ? 'tasks.noStorage' : 'tasks.storageFull'))
  }
  try {
    const isChanged = before.updatedAt === 0 || copyMembers.some((name) => changed[name] !== before[name])
    if (isChanged) storeCopy(key, { ...copy, version: 2, updatedAt })
    localStorage.removeItem(formerPrefix + key)
    const records = recordsOf(scope)
    const state: TaskOfflineState = { ...changed, version: 2, updatedAt, ...mergeWindowRecords(records) }
    lastRead = { key, copyText: localStorage.getItem(prefix + key), records, state }
  } catch (error) {
    // The server has it all.
    console.error('[task-offline] cache write failed', error)
  }
  const pending = queue.filter((op) => !isUnderWay(op)).length
  const blocked = queue.filter(({ blocked }) => blocked).length
  announce('sorna:task-offline-state-changed', { pending, blocked, updatedAt })
}

const withoutDone = <T extends Copy>(copy: T): T => ({ ...copy, tasks: copy.tasks.filter((task) => !isDone(task)) })

/** Ever less of what is done, until there is room. */
const sizes: readonly ((copy: Copy) => Copy)[] = [
  (copy) => copy,
  (copy) => ({ ...copy, tasks: copy.tasks.map((task) => (isDone(task) ? { ...task, description: '' } : task)) }),
  withoutDone,
]

/** On a full device, the copies make room for what waits. */
export function shrinkTaskCopies(): void {
  for (const key of Object.keys(localStorage).filter((one) => one.startsWith(prefix))) {
    const copy = JSON.parse(localStorage.getItem(key) ?? '{}') as Copy & Partial<PendingOps>
    if (Array.isArray(copy.tasks) && !copy.queue) {
      localStorage.setItem(key, JSON.stringify({ ...withoutDone(copy), checkins: [] }))
    }
  }
}

function storeCopy(key: string, copy: Copy): void {
  const isAllOpen = !copy.tasks.some(isDone)
  let text = ''
  for (const size of isAllOpen ? sizes.slice(0, 1) : sizes) {
    text = JSON.stringify(size(copy))
    if (text.length <= maxCopyLength) break
  }
  // Most answers bring nothing new, and storing thousands of tasks takes longer than all else.
  if (withoutTime(text) === withoutTime(localStorage.getItem(prefix + key) ?? '')) return
  try {
    localStorage.setItem(prefix + key, text)
  } catch {
    localStorage.setItem(prefix + key, JSON.stringify({ ...withoutDone(copy), checkins: [] }))
  }
}

/** The time is the last member. */
const withoutTime = (text: string) => text.slice(0, text.lastIndexOf('"updatedAt":'))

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
export const isLocalEntityId = (id: unknown) => typeof id === 'string' && /^local-(task|habit):/.test(id)
