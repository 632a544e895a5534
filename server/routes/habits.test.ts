/*
 * Registers one user on a test server and sends check-ins for a single habit and day, to see how
 * edits made from different earlier states are combined. The requests build on each other, so
 * their order matters.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Habit, HabitCheckin } from '@/api/routes/habits'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'

let server: TestServer
let ann: TestClient

beforeAll(async () => {
  server = await startTestServer()
  ann = await server.register('ann')
})
afterAll(() => server.close())

it('a repeated or late check-in changes neither notes nor a later result', async () => {
  const { body: habit } = await ann.ask<Habit>('/habits', { method: 'POST', body: { title: 'Read' } })
  async function checkIn(body: object): Promise<HabitCheckin> {
    const path = `/habits/${habit.id}/checkins`
    return (await ann.ask<HabitCheckin>(path, { method: 'POST', body: { checkinDate: '2026-12-23', ...body } })).body
  }
  const typed = { status: 'success', writer: 'first', base: { note: '' } }
  await checkIn({ ...typed, note: 'two chapters', step: 'phone 1' })
  await checkIn({ status: 'success', note: 'two chapters aloud', base: { status: 'success', note: 'two chapters' } })
  // The client missed the first answer.
  const again = await checkIn({ ...typed, note: 'two chapters and a poem', step: 'phone 2' })
  // The words are sorted because only their survival matters, not the order in which the two
  // additions were merged.
  expect(again.note?.split(' ').sort()).toEqual(['a', 'aloud', 'and', 'chapters', 'poem', 'two'])

  const base = { status: 'success', note: again.note }
  await checkIn({ status: 'failure', note: again.note, step: 'phone 4', base })
  // Arrives after 'phone 4' but starts from the same base. Its result loses to the stored failure,
  // while its added "!" still joins the note.
  const late = await checkIn({ status: 'partial', note: `${again.note}!`, step: 'phone 3', writer: 'second', base })
  expect(late).toMatchObject({ status: 'failure', note: `${again.note}!` })
})
