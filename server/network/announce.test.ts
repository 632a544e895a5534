/*
 * Checks that `instanceName` leaves out port 3001, names other ports and keeps long titles within
 * 63 bytes.
 */
import { expect, it } from 'vitest'
import { instanceName } from './announce'

it('shortens titles to valid service names', () => {
  expect(instanceName('Home', 3001, 'nas')).toBe('Home (nas)')
  const name = instanceName('我们家的知识库'.repeat(5), 4000, 'nas')
  expect(Buffer.byteLength(name)).toBeLessThanOrEqual(63)
  expect(name).toMatch(/^[我们家的知识库]+ \(nas:4000\)$/)
})
