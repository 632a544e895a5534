import type { Habit, HabitCheckin, HabitStats } from '@/api/routes/habits'
import type { Task, TaskStats } from '@/api/routes/tasks'
import { decodeTokenPayload, getAuthToken, personalWorkspace } from '@/api/session'
import { t } from '@/i18n'
import { announce } from '@/lib/events'
import { areOtherPagesOpen, isOtherPageOpen, openUnsentStore, pageId, withWindowLock } from '@/offline'
import { isDone } from '../model/tree'
import {
  emptyRecord,
  mergeWindowRecords,
  type PendingOps,
  type TaskOfflineOp,
  updateWindowRecord,
  type WindowRecord,
} from './windowRecords'
import '../texts'

export type OfflineTask = Task
export type OfflineHabit = Habit & { icon?: string; sortOrder?: number }

export type OfflineCheckin = HabitCheckin & {
  habitColor?: string
  habitIcon?: string
  habitArchivedAt?: string | null
}

/** The local copy of a space's tasks and habits, with pending changes. */
export interface TaskOfflineState {
  version: 2
  tasks: OfflineTask[]
  taskStats: TaskStats | null
  habits: OfflineHabit[]
  habitStats: HabitStats | null
  checkins: OfflineCheckin[]
  queue: TaskOfflineOp[]
  /** Maps local ids to server ids. */
  idMap: Record<string, string>
  /** 0: never written. */
  updatedAt: number
}

export interface TaskScope {
  server: string
  user: string
  workspace: string
  /** The owner of the pending changes (`getOfflineScope`). */
  owner: string
}

type Copy = Omit<TaskOfflineState, 'queue' | 'idMap'>

/** Marks a change that this page is sending. It stays stored, because the page may be closed before the response. */
export const sendingFields = { sending: true, sender: pageId } as const
const prefix = 'sorna-task-offline:v2:'
const formerPrefix = 'sorna-task-offline:v1:'
/** Maximum characters of a copy, so that local storage has room for drafts and pending changes of notes. */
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

const copyFields = ['tasks', 'taskStats', 'habits', 'habitStats', 'checkins'] as const
/** Caches the parsed state, because parsing thousands of tasks is slow. The state is never mutated. */
let lastRead: { key: string; copyText: string | null; records: WindowRecord[]; state: TaskOfflineState } | null = null

export function isBeingSent({ sending, sender }: TaskOfflineOp): boolean {
  return !!sending && (sender === pageId || isOtherPageOpen(sender))
}

/** Whether later changes may be merged into it, and a deletion may remove it. */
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
  return [server || 'same-origin', user, workspace || personalWorkspace].map(encodeKeyPart).join(':')
}

/** Runs `work` under a lock shared by all windows, so that sending and moving pending changes never overlap. */
export const withTaskQueueLock = <T>(scope: TaskScope, work: () => Promise<T>) =>
  withWindowLock(`sorna-task-queue:${scopeKey({ ...scope, workspace: '' })}`, work)

const encodeKeyPart = (value: string) => encodeURIComponent((value || 'default').replace(/\/+$/, '').toLowerCase())

/** Takes over pending changes of closed windows. Requires the queue lock. */
export function takeOverOrphanedChanges(scope: TaskScope): void {
  const store = openStore(scope)
  for (const orphaned of store.listOrphaned()) {
    const own = store.read(orphaned.id) ?? emptyRecord
    const { ops, done, idMap } = orphaned.content
    // Id mappings are only needed while another open page may use the local ids.
    const isNeeded = ops.length > 0 || done.length > 0 || areOtherPagesOpen()
    const merged = {
      ops: [...own.ops, ...ops],
      done: [...own.done, ...done],
      idMap: { ...own.idMap, ...idMap },
    }
    if (!isNeeded || store.save(orphaned.id, merged)) store.delete(orphaned.id, orphaned)
  }
}

const openStore = ({ owner }: TaskScope) => openUnsentStore<WindowRecord>('tasks', () => owner)

/** All spaces of this user with pending changes. */
export function listPendingScopes(scope: TaskScope): TaskScope[] {
  const userKey = scopeKey(scope).replace(/[^:]*$/, '')
  const keys = Object.keys(localStorage)
  const encodedSpaces = [prefix, formerPrefix].flatMap((start) =>
    keys.filter((key) => key.startsWith(start + userKey)).map((key) => key.slice(start.length + userKey.length)),
  )
  const records = openStore(scope).list()
  return [...new Set([...encodedSpaces.map(decodeURIComponent), ...records.map(({ id }) => id)])]
    .map((workspace) => ({ ...scope, workspace }))
    .filter((candidate) => loadTaskOfflineState(candidate).queue.length > 0)
}

