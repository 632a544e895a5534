import type { FastifyError } from 'fastify'
import { toErrorResponse } from '../httpError'
import type { IdParams, RouteFamily } from '../services'

export const jobRoutes: RouteFamily = (app, { auth, longWork }) => {
  app.get<IdParams>('/jobs/:id', { config: { scope: 'export:import' } }, async (request, reply) => {
    const status = longWork.getStatus(auth.requireUser(request), request.params.id)
    if ('result' in status) {
      reply.type('application/json; charset=utf-8')
      return `{"result":${await status.result.read()}}`
    }
    // A failed job is a successful answer; an error status would mean that the status request failed.
    return 'error' in status ? { failed: toErrorResponse(status.error as FastifyError, request) } : status
  })
}
