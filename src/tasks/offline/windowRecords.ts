/*
 * Every window writes what it changes into a record of its own, and reads those of all. Of a change that stands in
 * several records, the latest form counts; what one window has sent is gone for all.
 */

interface KeptOp extends TaskOfflineOp {
  /** Its place among the others. */
  place: number
  /** When it got this form. */
  formedAt: number
}

export interface WindowRecord {
  ops: KeptOp[]
  /** Changes that other records may still hold, though they are done. */
  done: string[]
  /** From local ids to the server's. */
  idMap: Record<string, string>
}

export interface PendingOps {
  queue: TaskOfflineOp[]
  idMap: Record<string, string>
}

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
  /** What it grew from, since it was first written here (`src/api/changed.ts`). Missing: it is one value. */
  base?: Record<string, unknown>
  /** It has been sent, and no answer came: the server may have it. */
  isTried?: boolean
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
  /** What the task is called, should others delete it before the change arrives. */
  name?: string | undefined
  /** What was written in a task that others have deleted. It stands in no list until somebody makes a new task of it. */
  isOrphan?: boolean
  /** Milliseconds since the epoch: until then somebody may think better of it. */
  heldUntil?: number
  /** A creation that the server may have stored though no answer came. It stays as it was, and later changes follow. */
  sent?: boolean
}

export const emptyRecord: WindowRecord = { ops: [], done: [], idMap: {} }

export function mergeWindowRecords(records: readonly WindowRecord[]): PendingOps {
  const done = new Set(records.flatMap(({ done }) => done))
  const latest = new Map<string, KeptOp>()
  for (const op of records.flatMap(({ ops }) => ops)) {
    const known = latest.get(op.id)
    if (!done.has(op.id) && (!known || op.formedAt > known.formedAt)) latest.set(op.id, op)
  }
  return {
    queue: [...latest.values()].sort((a, b) => a.place - b.place),
    idMap: Object.assign({}, ...records.map(({ idMap }) => idMap)),
  }
}

/** This window's record after a change of what all of them hold. `others`: the records of the other windows. */
export function recordAfter(
  own: WindowRecord,
  others: readonly WindowRecord[],
  before: PendingOps,
  after: PendingOps,
): WindowRecord {
  const known = new Map(before.queue.map((op) => [op.id, op as KeptOp]))
  const kept = new Set(own.ops)
  const left = new Set(after.queue.map(({ id }) => id))
  const elsewhere = new Set(others.flatMap(({ ops }) => ops.map(({ id }) => id)))
  const removed = before.queue.flatMap(({ id }) => (left.has(id) ? [] : id))
  let last = Math.max(0, ...before.queue.map((op) => (op as KeptOp).place))
  const ops = after.queue.flatMap((op): KeptOp[] => {
    const former = known.get(op.id)
    if (former === op) return kept.has(former) ? [former] : []
    last = former ? last : Math.max(Date.now(), last + 1)
    return [{ ...op, place: former?.place ?? last, formedAt: Math.max(Date.now(), (former?.formedAt ?? 0) + 1) }]
  })
  const isNew = ([local, id]: [string, string]) => before.idMap[local] !== id
  return {
    ops,
    done: [...new Set([...own.done, ...removed])].filter((id) => elsewhere.has(id)),
    idMap: { ...own.idMap, ...Object.fromEntries(Object.entries(after.idMap).filter(isNew)) },
  }
}
