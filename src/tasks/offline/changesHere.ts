import type { TaskOfflineOp } from './state'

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

export interface Waiting {
  queue: TaskOfflineOp[]
  idMap: Record<string, string>
}

export const emptyRecord: WindowRecord = { ops: [], done: [], idMap: {} }

export function joinRecords(records: readonly WindowRecord[]): Waiting {
  const done = new Set(records.flatMap((record) => record.done))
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
  before: Waiting,
  after: Waiting,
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
