/*
 * Keeps an index of note vectors up to date in a worker thread and answers questions about it. A
 * timer looks for outdated notes, and each followed space runs through a loop that picks due
 * notes, cuts them into pieces, has the missing pieces embedded and stores the vectors. Progress
 * lives in two places: the `known` and `refused` tables record which version of a note was
 * handled, while `stateByModel` holds the busy flag and retry delay of each model in memory.
 * Messages from the parent thread go to `handlers`, which can restart this loop, search the
 * vectors, report progress or shut everything down.
 */
import { parentPort, workerData } from 'node:worker_threads'
import type { TitleOfNote } from '@/content/autoTitleLinks'
import { noteLinkLabel } from '@/content/noteLink'
import { messageOf } from '@/lib/errors'
import { HttpError, type LocalizedText } from '../../httpError'
import { titlesFor } from '../../notes/linkTitles'
import type { IndexedText } from '../../notes/searchIndex'
import { serverTimestamp } from '../../notes/time'
import { createAccess } from '../../rights/access'
import { createSecrets } from '../../rights/secrets'
import { createLruCache } from '../../scheduling/lruCache'
import type { Space } from '../../types'
import { createConfiguration, type Endpoint } from '../configuration'
import { fillPlaceholders, textForModels } from '../noteText'
import { embedTexts } from '../provider'
import type { IndexAnswer, IndexRequest, IndexRequests, IndexStatus, SimilarNote } from './messages'
import { type Piece, splitIntoPieces } from './pieces'
import { getMaxRelatedDistance, measureUnrelatedDistance, unrelatedTexts } from './relatedDistance'
import { type Model, openVectorStore } from './store'

/* Updates the vectors in a worker thread. Finds outdated ones by note version, so saving notes needs no extra work. */

interface IndexingState {
  /**
   * Set while one `indexSpace` loop works for this model, so that a second one can't embed the
   * same notes.
   */
  isBusy: boolean
  processing: number
  failures: number
  /**
   * Time in milliseconds before which `indexSpace` returns immediately; 0 means no wait.
   */
  waitsUntil: number
  problem: LocalizedText | null
}

const { folder } = workerData as { folder: string }
const store = openVectorStore(folder)
/** The tables of the index, which `store.ts` describes, and those of the notes. */
const { db } = store
const secrets = createSecrets(folder)
const access = createAccess(db, secrets)
const configuration = createConfiguration(db, secrets)
/**
 * Passed to every embedding request, so that `close` can cancel one that is still running.
 */
const closing = new AbortController()
const checkInterval = 2000
/** Milliseconds that a note has to be unchanged before it is indexed. Notes dated in the future don't wait. */
const quietPeriod = 60_000
const indexInterval = 15_000
/** Maximum number of texts per request for some providers. */
const maxTexts = 10
const maxRefusals = 3
const minRetryDelay = 30_000
const maxRetryDelay = 10 * 60_000
const maxQuestionLength = 10_000
const maxSimilarNotes = 24
const stateByModel = new Map<number, IndexingState>()
/** SQL. Includes the date, because after restoring a backup, a different text may get the same version number. */
const version = "notes.version || ' ' || notes.updatedAt"

/**
 * `IS NOT` also holds when the joined `known` row is absent and its version is NULL, so notes that
 * were never indexed count as missing. The markers '' and 'refused' have no space and so can't
 * equal a real version, which keeps such notes missing too.
 */
const missingCondition = `known.version IS NOT ${version}`
/** Rejected notes are retried after their text has changed. */
const rejectedCondition = `(known.refusals >= ${maxRefusals} AND EXISTS (
  SELECT 1 FROM refused
  WHERE refused.modelId = known.modelId AND refused.noteId = known.noteId AND refused.version = ${version}))`
/**
 * For a note without a `known` row, the `EXISTS` part is false rather than NULL, so `NOT` gives
 * true and the note stays due.
 */
const dueCondition = `${missingCondition} AND NOT ${rejectedCondition} AND (notes.updatedAt <= @quiet OR notes.updatedAt > @now)`

