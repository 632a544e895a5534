import { mergeOrder } from '@/lib/mergeOrder'
import type { Services } from '../services'
import type { Principal, Resource } from '../types'
import { type Input, inputOf, listOf, numberOf, textOf } from './input'

/**
 * Sets the `sortOrder` of many rows of one table. `find` returns a resource, or throws to refuse the whole request. The
 * page sends its complete order, and in `base` the order that it had loaded, so that moves by others are merged.
 * `isJoined`: the result is a merge that the page must load. `first`: the first resource, to notify others.
 */
export async function reorder<Found extends Resource & { id: string }>(
  { db, transaction, scheduler }: Pick<Services, 'db' | 'transaction' | 'scheduler'>,
  user: Pick<Principal, 'id'>,
  table: 'notes' | 'notebooks' | 'tasks',
  body: Input,
  find: (id: string, sortOrder: number) => Found,
): Promise<{ first?: Found; isJoined: boolean }> {
  const requested = readSortOrders(body)
  let first: Found | undefined
  await scheduler.runInPortions(user.id, [...requested], (portion) => {
    for (const [id, sortOrder] of portion) {
      const resource = find(id, sortOrder)
      first ??= resource
    }
  })
  const ownOrder = idsInOrder(requested)
  const merged =
    body.base === undefined ? ownOrder : mergeWithOthers(ownOrder, idsInOrder(readSortOrders(inputOf(body.base))))
  const slots = [...requested.values()].sort((a, b) => a - b)
  const orders = merged === ownOrder ? [...requested] : merged.map((id, index) => [id, slots[index] as number] as const)
  const update = db.prepare(`UPDATE ${table} SET sortOrder = @sortOrder WHERE id = @id AND sortOrder <> @sortOrder`)
  await scheduler.runInPortions(user.id, orders, (portion) =>
    transaction(() => {
      for (const [id, sortOrder] of portion) update.run({ id, sortOrder })
    }),
  )
  return { first, isJoined: merged !== ownOrder }

  function mergeWithOthers(ownOrder: readonly string[], base: readonly string[]): readonly string[] {
    const loaded = base.filter((id) => requested.has(id))
    const stored = new Map(
      db
        .prepare(`SELECT id, sortOrder FROM ${table} WHERE id IN (SELECT value FROM json_each(?))`)
        .raw()
        .all(JSON.stringify(loaded)) as [string, number][],
    )
    // The sort is stable: rows with equal values keep the order of `base`.
    const current = loaded.toSorted((a, b) => (stored.get(a) ?? 0) - (stored.get(b) ?? 0))
    const isUntouched = current.every((id, index) => id === loaded[index])
    return isUntouched
      ? ownOrder
      : mergeOrder(loaded, current, ownOrder, (id) => requested.has(id), undefined, 'places')
  }
}

/** The last value counts if an id occurs twice. */
function readSortOrders(body: Input): Map<string, number> {
  const orders = new Map<string, number>()
  for (const item of listOf(body, 'items')) {
    const sortOrder = numberOf(item, 'sortOrder')
    if (sortOrder !== undefined) orders.set(textOf(item, 'id') ?? '', Math.trunc(sortOrder))
  }
  return orders
}

const idsInOrder = (orders: ReadonlyMap<string, number>) => [...orders].sort(([, a], [, b]) => a - b).map(([id]) => id)
