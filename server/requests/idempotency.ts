import { createHash } from 'node:crypto'
import { Readable } from 'node:stream'
import { finished } from 'node:stream/promises'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { FastifyInstance, FastifyReply, FastifyRequest, RouteHandlerMethod } from 'fastify'
import type { BackgroundJob } from '@/api/records'
import { codeOf } from '@/lib/errors'
import { sliceText } from '@/lib/sliceText'
import { serverTimestamp } from '../notes/time'
import { sealWith, unsealWith } from '../rights/secrets'
import {
  createResponseRetention,
  maxLengthInMemory,
  type StoredResponse,
  storedResponseLifetime,
  storeResponse,
} from '../scheduling/storedResponses'
import type { Database } from '../types'
import { parseStoredJson } from './json'
import { createFingerprintReader, type ResourceFingerprint } from './resourceFingerprints'

/*
 * A response can get lost after the work was done; then the browser or the user sends the request again. Each POST
 * carries an idempotency key (`src/api/idempotencyKeys.ts`) and runs only once per key: a repeated request gets the
 * stored response. It runs again if the created resource was deleted or renamed since, or changed by the same user, who
 * must have seen it then. Errors and streams aren't stored. A route's `config` can change these rules.
 */

declare module 'fastify' {
  interface FastifyContextConfig {
    /**
     * Runs a repeated POST again instead of sending the stored response. For routes that set a state (a role, a
     * check-in), or that read or test the current one.
     */
    skipsIdempotency?: true | ((request: FastifyRequest) => boolean)
    /** For a POST that deletes or undoes something. Drops stored responses that it makes untrue, like every DELETE. */
    invalidatesResponses?: true
  }
}

interface RequestIdentity {
  /** The account or network that sent the request. */
  client: string
  /** Hash of sender, URL, key and body: the same key with another body is another request. */
  hash: string
  /** Encrypts the stored response, which may contain a new token. Derived from the key, which only the client knows. */
  sealKey: Buffer
}

/** Stored responses per client, and how many of them may be kept outside the table (`largeResponses`). */
const maxInTable = 1000
const maxLargeResponses = 20
const validKey = /^[\w-]{20,100}$/
const uuid = /[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}/g
/** Characters that are encrypted at once. */
const maxPiece = 2 ** 20
/** Created resources that are tracked per response. */
const maxCreated = 100
const bodyHashes = new WeakMap<FastifyRequest, string>()

/** Call with the raw body of a request, whose hash is part of the request's identity. */
export function recordBodyHash(request: FastifyRequest, body: Uint8Array): void {
  if (keyOf(request)) bodyHashes.set(request, createHash('sha256').update(body).digest('base64'))
}

function keyOf({ headers }: FastifyRequest): string | undefined {
  const key = headers['x-request-key']
  return typeof key === 'string' && validKey.test(key) ? key : undefined
}

interface IdempotencyOptions {
  db: Database
  /** For large responses. */
  folder: string
  /** The account or network that a request counts for. */
  clientKeyOf(request: FastifyRequest): string
  isJobRunning(id: string): boolean
}

