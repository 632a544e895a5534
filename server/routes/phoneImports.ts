/*
 * Registers the routes that bring notes from phone clouds into a space, on two paths. On the
 * first, the server lists the notes of a cloud with the client's cookie, and a background job
 * fetches the chosen ones while the client polls, cancels, retries or follows it as an event
 * stream. On the second, the client sends the notes itself; they are spooled to disk and imported
 * by a long-running task. Both paths build the same options first, which checks the user, the
 * space and the target folder before a job or task starts.
 */
import { PassThrough } from 'node:stream'
import type { FastifyRequest } from 'fastify'
import { createAttachments } from '../files/attachments'
import { localizerFor } from '../httpError'
import { importMemos } from '../imports/memos'
import { requireImportSpace } from '../imports/notes'
import { createTextSpool, type SpooledText } from '../imports/textSpool'
import { type CloudImportOptions, type CloudTarget, createCloudJobs } from '../imports/xiaomi/jobs'
import { listNotes, RefusedCookie, verifyCookie } from '../imports/xiaomi/service'
import { titleFromContent } from '../imports/xiaomi/text'
import { createNodeLibrary, crossWorkspace } from '../notes/nodeLibrary'
import { maxNoteBody } from '../notes/noteFields'
import { isSameSpace } from '../notes/tree'
import { timeZoneOf } from '../requests/clientTime'
import { type Input, idOf, inputOf, listOf, textOf, textsOf } from '../requests/input'
import { createClientSemaphore } from '../scheduling/fairQueue'
import { tooManyRequests } from '../scheduling/scheduler'
import type { IdParams, RouteFamily, SpaceQuery } from '../services'

/**
 * In milliseconds. It keeps a stream from falling silent while the job doesn't change.
 */
const heartbeatInterval = 15_000
/**
 * In milliseconds. Changes that happen between two polls reach the client as one event.
 */
const pollInterval = 400
const maxEventStreams = 20
/** Maximum number of notes per job. The job's list is stored after each note. */
const maxNotes = 20_000
/**
 * Longer note ids are dropped from the list without an error.
 */
const maxIdLength = 200
/**
 * The limit applies to the whole request, not to each note in it.
 */
const forLargeText = { bodyLimit: maxNoteBody }