/**
 * SQLite changes `data_version` when another connection commits, not for writes made through this
 * one. The initial `undefined` makes the first check clean up in any case.
 */
let lastDataVersion: unknown
let lastIndexRun = 0
const unrelatedVectors = createLruCache<number[][]>(20)

/**
 * The same model name at another URL counts as a different model with its own vectors.
 */
const modelAddressOf = (endpoint: Endpoint, model: string) => `${model} ${endpoint.url}`

/**
 * The cleanup runs on any call that sees a new data version, every two seconds at the earliest by
 * timer. Indexing waits for `indexInterval` unless the call is forced.
 */
function checkForChanges(isForced = false): void {
  const dataVersion = db.pragma('application.data_version', { simple: true })
  if (dataVersion !== lastDataVersion) {
    lastDataVersion = dataVersion
    removeDeletedNotes()
  }
  if (!isForced && Date.now() - lastIndexRun < indexInterval) return
  lastIndexRun = Date.now()
  // The calls aren't awaited, so different models are indexed side by side. If two spaces share a
  // model and the first has notes to embed, the second finds it busy and gets its turn in a later
  // run.
  for (const space of getIndexedSpaces()) void indexSpace(space)
}

/** Removes deleted and locked notes from the index. */
function removeDeletedNotes(): void {
  // The left join keeps `known` rows whose note is gone, which then show up with a NULL
  // `notes.id`. The folder list is passed as one JSON value, so the statement needs a single
  // placeholder for any number of folders.
  const deleted = db
    .prepare(
      `SELECT DISTINCT known.noteId FROM known LEFT JOIN notes ON notes.id = known.noteId
       WHERE notes.id IS NULL OR notes.isTrashed = 1 OR notes.notebookId IN (SELECT value FROM json_each(?))`,
    )
    .pluck()
    .all(JSON.stringify([...access.lockedFolders()])) as string[]
  if (deleted.length > 0) store.forgetNotes(deleted)
  const { changes } = db.prepare('DELETE FROM followed WHERE userId NOT IN (SELECT id FROM users)').run()
  if (changes > 0) removeUnusedModels()
}

/**
 * Models can be shared: the vectors are dropped only when no space follows the model any more.
 */
function removeUnusedModels(): void {
  const unused = db.prepare('SELECT id FROM models WHERE id NOT IN (SELECT modelId FROM followed)').pluck().all()
  for (const modelId of unused as number[]) store.forgetModel(modelId)
}

interface IndexedSpace extends Space {
  modelId: number
}

function getIndexedSpaces(): IndexedSpace[] {
  const rows = db.prepare('SELECT userId, workspaceId, modelId FROM followed').all() as (IndexedSpace & {
    workspaceId: string
  })[]
  // The table holds '' for a missing workspace, as `rebuild` writes it. It is turned back into
  // null here because the handlers compare it with `===` to the id in the request.
  return rows.map((row) => ({ ...row, workspaceId: row.workspaceId || null }))
}

/** Indexes outdated notes in small batches until the provider returns an error. */
async function indexSpace(space: IndexedSpace): Promise<void> {
  const state = getState(space.modelId)
  if (state.isBusy || state.waitsUntil > Date.now()) return
  state.isBusy = true
  try {
    while (!closing.signal.aborted) {
      // Settings, rights and passwords may have changed since the last batch.
      const current = findModel(space.userId)
      // Ends the loop if the user now has another model, or none. The notes of the new model need
      // a `followed` row of their own.
      if (current?.model?.id !== space.modelId) return
      // The loop ends because handled notes stop being due: stored ones get their current version,
      // and rejected ones drop out after `maxRefusals` attempts.
      const due = findDueNotes(space, maxTexts)
      if (due.length === 0) return
      state.processing = due.length
      const titleOf = titlesFor({ db, access }, { id: space.userId }, access.lockedFolders(), noteLinkLabel)
      await embedNotes({ ...current, model: current.model, titleOf }, due)
      Object.assign(state, { failures: 0, waitsUntil: 0, problem: null })
    }
  } catch (error) {
    // An aborted request is part of closing, not a failure. The database may be closed by now, so
    // nothing may query it here.
    if (closing.signal.aborted) return
    if (!(error instanceof HttpError)) console.error('The search index:', error)
    state.failures += 1
    // The wait doubles with each failure in a row: 30, 60, 120, 240 and 480 seconds, then 600
    // because of the maximum.
    state.waitsUntil = Date.now() + Math.min(maxRetryDelay, minRetryDelay * 2 ** (state.failures - 1))
    state.problem = error instanceof HttpError ? error.text : null
  } finally {
    state.isBusy = false
    state.processing = 0
  }
}

