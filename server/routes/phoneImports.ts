import { PassThrough } from 'node:stream'
import type { FastifyRequest } from 'fastify'
import { createAttachments } from '../files/attachments'
import { localizerFor } from '../httpError'
import { importMemos } from '../imports/memos'
import { requireImportSpace } from '../imports/notes'
import { createTextSpool, type SpooledText } from '../imports/textSpool'
import { type CloudImportOptions, type CloudTarget, createCloudJobs } from '../imports/xiaomi/jobs'
import { listNotes, RefusedCookie, verifyCookie } from '../imports/xiaomi/service'
import { plainStart } from '../imports/xiaomi/text'
import { createLibrary, crossWorkspace } from '../notes/library'
import { maxNoteBody } from '../notes/noteFields'
import { isSameSpace } from '../notes/tree'
import { timeZoneOf } from '../requests/clientTime'
import { type Input, idOf, inputOf, listOf, textOf, textsOf } from '../requests/input'
import { createClientSemaphore } from '../scheduling/fairQueue'
import { tooMuchAtOnce } from '../scheduling/scheduler'
import type { IdParams, RouteFamily, SpaceQuery } from '../services'

const beatEvery = 15_000
const lookEvery = 400
const maxFollowing = 20
/** Maximum number of notes per job. The job's list is stored after each note. */
const maxNotes = 20_000
const maxIdLength = 200
const forLargeText = { bodyLimit: maxNoteBody }

/** Imports notes from phone clouds, either fetched with a cookie or sent by the client. */
export const phoneImportRoutes: RouteFamily = (app, services) => {
  const { auth, longWork } = services
  const library = createLibrary(services)
  const filing = { services, library, attachments: createAttachments(services) }
  const jobs = createCloudJobs(filing)
  const placeFor = createClientSemaphore(2)
  /** Number of open status requests per account. */
  const following = new Map<string, number>()
  app.addHook('onClose', async () => jobs.stop())

  function orderOf(request: FastifyRequest<SpaceQuery>, input: Input): CloudImportOptions {
    return orderFor(request, { workspaceId: request.query.workspaceId ?? null, notebookId: idOf(input, 'notebookId') })
  }

  function orderFor(request: FastifyRequest, { workspaceId, notebookId }: CloudTarget): CloudImportOptions {
    const user = auth.requireUser(request)
    const space = requireImportSpace(services, user, workspaceId ?? undefined)
    if (notebookId && !isSameSpace(library.notebook(user, notebookId, 'write'), space)) throw crossWorkspace()
    return { user, space, notebookId, localize: localizerFor(request) }
  }

  app.post('/micloud/verify', { config: { runsAgain: true } }, async (request) => {
    auth.requireUser(request)
    try {
      await verifyCookie(textOf(inputOf(request.body), 'cookie') ?? '')
      return { valid: true }
    } catch (error) {
      if (!(error instanceof RefusedCookie)) throw error
      return { valid: false, error: localizerFor(request)(error.text) }
    }
  })

  app.post('/micloud/notes', { config: { runsAgain: true } }, async (request) => {
    auth.requireUser(request)
    const { notes, folders } = await listNotes(textOf(inputOf(request.body), 'cookie') ?? '')
    return {
      folders,
      notes: notes.map(({ id, title, content, folderId, modifiedAt }) => ({
        id,
        title: title || plainStart(content),
        folderName: folders[folderId],
        modifyDate: modifiedAt?.getTime(),
      })),
    }
  })

  app.post<SpaceQuery>('/micloud/import-jobs', (request, reply) => {
    const input = inputOf(request.body)
    const options = orderOf(request, input)
    const ids = (textsOf(input, 'noteIds', maxNotes) ?? []).filter((id) => id.trim() && id.length <= maxIdLength)
    const { job, isNew } = jobs.start(options, textOf(input, 'cookie') ?? '', ids)
    reply.status(isNew ? 200 : 409)
    return { job }
  })
  app.get('/micloud/import-jobs/active', (request) => ({ job: jobs.active(auth.requireUser(request)) ?? null }))
  app.get<IdParams>('/micloud/import-jobs/:id', (request) => ({
    job: jobs.find(auth.requireUser(request), request.params.id),
  }))
  app.post<IdParams>('/micloud/import-jobs/:id/cancel', (request) => ({
    job: jobs.cancel(auth.requireUser(request), request.params.id),
  }))
  app.post<IdParams>('/micloud/import-jobs/:id/retry-failed', (request, reply) => {
    const user = auth.requireUser(request)
    const cookie = textOf(inputOf(request.body), 'cookie') ?? ''
    const { job, isNew } = jobs.retry(user, request.params.id, cookie, (target) => orderFor(request, target))
    reply.status(isNew ? 200 : 409)
    return { job }
  })

  app.get<IdParams>('/micloud/import-jobs/:id/events', (request, reply) => {
    const user = auth.requireUser(request)
    const job = jobs.find(user, request.params.id)
    const open = following.get(user.id) ?? 0
    if (open >= maxFollowing) throw tooMuchAtOnce()
    following.set(user.id, open + 1)
    const body = new PassThrough()
    let message = ''

    function look(): void {
      const now = JSON.stringify(job)
      if (now !== message) body.write(`data: ${now}\n\n`)
      message = now
      if (jobs.isOver(job)) end()
    }

    const timers = [
      setInterval(look, lookEvery),
      setInterval(() => body.write('event: heartbeat\ndata: {}\n\n'), beatEvery),
    ]

    function end(): void {
      for (const timer of timers) clearInterval(timer)
      body.end()
    }

    reply.raw.once('close', () => {
      end()
      const left = (following.get(user.id) ?? 0) - 1
      if (left > 0) following.set(user.id, left)
      else following.delete(user.id)
    })
    look()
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
      const options = orderOf(request, input)
      const sent = listOf(input, 'notes')
      const zone = timeZoneOf(request)
      // The job continues after the request has ended, so the received notes are stored on disk.
      const arrived = createTextSpool<Input>(services.settings.dataFolder)
      try {
        const memos: SpooledText<Input>[] = []
        for (const memo of sent) memos.push(await arrived.hold(memo))
        return longWork.start(options.user, async (onProgress) => {
          const leave = await placeFor(options.user.id)
          try {
            return await importMemos(filing, memos, { ...options, folder, hasMarkup, zone }, onProgress)
          } finally {
            leave()
            await arrived.drop()
          }
        })
      } catch (error) {
        await arrived.drop()
        throw error
      }
    })
  }
}
