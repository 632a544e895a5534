/*
 * Measures two things on a test server with 20,000 notes: how much saving slows down while the
 * search index is made, and how long evidence for a question takes beside the bare queries. A
 * local test provider answers the embedding requests. The order matters: saves are timed before
 * there is an index, then during the rebuild, and the question is asked only once nothing is left
 * to index. Server and provider are closed even when a step fails.
 */
import { join } from 'node:path'
import SqliteDatabase from 'better-sqlite3'
import { load } from 'sqlite-vec'
import { createQuestionWords } from '../server/ai/evidence/words'
import { indexFile } from '../server/ai/index/store'
import { startTestProvider } from '../server/ai/testProvider'
import { startTestServer, type TestClient } from '../server/tests/testServer'
import type { AiReliableStatus, Note } from '../src/api/records'
import type { BenchRow } from './run'

const notes = 20_000
const rounds = 30
const question = 'Where did we leave the lantern after the harbour 会议?'

const words = 'river stone garden winter letter window music harbour lantern meadow copper silver'.split(' ')
const chinese = ['会议', '议程', '路线', '设计', '旅行', '家庭', '笔记', '服务器']
const post = (body: object) => ({ method: 'POST', body })

/** What a question finds, beside the bare queries for it; and saving while the index is made. */
export async function rows(): Promise<BenchRow[]> {
  const server = await startTestServer()
  const provider = await startTestProvider()
  try {
    const user = await server.signIn()
    for (let start = 0; start < notes; start += 1000) {
      await user.ask(
        '/export/import',
        post({ notes: Array.from({ length: 1000 }, (_, index) => noteAt(start + index)) }),
      )
    }
    const { body: note } = await user.ask<Note>(
      '/notes',
      post({ title: 'Saved', content: '', contentFormat: 'markdown' }),
    )
    const alone = await savesOf(user, note)
    const settings = { ai_embedding_url: provider.url, ai_embedding_key: provider.key, ai_embedding_model: 'test' }
    await user.ask('/ai/settings', { method: 'PUT', body: settings })
    // It shares our thread, where a real one would be somewhere else and take longer.
    provider.embeddingDelay = 20
    // The first indexed note proves that the work has begun; saves timed before that could miss
    // it.
    await user.ask('/ai/embeddings/rebuild', post({}))
    await statusUntil(user, ({ indexedNotes }) => indexedNotes > 0)
    // The first run of savesOf saved 150 times, so the note that was read at version v now stands
    // at v + 150. The copy carries that number into the second run.
    const during = await savesOf(user, { ...note, version: note.version + rounds * 5 })
    provider.embeddingDelay = 0
    // With the delay gone the rest is indexed quickly. Evidence has to wait for it, or the
    // question would meet a partial index and compete with the work.
    await statusUntil(user, ({ pending, processing }) => pending + processing === 0)
    return [
      { name: 'Saving a note while the search index is made', ours: during, bare: alone, goal: 1.2, unit: 'ms' },
      await evidence(user, server.dataFolder, provider.url, provider.key),
    ]
  } finally {
    await server.close()
    await provider.close()
  }
}

/**
 * Opens the server's database file a second time and attaches the index file, so the bare queries
 * run on the very data the server searches. The vector functions come from the extension that is
 * loaded first.
 */
