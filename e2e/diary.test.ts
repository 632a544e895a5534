import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note } from '@/api/records'
import type { DiaryTimeline } from '@/api/routes/diary'
import type { JournalArchiveMonth } from '@/api/routes/journals'
import { createWorld, editor, openNewNote, type World } from './world'

let world: World
beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

const patient = { timeout: 15_000 }
const moments = async () => (await world.request<DiaryTimeline>('/diary/timeline')).items
const composer = (page: Page) => page.getByPlaceholder("What's on your mind...")
const post = (page: Page) => page.getByRole('button', { name: 'Post', exact: true }).click()
const show = (page: Page, view: string) =>
  page.getByRole('navigation', { name: 'Daily records views' }).getByRole('button', { name: view }).click()

async function openRecords(page?: Page) {
  const opened = page ?? (await world.open())
  await opened.getByRole('button', { name: 'Daily records', exact: true }).click()
  return opened
}

it('a look at the calendar loses neither words nor pictures, and they go out once', async () => {
  const page = await openRecords()
  const buffer = await page.screenshot()
  const names = ['one', 'two', 'three'].map((name) => `${name}.png`)
  const chooser = page.waitForEvent('filechooser')
  await page.getByRole('button', { name: 'Image', exact: true }).first().click()
  await (await chooser).setFiles(names.map((name) => ({ name, mimeType: 'image/png', buffer })))
  await composer(page).fill('Three views of the house')
  await show(page, 'Calendar')
  await show(page, 'Moments')
  await expect.poll(() => composer(page).inputValue(), patient).toBe('Three views of the house')
  await post(page)
  await page.getByRole('article').getByText('Three views of the house').waitFor()
  expect((await moments()).map(({ contentText, media }) => [contentText, media.length])).toEqual([
    ['Three views of the house', 3],
  ])
  await page.close()
})

it('what could not be posted is kept, through a reload, until the server is back', async () => {
  const page = await openRecords()
  await composer(page).fill('Written in the tunnel')
  await world.stopServer()
  await post(page)
  await page.getByText('Not posted.').first().waitFor()
  await world.startServer()
  await page.reload()
  await openRecords(page)
  await expect.poll(() => composer(page).inputValue(), patient).toBe('Written in the tunnel')
  await post(page)
  await page.getByRole('article').getByText('Written in the tunnel').waitFor()
  const sent = (await moments()).filter(({ contentText }) => contentText === 'Written in the tunnel')
  expect(sent).toHaveLength(1)
  await page.close()
})

it('two windows and the slash menu find one journal for today', async () => {
  const page = await openRecords()
  const beside = await world.openBeside(page)
  await openRecords(beside)
  const create = (window: Page) => window.getByRole('button', { name: "Create this day's journal" })
  for (const window of [page, beside]) {
    await show(window, 'Journal')
    await create(window).waitFor()
  }
  await Promise.all([create(page).click(), create(beside).click()])
  await Promise.all([editor(page).waitFor(), editor(beside).waitFor()])
  await beside.close()
  await page.close()
  for (const format of ['tiptap-json', 'markdown']) {
    const { page: writing, note } = await openNewNote(world, `Plans ${format}`, format)
    await writing.keyboard.type('See /today')
    await writing.getByRole('option', { name: /^Today/ }).click()
    const content = async () => (await world.request<Note>(`/notes/${note.id}`)).content
    await expect.poll(content, patient).toMatch(/note:[\w-]+/)
    await writing.close()
  }
  const { archive } = await world.request<{ archive: JournalArchiveMonth[] }>('/journals/archive')
  expect(archive.flatMap(({ journals }) => journals)).toHaveLength(1)
})
