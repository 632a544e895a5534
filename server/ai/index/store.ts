import { closeSync, openSync } from 'node:fs'
import { join } from 'node:path'
import SqliteDatabase from 'better-sqlite3'
import { load } from 'sqlite-vec'
import type { Database } from '../../types'
import type { Piece } from './pieces'

/*
 * The vectors of all notes, in a database of their own. Its tables:
 *   models    endpoints with their models
 *   followed  the indexed spaces, and the model of each
 *   known     the indexed version of each note, or '' if it has to be indexed again
 *   refused   versions that the provider has rejected, with the reason
 *   signs     one bit for each number of a vector, for a fast first comparison
 *   vectors   the vector of each piece of a note
 * The application's database is attached as `application`, to apply the user's rights. Never write to it here.
 */

export interface Model {
  id: number
  address: string
  dimension: number
  lastIndexedAt: string | null
}

interface FoundPiece {
  noteId: string
  hash: string
  distance: number
}

/** A separate file that isn't part of backups, because vectors can be recreated. */
export const indexFile = 'search-vectors.db'

const tables = `
  CREATE TABLE IF NOT EXISTS models (
    id INTEGER PRIMARY KEY,
    address TEXT NOT NULL UNIQUE,
    dimension INTEGER NOT NULL DEFAULT 0,
    lastIndexedAt TEXT
  );
  CREATE TABLE IF NOT EXISTS followed (
    userId TEXT NOT NULL,
    workspaceId TEXT NOT NULL,
    modelId INTEGER NOT NULL,
    PRIMARY KEY (userId, workspaceId)
  ) WITHOUT ROWID;
  CREATE TABLE IF NOT EXISTS known (
    modelId INTEGER NOT NULL,
    noteId TEXT NOT NULL,
    version TEXT NOT NULL,
    refusals INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (modelId, noteId)
  ) WITHOUT ROWID;
  CREATE TABLE IF NOT EXISTS refused (
    modelId INTEGER NOT NULL,
    noteId TEXT NOT NULL,
    version TEXT NOT NULL,
    en TEXT NOT NULL,
    zh TEXT NOT NULL,
    PRIMARY KEY (modelId, noteId)
  ) WITHOUT ROWID;
  CREATE TABLE IF NOT EXISTS signs (
    modelId INTEGER NOT NULL,
    noteId TEXT NOT NULL,
    hash TEXT NOT NULL,
    signs BLOB NOT NULL,
    PRIMARY KEY (modelId, noteId, hash)
  ) WITHOUT ROWID;
  CREATE TABLE IF NOT EXISTS vectors (
    modelId INTEGER NOT NULL,
    noteId TEXT NOT NULL,
    hash TEXT NOT NULL,
    vector BLOB NOT NULL,
    PRIMARY KEY (modelId, noteId, hash)
  );
`

/** Only the best matches by signs are compared exactly. */
const maxCompared = 400
const maxFound = 60
const hammingDistance = 'vec_distance_hamming(vec_bit(signs.signs), vec_quantize_binary(@vector))'