async function evidence(user: TestClient, folder: string, url: string, key: string): Promise<BenchRow> {
  const db = new SqliteDatabase(join(folder, 'sorna-note.db'))
  load(db)
  db.prepare('ATTACH ? AS vectors').run(join(folder, indexFile))
  // The words are chosen once, outside the clock, so the bare side does not pay for choosing them.
  const expression = createQuestionWords(db)
    .rarestWords(question)
    .map(({ matchExpression }) => matchExpression)
    .join(' OR ')
  // In SQLite a better bm25 match has a lower score, so plain ascending order puts the best first.
  // A hit in the first column weighs four times one in the second.
  const byWords = db.prepare(
    `SELECT notes.* FROM note_search
     JOIN note_search_ids ON note_search_ids.rowid = note_search.rowid JOIN notes ON notes.id = note_search_ids.noteId
     WHERE note_search MATCH ? ORDER BY bm25(note_search, 4, 1) LIMIT 24`,
  )
  // The question's vector is reduced to one bit for each number and compared by how many bits
  // differ, so the nearest come first.
  const byMeaning = db.prepare(
    `SELECT hash FROM vectors.signs ORDER BY vec_distance_hamming(vec_bit(signs), vec_quantize_binary(?)) LIMIT 400`,
  )
  const headers = { 'Content-Type': 'application/json', Authorization: `Bearer ${key}` }
  const ours: number[] = []
  const bare: number[] = []
  for (let round = 0; round < rounds; round += 1) {
    ours.push(await timeOf(async () => (await ask(user)).text()))
    // The bare side asks for the embedding over HTTP as well, so the comparison leaves that trip
    // in both times.
    bare.push(
      await timeOf(async () => {
        const body = JSON.stringify({ input: [question] })
        const answer = await fetch(`${url}/embeddings`, { method: 'POST', headers, body })
        const { data } = (await answer.json()) as { data: { embedding: number[] }[] }
        byMeaning.all(Buffer.from(new Float32Array(data[0]?.embedding ?? []).buffer))
        byWords.all(expression)
      }),
    )
  }
  db.close()
  const name = `Evidence for a question among ${notes.toLocaleString('en')} notes`
  return { name, ours: middle(ours), bare: middle(bare), goal: 1.5, unit: 'ms' }
}

/** Without a model, the answer is the evidence. */
const ask = (user: TestClient) =>
  user.fetch('/api/ai/ask', {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ question }),
  })

/**
 * Saves the same note 150 times, one after another, and gives the middle time. It counts on every
 * save raising the version by one, so round 3 of a note at version 1 sends version 4. The text
 * changes with each round too.
 */
async function savesOf(user: TestClient, { id, version }: Note): Promise<number> {
  const times: number[] = []
  for (let round = 0; round < rounds * 5; round += 1) {
    const text = `Saved ${version + round} times, ${words.join(' ')}`
    const body = { content: text, contentText: text, version: version + round }
    times.push(await timeOf(() => user.ask(`/notes/${id}`, { method: 'PUT', body })))
  }
  return middle(times)
}

/**
 * Asks for the index status until the condition holds, with half a second between tries so that
 * the asking itself takes little of the server's time.
 */
async function statusUntil(user: TestClient, isReached: (index: AiReliableStatus['index']) => boolean): Promise<void> {
  while (true) {
    const { index } = (await user.ask<AiReliableStatus>('/user-preferences/ai-reliable/status')).body
    if (isReached(index)) return
    await new Promise((resolve) => setTimeout(resolve, 500))
  }
}

function noteAt(index: number) {
  // This index is the note's, even when word is called below, where an inner index counts the 60
  // words. For note 1, steps 1, 2 and 3 give places 2, 4 and 6: garden, letter, music.
  const word = (step: number) => words[(index * step + step) % words.length]
  const text = Array.from({ length: 60 }, (_, index) => word(index + 1)).join(' ')
  // Two Chinese words stand side by side without a space, in 64 pairs that repeat. Note 10 takes
  // places 10 % 8 = 2 and 10 >> 3 = 1.
  const contentText = `${text} ${chinese[index % chinese.length]}${chinese[(index >> 3) % chinese.length]} ${text}`
  const updatedAt = '2024-01-01 00:00:00'
  return { title: `${word(5)} ${index}`, content: contentText, contentText, contentFormat: 'markdown', updatedAt }
}

async function timeOf(work: () => unknown): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

/**
 * Sorts the given array in place. Of 30 values it takes index 15, the upper of the two in the
 * middle; the cast holds because no caller passes an empty array.
 */
const middle = (values: number[]) => values.sort((a, b) => a - b)[Math.floor(values.length / 2)] as number
