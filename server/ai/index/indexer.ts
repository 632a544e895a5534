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
import { textForModels, withTitles } from '../noteText'
import { embedTexts } from '../provider'
import type { IndexAnswer, IndexRequest, IndexRequests, IndexStatus, SimilarNote } from './messages'
import { nearEnough, strangers, unrelatedDistance } from './nearness'
import { type Piece, piecesOf } from './pieces'
import { type Model, openVectorStore } from './store'

/*
 * Updates the vectors in a separate thread. It compares note versions to find outdated vectors, so that saving notes
 * needs no extra work and the indexer continues correctly after a crash.
 */

interface Worked {
  isBusy: boolean
  processing: number
  failures: number
  waitsUntil: number
  problem: LocalizedText | null
}

const { folder } = workerData as { folder: string }
const store = openVectorStore(folder)
const { db } = store
const secrets = createSecrets(folder)
const access = createAccess(db, secrets)
const configuration = createConfiguration(db, secrets)
const ended = new AbortController()
const lookEvery = 2000
/** Notes are indexed after they were unchanged for this time in milliseconds. */
const quietFor = 60_000
const dueEvery = 15_000
/** Maximum number of texts per request for some providers. */
const maxTexts = 10
const maxRefusals = 3
const minDelay = 30_000
const maxDelay = 10 * 60_000
const maxQuestionLength = 10_000
const maxNear = 24
const working = new Map<number, Worked>()
/** Includes the date, because after restoring a backup, a different text may get the same version number. */
const version = "notes.version || ' ' || notes.updatedAt"

const isMissing = `known.version IS NOT ${version}`
/** Rejected notes are retried after their text has changed. */
const isRefused = `(known.refusals >= ${maxRefusals} AND EXISTS (
  SELECT 1 FROM refused
  WHERE refused.modelId = known.modelId AND refused.noteId = known.noteId AND refused.version = ${version}))`
const isDue = `${isMissing} AND NOT ${isRefused} AND (notes.updatedAt <= @quiet OR notes.updatedAt > @now)`

let seenWrites: unknown
let lookedAt = 0
/** Vectors of the comparison texts by address and name of the model. */
const strangersOf = createLruCache<number[][]>(20)

const addressOf = (endpoint: Endpoint, model: string) => `${model} ${endpoint.url}`

function look(isAsked = false): void {
  const writes = db.pragma('written.data_version', { simple: true })
  if (writes !== seenWrites) {
    seenWrites = writes
    forgetGone()
  }
  if (!isAsked && Date.now() - lookedAt < dueEvery) return
  lookedAt = Date.now()
  for (const follower of followers()) void work(follower)
}

/** Removes deleted and locked notes from the index. */
function forgetGone(): void {
  const deleted = db
    .prepare(
      `SELECT DISTINCT known.noteId FROM known LEFT JOIN notes ON notes.id = known.noteId
       WHERE notes.id IS NULL OR notes.isTrashed = 1 OR notes.notebookId IN (SELECT value FROM json_each(?))`,
    )
    .pluck()
    .all(JSON.stringify([...access.lockedFolders()])) as string[]
  if (deleted.length > 0) store.forgetNotes(deleted)
  const { changes } = db.prepare('DELETE FROM followed WHERE userId NOT IN (SELECT id FROM users)').run()
  if (changes > 0) forgetModels()
}

/** Removes models that nobody uses any more. */
function forgetModels(): void {
  const unused = db.prepare('SELECT id FROM models WHERE id NOT IN (SELECT modelId FROM followed)').pluck().all()
  for (const modelId of unused as number[]) store.forgetModel(modelId)
}

interface Follower extends Space {
  modelId: number
}

function followers(): Follower[] {
  const rows = db.prepare('SELECT userId, workspaceId, modelId FROM followed').all() as (Follower & {
    workspaceId: string
  })[]
  return rows.map((row) => ({ ...row, workspaceId: row.workspaceId || null }))
}