export function openVectorStore(folder: string) {
  const path = join(folder, indexFile)
  closeSync(openSync(path, 'a', 0o600))
  const db: Database = new SqliteDatabase(path)
  load(db)
  db.pragma('journal_mode = WAL')
  db.pragma('synchronous = NORMAL')
  db.pragma('busy_timeout = 5000')
  db.exec(tables)
  db.prepare('ATTACH ? AS application').run(join(folder, 'sorna-note.db'))

  const findModel = db.prepare('SELECT * FROM models WHERE address = ?')
  const readHashes = db.prepare('SELECT hash FROM vectors WHERE modelId = ? AND noteId = ?').pluck()
  const insertVector = db.prepare('INSERT OR REPLACE INTO vectors (modelId, noteId, hash, vector) VALUES (?, ?, ?, ?)')
  const insertSigns = db.prepare(
    'INSERT OR REPLACE INTO signs (modelId, noteId, hash, signs) VALUES (?, ?, ?, vec_quantize_binary(?))',
  )
  const tablesOfNotes = ['known', 'refused', 'signs', 'vectors'] as const

  const getModel = (address: string) => findModel.get(address) as Model | undefined

  function getOrCreateModel(address: string): Model {
    db.prepare('INSERT OR IGNORE INTO models (address) VALUES (?)').run(address)
    return getModel(address) as Model
  }

  function hashesOf(modelId: number, noteId: string): ReadonlySet<string> {
    return new Set(readHashes.all(modelId, noteId) as string[])
  }

  /** Stores a note's pieces, and `vectors` of the new ones. An immediate transaction would also lock the notes. */
  const storePieces = db.transaction(
    (
      model: Model,
      noteId: string,
      version: string,
      pieces: readonly Piece[],
      vectors: ReadonlyMap<string, readonly number[]>,
    ) => {
      const dimension = vectors.values().next().value?.length ?? model.dimension
      // The provider has replaced the model, so old and new vectors can't be compared.
      if (model.dimension && dimension !== model.dimension) clearModel(model.id)
      const hashes = JSON.stringify(pieces.map(({ hash }) => hash))
      for (const table of ['signs', 'vectors']) {
        db.prepare(
          `DELETE FROM ${table} WHERE modelId = ? AND noteId = ? AND hash NOT IN (SELECT value FROM json_each(?))`,
        ).run(model.id, noteId, hashes)
      }
      for (const [hash, numbers] of vectors) {
        const vector = toPaddedBytes(numbers)
        insertVector.run(model.id, noteId, hash, vector)
        insertSigns.run(model.id, noteId, hash, vector)
      }
      db.prepare('INSERT OR REPLACE INTO known (modelId, noteId, version) VALUES (?, ?, ?)').run(
        model.id,
        noteId,
        version,
      )
      db.prepare('UPDATE models SET dimension = ?, lastIndexedAt = ? WHERE id = ?').run(
        dimension,
        new Date().toISOString(),
        model.id,
      )
    },
  )

  function forgetNotes(noteIds: readonly string[]): void {
    for (const table of tablesOfNotes) {
      db.prepare(`DELETE FROM ${table} WHERE noteId IN (SELECT value FROM json_each(?))`).run(JSON.stringify(noteIds))
    }
  }

  function clearModel(modelId: number): void {
    for (const table of tablesOfNotes) db.prepare(`DELETE FROM ${table} WHERE modelId = ?`).run(modelId)
  }

  function forgetModel(modelId: number): void {
    clearModel(modelId)
    db.prepare('DELETE FROM models WHERE id = ?').run(modelId)
  }

  /** The SQL condition `notes` is slower than comparing vectors, so it is first applied only to the best matches. */
  function findNearest(
    model: Model,
    numbers: readonly number[],
    notes: { where: string; values: readonly string[] },
  ): FoundPiece[] {
    if (numbers.length !== model.dimension) return []
    const params = { modelId: model.id, vector: toPaddedBytes(numbers) }
    function compare(candidates: string): FoundPiece[] {
      return db
        .prepare(
          `SELECT best.noteId, best.hash, vec_distance_cosine(vectors.vector, @vector) AS distance
           FROM (${candidates} LIMIT ${maxCompared}) AS best CROSS JOIN vectors
             ON vectors.modelId = @modelId AND vectors.noteId = best.noteId AND vectors.hash = best.hash
           ORDER BY distance LIMIT ${maxFound}`,
        )
        .all(params, ...notes.values) as FoundPiece[]
    }
    const found = compare(
      `SELECT best.noteId, best.hash FROM (
         SELECT noteId, hash FROM signs WHERE modelId = @modelId ORDER BY ${hammingDistance} LIMIT ${maxCompared * 4}
       ) AS best CROSS JOIN notes ON notes.id = best.noteId AND ${notes.where}`,
    )
    if (found.length === maxFound) return found
    // Most of the best matches were excluded by the condition.
    return compare(
      `SELECT signs.noteId, signs.hash FROM signs CROSS JOIN notes ON notes.id = signs.noteId
       WHERE signs.modelId = @modelId AND ${notes.where} ORDER BY ${hammingDistance}`,
    )
  }

  return { db, getModel, getOrCreateModel, hashesOf, storePieces, forgetNotes, forgetModel, findNearest }
}

/** Pads the vector with zeros, because signs are packed into bytes. This doesn't change distances. */
function toPaddedBytes(numbers: readonly number[]): Buffer {
  const vector = new Float32Array(Math.ceil(numbers.length / 8) * 8)
  vector.set(numbers)
  return Buffer.from(vector.buffer)
}
