/*
 * Times one saved edit of a note of about a million characters in two ways, directly on the
 * database and without HTTP. One note goes through the real saving function, its twin through a
 * short version written here that stores, indexes and records file uses. Both start alike and get
 * the same text in each round, each inside its own transaction. The notes that the text links to
 * are created first, since their ids are part of it.
 */
import { createTransaction, openDatabase } from '../server/data/db'
import { recordFileUses } from '../server/files/fileUses'
import { createNoteDocuments } from '../server/notes/documents'
import { findNote, insertNote, type StoredNote, saveText } from '../server/notes/notes'
import { indexNote } from '../server/notes/searchIndex'
import { createAccess } from '../server/rights/access'
import { createSecrets } from '../server/rights/secrets'
import { createGate } from '../server/scheduling/gate'
import { createScheduler } from '../server/scheduling/scheduler'
import { startTestServer } from '../server/tests/testServer'
import type { BenchRow } from './run'

const size = 2 ** 20
const links = 200
const rounds = 40

/** A word typed into a long note, from the version check to the disk, beside the same without history and links. */
export async function rows(): Promise<BenchRow[]> {
  const server = await startTestServer()
  const db = openDatabase(server.dataFolder)
  try {
    const transaction = createTransaction(db)
    const access = createAccess(db, createSecrets(server.dataFolder))
    const documents = createNoteDocuments({ db, access, transaction, gate: createGate(), scheduler: createScheduler() })
    const notes = { db, access, documents }
    const user = { id: db.prepare('SELECT id FROM users').pluck().get() as string }
    const create = () =>
      insertNote(notes, user, { userId: user.id, workspaceId: null, parent: null, contentFormat: 'markdown' }).id
    const targets = transaction(() => Array.from({ length: links }, create))
    const [noteId, twinId] = transaction(() => [create(), create()] as const)

    const store = db.prepare(
      'UPDATE notes SET content = @content, contentText = @contentText, version = @version WHERE id = @id',
    )
    // The note is read afresh for each save, so the version handed on is the one now stored, and
    // the reading counts in the time as it does for the twin.
    const save = (text: string) => {
      const note = findNote(db, noteId) as StoredNote
      saveText(notes, user, note, { content: text, contentText: text }, note.version)
    }
    const saveBare = (text: string) => {
      const note = findNote(db, twinId) as StoredNote
      if (note.content === text) return
      // The old text has to be taken before Object.assign overwrites it, since the file uses are
      // worked out from before and after.
      const before = note.content
      Object.assign(note, { content: text, contentText: text, version: note.version + 1 })
      store.run(note)
      indexNote(db, note)
      recordFileUses(notes, user, 'noteId', note.id, { before, after: text })
    }

    let text = longText(targets)
    const ours: number[] = []
    const bare: number[] = []
    for (let round = 0; round < rounds; round += 1) {
      // Five characters go in at the same place each round, so after 40 rounds the text has grown
      // by just 200 and the rounds stay comparable.
      text = `${text.slice(0, size / 2)}word ${text.slice(size / 2)}`
      // The transaction is inside the timed work, so finishing it counts on both sides.
      const steps = [
        () => ours.push(timeOf(() => transaction(() => save(text)))),
        () => bare.push(timeOf(() => transaction(() => saveBare(text)))),
      ]
      // The database tidies up after every few writes, and neither should always pay for it.
      for (const step of round % 2 ? steps.reverse() : steps) step()
    }
    const name = 'Saving 1 MB of text with history and links, beside the same without'
    return [{ name, ours: middle(ours), bare: middle(bare), goal: 1.25, unit: 'ms' }]
  } finally {
    db.close()
    await server.close()
  }
}

function longText(targets: readonly string[]): string {
  const paragraphs: string[] = []
  // The step runs after the body, so it adds the length of the paragraph just pushed. The loop
  // stops once the sum reaches 2 ** 20, which makes the text at least that long.
  for (let length = 0; length < size; length += paragraphs.at(-1)?.length ?? 0) {
    const index = paragraphs.length
    // Each 25th paragraph holds a link, and the targets come round again: paragraph 25 links to
    // target 1, paragraph 5000 to 200 % 200, so target 0.
    const topic = index % 25 ? 'the weather' : `[another note](note:${targets[(index / 25) % links]})`
    paragraphs.push(`Paragraph ${index} has some words about ${topic}, and a few more.\n\n`)
  }
  return paragraphs.join('')
}

/**
 * Takes work that is done when it returns; a promise would not be waited for.
 */
function timeOf(work: () => unknown): number {
  const start = performance.now()
  work()
  return performance.now() - start
}

const middle = (values: number[]) => values.sort((a, b) => a - b)[Math.floor(values.length / 2)] as number
