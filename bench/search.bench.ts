/*
 * Times full searches over HTTP against the bare query on the same database file. It imports the
 * notes in batches, waits until the index holds them all, and then asks both sides the same two
 * questions, one in English and one in Chinese. The bare side opens the file for itself,
 * read-only, and uses the server's own functions to turn a query into a match expression, so both
 * look for the same thing.
 */
import { Agent, get } from 'node:http'
import { join } from 'node:path'
import SqliteDatabase from 'better-sqlite3'
import { matchExpression, queryTerms } from '../server/notes/searchText'
import { startTestServer } from '../server/tests/testServer'
import type { BenchRow } from './run'

const noteCount = 20_000
const rounds = 30

const words = 'river stone garden winter letter window music harbour lantern meadow copper silver'.split(' ')
const chinese = ['会议', '议程', '路线', '设计', '旅行', '家庭', '笔记', '服务器']

/**
 * Searches through the server, from request to the answer's last byte, beside the database finding the same notes. A
 * browser unpacks and reads such an answer in a quarter of a millisecond, Node's own client in five.
 */
export async function rows(): Promise<BenchRow[]> {
  const server = await startTestServer()
  try {
    const user = await server.signIn()
    for (let start = 0; start < noteCount; start += 1000) {
      const notes = Array.from({ length: 1000 }, (_, index) => noteAt(start + index))
      await user.ask('/export/import', { method: 'POST', body: { notes } })
    }
    const db = new SqliteDatabase(join(server.dataFolder, 'sorna-note.db'), { readonly: true })
    // The server indexes them by and by.
    const indexed = db.prepare('SELECT COUNT(*) FROM note_search_ids').pluck()
    // Timing may begin only when all notes are indexed, or both sides would search a smaller and
    // still changing index.
    while ((indexed.get() as number) < noteCount) await new Promise((resolve) => setTimeout(resolve, 100))
    // A match in the first indexed column weighs eight times one in the second. In FTS5 better
    // matches have lower bm25 values, so ascending order puts the best first.
    const plain = db.prepare(
      `SELECT notes.* FROM note_search
       JOIN note_search_ids ON note_search_ids.rowid = note_search.rowid JOIN notes ON notes.id = note_search_ids.noteId
       WHERE note_search MATCH ? ORDER BY bm25(note_search, 8, 1) LIMIT 200`,
    )
    // Connections are kept and used again, so that later searches do not pay for opening one.
    const agent = new Agent({ keepAlive: true })
    const headers = { Authorization: `Bearer ${user.token}`, 'Accept-Encoding': 'gzip' }
    const search = (query: string) =>
      new Promise((resolve, reject) => {
        const address = `${server.url}/api/search?q=${encodeURIComponent(query)}`
        const request = get(address, { agent, headers }, (answer) => {
          if (answer.statusCode !== 200) reject(new Error(`Searching: ${answer.statusCode}`))
          // The body is thrown away still packed, but it has to be drained: without resume the end
          // event would not come.
          answer.resume().once('end', resolve)
        })
        request.once('error', reject)
      })
    const result: BenchRow[] = []
    for (const query of ['harbour lantern', '会议']) {
      const expression = matchExpression(queryTerms(query))
      const ours: number[] = []
      const bare: number[] = []
      for (let round = 0; round < rounds; round += 1) {
        ours.push(await timeOf(() => search(query)))
        bare.push(await timeOf(() => plain.all(expression)))
      }
      const name = `Searching ${noteCount.toLocaleString('en')} notes for "${query}"`
      result.push({ name, ours: middle(ours), bare: middle(bare), goal: 1.3, unit: 'ms' })
    }
    // Drops the kept connections before the server is asked to close.
    agent.destroy()
    db.close()
    return result
  } finally {
    await server.close()
  }
}

function noteAt(index: number) {
  // The inner index in the next line is only the step, while this function uses the note's own.
  // For note 0 the steps 1, 2, 3 give stone, garden, winter; for note 11 each step lands on river.
  // Only notes whose index + 1 shares no factor with 12 contain harbour, and those have all twelve
  // words: a third of the notes.
  const word = (step: number) => words[(index * step + step) % words.length]
  const text = Array.from({ length: 60 }, (_, index) => word(index + 1)).join(' ')
  // Two Chinese words stand together, and the pairs repeat after 64 notes. Note 10 gets words 2
  // and 1. The searched 会议 is in 15 of each 64.
  const contentText = `${text} ${chinese[index % chinese.length]}${chinese[(index >> 3) % chinese.length]} ${text}`
  return { title: `${word(5)} ${index}`, content: contentText, contentText, contentFormat: 'markdown' }
}

async function timeOf(work: () => unknown): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

const middle = (values: number[]) => values.sort((a, b) => a - b)[Math.floor(values.length / 2)] as number
