/*
 * Checks the order and the removal of layers that `wrapApiMember` puts around a function.
 */
import { expect, it } from 'vitest'
import { wrapApiMember } from './middleware'

it('removes a layer from the middle of the chain, and installs none twice', () => {
  const api = { read: (id: string) => id }
  const appending = (suffix: string) => (next: typeof api.read) => (id: string) => `${next(id)}${suffix}`
  const [inner, outer] = [appending('1'), appending('2')]
  const removeInner = wrapApiMember(api, 'read', inner)
  wrapApiMember(api, 'read', inner)
  const removeOuter = wrapApiMember(api, 'read', outer)
  expect(api.read('n')).toBe('n12')
  // The outer layer still calls the inner one's member, which now passes the call straight on: 'n'
  // becomes 'n2'.
  removeInner()
  expect(api.read('n')).toBe('n2')
  removeOuter()
  expect(api.read('n')).toBe('n')
})