interface DueNote extends IndexedText {
  id: string
  title: string
  version: string
}

function findDueNotes(space: IndexedSpace, limit: number): DueNote[] {
  const { where, values } = createNoteFilter(space)
  // Newest notes come first, so recent edits become searchable before a long backlog is done.
  return db
    .prepare(
      `SELECT notes.id, notes.title, ${version} AS version, notes.content, notes.contentText, notes.contentFormat
       FROM notes LEFT JOIN known ON known.modelId = @modelId AND known.noteId = notes.id
       WHERE ${where} AND ${dueCondition} ORDER BY notes.updatedAt DESC LIMIT ${limit}`,
    )
    .all({ modelId: space.modelId, ...timeLimits() }, ...values) as DueNote[]
}

/** The notes that may be sent to the provider: without trashed and locked ones. */
function createNoteFilter({ userId, workspaceId }: Space): { where: string; values: string[] } {
  const { where, values } = access.rowFilter({ id: userId }, { userId, workspaceId }, 'read', {
    locked: access.lockedFolders(),
  })
  return { where: `${where} AND notes.isTrashed = 0`, values }
}

function timeLimits(): { quiet: string; now: string } {
  const now = Date.now()
  // A note saved at 12:00:00 isn't due at 12:00:30, when `quiet` is 11:59:30, but is at 12:01:00.
  // The five extra seconds make a date slightly ahead of this clock wait like a current one. SQL
  // compares these values directly, so they need the same format as `notes.updatedAt`.
  return { quiet: serverTimestamp(new Date(now - quietPeriod)), now: serverTimestamp(new Date(now + 5000)) }
}

/**
 * Distinguishes two cases: `undefined` if no embedding model is configured, and a result without
 * `model` if one is configured but the store has no entry for it yet. `search` reports a stale
 * index only in the second.
 */
function findModel(userId: string): { endpoint: Endpoint; modelName: string; model: Model | undefined } | undefined {
  const found = configuration.embeddingModel(userId)
  if (!found) return undefined
  const { endpoint, model: modelName } = found
  return { endpoint, modelName, model: store.getModel(modelAddressOf(endpoint, modelName)) }
}

function getState(modelId: number): IndexingState {
  const state = stateByModel.get(modelId) ?? {
    isBusy: false,
    processing: 0,
    failures: 0,
    waitsUntil: 0,
    problem: null,
  }
  stateByModel.set(modelId, state)
  return state
}

interface EmbeddingContext {
  endpoint: Endpoint
  modelName: string
  model: Model
  titleOf: TitleOfNote
}

async function embedNotes(current: EmbeddingContext, notes: readonly DueNote[]): Promise<void> {
  const { model } = current
  // Only pieces whose hash isn't stored are embedded, so a small edit to a long note costs few
  // texts. The map drops repeated pieces within a note. A rebuild ignores the stored hashes and
  // embeds everything again.
  const planned = notes.map((note) => {
    const pieces = splitIntoPieces(note.title, textForModels(note))
    const isRebuild = isMarkedForRebuild(model.id, note.id)
    const saved = isRebuild ? new Set<string>() : store.hashesOf(model.id, note.id)
    return {
      note,
      pieces,
      missing: [...new Map(pieces.map((piece) => [piece.hash, piece])).values()].filter(({ hash }) => !saved.has(hash)),
    }
  })
  let batch: typeof planned = []
  let texts = 0
  for (const plan of planned) {
    // Fills requests without splitting a note between batches: with 4, 5 and 3 missing texts, the
    // first two notes go together and the third starts a new batch, as 12 would exceed 10. `texts
    // > 0` avoids sending an empty batch before a note that is too long by itself.
    if (texts > 0 && texts + plan.missing.length > maxTexts) {
      await embedPlans(current, batch)
      batch = []
      texts = 0
    }
    // Notes without missing pieces are added as well, because their new version still has to be
    // stored.
    batch.push(plan)
    texts += plan.missing.length
  }
  await embedPlans(current, batch)
}

