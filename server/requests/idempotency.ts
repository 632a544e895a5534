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
  maxShort,
  type StoredResponse,
  storedResponseLifetime,
  storeResponse,
} from '../scheduling/storedResponses'
import type { Database } from '../types'
import { parseStoredJson } from './json'
import { createFingerprintReader, type ResourceFingerprint } from './resourceFingerprints'

/*
 * A response may get lost after the work was done: then the browser sends the request again, or the user does. Each POST
 * carries an idempotency key (`src/api/idempotencyKeys.ts`), and each key runs once: a repeated request gets the stored
 * response, as long as it is true. It runs again if what it made was deleted or renamed since, or changed by the same user,
 * who must have seen it. Refusals and streams aren't stored. This wraps the handlers of all routes. A route whose POST may be
 * repeated in another way says so in its `config`.
 */

declare module 'fastify' {
  interface FastifyContextConfig {
    /**
     * Runs a repeated POST again instead of sending the stored response. For routes that set a state (a role, a check-in), or
     * that read or test what is there now.
     */
    runsAgain?: true | ((request: FastifyRequest) => boolean)
    /** For a POST that deletes or undoes something: drops the stored responses that it makes untrue, as every DELETE does. */
    removes?: true
  }
}

interface Asked {
  who: string
  /** Of the whole request: the same key with other words asks for something else. */
  mark: string
  /** Only who sent it can read its answer, which may hold a new token. */
  seal: Buffer
}

const maxInTable = 1000
const maxBeside = 20
const validKey = /^[\w-]{20,100}$/
const uuid = /[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}/g
/** Characters of one answer. */
const maxSealedAtOnce = 2 ** 20
/** Of one answer. */
const maxMade = 100
const bodies = new WeakMap<FastifyRequest, string>()

/** Where a body is read: by its bytes, a request is known again. */
export function recordBodyHash(request: FastifyRequest, body: Uint8Array): void {
  if (keyOf(request)) bodies.set(request, createHash('sha256').update(body).digest('base64'))
}

function keyOf({ headers }: FastifyRequest): string | undefined {
  const key = headers['x-request-key']
  return typeof key === 'string' && validKey.test(key) ? key : undefined
}

interface IdempotencyOptions {
  db: Database
  /** For long responses. */
  folder: string
  /** The account or network that a request counts for. */
  whoOf(request: FastifyRequest): string
  isJobRunning(id: string): boolean
}

