import type { FastifyRequest } from 'fastify'
import { networkOf } from '../network/visitors'
import { createLruCache } from '../scheduling/lruCache'
import { isResourcePasswordCorrect } from './passwords'
import { createThrottle } from './throttle'

/**
 * What guests type at links that ask for something. Many addresses that guess together are stopped, too; where somebody
 * has got in, the link stays open for them.
 */
export function createLinkGuesses() {
  const perVisitor = createThrottle(10, 10 * 60)
  const perLink = createThrottle(100, 60 * 60)
  const welcome = createLruCache<true>(10_000)

  return async (request: FastifyRequest, linkId: string, typed: string, hash: string): Promise<boolean> => {
    const network = networkOf(request.ip)
    const visitor = `${linkId} ${network}`
    const isStranger = !welcome.get(visitor)
    perVisitor.attempt(visitor)
    if (isStranger) perLink.attempt(linkId)
    if (!(await isResourcePasswordCorrect(typed, hash, network))) return false
    perVisitor.succeeded(visitor)
    if (isStranger) perLink.succeeded(linkId)
    welcome.set(visitor, true)
    return true
  }
}
