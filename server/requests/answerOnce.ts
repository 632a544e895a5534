import { createHash } from 'node:crypto'
import { Readable } from 'node:stream'
import { finished } from 'node:stream/promises'
import type { FastifyInstance, FastifyReply, FastifyRequest, RouteHandlerMethod } from 'fastify'
import { codeOf } from '@/lib/errors'
import { serverTimestamp } from '../notes/time'
import { sealWith, unsealWith } from '../rights/secrets'
import { createKept, type KeptText, keepText, keptFor, maxShort } from '../turns/kept'
import type { Database } from '../types'

/*
 * An answer may get lost after its work was done: then browsers send the request again, or people do. Each POST carries a key
 * (`src/api/requestKeys.ts`), and each key is done once: whoever sends it again gets the first answer. Refusals are no work
 * done, and streams can't be kept. What has been changed or deleted since, by anybody, is made anew. All this happens around
 * the handlers of all routes, which know nothing of it.
 */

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
/** Of one answer. */
const maxThings = 100
/** A POST that changes or deletes what its lists name. */
const changesMany = /[/-](?:batch|delete|cleanup)(?:[/-]|$)/
const bodies = new WeakMap<FastifyRequest, string>()

/** Where a body is read: by its bytes, a request is known again. */
export function markBody(request: FastifyRequest, body: Uint8Array): void {
  if (keyOf(request)) bodies.set(request, createHash('sha256').update(body).digest('base64'))
}

function keyOf({ headers }: FastifyRequest): string | undefined {
  const key = headers['x-request-key']
  return typeof key === 'string' && validKey.test(key) ? key : undefined
}