/**
 * `rebuild` sets the version to '' to mark notes whose vectors must be replaced.
 */
function isMarkedForRebuild(modelId: number, noteId: string): boolean {
  return db.prepare('SELECT version FROM known WHERE modelId = ? AND noteId = ?').pluck().get(modelId, noteId) === ''
}

interface Plan {
  note: DueNote
  pieces: Piece[]
  missing: Piece[]
}

async function embedPlans(current: EmbeddingContext, plans: readonly Plan[]): Promise<void> {
  const { endpoint, modelName, model, titleOf } = current
  const missing = plans.flatMap((plan) => plan.missing.map((piece) => ({ title: plan.note.title, ...piece })))
  const vectors = new Map<string, number[]>()
  try {
    // A single long note can exceed the limit: 23 texts are sent as 10, 10 and 3.
    for (let from = 0; from < missing.length; from += maxTexts) {
      const part = missing.slice(from, from + maxTexts)
      // An untitled, empty piece becomes a space, so no empty string is sent.
      const texts = part.map(({ title, text }) => `${title}\n${fillPlaceholders(text, titleOf)}`.trim() || ' ')
      const found = await embedTexts(endpoint, modelName, texts, closing.signal)
      for (const [index, { hash }] of part.entries()) vectors.set(hash, found[index] ?? [])
    }
  } catch (error) {
    // Other errors, such as a lost connection, go up to `indexSpace`, which waits and retries.
    if (!isTextRejection(error)) throw error
    // Sends the notes one by one to find the rejected one.
    if (plans.length > 1) for (const plan of plans) await embedPlans(current, [plan])
    else if (plans[0]) recordRejection(model.id, plans[0].note, error.text)
    // Nothing may be stored here: the calls for single notes have already stored their own vectors
    // or recorded a rejection.
    return
  }
  for (const { note, pieces, missing: ownPieces } of plans) {
    const noteVectors = new Map(ownPieces.map(({ hash }) => [hash, vectors.get(hash) ?? []]))
    // Reads the model again for each note, as the copy in `current` dates from before the
    // requests.
    store.storePieces(store.getModel(model.address) ?? model, note.id, note.version, pieces, noteVectors)
  }
}

/** Whether the provider has rejected the texts themselves. */
function isTextRejection(error: unknown): error is HttpError {
  return error instanceof HttpError && [400, 413, 422].includes(Number(error.details.upstreamStatus))
}

function recordRejection(modelId: number, note: DueNote, { en, zh }: LocalizedText): void {
  // Must be read before the `refused` row is replaced below, or every rejection would seem to
  // concern the same version.
  const before = db.prepare('SELECT version FROM refused WHERE modelId = ? AND noteId = ?').pluck()
  const isSameVersion = before.get(modelId, note.id) === note.version
  // Counts rejections of one version and starts again at 1 after an edit. An existing row keeps
  // its version, which differs from the current one, so the note remains missing.
  db.prepare(
    `INSERT INTO known (modelId, noteId, version, refusals) VALUES (?, ?, 'refused', 1)
     ON CONFLICT (modelId, noteId) DO UPDATE SET refusals = ${isSameVersion ? 'refusals + 1' : '1'}`,
  ).run(modelId, note.id)
  db.prepare('INSERT OR REPLACE INTO refused (modelId, noteId, version, en, zh) VALUES (?, ?, ?, ?, ?)').run(
    modelId,
    note.id,
    note.version,
    en,
    zh,
  )
}

