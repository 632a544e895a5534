/* Each window writes its pending changes to its own record, and reads all records. The latest version counts. */

interface StoredOp extends TaskOfflineOp {
  /** Sort key in the merged queue, and the time in ms when this version was written. */
  place: number
  formedAt: number
}

export interface WindowRecord {
  ops: StoredOp[]
  /** Ids of completed changes that other records may still contain. */
  done: string[]
  idMap: Record<string, string>
}

export interface PendingOps {
  queue: TaskOfflineOp[]
  idMap: Record<string, string>
}

export interface TaskOfflineOp {
  /** Also the idempotency key (`clientKey`) of a creation. */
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
  /** A local id if the record was created on this device. */
  entityId: string
  data?: Record<string, unknown>
  /** The merge base (`src/api/updateBody.ts`), kept from the first edit. Missing for changes that aren't merged. */
  base?: Record<string, unknown>
  /** Sent without a response: the server may have applied it. */
  isTried?: boolean
  archived?: boolean
  /** For a new task: reminders in minutes before it is due, and ids of its images. */
  reminders?: number[]
  pictures?: string[]
  queuedAt: number
  retryCount: number
  lastError?: string
  /** Rejected: the user has to decide. Only dependent changes are held back. */
  blocked?: boolean
  /** Being sent: it must not be amended or removed. */
  sending?: boolean
  /** The page that is sending it. If that page is closed, another one sends the change again. */
  sender?: string
  /** The task's title, in case another user deletes the task before the change is sent. */
  name?: string | undefined
  /** Text written in a task that another user has deleted. Not listed until the user creates a new task from it. */
  isOrphan?: boolean
  /** Milliseconds since the epoch: not sent before, so that the user can undo it. */
  heldUntil?: number
  /** A creation without a response, which the server may have stored. It isn't amended; later changes follow it. */
  sent?: boolean
}

export const emptyRecord: WindowRecord = { ops: [], done: [], idMap: {} }

export function mergeWindowRecords(records: readonly WindowRecord[]): PendingOps {
  const done = new Set(records.flatMap(({ done }) => done))
  const latest = new Map<string, StoredOp>()
  for (const op of records.flatMap(({ ops }) => ops)) {
    const current = latest.get(op.id)
    if (!done.has(op.id) && (!current || op.formedAt > current.formedAt)) latest.set(op.id, op)
  }
  return {
    queue: [...latest.values()].sort((a, b) => a.place - b.place),
    idMap: Object.assign({}, ...records.map(({ idMap }) => idMap)),
  }
}

/** This window's record after a change to the combined state. `others`: the records of the other windows. */
export function updateWindowRecord(
  own: WindowRecord,
  others: readonly WindowRecord[],
  before: PendingOps,
  after: PendingOps,
): WindowRecord {
  const previousOps = new Map(before.queue.map((op) => [op.id, op as StoredOp]))
  const ownOps = new Set(own.ops)
  const remainingIds = new Set(after.queue.map(({ id }) => id))
  const idsInOtherRecords = new Set(others.flatMap(({ ops }) => ops.map(({ id }) => id)))
  const removed = before.queue.flatMap(({ id }) => (remainingIds.has(id) ? [] : id))
  let last = Math.max(0, ...before.queue.map((op) => (op as StoredOp).place))
  const ops = after.queue.flatMap((op): StoredOp[] => {
    const previous = previousOps.get(op.id)
    if (previous === op) return ownOps.has(previous) ? [previous] : []
    last = previous ? last : Math.max(Date.now(), last + 1)
    return [{ ...op, place: previous?.place ?? last, formedAt: Math.max(Date.now(), (previous?.formedAt ?? 0) + 1) }]
  })
  const isNew = ([local, id]: [string, string]) => before.idMap[local] !== id
  return {
    ops,
    done: [...new Set([...own.done, ...removed])].filter((id) => idsInOtherRecords.has(id)),
    idMap: { ...own.idMap, ...Object.fromEntries(Object.entries(after.idMap).filter(isNew)) },
  }
}
