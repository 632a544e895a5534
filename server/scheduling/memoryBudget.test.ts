import { expect, it, vi } from 'vitest'
import { createMemoryBudget, type MemoryReservation } from './memoryBudget'

const megabyte = 2 ** 20

it('lets in what there is room for, whoever holds least first, and frees a place when all of its work has ended', async () => {
  const room = createMemoryBudget(60 * megabyte)
  const inside: string[] = []
  const places: Record<string, MemoryReservation> = {}
  function enter(name: string, megabytes: number): void {
    void room.enter(name.charAt(0), megabytes * megabyte).then((place) => {
      inside.push(name)
      places[name] = place
    })
  }
  enter('a1', 30)
  enter('a2', 30)
  enter('a3', 30)
  enter('b', 30)
  enter('c', 1)
  const isInside = (...names: string[]) => vi.waitFor(() => expect(inside).toEqual(names))
  await isInside('a1', 'a2')
  // Its sender is gone, but two things go on in memory.
  let [end, endLast] = [() => {}, () => {}]
  places.a1?.until(
    new Promise<void>((resolve) => {
      end = resolve
    }),
  )
  places.a1?.until(
    new Promise<void>((resolve) => {
      endLast = resolve
    }),
  )
  places.a1?.end()
  end()
  places.a2?.end()
  await isInside('a1', 'a2', 'b')
  endLast()
  await isInside('a1', 'a2', 'b', 'a3')
  places.b?.end()
  await isInside('a1', 'a2', 'b', 'a3', 'c')
})
