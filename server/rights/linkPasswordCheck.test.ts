/*
 * One check instance serves all expectations, so their order matters: its counts and remembered
 * visitors carry over.
 */
import type { FastifyRequest } from 'fastify'
import { expect, it } from 'vitest'
import { createLinkPasswordCheck } from './linkPasswordCheck'
import { hashPassword } from './passwords'

it('blocks guesses at a link from many addresses, except for earlier visitors and other links', async () => {
  const isRight = createLinkPasswordCheck()
  const from = (ip: string) => ({ ip }) as FastifyRequest
  const hash = await hashPassword('rain')
  // A stored hash with the lowest cost, so that the test is fast.
  const cheap = `scrypt$2$1$1$c2FsdA$${Buffer.alloc(32).toString('base64url')}`
  expect(await isRight(from('203.0.113.7'), 'link', 'rain', hash)).toBe(true)
  // Every guess has its own address, so the limit of 10 per visitor doesn't interfere. The success
  // above must not use up one of the link's 100 attempts, or the last guess would throw.
  for (let guess = 0; guess < 100; guess += 1) {
    expect(await isRight(from(`10.0.0.${guess}`), 'link', `${guess}`, cheap)).toBe(false)
  }
  // Even the right password is refused, because attempts are counted before it is compared.
  await expect(isRight(from('10.0.1.1'), 'link', 'rain', hash)).rejects.toMatchObject({ status: 429 })
  expect(await isRight(from('203.0.113.7'), 'link', 'rain', hash)).toBe(true)
  expect(await isRight(from('10.0.1.1'), 'other link', 'rain', hash)).toBe(true)
})