/** `folder`: for long answers. `whoOf`: whose request it is. */
export function answerOnce(
  app: FastifyInstance,
  { db, folder, whoOf }: { db: Database; folder: string; whoOf(request: FastifyRequest): string },
): void {
  const underWay = new Map<string, { request: FastifyRequest; ended: Promise<unknown> }>()
  const find = db.prepare('SELECT answer FROM kept_answers WHERE who = ? AND mark = ? AND keptAt > ?').pluck()
  const keep = db.prepare('INSERT OR REPLACE INTO kept_answers (who, mark, answer, keptAt) VALUES (?, ?, ?, ?)')
  const forgetOld = db.prepare('DELETE FROM kept_answers WHERE keptAt <= ?')
  const forgetMost = db.prepare(`DELETE FROM kept_answers WHERE who = @who AND keptAt <
    (SELECT keptAt FROM kept_answers WHERE who = @who ORDER BY keptAt DESC LIMIT 1 OFFSET ${maxInTable})`)
  const forgetAll = db.prepare('DELETE FROM kept_answers WHERE who = ?')
  const keepThing = db.prepare('INSERT OR IGNORE INTO kept_answer_things (thing, who, mark) VALUES (?, ?, ?)')
  const findAbout = db.prepare(
    'SELECT who, mark FROM kept_answer_things WHERE thing IN (SELECT value FROM json_each(?))',
  )
  const forget = db.prepare('DELETE FROM kept_answers WHERE who = @who AND mark = @mark')
  /** Long ones, and those about work that a restart would end. */
  const beside = new Map<string, KeptText>()
  const keepBeside = createKept(maxBeside)

  const tooOld = () => serverTimestamp(new Date(Date.now() - keptFor))

  function askedBy(request: FastifyRequest): Asked | undefined {
    const key = keyOf(request)
    if (!key) return undefined
    const who = whoOf(request)
    const asked = JSON.stringify([who, request.url, key, bodies.get(request)])
    const hash = (text: string) => createHash('sha256').update(text).digest()
    return { who, mark: hash(asked).toString('base64'), seal: hash(`answer ${key}`) }
  }

  function findKept({ who, mark }: Asked): Promise<string> | string | undefined {
    return beside.get(mark)?.read() ?? (find.get(who, mark, tooOld()) as string | undefined)
  }

  async function keepAnswer({ who, mark, seal }: Asked, answer: object, text: string): Promise<void> {
    const sealed = sealWith(seal, text)
    const isOfJob = 'job' in answer
    if (sealed.length > maxShort || isOfJob) {
      const kept = await keepText(folder, sealed)
      beside.set(mark, kept)
      keepBeside(who, () => {
        if (beside.get(mark) === kept) beside.delete(mark)
        kept.drop()
      })
      return
    }
    // Losing one in a power cut is no harm, and nobody waits for the disk.
    db.pragma('synchronous = NORMAL')
    try {
      keep.run(who, mark, sealed, serverTimestamp())
      for (const thing of thingsIn(answer)) keepThing.run(thing, who, mark)
      forgetOld.run(tooOld())
      forgetMost.run({ who })
    } finally {
      db.pragma('synchronous = FULL')
    }
  }

  /** Somebody has changed these, or they are gone. */
  function forgetAbout(things: readonly unknown[]): void {
    if (things.length === 0) return
    for (const answer of findAbout.all(JSON.stringify(things))) forget.run(answer)
  }

  function once(handle: RouteHandlerMethod): RouteHandlerMethod {
    return async function answer(this: FastifyInstance, request, reply): Promise<unknown> {
      if (changesMany.test(request.url)) forgetAbout(listsIn(request.body))
      const asked = askedBy(request)
      if (!asked) return handle.call(this, request, reply)
      // An upload that was cut off never ends: nobody waits for it.
      for (let first = underWay.get(asked.mark); first?.request.raw.complete; first = underWay.get(asked.mark)) {
        await first.ended
      }
      const kept = findKept(asked)
      if (kept !== undefined) {
        // What is still coming would stand in the way of the next request.
        if (!request.raw.complete) await finished(request.raw.resume())
        reply.type('application/json; charset=utf-8')
        return unsealWith(asked.seal, await kept)
      }
      const work = doAndKeep(asked, reply, async () => handle.call(this, request, reply))
      const own = { request, ended: work.catch(() => {}) }
      underWay.set(asked.mark, own)
      try {
        return await work
      } finally {
        if (underWay.get(asked.mark) === own) underWay.delete(asked.mark)
      }
    }
  }

  async function doAndKeep(asked: Asked, reply: FastifyReply, work: () => Promise<unknown>): Promise<unknown> {
    const answer = await work()
    const isJson = typeof answer === 'object' && answer !== null && answer !== reply && !isBytes(answer)
    if (!isJson || reply.sent || reply.statusCode >= 400) return answer
    const text = JSON.stringify(answer)
    await keepAnswer(asked, answer, text).catch((error: unknown) => {
      // The work is done, whether or not there is room for its answer.
      if (!isDiskFull(error)) console.error('An answer could not be kept:', error)
    })
    reply.type('application/json; charset=utf-8')
    return text
  }

  app.addHook('onRoute', (route) => {
    if (route.method === 'POST') route.handler = once(route.handler)
    if (!['PUT', 'PATCH', 'DELETE'].includes(String(route.method))) return
    const change = route.handler
    route.handler = async function changeAndForget(request, reply): Promise<unknown> {
      const answer = await change.call(this, request, reply)
      if (route.method === 'DELETE') forgetAll.run(whoOf(request))
      forgetAbout(request.url.match(uuid) ?? [])
      return answer
    }
  })
}

/** The ids of what an answer gives back, itself or by name: `{ id }`, `{ label: { id } }`, `{ tasks: [{ id }] }`. */
function thingsIn(answer: object): string[] {
  const named = Object.values(answer).flat()
  const ids = [answer, ...named].flatMap((one) => {
    const id = (one as { id?: unknown } | null | undefined)?.id
    return typeof id === 'string' ? (id.match(uuid) ?? []) : []
  })
  return ids.slice(0, maxThings)
}

const listsIn = (body: unknown) => Object.values(body ?? {}).flatMap((value) => (Array.isArray(value) ? value : []))

const isDiskFull = (error: unknown) => ['SQLITE_FULL', 'ENOSPC'].includes(String(codeOf(error)))

const isBytes = (answer: object) => answer instanceof Readable || answer instanceof Uint8Array