export function loadTaskOfflineState(scope: TaskScope): TaskOfflineState {
  try {
    const key = scopeKey(scope)
    const storageKey = localStorage.getItem(prefix + key) === null ? formerPrefix + key : prefix + key
    const copyText = localStorage.getItem(storageKey)
    const cached = lastRead?.key === key && lastRead.copyText === copyText ? lastRead : undefined
    if (!cached && copyText?.includes('"queue":[')) takeOverQueue(scope, storageKey)
    const records = readRecords(scope)
    const isSame =
      records.length === cached?.records.length && records.every((one, index) => one === cached.records[index])
    if (cached && isSame) return cached.state
    const copy = cached?.state ?? JSON.parse(copyText ?? '{}')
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

function readRecords(scope: TaskScope): WindowRecord[] {
  return openStore(scope)
    .list(scope.workspace)
    .map(({ content: record }) => record)
}

/** Other client versions store the queue with the tasks. Their pages may still be open, so each read checks. */
function takeOverQueue(scope: TaskScope, storageKey: string): void {
  const text = localStorage.getItem(storageKey)
  if (text === null) return
  const { queue, idMap, ...copy } = JSON.parse(text) as Partial<TaskOfflineState>
  if (!Array.isArray(queue)) return
  const before = mergeWindowRecords(readRecords(scope))
  const knownIds = new Set(before.queue.map(({ id }) => id))
  const added = queue.filter(({ id }) => !knownIds.has(id))
  const after = { queue: [...before.queue, ...added], idMap: { ...idMap, ...before.idMap } }
  if (!storeChanges(scope, before, after)) return
  localStorage.setItem(storageKey, JSON.stringify(copy))
}

/** Stores pending changes. Returns false if the storage is full. */
function storeChanges(scope: TaskScope, before: PendingOps, after: PendingOps): boolean {
  const store = openStore(scope)
  const records = store.list(scope.workspace)
  const own = records.find(({ page }) => page === pageId)?.content ?? emptyRecord
  const others = records.flatMap(({ page, content: record }) => (page === pageId ? [] : record))
  const next = updateWindowRecord(own, others, before, after)
  if (JSON.stringify(next) === JSON.stringify(own)) return true
  if (JSON.stringify(next) !== JSON.stringify(emptyRecord)) return store.save(scope.workspace, next)
  store.delete(scope.workspace)
  return true
}

/** `strict`: throws if the storage is full, because the state contains a new change by the user. */
export function saveTaskOfflineState(scope: TaskScope, changed: TaskOfflineState, strict = false): void {
  const key = scopeKey(scope)
  const before = loadTaskOfflineState(scope)
  const { queue, idMap, ...copy } = changed
  const updatedAt = Date.now()
  // Pending changes are small and change often, tasks are large and change rarely: they are stored separately.
  if (!storeChanges(scope, before, { queue, idMap }) && strict) {
    throw new Error(t(typeof localStorage === 'undefined' ? 'tasks.noStorage' : 'tasks.storageFull'))
  }
  try {
    const isChanged = before.updatedAt === 0 || copyFields.some((name) => changed[name] !== before[name])
    if (isChanged) storeCopy(key, { ...copy, version: 2, updatedAt })
    localStorage.removeItem(formerPrefix + key)
    const records = readRecords(scope)
    const state: TaskOfflineState = { ...changed, version: 2, updatedAt, ...mergeWindowRecords(records) }
    lastRead = { key, copyText: localStorage.getItem(prefix + key), records, state }
  } catch (error) {
    // No data is lost: the server has all of it.
    console.error('[task-offline] cache write failed', error)
  }
  const pending = queue.filter((op) => !isBeingSent(op)).length
  const blocked = queue.filter(({ blocked }) => blocked).length
  announce('sorna:task-offline-state-changed', { pending, blocked, updatedAt })
}

const withoutDone = <T extends Copy>(copy: T): T => ({ ...copy, tasks: copy.tasks.filter((task) => !isDone(task)) })

/** Reductions of the copy, tried in order until it fits: each keeps less of the completed tasks. */
const reductions: readonly ((copy: Copy) => Copy)[] = [
  (copy) => copy,
  (copy) => ({ ...copy, tasks: copy.tasks.map((task) => (isDone(task) ? { ...task, description: '' } : task)) }),
  withoutDone,
]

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
  for (const reduceCopy of isAllOpen ? reductions.slice(0, 1) : reductions) {
    text = JSON.stringify(reduceCopy(copy))
    if (text.length <= maxCopyLength) break
  }
  // Skips unchanged copies, because writing thousands of tasks is slow.
  if (withoutTime(text) === withoutTime(localStorage.getItem(prefix + key) ?? '')) return
  try {
    localStorage.setItem(prefix + key, text)
  } catch {
    localStorage.setItem(prefix + key, JSON.stringify({ ...withoutDone(copy), checkins: [] }))
  }
}

/** Removes `updatedAt`, which is always the last property. */
const withoutTime = (text: string) => text.slice(0, text.lastIndexOf('"updatedAt":'))

export function resolveMappedId(idMap: Record<string, string>, id: string): string {
  const seen = new Set<string>()
  let mappedId = id
  for (let next = idMap[mappedId]; next && !seen.has(mappedId); next = idMap[mappedId]) {
    seen.add(mappedId)
    mappedId = next
  }
  return mappedId
}

/** Whether the id was assigned on this device, before the server created the record. */
export const isLocalEntityId = (id: unknown) => typeof id === 'string' && /^local-(task|habit):/.test(id)
