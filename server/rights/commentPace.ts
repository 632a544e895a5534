import type { FastifyRequest } from 'fastify'
import { networkOf } from '../network/visitors'
import { Refusal } from '../refusal'
import { createThrottle } from './throttle'

/**
 * How much people without an account may say at a place. Guests are who they say, and a class or an office may write from
 * one address: each name has a pace of its own, and so have all of them together.
 */
export function createCommentPace() {
  const perGuest = createThrottle(10, 60, tooManyComments)
  const perNetwork = createThrottle(60, 60, tooManyComments)

  return (request: FastifyRequest, placeId: string, name: string): void => {
    const network = `${placeId} ${networkOf(request.ip)}`
    perGuest.attempt(`${network} ${name}`)
    perNetwork.attempt(network)
  }
}

function tooManyComments(): Refusal {
  return new Refusal(429, 'TOO_MANY_COMMENTS', {
    en: 'That was a lot at once. Please go on in a minute.',
    zh: '评论过于频繁，请一分钟后再继续',
  })
}
