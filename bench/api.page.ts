import { api } from '@/api'
import type { Note } from '@/api/records'
import { getAuthToken } from '@/api/session'
import { installers } from '@/app/startup/installers'
import { startupSteps } from '@/app/startup/steps'

/* The page that `api.bench.ts` reads notes in: through everything the client puts around a request, or with the browser alone. */

const rounds = 20

const bareFetch = window.fetch.bind(window)
for (const step of startupSteps) step()
for (const install of installers) install()

async function bareRead<T>(path: string): Promise<T> {
  const answer = await bareFetch(`/api${path}`, { headers: { Authorization: `Bearer ${getAuthToken()}` } })
  return answer.json()
}

async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

const middle = (values: number[]) => values.sort((a, b) => a - b)[Math.floor(values.length / 2)] as number

/** In turns, so that a busy machine slows both. */
async function compare(ours: () => Promise<unknown>, bare: () => Promise<unknown>) {
  const times: { ours: number[]; bare: number[] } = { ours: [], bare: [] }
  for (let round = 0; round < rounds; round += 1) {
    times.ours.push(await timeOf(ours))
    times.bare.push(await timeOf(bare))
  }
  return { ours: middle(times.ours), bare: middle(times.bare) }
}

async function readEach(notes: readonly Pick<Note, 'id'>[], read: (id: string) => Promise<unknown>): Promise<void> {
  for (const { id } of notes) await read(id)
}

async function measure() {
  const notes = (await bareRead<Note[]>('/notes')).slice(0, 50)
  return {
    each: await compare(
      () => readEach(notes, (id) => api.getNote(id)),
      // A note is always read together with the signed addresses of its files.
      () =>
        readEach(notes, (id) =>
          Promise.all([bareRead(`/attachments/access/urls?noteId=${id}`), bareRead(`/notes/${id}`)]),
        ),
    ),
    list: await compare(
      () => api.getNotes({}),
      () => bareRead('/notes'),
    ),
  }
}

declare global {
  interface Window {
    measure: typeof measure
  }
}

window.measure = measure
