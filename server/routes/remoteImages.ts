/*
 * Registers the HTTP routes that scan notes for remote images and manage the jobs that import
 * them. The handlers work out the user and the scope, then hand over to one shared job runner,
 * which is stopped when the server closes. Starting work also takes the folders locked for this
 * request and a localizer, while listing, finding and cancelling need just the user.
 */
import type { FastifyRequest } from 'fastify'
import type { ImageLocalizationScope } from '@/api/imageLocalization'
import { invalid, isUuid, localizerFor } from '../httpError'
import { createImageJobs, type ImageImportOptions } from '../imports/remoteImages'
import { createNodeLibrary } from '../notes/nodeLibrary'
import { countOf, idOf, inputOf, numberOf, textsOf } from '../requests/input'
import type { IdParams, RouteFamily } from '../services'

const path = '/attachments/remote-image-localization'
const maxListed = 50

export const remoteImageRoutes: RouteFamily = (app, services) => {
  const { auth, access } = services
  const jobs = createImageJobs(services, createNodeLibrary(services))
  app.addHook('onClose', async () => jobs.stop())

  function readOptions(request: FastifyRequest): ImageImportOptions {
    const user = auth.requireUser(request)
    return { user, locked: access.lockedFoldersFor(request, user), localize: localizerFor(request) }
  }

  app.post(`${path}/scan`, { config: { skipsIdempotency: true } }, (request) =>
    jobs.scan(readOptions(request), scopeOf(request.body)),
  )
  app.post(`${path}/jobs`, (request) => jobs.create(readOptions(request), scopeOf(request.body)))
  app.get<{ Querystring: { limit?: string } }>(`${path}/jobs`, (request) => {
    const limit = countOf(request.query.limit, 20, maxListed)
    return { jobs: jobs.list(auth.requireUser(request), limit) }
  })
  app.get<IdParams>(`${path}/jobs/:id`, (request) => jobs.find(auth.requireUser(request), request.params.id))
  app.post<IdParams>(`${path}/jobs/:id/cancel`, (request) => jobs.cancel(auth.requireUser(request), request.params.id))
  app.post<IdParams>(`${path}/jobs/:id/retry`, (request) => jobs.retry(readOptions(request), request.params.id))
}

/**
 * A notebook wins over single notes: when the body has both, `noteIds` and the expected versions
 * are ignored.
 */
function scopeOf(body: unknown): ImageLocalizationScope {
  const input = inputOf(body)
  const notebookId = idOf(input, 'notebookId')
  if (notebookId) return { notebookId }
  // Entries that are no UUID are dropped silently, and the request fails if none remain.
  const noteIds = (textsOf(input, 'noteIds') ?? []).filter(isUuid)
  if (noteIds.length === 0) throw invalid('Select notes or a notebook first', '请选择要处理的笔记或笔记本')
  const versions = inputOf(input.expectedVersions)
  // Notes without a number stay in the scope, but get no expected version: notes a and b with `{
  // a: 3 }` give `{ a: 3 }`.
  const versionEntries = noteIds.flatMap((id) => {
    const version = numberOf(versions, id)
    return version === undefined ? [] : [[id, version] as const]
  })
  return { noteIds, expectedVersions: Object.fromEntries(versionEntries) }
}
