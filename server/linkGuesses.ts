import type { FastifyRequest } from 'fastify'
import { isDoorPassword } from './passwords'
import { createThrottle } from './throttle'
import { networkOf } from './visitors'

const maxWelcome = 10_000

/**
 * What guests type at links that ask for something. Many addresses that guess together are stopped, too; where somebody
 * has got in, the link stays open for them.
 */
export function createLinkGuesses() {
  const perVisitor = createThrottle(10, 10 * 60)
  const perLink = createThrottle(100, 60 * 60)
  const welcome = new Set<string>()

  return async (request: FastifyRequest, linkId: string, typed: string, hash: string): Promise<boolean> => {
    const network = networkOf(request.ip)
    const visitor = `${linkId} ${network}`
    const isStranger = !welcome.has(visitor)
    perVisitor.attempt(visitor)
    if (isStranger) perLink.attempt(linkId)
    if (!(await isDoorPassword(typed, hash, network))) return false
    perVisitor.succeeded(visitor)
    if (isStranger) perLink.succeeded(linkId)
    if (welcome.size >= maxWelcome) welcome.clear()
    welcome.add(visitor)
    return true
  }
}
