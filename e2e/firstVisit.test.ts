/*
 * Signs in on a fresh world, opens the tasks and checks that the page has loaded fewer than 70
 * scripts and style sheets by then, counted by the ending of their addresses.
 */
import { expect, it } from 'vitest'
import { createWorld, signIn } from './world'

it('a first visit needs few requests for code, since each takes long on distant connections', async () => {
  const world = await createWorld()
  const page = await world.open({ signedIn: false })
  await signIn(page)
  await page.getByRole('button', { name: 'Tasks', exact: true }).click()
  await page.getByLabel('Add a new task').waitFor()
  const resources = await page.evaluate(() => performance.getEntriesByType('resource').map(({ name }) => name))
  expect(resources.filter((name) => /\.(?:js|css)$/.test(name)).length).toBeLessThan(70)
  await world.close()
})
