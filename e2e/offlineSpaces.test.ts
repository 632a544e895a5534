import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Attachment, Note, Notebook } from '@/api/records'
import { createWorld, editor, type World } from './world'

let world: World
const patient = { timeout: 30_000 }

beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

const row = (page: Page, title: string) => page.locator('[role=option][data-note-id]', { hasText: title })

async function keepSpaces(page: Page) {
  await page.getByRole('button', { name: 'Settings' }).first().click()
  await page.getByRole('tab', { name: 'Offline sync' }).click()
  await page.getByRole('switch', { name: 'Keep a full copy for offline use' }).click()
  await page.getByText('The copy is up to date').waitFor({ state: 'attached', ...patient })
  await page.getByRole('button', { name: 'Close' }).first().click()
}

it('notes never opened before show their text and pictures without the server, and take words that arrive later', async () => {
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  const start = { notebookId: notebook?.id, contentFormat: 'tiptap-json' }
  const note = await world.request<Note>('/notes', { method: 'POST', body: { ...start, title: 'Rain barrel' } })
  const marked = { ...start, contentFormat: 'markdown' }
  const list = { title: 'Shopping', content: 'Lids', contentText: 'Lids' }
  const shopping = await world.request<Note>('/notes', { method: 'POST', body: { ...marked, ...list } })
  for (const format of [start, marked]) {
    await world.request('/notes', { method: 'POST', body: { ...format, title: `Before ${format.contentFormat}` } })
  }
  const page = await world.open()
  const url = await page.evaluate(async (noteId) => {
    const canvas = new OffscreenCanvas(60, 40)
    canvas.getContext('2d')?.fillRect(0, 0, 60, 40)
    const form = new FormData()
    form.append('noteId', noteId)
    form.append('file', await canvas.convertToBlob(), 'barrel.png')
    const headers = { Authorization: `Bearer ${localStorage.getItem('sorna-token')}` }
    const answer = await fetch('/api/attachments', { method: 'POST', body: form, headers })
    return ((await answer.json()) as Attachment).url
  }, note.id)
  const paragraph = (...content: object[]) => ({ type: 'paragraph', content })
  const text = { type: 'text', text: 'Two hundred litres.' }
  const content = { type: 'doc', content: [paragraph(text), paragraph({ type: 'image', attrs: { src: url } })] }
  const body = { content: JSON.stringify(content), contentText: text.text, version: note.version }
  await world.request(`/notes/${note.id}`, { method: 'PUT', body })
  // The editors themselves have to be on the page before the server goes.
  for (const [title, kind] of [
    ['Before tiptap-json', '.ProseMirror'],
    ['Before markdown', '.cm-content'],
  ] as const) {
    await row(page, title).click()
    await page.locator(kind).waitFor()
  }
  await keepSpaces(page)

  await world.stopServer()
  await row(page, 'Rain barrel').click()
  await expect.poll(() => editor(page).innerText(), patient).toContain(text.text)
  const picture = page.locator('.resizable-image-wrapper img')
  await expect.poll(() => picture.evaluate((image: HTMLImageElement) => image.naturalWidth), patient).toBe(60)
  await page.locator('.ProseMirror p').first().click()
  await page.keyboard.press('End')
  await page.keyboard.type(' And it leaks.')
  await page.getByText('Queued').first().waitFor(patient)
  await row(page, 'Shopping').click()
  await expect.poll(() => page.locator('.cm-content').innerText(), patient).toBe('Lids')
  await page.locator('.cm-content').click()
  await page.keyboard.press('Control+End')
  await page.keyboard.type(' and a tap')
  await page.getByText('Queued').first().waitFor(patient)

  await world.startServer()
  await page.evaluate(() => window.dispatchEvent(new Event('online')))
  const stored = async ({ id }: Note) => (await world.request<Note>(`/notes/${id}`)).contentText
  await expect.poll(() => stored(note), patient).toContain('Two hundred litres. And it leaks.')
  await expect.poll(() => stored(shopping), patient).toBe('Lids and a tap')
})
