/*
 * Takes one shared world through two jobs of the settings dialog in a single browser page. A zip
 * built in memory is imported twice, and the notes on the server are then compared with its
 * messages. After that a note with an unreachable picture is created by request and run through
 * the image tool, whose failure list must name the picture's address.
 */
import { strToU8, zipSync } from 'fflate'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { NoteListItem } from '@/api/records'
import { createWorld, type World } from './world'

let world: World
beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

const patient = { timeout: 30_000 }

it('imports a favorites package sent twice only once, and lists missing images', async () => {
  const message = (id: string, more: object) => ({ id: `favorite_${id}`, createTime: 1751364000, ...more })
  const messages = [
    message('7_501_text_0', { renderType: 'text', content: 'Packing list\nSocks' }),
    message('9_502_attachment_0', { renderType: 'link', linkType: 'link', title: 'Tea', url: 'https://tea.invalid' }),
  ]
  const list = JSON.stringify({ account: 'demo', conversation: { username: '__favorites__' }, messages })
  // The same bytes are sent in both passes, so the second pass carries message ids that were
  // already imported.
  const buffer = Buffer.from(zipSync({ 'conversations/0001/messages.json': strToU8(list) }))
  const page = await world.open()
  await page.getByRole('button', { name: 'Settings' }).first().click()
  const dialog = page.getByRole('dialog', { name: 'Settings' })
  await dialog.getByRole('tab', { name: 'Data', exact: true }).click()
  await dialog.getByRole('tab', { name: 'Import', exact: true }).click()
  await dialog.getByRole('button', { name: 'WeChat Favorites' }).click()
  // Each number is the count of created notes expected from a pass: 2 for the first, 0 for the
  // repeat.
  for (const count of [2, 0]) {
    const file = { name: 'favorites.zip', mimeType: 'application/zip', buffer }
    await dialog.locator('input[accept*=zip]').setInputFiles(file)
    await dialog.getByRole('button', { name: 'Start import' }).click(patient)
    const report = dialog.getByRole('region', { name: 'Import report' })
    await report.getByText('Created').waitFor(patient)
    // `textContent` is read once without retrying for a value, so the wait for the label above has
    // to come first.
    expect(await report.locator('dd').first().textContent()).toBe(String(count))
    await dialog.getByRole('button', { name: 'Choose another file' }).click()
  }
  const notes = await world.request<NoteListItem[]>('/notes')
  // The text message has no title, so its first line, "Packing list", becomes one.
  expect(notes.map(({ title }) => title)).toEqual(['Packing list', 'Tea'])

  // The `.invalid` domain is reserved and never resolves, so the download fails wherever the test
  // runs.
  const body = { title: 'Trip', contentFormat: 'markdown', content: '![](https://pictures.invalid/a.png)' }
  await world.request('/notes', { method: 'POST', body })
  await dialog.getByRole('button', { name: 'Close' }).first().click()
  await page.getByText('Trip', { exact: true }).first().click(patient)
  await page.getByRole('button', { name: 'Settings' }).first().click()
  await dialog.getByRole('tab', { name: 'Data', exact: true }).click()
  await dialog.getByRole('button', { name: 'Open tool' }).click()
  const tool = page.getByRole('dialog', { name: 'Remote image localization' })
  await tool.getByRole('button', { name: 'Scan images' }).click()
  await tool.getByRole('button', { name: 'Start localization' }).click(patient)
  await tool.getByRole('button', { name: 'Retry failures' }).waitFor(patient)
  await tool.getByText('Failure and skip details (1)').click()
  await tool.getByText('https://pictures.invalid/a.png').waitFor()
}, 180_000)
