import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, Notebook } from '@/api/records'
import { createWorld, type World } from './world'

let world: World
const patient = { timeout: 20_000 }

beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

/** A picture with a red left half and a blue right half, uploaded to a note. */
function upload(page: Page, noteId: string, width: number, height: number): Promise<string> {
  const shape = { noteId, width, height }
  return page.evaluate(async ({ noteId, width, height }) => {
    const canvas = new OffscreenCanvas(width, height)
    const context = canvas.getContext('2d') as OffscreenCanvasRenderingContext2D
    for (const [index, color] of ['red', 'blue'].entries()) {
      context.fillStyle = color
      context.fillRect((index * width) / 2, 0, width / 2, height)
    }
    const form = new FormData()
    form.append('noteId', noteId)
    form.append('file', await canvas.convertToBlob({ type: 'image/jpeg' }), 'photo.jpg')
    const headers = { Authorization: `Bearer ${localStorage.getItem('sorna-token')}` }
    const answer = await fetch('/api/attachments', { method: 'POST', body: form, headers })
    return (await answer.json()).url
  }, shape)
}

/** Its size, and the colours of its upper left and lower right corner. */
function look(page: Page, url: string) {
  return page.evaluate(async (url) => {
    const headers = { Authorization: `Bearer ${localStorage.getItem('sorna-token')}` }
    const file = await (await fetch(url, { headers })).blob()
    const picture = await createImageBitmap(file)
    const { width, height } = picture
    const context = new OffscreenCanvas(width, height).getContext('2d') as OffscreenCanvasRenderingContext2D
    context.drawImage(picture, 0, 0)
    const color = (x: number, y: number) => {
      const [red = 0, , blue = 0] = context.getImageData(x, y, 1, 1).data
      return red > 200 ? 'red' : blue > 200 ? 'blue' : 'other'
    }
    return { type: file.type, width, height, corners: [color(5, 5), color(width - 5, height - 5)] }
  }, url)
}

it('on a phone a large mirrored photo is turned as it is seen, stays a photo and its own place, though another came above it meanwhile', async () => {
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  const start = { notebookId: notebook?.id, title: 'Photos', contentFormat: 'tiptap-json' }
  const note = await world.request<Note>('/notes', { method: 'POST', body: start })
  const page = await world.open({ viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true })
  const [photo, other] = [await upload(page, note.id, 6000, 3000), await upload(page, note.id, 40, 20)]
  const write = async (...pictures: string[]) => {
    const images = pictures.map((src) => ({
      type: 'paragraph',
      content: [{ type: 'image', attrs: { src, flipX: src === photo } }],
    }))
    const content = JSON.stringify({ type: 'doc', content: images })
    const { version } = await world.request<Note>(`/notes/${note.id}`)
    await world.request(`/notes/${note.id}`, { method: 'PUT', body: { content, contentText: '', version } })
  }
  const written = async () =>
    [...(await world.request<Note>(`/notes/${note.id}`)).content.matchAll(/"src":"([^"]+)"/g)].map(([, src]) => src)
  await write(photo)

  await page.locator('[role=option][data-note-id]', { hasText: 'Photos' }).tap()
  const shown = page.locator('.resizable-image-wrapper img')
  await shown.tap()
  await page.getByRole('button', { name: 'Edit image' }).tap()
  await page.getByRole('button', { name: 'Rotate right' }).last().tap()
  await write(other, photo)
  await expect.poll(() => shown.count(), patient).toBe(2)
  await page.getByRole('button', { name: 'Save', exact: true }).tap()

  await expect.poll(async () => (await written()).includes(photo), patient).toBe(false)
  const { content } = await world.request<Note>(`/notes/${note.id}`)
  expect(content).not.toContain('"flipX":true')
  const [first, second = ''] = await written()
  expect(first).toBe(other)
  expect(await look(page, second)).toEqual({
    width: 2048,
    height: 4096,
    corners: ['blue', 'red'],
    type: 'image/jpeg',
  })
}, 90_000)
