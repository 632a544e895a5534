import type { FastifyError } from 'fastify'
import { errorAnswer } from '../httpError'
import type { IdParams, RouteFamily } from '../services'

export const jobRoutes: RouteFamily = (app, { auth, longWork }) => {
  app.get<IdParams>('/jobs/:id', { config: { scope: 'export:import' } }, async (request, reply) => {
    const look = longWork.look(auth.requireUser(request), request.params.id)
    if ('result' in look) {
      reply.type('application/json; charset=utf-8')
      return `{"result":${await look.result.read()}}`
    }
    // A failed job is a successful answer; an error status would mean that the status request failed.
    return 'error' in look ? { failed: errorAnswer(look.error as FastifyError, request) } : look
  })
}
