import type { FastifyInstance } from 'fastify'
import { Refusal } from '../refusal'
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

/** Pages take a 503 for a server that is away for a moment: they keep what they wanted to write, and send it later. */
export function refuseWhileClosed(gate: Gate, scope: FastifyInstance): void {
  scope.addHook('onRequest', async (request) => {
    // Whoever started it still learns how it ended.
    if (gate.isOpen || request.routeOptions.url?.startsWith('/api/jobs/')) return
    throw new Refusal(503, 'RESTORING', {
      en: 'The server is restoring a backup. Please wait a moment.',
      zh: '服务器正在恢复备份，请稍候',
    })
  })
}