export function installIdempotency(
  app: FastifyInstance,
  { db, folder, clientKeyOf, isJobRunning }: IdempotencyOptions,
): void {
  const running = new Map<string, { request: FastifyRequest; ended: Promise<unknown> }>()
  const find = db.prepare('SELECT answer, made FROM kept_answers WHERE who = ? AND mark = ? AND keptAt > ?')
  const insert = db.prepare(
    'INSERT OR REPLACE INTO kept_answers (who, mark, answer, made, keptAt) VALUES (@who, @mark, @answer, @made, @now)',
  )
  const deleteOld = db.prepare('DELETE FROM kept_answers WHERE keptAt <= ?')
  const deleteExcess = db.prepare(`DELETE FROM kept_answers WHERE who = @who AND keptAt <
    (SELECT keptAt FROM kept_answers WHERE who = @who ORDER BY keptAt DESC LIMIT 1 OFFSET ${maxInTable})`)
  const deleteWithoutIds = db.prepare(
    "DELETE FROM kept_answers WHERE who = ? AND made = '[]' AND mark NOT IN (SELECT value FROM json_each(?))",
  )
  const insertResource = db.prepare('INSERT OR IGNORE INTO kept_answer_things (thing, who, mark) VALUES (?, ?, ?)')
  /** Responses that concern all of the given ids. One of these may be the user who sent the request. */
  const findAbout = db.prepare(`
    WITH named AS (SELECT DISTINCT value FROM json_each(?))
    SELECT who, mark FROM kept_answer_things WHERE thing IN named
    GROUP BY who, mark HAVING COUNT(*) + (who IN named) >= (SELECT COUNT(*) FROM named)`)
  const deleteResponse = db.prepare('DELETE FROM kept_answers WHERE who = @who AND mark = @mark')
  const deleteChanged = db.prepare(`
    DELETE FROM kept_answers WHERE who = @who AND json_array_length(made) = 1 AND mark IN
      (SELECT mark FROM kept_answer_things WHERE who = @who AND thing IN (SELECT value FROM json_each(@things)))`)
  const readFingerprints = createFingerprintReader(db)
  /** Large responses, and those about jobs, which end with the server. Their `answer` in the table is empty. */
  const largeResponses = new Map<string, StoredResponse & { jobId?: string }>()
  const retainLarge = createResponseRetention(maxLargeResponses)

  const oldestValidTime = () => serverTimestamp(new Date(Date.now() - storedResponseLifetime))

  function identify(request: FastifyRequest): RequestIdentity | undefined {
    const key = keyOf(request)
    if (!key) return undefined
    const clientKey = clientKeyOf(request)
    const text = JSON.stringify([clientKey, request.url, key, bodyHashes.get(request)])
    const hash = (text: string) => createHash('sha256').update(text).digest()
    return { client: clientKey, hash: hash(text).toString('base64'), sealKey: hash(`answer ${key}`) }
  }

  function findStored({ client: clientKey, hash }: RequestIdentity): Promise<string> | string | undefined {
    const stored = find.get(clientKey, hash, oldestValidTime()) as { answer: string; made: string } | undefined
    if (!stored) return undefined
    const made = parseStoredJson<ResourceFingerprint[]>(stored.made)
    const now = readFingerprints(made.map(({ id }) => id))
    const isUnchanged = ({ id, sign }: ResourceFingerprint) =>
      now.some((resource) => resource.id === id && resource.sign === sign)
    // If a request created several resources, one unchanged one is enough: running it again would duplicate that.
    if (made.length > 0 && !made.some(isUnchanged)) return undefined
    return stored.answer || largeResponses.get(hash)?.read()
  }

  async function storeAnswer(
    { client: clientKey, hash, sealKey }: RequestIdentity,
    request: FastifyRequest,
    answer: object,
    text: string,
  ) {
    let sealed = await encryptLong(sealKey, text)
    if (sealed.length > maxLengthInMemory || 'job' in answer) {
      const jobId = 'job' in answer ? (answer.job as BackgroundJob).id : undefined
      const kept = { ...(await storeResponse(folder, sealed)), jobId }
      sealed = ''
      largeResponses.set(hash, kept)
      retainLarge(clientKey, () => {
        if (largeResponses.get(hash) === kept) largeResponses.delete(hash)
        kept.discard()
      })
    }
    const path = pathOf(request)
    // Ids in the URL belong to resources that existed before.
    const made = createdIds(answer).filter((id) => !path.includes(id))
    // Without a flush of the disk: losing a response in a power failure does no harm.
    db.pragma('synchronous = NORMAL')
    try {
      insert.run({
        who: clientKey,
        mark: hash,
        answer: sealed,
        made: JSON.stringify(readFingerprints(made)),
        now: serverTimestamp(),
      })
      for (const resource of [path, ...made]) insertResource.run(resource, clientKey, hash)
      deleteOld.run(oldestValidTime())
      deleteExcess.run({ who: clientKey })
    } finally {
      db.pragma('synchronous = FULL')
    }
  }

  function deleteAbout(resources: readonly string[]): void {
    for (const answer of findAbout.all(JSON.stringify(resources))) deleteResponse.run(answer)
  }

  /** Call after a deletion. `findStored` notices deleted resources itself, but not closed links or removed members. */
  function dropUntrueResponses(request: FastifyRequest): void {
    const path = pathOf(request)
    const clientKey = clientKeyOf(request)
    const named = request.method === 'DELETE' ? idsIn(path) : [...idsIn(path), clientKey]
    deleteAbout([path])
    if (named.length > 1) deleteAbout(named)
    // Responses without ids may concern the deleted resource, too. Those of running imports stay: retries join them.
    const runningJobs = [...largeResponses].flatMap(([hash, { jobId }]) => (jobId && isJobRunning(jobId) ? hash : []))
    deleteWithoutIds.run(clientKey, JSON.stringify(runningJobs))
  }

  function runOnce(handle: RouteHandlerMethod): RouteHandlerMethod {
    return async function answer(this: FastifyInstance, request, reply): Promise<unknown> {
      const work = () => runAndStore(identity, request, reply, async () => handle.call(this, request, reply))
      const { skipsIdempotency } = request.routeOptions.config
      const isRunAgain = typeof skipsIdempotency === 'function' ? skipsIdempotency(request) : skipsIdempotency
      const identity = isRunAgain ? undefined : identify(request)
      if (!identity) return work()
      // Waits for an identical request that is still running, unless its upload was cut off and never ends.
      for (let first = running.get(identity.hash); first?.request.raw.complete; first = running.get(identity.hash)) {
        await first.ended
      }
      const stored = findStored(identity)
      if (stored !== undefined) {
        // The rest of the body must be read before the connection can be reused.
        if (!request.raw.complete) await finished(request.raw.resume())
        reply.type('application/json; charset=utf-8')
        return decryptLong(identity.sealKey, await stored)
      }
      const working = work()
      const entry = { request, ended: endOf(working, reply) }
      running.set(identity.hash, entry)
      void entry.ended.then(() => {
        if (running.get(identity.hash) === entry) running.delete(identity.hash)
      })
      return working
    }
  }

  async function runAndStore(
    identity: RequestIdentity | undefined,
    request: FastifyRequest,
    reply: FastifyReply,
    work: () => Promise<unknown>,
  ): Promise<unknown> {
    const answer = await work()
    const isJson = typeof answer === 'object' && answer !== null && answer !== reply && !isBytes(answer)
    if (!isJson || reply.sent || reply.statusCode >= 400) return answer
    const text = identity && JSON.stringify(answer)
    await tryToStore(async () => {
      if (request.routeOptions.config.invalidatesResponses) dropUntrueResponses(request)
      if (text) await storeAnswer(identity, request, answer, text)
    })
    if (!text) return answer
    reply.type('application/json; charset=utf-8')
    return text
  }

  app.addHook('onRoute', (route) => {
    if (route.method === 'POST') route.handler = runOnce(route.handler)
    if (!['PUT', 'PATCH', 'DELETE'].includes(String(route.method))) return
    const change = route.handler
    route.handler = async function changeAndDrop(request, reply): Promise<unknown> {
      const answer = await change.call(this, request, reply)
      await tryToStore(() => {
        if (route.method === 'DELETE') dropUntrueResponses(request)
        else deleteChanged.run({ who: clientKeyOf(request), things: JSON.stringify(idsIn(pathOf(request))) })
      })
      return answer
    }
  })
}

