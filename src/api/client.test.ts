/*
 * Guards the merging of route records into `api`: it loads the route modules through a glob, notes
 * for each member name which file exports it, and then compares these names with the members of
 * `api`.
 */
import { expect, it } from 'vitest'
import { api } from './client'

/** Of two members with the same name, only one would remain. */
it('contains the members of all route files, without duplicate names', async () => {
  const files = import.meta.glob<Record<string, unknown>>('./routes/*.ts')
  const families = Object.keys(files).filter((file) => !file.includes('.test.'))
  const owners = new Map<string, string>()
  const twice: string[] = []
  for (const file of families) {
    const exported = await files[file]?.()
    for (const [name, routes] of Object.entries(exported ?? {})) {
      if (!name.endsWith('Routes')) continue
      for (const member of Object.keys(routes as object)) {
        if (owners.has(member)) twice.push(`${member}: ${owners.get(member)} and ${file}`)
        owners.set(member, file)
      }
    }
  }
  expect(twice).toEqual([])
  // A glob that matches nothing would leave the map empty, and the checks before and after this
  // one would pass.
  expect(owners.size).toBeGreaterThan(200)
  expect([...owners.keys()].filter((member) => !Object.hasOwn(api, member))).toEqual([])
})
