import { mergeOrder } from '@/lib/mergeOrder'
import type { Services } from '../services'
import type { Principal, Resource } from '../types'
import { type Input, inputOf, listOf, numberOf, textOf } from './input'

/**
 * New places for things of one table, however many: refused as a whole when `find` refuses one of them. The page sends all
 * places of its list, and in `base` those that it had read: what others have dragged meanwhile stays where they put it.
 * `isJoined`: the list now stands as neither of them has it.
 */
export async function reorder<Found extends Resource & { id: string }>(
  { db, transaction, turns }: Pick<Services, 'db' | 'transaction' | 'turns'>,
  user: Pick<Principal, 'id'>,
  table: 'notes' | 'notebooks' | 'tasks',
  body: Input,
  find: (id: string, sortOrder: number) => Found,
): Promise<{ first?: Found; isJoined: boolean }> {
  const wanted = placesIn(body)
  let first: Found | undefined
  await turns.inPortions(user.id, [...wanted], (portion) => {
    for (const [id, sortOrder] of portion) {
      const thing = find(id, sortOrder)
      first ??= thing
    }
  })
  const own = inOrder(wanted)
  const joined = body.base === undefined ? own : joinWithOthers(own, inOrder(placesIn(inputOf(body.base))))
  const slots = [...wanted.values()].sort((a, b) => a - b)
  const places = joined === own ? [...wanted] : joined.map((id, index) => [id, slots[index] as number] as const)
  const place = db.prepare(`UPDATE ${table} SET sortOrder = @sortOrder WHERE id = @id AND sortOrder <> @sortOrder`)
  await turns.inPortions(user.id, places, (portion) =>
    transaction(() => {
      for (const [id, sortOrder] of portion) place.run({ id, sortOrder })
    }),
  )
  return { first, isJoined: joined !== own }

  function joinWithOthers(own: readonly string[], base: readonly string[]): readonly string[] {
    const known = base.filter((id) => wanted.has(id))
    const stored = new Map(
      db
        .prepare(`SELECT id, sortOrder FROM ${table} WHERE id IN (SELECT value FROM json_each(?))`)
        .raw()
        .all(JSON.stringify(known)) as [string, number][],
    )
    // What has the same place stands as it was read.
    const now = known.toSorted((a, b) => (stored.get(a) ?? 0) - (stored.get(b) ?? 0))
    const isUntouched = now.every((id, index) => id === known[index])
    return isUntouched ? own : mergeOrder(known, now, own, (id) => wanted.has(id), undefined, 'places')
  }
}

/** Each thing has one place, however often it is named. */
function placesIn(body: Input): Map<string, number> {
  const places = new Map<string, number>()
  for (const item of listOf(body, 'items')) {
    const sortOrder = numberOf(item, 'sortOrder')
    if (sortOrder !== undefined) places.set(textOf(item, 'id') ?? '', Math.trunc(sortOrder))
  }
  return places
}

const inOrder = (places: ReadonlyMap<string, number>) => [...places].sort(([, a], [, b]) => a - b).map(([id]) => id)
