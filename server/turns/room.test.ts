import { afterEach, expect, it, vi } from 'vitest'
import { createRoom } from './room'

const megabyte = 2 ** 20

afterEach(() => vi.useRealTimers())

function enterAll(most: number, loads: readonly (readonly [who: string, megabytes: number])[]) {
  const room = createRoom(most * megabyte)
  const inside: string[] = []
  const sockets = loads.map(() => ({ bytesRead: 0, bytesWritten: 0, destroy: vi.fn() }))
  const leave = loads.map(([who, size], index) =>
    room.enter(
      { who, size: size * megabyte, socket: sockets[index] as (typeof sockets)[number], isWorkedOn: () => false },
      () => inside.push(`${who}${index}`),
    ),
  )
  return { inside, leave, sockets }
}

it('lets in what there is room for, and whoever holds least goes first', () => {
  const { inside, leave } = enterAll(60, [
    ['a', 30],
    ['a', 30],
    ['a', 30],
    ['b', 30],
    ['c', 1],
  ])
  expect(inside).toEqual(['a0', 'a1'])
  leave[0]?.()
  expect(inside).toEqual(['a0', 'a1', 'b3'])
  leave[3]?.()
  expect(inside).toEqual(['a0', 'a1', 'b3', 'c4'])
  leave[1]?.()
  expect(inside).toEqual(['a0', 'a1', 'b3', 'c4', 'a2'])
})

it('takes the place of what stands still while others wait', () => {
  vi.useFakeTimers()
  const { inside, sockets, leave } = enterAll(60, [
    ['a', 30],
    ['b', 30],
    ['c', 30],
  ])
  for (let second = 0; second < 22; second += 1) {
    for (const socket of sockets.slice(1)) socket.bytesRead += 20_000
    vi.advanceTimersByTime(1000)
  }
  expect(sockets.map(({ destroy }) => destroy.mock.calls.length > 0)).toEqual([true, false, false])
  leave[0]?.()
  expect(inside).toEqual(['a0', 'b1', 'c2'])
})