/** Imports notes from phone clouds, either fetched with a cookie or sent by the client. */
export const phoneImportRoutes: RouteFamily = (app, services) => {
  const { auth, longWork } = services
  const library = createNodeLibrary(services)
  const importContext = { services, library, attachments: createAttachments(services) }
  const jobs = createCloudJobs(importContext)
  const takeUploadSlot = createClientSemaphore(2)
  /** Number of open event streams per account. */
  const openStreams = new Map<string, number>()
  // Jobs outlive the requests that start them, so closing the server has to stop them explicitly.
  app.addHook('onClose', async () => jobs.stop())

  function readImportOptions(request: FastifyRequest<SpaceQuery>, input: Input): CloudImportOptions {
    return optionsOf(request, {
      workspaceId: request.query.workspaceId ?? null,
      notebookId: idOf(input, 'notebookId'),
    })
  }

  // Also called for a retry, with the target of the earlier job, so the user's rights are checked
  // again at that time.
  function optionsOf(request: FastifyRequest, { workspaceId, notebookId }: CloudTarget): CloudImportOptions {
    const user = auth.requireUser(request)
    const space = requireImportSpace(services, user, workspaceId ?? undefined)
    // The folder needs write access and must lie in the chosen space. Without the second check,
    // notes could end up in a folder of another workspace.
    if (notebookId && !isSameSpace(library.notebook(user, notebookId, 'write'), space)) throw crossWorkspace()
    return { user, space, notebookId, localize: localizerFor(request) }
  }

  app.post('/micloud/verify', { config: { skipsIdempotency: true } }, async (request) => {
    auth.requireUser(request)
    try {
      await verifyCookie(textOf(inputOf(request.body), 'cookie') ?? '')
      return { valid: true }
    } catch (error) {
      // A refused cookie is a normal answer. Other errors, such as a failed connection, are passed
      // on, so that the client doesn't take a good cookie for a bad one.
      if (!(error instanceof RefusedCookie)) throw error
      return { valid: false, error: localizerFor(request)(error.text) }
    }
  })

  app.post('/micloud/notes', { config: { skipsIdempotency: true } }, async (request) => {
    auth.requireUser(request)
    const { notes, folders } = await listNotes(textOf(inputOf(request.body), 'cookie') ?? '')
    // An empty title is replaced by one made from the content. The folder name is missing in the
    // answer if the folder id isn't in the list.
    return {
      folders,
      notes: notes.map(({ id, title, content, folderId, modifiedAt }) => ({
        id,
        title: title || titleFromContent(content),
        folderName: folders[folderId],
        modifyDate: modifiedAt?.getTime(),
      })),
    }
  })

  app.post<SpaceQuery>('/micloud/import-jobs', (request, reply) => {
    const input = inputOf(request.body)
    const options = readImportOptions(request, input)
    const ids = (textsOf(input, 'noteIds', maxNotes) ?? []).filter((id) => id.trim() && id.length <= maxIdLength)
    const { job, isNew } = jobs.start(options, textOf(input, 'cookie') ?? '', ids)
    // If `start` returns a job that isn't new, the client still receives it, and 409 tells it that
    // its own list was not started.
    reply.status(isNew ? 200 : 409)
    return { job }
  })
  app.get('/micloud/import-jobs/active', (request) => ({ job: jobs.findActive(auth.requireUser(request)) ?? null }))
  app.get<IdParams>('/micloud/import-jobs/:id', (request) => ({
    job: jobs.find(auth.requireUser(request), request.params.id),
  }))
  app.post<IdParams>('/micloud/import-jobs/:id/cancel', (request) => ({
    job: jobs.cancel(auth.requireUser(request), request.params.id),
  }))
  app.post<IdParams>('/micloud/import-jobs/:id/retry-failed', (request, reply) => {
    const user = auth.requireUser(request)
    const cookie = textOf(inputOf(request.body), 'cookie') ?? ''
    // The cookie has to be sent again, while the target comes from the job and passes through
    // `optionsOf`.
    const { job, isNew } = jobs.retry(user, request.params.id, cookie, (target) => optionsOf(request, target))
    reply.status(isNew ? 200 : 409)
    return { job }
  })

  app.get<IdParams>('/micloud/import-jobs/:id/events', (request, reply) => {
    const user = auth.requireUser(request)
    // The stream reads this one object again and again. It depends on the job being changed in
    // place, as a replaced object would go unnoticed.
    const job = jobs.find(user, request.params.id)
    const openCount = openStreams.get(user.id) ?? 0
    if (openCount >= maxEventStreams) throw tooManyRequests()
    // From here on, the count is lowered by the `close` handler below. A refused request never
    // gets this far and leaves it unchanged.
    openStreams.set(user.id, openCount + 1)
    const body = new PassThrough()
    let lastStatus = ''

    function sendChanges(): void {
      // JSON escapes line breaks, so a snapshot fits into a single `data:` line. The first one
      // differs from the empty `lastStatus` and is therefore sent at once.
      const status = JSON.stringify(job)
      if (status !== lastStatus) body.write(`data: ${status}\n\n`)
      lastStatus = status
      if (jobs.isOver(job)) endStream()
    }

    const timers = [
      setInterval(sendChanges, pollInterval),
      setInterval(() => body.write('event: heartbeat\ndata: {}\n\n'), heartbeatInterval),
    ]

    // May run twice, when the job ends and when the connection closes. The second run has no
    // effect.
    function endStream(): void {
      for (const timer of timers) clearInterval(timer)
      body.end()
    }

    // `close` follows both a finished answer and a client that goes away, so the count drops once
    // in either case. With 3 open streams, 2 remain; the last one removes the entry, so that the
    // map doesn't grow with past users.
    reply.raw.once('close', () => {
      endStream()
      const remaining = (openStreams.get(user.id) ?? 0) - 1
      if (remaining > 0) openStreams.set(user.id, remaining)
      else openStreams.delete(user.id)
    })
    // Must come after `timers` is set: a job that is already over ends the stream in this first
    // call, which clears them.
    sendChanges()
    return reply
      .headers({
        'Content-Type': 'text/event-stream; charset=utf-8',
        'Cache-Control': 'no-store',
        'X-Accel-Buffering': 'no',
      })
      .send(body)
  })

  for (const [path, hasMarkup, folder] of [
    ['/oppocloud/import', false, { en: 'OPPO Cloud Notes', zh: 'OPPO云便签' }],
    ['/icloud/import', true, { en: 'iPhone Notes', zh: 'iPhone备忘录' }],
  ] as const) {
    app.post<SpaceQuery>(path, forLargeText, async (request) => {
      const input = inputOf(request.body)
      const options = readImportOptions(request, input)
      const sentNotes = listOf(input, 'notes')
      const zone = timeZoneOf(request)
      // The job continues after the request has ended, so the received notes are stored on disk.
      const textSpool = createTextSpool<Input>(services.settings.dataFolder)
      try {
        const memos: SpooledText<Input>[] = []
        // Added one after the other, which keeps the order in which the notes were sent.
        for (const memo of sentNotes) memos.push(await textSpool.add(memo))
        return longWork.start(options.user, async (onProgress) => {
          // The slot is taken within the task and released in `finally`, so a failed import
          // doesn't block the next one of this account.
          const releaseSlot = await takeUploadSlot(options.user.id)
          try {
            return await importMemos(importContext, memos, { ...options, folder, hasMarkup, zone }, onProgress)
          } finally {
            releaseSlot()
            await textSpool.close()
          }
        })
      } catch (error) {
        // Covers a note that can't be stored and a `start` that throws. Once the import runs, the
        // task closes the spool itself.
        await textSpool.close()
        throw error
      }
    })
  }
}