/** Resolves when the handler has ended, even without the client. Those of broken streams never end: then on close. */
const endOf = (working: Promise<unknown>, { raw }: FastifyReply) =>
  new Promise<void>((resolve) => {
    const end = () => resolve()
    working.then(end, end)
    raw.once('close', () => raw.headersSent && end())
  })

/** Storing a response must not fail the request, whose work is already done. */
async function tryToStore(store: () => unknown): Promise<void> {
  try {
    await store()
  } catch (error) {
    if (!isDiskFull(error)) console.error('A response could not be stored:', error)
  }
}

const pathOf = ({ url }: FastifyRequest) => url.split('?')[0] ?? ''

const idsIn = (text: unknown): string[] => (typeof text === 'string' ? (text.match(uuid) ?? []) : [])

/** Ids of the resources in a response: `{ id }`, `{ label: { id } }`, `{ tasks: [{ id }] }`. */
const createdIds = (answer: object) =>
  [answer, ...Object.values(answer).flat()]
    .flatMap((resource) => idsIn((resource as { id?: unknown } | null | undefined)?.id))
    .slice(0, maxCreated)

/** Encrypts a long text in pieces, with other requests in between. */
async function encryptLong(sealKey: Buffer, text: string): Promise<string> {
  const pieces: string[] = []
  for (let from = 0; from < text.length; ) {
    if (from > 0) await nextTurn()
    const piece = sliceText(text, from, from + maxPiece)
    pieces.push(sealWith(sealKey, piece))
    from += piece.length
  }
  return pieces.join('.')
}

const decryptLong = (sealKey: Buffer, sealed: string) =>
  sealed
    .split('.')
    .map((piece) => unsealWith(sealKey, piece))
    .join('')

const isDiskFull = (error: unknown) => ['SQLITE_FULL', 'ENOSPC'].includes(String(codeOf(error)))

const isBytes = (answer: object) => answer instanceof Readable || answer instanceof Uint8Array
