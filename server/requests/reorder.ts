import type { Services } from '../services'
import type { Asker, Thing } from '../types'
import { type Input, numberOf } from './input'

/**
 * New places for things of one table, however many: refused as a whole when `find` refuses one of them. Gives the first.
 */
export async function reorder<Item extends Input, Found extends Thing & { id: string }>(
  { db, transaction, turns }: Pick<Services, 'db' | 'transaction' | 'turns'>,
  user: Pick<Asker, 'id'>,
  table: 'notes' | 'notebooks' | 'tasks',
  items: readonly Item[],
  find: (item: Item) => Found,
): Promise<Found | undefined> {
  let first: Found | undefined
  const places: { id: string; sortOrder: number }[] = []
  await turns.inPortions(user.id, items, (portion) => {
    for (const item of portion) {
      const thing = find(item)
      const sortOrder = numberOf(item, 'sortOrder')
      first ??= thing
      if (sortOrder !== undefined) places.push({ id: thing.id, sortOrder })
    }
  })
  const place = db.prepare(`UPDATE ${table} SET sortOrder = @sortOrder WHERE id = @id AND sortOrder <> @sortOrder`)
  await turns.inPortions(user.id, places, (portion) =>
    transaction(() => {
      for (const one of portion) place.run(one)
    }),
  )
  return first
}