/** Returns the vector of a question and its distance to unrelated texts. */
async function embedQuestion(
  endpoint: Endpoint,
  modelName: string,
  question: string,
): Promise<{ vector: number[]; distanceToUnrelated: number }> {
  const key = `${endpoint.url} ${modelName}`
  const cachedVectors = unrelatedVectors.get(key)
  // The first question for a model also embeds the unrelated texts; later ones reuse those vectors
  // and send one text.
  const texts = cachedVectors ? [question] : [question, ...unrelatedTexts]
  const [vector = [], ...others] = await embedTexts(endpoint, modelName, texts, closing.signal)
  // The provider may have replaced the model behind the name.
  const isUsable = !cachedVectors || cachedVectors[0]?.length === vector.length
  // Vectors of different lengths can't be compared, so the outdated ones are dropped and the next
  // question fetches new ones. Until then, 1 serves as the distance.
  if (!cachedVectors) unrelatedVectors.set(key, others)
  else if (!isUsable) unrelatedVectors.forget(key)
  return { vector, distanceToUnrelated: isUsable ? measureUnrelatedDistance(vector, cachedVectors ?? others) : 1 }
}

/** Whether the index lacks the current version of some notes. */
function hasOutdatedNotes(modelId: number, { where, values }: IndexRequests['search']['params']['notes']): boolean {
  // Unlike `dueCondition`, this also counts notes that are still in their quiet period or were
  // rejected. `COALESCE` keeps notes without a notebook, since NULL NOT IN a filled list isn't
  // true.
  return !!db
    .prepare(
      `SELECT 1 FROM notes LEFT JOIN known ON known.modelId = @modelId AND known.noteId = notes.id
       WHERE ${missingCondition} AND ${where}
         AND COALESCE(notes.notebookId, '') NOT IN (SELECT value FROM json_each(@closed)) LIMIT 1`,
    )
    .get({ modelId, closed: JSON.stringify([...access.lockedFolders()]) }, ...values)
}

/**
 * Compares versions so that a reason for an earlier text of a note isn't shown.
 */
function findRejectionReason(modelId: number, where: string, values: readonly string[]): LocalizedText | null {
  const message = db
    .prepare(
      `SELECT refused.en, refused.zh FROM refused JOIN notes ON notes.id = refused.noteId
       WHERE refused.modelId = @modelId AND refused.version = ${version} AND ${where} LIMIT 1`,
    )
    .get({ modelId }, ...values) as LocalizedText | undefined
  return message ?? null
}