/** Indexes outdated notes in small batches until the provider returns an error. */
async function work(follower: Follower): Promise<void> {
  const state = stateOf(follower.modelId)
  if (state.isBusy || state.waitsUntil > Date.now()) return
  state.isBusy = true
  try {
    while (!ended.signal.aborted) {
      // Settings, rights and passwords may have changed since the last batch.
      const current = currentModel(follower.userId)
      if (current?.model?.id !== follower.modelId) return
      const due = dueNotes(follower, maxTexts)
      if (due.length === 0) return
      state.processing = due.length
      const titleOf = titlesFor({ db, access }, { id: follower.userId }, access.lockedFolders(), noteLinkLabel)
      await embedNotes({ ...current, model: current.model, titleOf }, due)
      Object.assign(state, { failures: 0, waitsUntil: 0, problem: null })
    }
  } catch (error) {
    if (ended.signal.aborted) return
    if (!(error instanceof HttpError)) console.error('The search index:', error)
    state.failures += 1
    state.waitsUntil = Date.now() + Math.min(maxDelay, minDelay * 2 ** (state.failures - 1))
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

function dueNotes(follower: Follower, limit: number): DueNote[] {
  const { where, values } = notesFor(follower)
  return db
    .prepare(
      `SELECT notes.id, notes.title, ${version} AS version, notes.content, notes.contentText, notes.contentFormat
       FROM notes LEFT JOIN known ON known.modelId = @modelId AND known.noteId = notes.id
       WHERE ${where} AND ${isDue} ORDER BY notes.updatedAt DESC LIMIT ${limit}`,
    )
    .all({ modelId: follower.modelId, ...times() }, ...values) as DueNote[]
}

/** The notes that may be sent to the provider: without trashed and locked ones. */
function notesFor({ userId, workspaceId }: Space): { where: string; values: string[] } {
  const { where, values } = access.rowFilter({ id: userId }, { userId, workspaceId }, 'read', {
    locked: access.lockedFolders(),
  })
  return { where: `${where} AND notes.isTrashed = 0`, values }
}

function times(): { quiet: string; now: string } {
  const now = Date.now()
  return { quiet: serverTimestamp(new Date(now - quietFor)), now: serverTimestamp(new Date(now + 5000)) }
}

function currentModel(userId: string): { endpoint: Endpoint; name: string; model: Model | undefined } | undefined {
  const found = configuration.embeddingModel(userId)
  if (!found) return undefined
  const { endpoint, model: name } = found
  return { endpoint, name, model: store.modelAt(addressOf(endpoint, name)) }
}

function stateOf(modelId: number): Worked {
  const known = working.get(modelId) ?? {
    isBusy: false,
    processing: 0,
    failures: 0,
    waitsUntil: 0,
    problem: null,
  }
  working.set(modelId, known)
  return known
}

interface Current {
  endpoint: Endpoint
  name: string
  model: Model
  titleOf: TitleOfNote
}

async function embedNotes(current: Current, notes: readonly DueNote[]): Promise<void> {
  const { model } = current
  const planned = notes.map((note) => {
    const pieces = piecesOf(note.title, textForModels(note))
    const isMadeAnew = isRebuilt(model.id, note.id)
    const known = isMadeAnew ? new Set<string>() : store.hashesOf(model.id, note.id)
    return {
      note,
      pieces,
      missing: [...new Map(pieces.map((piece) => [piece.hash, piece])).values()].filter(({ hash }) => !known.has(hash)),
    }
  })
  let together: typeof planned = []
  let texts = 0
  for (const plan of planned) {
    if (texts > 0 && texts + plan.missing.length > maxTexts) {
      await send(current, together)
      together = []
      texts = 0
    }
    together.push(plan)
    texts += plan.missing.length
  }
  await send(current, together)
}

function isRebuilt(modelId: number, noteId: string): boolean {
  return db.prepare('SELECT version FROM known WHERE modelId = ? AND noteId = ?').pluck().get(modelId, noteId) === ''
}

interface Plan {
  note: DueNote
  pieces: Piece[]
  missing: Piece[]
}

async function send(current: Current, plans: readonly Plan[]): Promise<void> {
  const { endpoint, name, model, titleOf } = current
  const missing = plans.flatMap((plan) => plan.missing.map((piece) => ({ title: plan.note.title, ...piece })))
  const vectors = new Map<string, number[]>()
  try {
    for (let from = 0; from < missing.length; from += maxTexts) {
      const part = missing.slice(from, from + maxTexts)
      const texts = part.map(({ title, text }) => `${title}\n${withTitles(text, titleOf)}`.trim() || ' ')
      const found = await embedTexts(endpoint, name, texts, ended.signal)
      for (const [index, { hash }] of part.entries()) vectors.set(hash, found[index] ?? [])
    }
  } catch (error) {
    if (!isAboutTexts(error)) throw error
    // Sends the texts one by one to find the rejected one.
    if (plans.length > 1) for (const plan of plans) await send(current, [plan])
    else if (plans[0]) refuse(model.id, plans[0].note, error.text)
    return
  }
  for (const { note, pieces, missing: own } of plans) {
    const ofNote = new Map(own.map(({ hash }) => [hash, vectors.get(hash) ?? []]))
    store.keep(store.modelAt(model.address) ?? model, note.id, note.version, pieces, ofNote)
  }
}

/** Whether the provider has rejected the texts themselves. */
function isAboutTexts(error: unknown): error is HttpError {
  return error instanceof HttpError && [400, 413, 422].includes(Number(error.details.upstreamStatus))
}

function refuse(modelId: number, note: DueNote, { en, zh }: LocalizedText): void {
  const before = db.prepare('SELECT version FROM refused WHERE modelId = ? AND noteId = ?').pluck()
  const isAgain = before.get(modelId, note.id) === note.version
  db.prepare(
    `INSERT INTO known (modelId, noteId, version, refusals) VALUES (?, ?, 'refused', 1)
     ON CONFLICT (modelId, noteId) DO UPDATE SET refusals = ${isAgain ? 'refusals + 1' : '1'}`,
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
async function measure(
  endpoint: Endpoint,
  name: string,
  question: string,
): Promise<{ vector: number[]; apart: number }> {
  const key = `${endpoint.url} ${name}`
  const known = strangersOf.get(key)
  const texts = known ? [question] : [question, ...strangers]
  const [vector = [], ...others] = await embedTexts(endpoint, name, texts, ended.signal)
  // The provider may have replaced the model behind the name.
  const isUsable = !known || known[0]?.length === vector.length
  if (!known) strangersOf.set(key, others)
  else if (!isUsable) strangersOf.forget(key)
  return { vector, apart: isUsable ? unrelatedDistance(vector, known ?? others) : 1 }
}

/** Whether the index lacks the current version of some notes. */
function lacksSome(modelId: number, { where, values }: IndexRequests['search']['asks']['notes']): boolean {
  return !!db
    .prepare(
      `SELECT 1 FROM notes LEFT JOIN known ON known.modelId = @modelId AND known.noteId = notes.id
       WHERE ${isMissing} AND ${where}
         AND COALESCE(notes.notebookId, '') NOT IN (SELECT value FROM json_each(@closed)) LIMIT 1`,
    )
    .get({ modelId, closed: JSON.stringify([...access.lockedFolders()]) }, ...values)
}

/** The provider's reason for rejecting one of the notes. */
function whyRefused(modelId: number, where: string, values: readonly string[]): LocalizedText | null {
  const message = db
    .prepare(
      `SELECT refused.en, refused.zh FROM refused JOIN notes ON notes.id = refused.noteId
       WHERE refused.modelId = @modelId AND refused.version = ${version} AND ${where} LIMIT 1`,
    )
    .get({ modelId }, ...values) as LocalizedText | undefined
  return message ?? null
}

const handlers: { [Name in keyof IndexRequests]: (asks: IndexRequests[Name]['asks']) => unknown } = {
  rebuild({ userId, workspaceId }) {
    const found = configuration.embeddingModel(userId)
    if (!found) return null
    const model = store.makeModel(addressOf(found.endpoint, found.model))
    const isAgain = followers().some(
      (one) => one.userId === userId && one.workspaceId === workspaceId && one.modelId === model.id,
    )
    db.prepare('INSERT OR REPLACE INTO followed (userId, workspaceId, modelId) VALUES (?, ?, ?)').run(
      userId,
      workspaceId ?? '',
      model.id,
    )
    const { where, values } = notesFor({ userId, workspaceId })
    // Vectors of the same model are reused. A rebuild replaces them one by one, so that the search keeps working.
    db.prepare(
      `UPDATE known SET refusals = 0${isAgain ? ", version = ''" : ''}
       WHERE modelId = @modelId AND noteId IN (SELECT id FROM notes WHERE ${where})`,
    ).run({ modelId: model.id }, ...values)
    forgetModels()
    Object.assign(stateOf(model.id), { failures: 0, waitsUntil: 0, problem: null })
    look(true)
    return null
  },

  async search({ userId, question, notes }) {
    const current = currentModel(userId)
    if (!current?.model?.dimension) return { near: [], isStale: current !== undefined }
    const { endpoint, name, model } = current
    const text = question.slice(0, maxQuestionLength)
    const { vector, apart } = await measure(endpoint, name, text)
    const found = store.nearest(model, vector, notes)
    const limit = found[0] ? nearEnough(found[0].distance, apart) : 0
    const near = new Map<string, SimilarNote>()
    for (const { noteId, hash, distance } of found) {
      if (distance > limit) break
      const note = near.get(noteId) ?? { noteId, hashes: [] }
      note.hashes.push(hash)
      near.set(noteId, note)
    }
    return { near: [...near.values()].slice(0, maxNear), isStale: lacksSome(model.id, notes) }
  },

  status({ userId, workspaceId }): IndexStatus {
    const { where, values } = notesFor({ userId, workspaceId })
    const model = currentModel(userId)?.model
    const modelId = model?.id ?? 0
    const isFollowed = followers().some(
      (one) => one.userId === userId && one.workspaceId === workspaceId && one.modelId === modelId,
    )
    const counts = db
      .prepare(
        `SELECT COUNT(*) AS total, COALESCE(SUM(known.version IS ${version}), 0) AS indexed,
           COALESCE(SUM(${isMissing} AND ${isRefused}), 0) AS failed,
           COALESCE(SUM(${isDue}), 0) AS due
         FROM notes LEFT JOIN known ON known.modelId = @modelId AND known.noteId = notes.id WHERE ${where}`,
      )
      .get({ modelId, ...times() }, ...values) as { total: number; indexed: number; failed: number; due: number }
    const { processing, problem } = stateOf(modelId)
    const due = isFollowed ? counts.due : 0
    return {
      dimension: model?.dimension ?? 0,
      total: counts.total,
      indexed: counts.indexed,
      failed: counts.failed,
      processing: Math.min(processing, due),
      pending: Math.max(0, due - processing),
      lastIndexedAt: model?.lastIndexedAt ?? null,
      problem: problem ?? (counts.failed > 0 ? whyRefused(modelId, where, values) : null),
    }
  },

  wake() {
    for (const state of working.values()) state.waitsUntil = 0
    look(true)
    return null
  },

  close() {
    ended.abort()
    clearInterval(timer)
    db.close()
    parentPort?.close()
    return null
  },
}

parentPort?.on('message', async ({ id, name, asks }: IndexRequest) => {
  const answer: IndexAnswer = { id }
  try {
    answer.gives = await (handlers[name] as (asks: unknown) => unknown)(asks)
  } catch (error) {
    answer.error = messageOf(error)
  }
  if (name !== 'close') parentPort?.postMessage(answer)
})

const timer = setInterval(look, lookEvery)
look(true)
