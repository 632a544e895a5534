/*
 * Runs `createIdempotentSave` against a small in-memory server and counts what is left there. Each
 * case lists the troubles of successive requests and the names typed in turn. All attempts but the
 * last must fail, and the last must return the name typed last.
 */
import { expect, it } from 'vitest'
import { createIdempotentSave } from './idempotentSave'
import { ApiError } from './request'

const lost = new TypeError('The connection broke')
const refused = new ApiError('Too long', { status: 400 })
const gone = new ApiError('Not found', { status: 404 })

/** A server that makes each name once, and loses or refuses what `troubles` say, one request after the other. */
function openServer(troubles: (Error | null)[]) {
  const things: { id: number; name: string }[] = []
  const known = new Map<string, { id: number; name: string }>()
  function answer<T>(work: () => T): T {
    const trouble = troubles.shift()
    // A refusal throws before the work, a lost answer only after it. The caller sees an error both
    // times, but only the lost one leaves something behind.
    if (trouble && trouble !== lost) throw trouble
    const done = work()
    if (trouble) throw trouble
    return done
  }
  const save = createIdempotentSave(
    async (name: string) =>
      answer(() => {
        // The same name gets the same thing again, as a repeated request with its idempotency key
        // would.
        const thing = known.get(name) ?? { id: things.length, name }
        if (!known.has(name)) things.push(thing)
        known.set(name, thing)
        // A copy, so that a later correction on the server doesn't change what the client holds.
        return { ...thing }
      }),
    async ({ id }, name) => answer(() => Object.assign(things[id]!, { name })),
  )
  return { save, names: () => things.map(({ name }) => name) }
}

// When the correction gets lost, the server already has 'B'. Typing 'A' again equals the first
// words, yet it must still be sent as a change, or 'B' would stay.
it.each([
  { what: 'corrected after a lost answer', troubles: [lost], typed: ['Movng', 'Moving'], left: ['Moving'] },
  { what: 'sent again as it was', troubles: [lost], typed: ['Moving', 'Moving'], left: ['Moving'] },
  { what: 'the line stays bad', troubles: [lost, lost], typed: ['Movng', 'Movin', 'Moving'], left: ['Moving'] },
  { what: 'the correction gets lost', troubles: [lost, null, lost], typed: ['A', 'B', 'A'], left: ['A'] },
  { what: 'first refused', troubles: [refused], typed: ['Much too long', 'Short'], left: ['Short'] },
  { what: 'refused when asked again', troubles: [lost, refused], typed: ['A', 'B'], left: ['A', 'B'] },
  { what: 'deleted since', troubles: [lost, null, gone], typed: ['A', 'B'], left: ['A', 'B'] },
])('a form makes one thing, whatever becomes of its answers: $what', async ({ troubles, typed, left }) => {
  const { save, names } = openServer(troubles)
  const last = typed.at(-1)
  for (const name of typed.slice(0, -1)) await expect(save(name)).rejects.toThrow()
  expect(await save(last!)).toMatchObject({ name: last })
  expect(names()).toEqual(left)
})