const handlers: { [Name in keyof IndexRequests]: (params: IndexRequests[Name]['params']) => unknown } = {
  rebuild({ userId, workspaceId }) {
    const found = configuration.embeddingModel(userId)
    if (!found) return null
    const model = store.getOrCreateModel(modelAddressOf(found.endpoint, found.model))
    // Has to be determined before the insert below, after which it would be true in every case.
    const isAlreadyIndexed = getIndexedSpaces().some(
      (one) => one.userId === userId && one.workspaceId === workspaceId && one.modelId === model.id,
    )
    db.prepare('INSERT OR REPLACE INTO followed (userId, workspaceId, modelId) VALUES (?, ?, ?)').run(
      userId,
      workspaceId ?? '',
      model.id,
    )
    // Resetting `refusals` gives rejected notes new attempts. Versions are cleared only if this
    // space already used the model; otherwise notes indexed through another space would be
    // embedded again needlessly.
    const { where, values } = createNoteFilter({ userId, workspaceId })
    // Vectors of the same model are reused. A rebuild replaces them one by one, so that the search keeps working.
    db.prepare(
      `UPDATE known SET refusals = 0${isAlreadyIndexed ? ", version = ''" : ''}
       WHERE modelId = @modelId AND noteId IN (SELECT id FROM notes WHERE ${where})`,
    ).run({ modelId: model.id }, ...values)
    // Runs after the insert, or it would remove a newly created model that nothing follows yet.
    removeUnusedModels()
    // Leaves `isBusy` alone, because a running loop would otherwise get a second one beside it.
    Object.assign(getState(model.id), { failures: 0, waitsUntil: 0, problem: null })
    checkForChanges(true)
    return null
  },

  async search({ userId, question, notes }) {
    const current = findModel(userId)
    if (!current?.model?.dimension) return { similarNotes: [], isStale: current !== undefined }
    const { endpoint, modelName, model } = current
    const text = question.slice(0, maxQuestionLength)
    const { vector, distanceToUnrelated } = await embedQuestion(endpoint, modelName, text)
    // The code below relies on ascending distances: the first result sets the limit, and the loop
    // stops at the first one beyond it.
    const found = store.findNearest(model, vector, notes)
    const limit = found[0] ? getMaxRelatedDistance(found[0].distance, distanceToUnrelated) : 0
    // A map keeps the order of insertion, so notes are ranked by their best piece. Pieces at 0.30
    // (A), 0.32 (B) and 0.35 (A) give A with two hashes, then B.
    const near = new Map<string, SimilarNote>()
    for (const { noteId, hash, distance } of found) {
      if (distance > limit) break
      const note = near.get(noteId) ?? { noteId, hashes: [] }
      note.hashes.push(hash)
      near.set(noteId, note)
    }
    return { similarNotes: [...near.values()].slice(0, maxSimilarNotes), isStale: hasOutdatedNotes(model.id, notes) }
  },

  status({ userId, workspaceId }): IndexStatus {
    const { where, values } = createNoteFilter({ userId, workspaceId })
    const model = findModel(userId)?.model
    const modelId = model?.id ?? 0
    const isFollowed = getIndexedSpaces().some(
      (one) => one.userId === userId && one.workspaceId === workspaceId && one.modelId === modelId,
    )
    // The conditions yield 0 or 1, so `SUM` counts the matching notes. Without any notes it is
    // NULL, hence `COALESCE`.
    const counts = db
      .prepare(
        `SELECT COUNT(*) AS total, COALESCE(SUM(known.version IS ${version}), 0) AS indexed,
           COALESCE(SUM(${missingCondition} AND ${rejectedCondition}), 0) AS failed,
           COALESCE(SUM(${dueCondition}), 0) AS due
         FROM notes LEFT JOIN known ON known.modelId = @modelId AND known.noteId = notes.id WHERE ${where}`,
      )
      .get({ modelId, ...timeLimits() }, ...values) as {
      total: number
      indexed: number
      failed: number
      due: number
    }
    const { processing, problem } = getState(modelId)
    // Without a `followed` row, no loop will pick up these notes, so they aren't reported as
    // pending.
    const due = isFollowed ? counts.due : 0
    // `processing` belongs to the model and may include notes of another space, so it is limited
    // to `due`. With 30 due and 10 in progress, 20 are pending; with 4 due, it shows 4 and 0.
    return {
      dimension: model?.dimension ?? 0,
      total: counts.total,
      indexed: counts.indexed,
      failed: counts.failed,
      processing: Math.min(processing, due),
      pending: Math.max(0, due - processing),
      lastIndexedAt: model?.lastIndexedAt ?? null,
      problem: problem ?? (counts.failed > 0 ? findRejectionReason(modelId, where, values) : null),
    }
  },

  wake() {
    // `failures` is kept, so if the next attempt fails too, the wait continues to grow.
    for (const state of stateByModel.values()) state.waitsUntil = 0
    checkForChanges(true)
    return null
  },

  close() {
    // Aborting comes first, so that a pending request ends as a cancellation instead of an error
    // to retry.
    closing.abort()
    clearInterval(timer)
    db.close()
    parentPort?.close()
    return null
  },
}

// Handlers can overlap while they await the provider, so answers may arrive in a different order
// than the requests; `id` matches them.
parentPort?.on('message', async ({ id, name, params }: IndexRequest) => {
  const answer: IndexAnswer = { id }
  try {
    answer.result = await (handlers[name] as (params: unknown) => unknown)(params)
  } catch (error) {
    answer.error = messageOf(error)
  }
  // `close` has already closed the port, so it gets no answer.
  if (name !== 'close') parentPort?.postMessage(answer)
})

const timer = setInterval(checkForChanges, checkInterval)
// Starts immediately instead of at the first tick. This must stay below the constants that the
// check uses.
checkForChanges(true)