export function installIdempotency(
  app: FastifyInstance,
  { db, folder, whoOf, isJobRunning }: IdempotencyOptions,
): void {
  const underWay = new Map<string, { request: FastifyRequest; ended: Promise<unknown> }>()
  const find = db.prepare('SELECT answer, made FROM kept_answers WHERE who = ? AND mark = ? AND keptAt > ?')
  const keep = db.prepare(
    'INSERT OR REPLACE INTO kept_answers (who, mark, answer, made, keptAt) VALUES (@who, @mark, @answer, @made, @now)',
  )
  const forgetOld = db.prepare('DELETE FROM kept_answers WHERE keptAt <= ?')
  const forgetMost = db.prepare(`DELETE FROM kept_answers WHERE who = @who AND keptAt <
    (SELECT keptAt FROM kept_answers WHERE who = @who ORDER BY keptAt DESC LIMIT 1 OFFSET ${maxInTable})`)
  const forgetVague = db.prepare(
    "DELETE FROM kept_answers WHERE who = ? AND made = '[]' AND mark NOT IN (SELECT value FROM json_each(?))",
  )
  const keepThing = db.prepare('INSERT OR IGNORE INTO kept_answer_things (thing, who, mark) VALUES (?, ?, ?)')
  /** Those about all of these, of which one may be whoever has asked. */
  const findAbout = db.prepare(`
    WITH named AS (SELECT DISTINCT value FROM json_each(?))
    SELECT who, mark FROM kept_answer_things WHERE thing IN named
    GROUP BY who, mark HAVING COUNT(*) + (who IN named) >= (SELECT COUNT(*) FROM named)`)
  const forget = db.prepare('DELETE FROM kept_answers WHERE who = @who AND mark = @mark')
  const forgetSeen = db.prepare(`
    DELETE FROM kept_answers WHERE who = @who AND json_array_length(made) = 1 AND mark IN
      (SELECT mark FROM kept_answer_things WHERE who = @who AND thing IN (SELECT value FROM json_each(@things)))`)
  const lookAt = createFingerprintReader(db)
  /** Long ones, and those about work that a restart would end. In the table, their text is empty. */
  const beside = new Map<string, StoredResponse & { jobId?: string }>()
  const keepBeside = createResponseRetention(maxBeside)

  const tooOld = () => serverTimestamp(new Date(Date.now() - storedResponseLifetime))

  function askedBy(request: FastifyRequest): Asked | undefined {
    const key = keyOf(request)
    if (!key) return undefined
    const who = whoOf(request)
    const asked = JSON.stringify([who, request.url, key, bodies.get(request)])
    const hash = (text: string) => createHash('sha256').update(text).digest()
    return { who, mark: hash(asked).toString('base64'), seal: hash(`answer ${key}`) }
  }

  function findKept({ who, mark }: Asked): Promise<string> | string | undefined {
    const kept = find.get(who, mark, tooOld()) as { answer: string; made: string } | undefined
    if (!kept) return undefined
    const made = parseStoredJson<ResourceFingerprint[]>(kept.made)
    const now = lookAt(made.map(({ id }) => id))
    const isAsItWas = ({ id, sign }: ResourceFingerprint) => now.some((thing) => thing.id === id && thing.sign === sign)
    // Of many, whoever has deleted some doesn't want the others twice.
    if (made.length > 0 && !made.some(isAsItWas)) return undefined
    return kept.answer || beside.get(mark)?.read()
  }

  async function keepAnswer({ who, mark, seal }: Asked, request: FastifyRequest, answer: object, text: string) {
    let sealed = await sealLong(seal, text)
    if (sealed.length > maxShort || 'job' in answer) {
      const jobId = 'job' in answer ? (answer.job as BackgroundJob).id : undefined
      const kept = { ...(await storeResponse(folder, sealed)), jobId }
      sealed = ''
      beside.set(mark, kept)
      keepBeside(who, () => {
        if (beside.get(mark) === kept) beside.delete(mark)
        kept.drop()
      })
    }
    const path = pathOf(request)
    // What the address names was there before.
    const made = madeBy(answer).filter((id) => !path.includes(id))
    // Losing one in a power cut is no harm, and nobody waits for the disk.
    db.pragma('synchronous = NORMAL')
    try {
      keep.run({ who, mark, answer: sealed, made: JSON.stringify(lookAt(made)), now: serverTimestamp() })
      for (const thing of [path, ...made]) keepThing.run(thing, who, mark)
      forgetOld.run(tooOld())
      forgetMost.run({ who })
    } finally {
      db.pragma('synchronous = FULL')
    }
  }

  function forgetAbout(things: readonly string[]): void {
    for (const answer of findAbout.all(JSON.stringify(things))) forget.run(answer)
  }

  /** What is deleted itself is looked for anyway. But an address may be closed, or somebody lose their place in something. */
  function forgetTakenBack(request: FastifyRequest): void {
    const path = pathOf(request)
    const who = whoOf(request)
    const named = request.method === 'DELETE' ? idsIn(path) : [...idsIn(path), who]
    forgetAbout([path])
    if (named.length > 1) forgetAbout(named)
    // Some responses don't say what was made: it may be what is deleted here. But a repeated import joins the one that runs.
    const running = [...beside].flatMap(([mark, { jobId }]) => (jobId && isJobRunning(jobId) ? mark : []))
    forgetVague.run(who, JSON.stringify(running))
  }

  function once(handle: RouteHandlerMethod): RouteHandlerMethod {
    return async function answer(this: FastifyInstance, request, reply): Promise<unknown> {
      const work = () => doAndKeep(asked, request, reply, async () => handle.call(this, request, reply))
      const { runsAgain } = request.routeOptions.config
      const isRunAgain = typeof runsAgain === 'function' ? runsAgain(request) : runsAgain
      const asked = isRunAgain ? undefined : askedBy(request)
      if (!asked) return work()
      // An upload that was cut off never ends: nobody waits for it.
      for (let first = underWay.get(asked.mark); first?.request.raw.complete; first = underWay.get(asked.mark)) {
        await first.ended
      }
      const kept = findKept(asked)
      if (kept !== undefined) {
        // What is still coming would stand in the way of the next request.
        if (!request.raw.complete) await finished(request.raw.resume())
        reply.type('application/json; charset=utf-8')
        return unsealLong(asked.seal, await kept)
      }
      const working = work()
      const own = { request, ended: endOf(working, reply) }
      underWay.set(asked.mark, own)
      void own.ended.then(() => {
        if (underWay.get(asked.mark) === own) underWay.delete(asked.mark)
      })
      return working
    }
  }

  async function doAndKeep(
    asked: Asked | undefined,
    request: FastifyRequest,
    reply: FastifyReply,
    work: () => Promise<unknown>,
  ): Promise<unknown> {
    const answer = await work()
    const isJson = typeof answer === 'object' && answer !== null && answer !== reply && !isBytes(answer)
    if (!isJson || reply.sent || reply.statusCode >= 400) return answer
    const text = asked && JSON.stringify(answer)
    await unlessFull(async () => {
      if (request.routeOptions.config.removes) forgetTakenBack(request)
      if (text) await keepAnswer(asked, request, answer, text)
    })
    if (!text) return answer
    reply.type('application/json; charset=utf-8')
    return text
  }

  app.addHook('onRoute', (route) => {
    if (route.method === 'POST') route.handler = once(route.handler)
    if (!['PUT', 'PATCH', 'DELETE'].includes(String(route.method))) return
    const change = route.handler
    route.handler = async function changeAndForget(request, reply): Promise<unknown> {
      const answer = await change.call(this, request, reply)
      await unlessFull(() => {
        if (route.method === 'DELETE') forgetTakenBack(request)
        else forgetSeen.run({ who: whoOf(request), things: JSON.stringify(idsIn(pathOf(request))) })
      })
      return answer
    }
  })
}

