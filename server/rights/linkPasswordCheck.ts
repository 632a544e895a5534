/*
 * Counts an attempt at a link, then compares the password, and after a success reports it to the
 * throttles and remembers the visitor. Calls must share one instance to share limits.
 */
import type { FastifyRequest } from 'fastify'
import { networkOf } from '../network/clientOrigin'
import { createLruCache } from '../scheduling/lruCache'
import { isResourcePasswordCorrect } from './passwords'
import { createThrottle } from './throttle'

/** One limit per visitor, and one per link. Networks that have entered the right password are exempt from that. */
export function createLinkPasswordCheck() {
  const perVisitor = createThrottle(10, 10 * 60)
  const perLink = createThrottle(100, 60 * 60)
  const knownVisitors = createLruCache<true>(10_000)

  return async (request: FastifyRequest, linkId: string, password: string, hash: string): Promise<boolean> => {
    const network = networkOf(request.ip)
    // Includes the link, so that a success here gives no exemption at another link.
    const visitor = `${linkId} ${network}`
    const isNew = !knownVisitors.get(visitor)
    // Comes before the await, so that parallel guesses are counted while earlier ones still
    // compute.
    perVisitor.attempt(visitor)
    if (isNew) perLink.attempt(linkId)
    if (!(await isResourcePasswordCorrect(password, hash, network))) return false
    perVisitor.recordSuccess(visitor)
    if (isNew) perLink.recordSuccess(linkId)
    knownVisitors.set(visitor, true)
    return true
  }
}
