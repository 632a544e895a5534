import type { FastifyRequest } from 'fastify'
import { HttpError } from '../httpError'
import { networkOf } from '../network/clientOrigin'
import { createThrottle } from './throttle'

/** A class may share one IP address, so each name has its own limit, and all names of a network share a higher one. */
export function createCommentLimit() {
  const perGuest = createThrottle(10, 60, tooManyComments)
  const perNetwork = createThrottle(60, 60, tooManyComments)

  return (request: FastifyRequest, linkId: string, name: string): void => {
    const network = `${linkId} ${networkOf(request.ip)}`
    perGuest.attempt(`${network} ${name}`)
    perNetwork.attempt(network)
  }
}

function tooManyComments(): HttpError {
  return new HttpError(429, 'TOO_MANY_COMMENTS', {
    en: 'Too many comments at once. Please continue in a minute.',
    zh: '评论过于频繁，请一分钟后再继续',
  })
}