/** Work goes on when nobody waits for it any more. But of a stream that broke, the framework never hears the end. */
const endOf = (working: Promise<unknown>, { raw }: FastifyReply) =>
  new Promise<void>((resolve) => {
    const end = () => resolve()
    working.then(end, end)
    raw.once('close', () => raw.headersSent && end())
  })

/** The work is done, whether or not there is room for what is kept of it. */
async function unlessFull(keep: () => unknown): Promise<void> {
  try {
    await keep()
  } catch (error) {
    if (!isDiskFull(error)) console.error('An answer could not be kept:', error)
  }
}

const pathOf = ({ url }: FastifyRequest) => url.split('?')[0] ?? ''

const idsIn = (text: unknown): string[] => (typeof text === 'string' ? (text.match(uuid) ?? []) : [])

/** The ids of what an answer gives back, itself or by name: `{ id }`, `{ label: { id } }`, `{ tasks: [{ id }] }`. */
const madeBy = (answer: object) =>
  [answer, ...Object.values(answer).flat()]
    .flatMap((thing) => idsIn((thing as { id?: unknown } | null | undefined)?.id))
    .slice(0, maxMade)

/** Piece by piece: others are heard in between. */
async function sealLong(seal: Buffer, text: string): Promise<string> {
  const pieces: string[] = []
  for (let from = 0; from < text.length; ) {
    if (from > 0) await nextTurn()
    const piece = sliceText(text, from, from + maxSealedAtOnce)
    pieces.push(sealWith(seal, piece))
    from += piece.length
  }
  return pieces.join('.')
}

const unsealLong = (seal: Buffer, sealed: string) =>
  sealed
    .split('.')
    .map((piece) => unsealWith(seal, piece))
    .join('')

const isDiskFull = (error: unknown) => ['SQLITE_FULL', 'ENOSPC'].includes(String(codeOf(error)))

const isBytes = (answer: object) => answer instanceof Readable || answer instanceof Uint8Array
