/*
 * Checks how a second name is treated after the answer to the first save was lost.
 */
import { renderHook } from '@testing-library/react'
import { expect, it } from 'vitest'
import { useIdempotentSave } from './useIdempotentSave'

it.each([
  { seen: false, left: ['Moving'] },
  { seen: true, left: ['Movng', 'Moving'] },
])('a name typed after a lost answer corrects the first thing unless the list shows that: $seen', async (one) => {
  const things: { id: string; name: string }[] = []
  let isLost = true
  // Stores the thing before throwing, like a server that applied a request whose answer never
  // arrived.
  const make = async ({ name }: { name: string }) => {
    const thing = things.find((known) => known.name === name) ?? { id: String(things.length), name }
    if (!things.includes(thing)) things.push(thing)
    if (isLost) throw new TypeError('The connection broke')
    return thing
  }
  const correct = async (thing: { id: string; name: string }, words: { name: string }) => Object.assign(thing, words)
  const form = renderHook(({ list }) => useIdempotentSave(list, make, correct), { initialProps: { list: [...things] } })
  await expect(form.result.current({ name: 'Movng' })).rejects.toThrow()
  isLost = false
  // The list now shows 'Movng' under an id it didn't have at the first save, so 'Moving' makes a
  // second thing. Without this, it renames the first.
  if (one.seen) form.rerender({ list: [...things] })
  await form.result.current({ name: 'Moving' })
  expect(things.map(({ name }) => name)).toEqual(one.left)
})
