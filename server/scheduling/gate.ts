import type { FastifyInstance } from 'fastify'
import { HttpError } from '../httpError'
import type { Gate } from '../types'

export function createGate(): Gate {
  let isOpen = true
  return {
    get isOpen() {
      return isOpen
    },
    close() {
      isOpen = false
    },
    open() {
      isOpen = true
    },
  }
}

/** Refuses requests with 503 while the gate is closed. Clients keep their changes and send them later. */
export function refuseWhileRestoring(gate: Gate, scope: FastifyInstance): void {
  scope.addHook('onRequest', async (request) => {
    // The client that started the restore still gets its result.
    if (gate.isOpen || request.routeOptions.url?.startsWith('/api/jobs/')) return
    throw new HttpError(503, 'RESTORING', {
      en: 'The server is restoring a backup. Please wait a moment.',
      zh: '服务器正在恢复备份，请稍候',
    })
  })
}
