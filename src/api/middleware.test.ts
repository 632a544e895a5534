import { expect, it } from 'vitest'
import { wrapApiMember } from './middleware'

it('takes a layer out of the middle of a chain, and installs none twice', () => {
  const api = { read: (id: string) => id }
  const mark = (sign: string) => (next: typeof api.read) => (id: string) => `${next(id)}${sign}`
  const [inner, outer] = [mark('1'), mark('2')]
  const removeInner = wrapApiMember(api, 'read', inner)
  wrapApiMember(api, 'read', inner)
  const removeOuter = wrapApiMember(api, 'read', outer)
  expect(api.read('n')).toBe('n12')
  removeInner()
  expect(api.read('n')).toBe('n2')
  removeOuter()
  expect(api.read('n')).toBe('n')
})
