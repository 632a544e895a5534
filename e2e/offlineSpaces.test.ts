/*
 * Fills the device's copy of the data, stops the server, works on in the same page, then starts
 * the server again and checks what has reached it. Notes and attachments are prepared while the
 * server runs; `keepSpaces` and `fetchAhead` have to finish before it stops. Both tests share one
 * world and leave its server running, because requests are needed to prepare the next test and to
 * read the results.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Attachment, Note, Notebook } from '@/api/records'
import { pdfWith } from '../server/tests/testDocuments'
import { createWorld, editor, fetchAhead, type World } from './world'

let world: World
const patient = { timeout: 30_000 }

beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

/**
 * Requires a note id, so that options of other lists, such as those of a combobox, do not match.
 * `hasText` also accepts a part of the text.
 */
const row = (page: Page, title: string) => page.locator('[role=option][data-note-id]', { hasText: title })

/** Resolves when the file at `address` and all other data are stored on the device. */
async function keepSpaces(page: Page, address: string): Promise<void> {
  // Registered before the switch is turned on, because only responses that arrive after this call
  // are noticed. The path alone is compared, so `address` has to come without an origin.
  const arrival = page.waitForResponse(
    (response) => new URL(response.url()).pathname === address && response.request().method() === 'GET',
    patient,
  )
  await page.getByRole('button', { name: 'Settings' }).first().click()
  await page.getByRole('tab', { name: 'Offline sync' }).click()
  await page.getByRole('switch', { name: 'Keep a full copy for offline use' }).click()
  await page.getByRole('combobox', { name: 'Kept on this device' }).click()
  await page.getByRole('option', { name: 'All pictures and files' }).click()
  // A response is reported once its headers are there; `finished` also waits for the body. The
  // status text need only be attached, not visible.
  await (await arrival).finished()
  await page.getByText('The copy is up to date').waitFor({ state: 'attached', ...patient })
  await page.getByRole('button', { name: 'Close' }).first().click()
}

it('shows and edits notes offline that were never opened before, and sends the changes later', async () => {
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  const start = { notebookId: notebook?.id, contentFormat: 'tiptap-json' }
  // Created without content, because the upload needs the note's id and the content needs the
  // address of the upload. The content follows in a second request, with the version returned
  // here.
  const note = await world.request<Note>('/notes', { method: 'POST', body: { ...start, title: 'Rain barrel' } })
  const marked = { ...start, contentFormat: 'markdown' }
  const list = { title: 'Shopping', content: 'Lids', contentText: 'Lids' }
  const shopping = await world.request<Note>('/notes', { method: 'POST', body: { ...marked, ...list } })
  const page = await world.open()
  // Runs in the page, where a canvas can produce a real image and the login token is in the local
  // storage. The width of 60 is checked again when the picture is shown offline.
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
  // The text comes before the picture, so the first paragraph is the one to click and continue
  // later.
  const content = { type: 'doc', content: [paragraph(text), paragraph({ type: 'image', attrs: { src: url } })] }
  const body = { content: JSON.stringify(content), contentText: text.text, version: note.version }
  await world.request(`/notes/${note.id}`, { method: 'PUT', body })
  await keepSpaces(page, url)
  await fetchAhead(page)

  await world.stopServer()
  await row(page, 'Rain barrel').click()
  await expect.poll(() => editor(page).innerText(), patient).toContain(text.text)
  const picture = page.locator('.resizable-image-wrapper img')
  // An image that could not be loaded has a natural width of 0. Only the real file, now read
  // without the server, gives 60.
  await expect.poll(() => picture.evaluate((image: HTMLImageElement) => image.naturalWidth), patient).toBe(60)
  await page.locator('.ProseMirror p').first().click()
  await page.keyboard.press('End')
  await page.keyboard.type(' And it leaks.')
  // Wait until the change is queued before leaving the note, so that opening the next one does not
  // compete with storing this one.
  await page.getByText('Queued').first().waitFor(patient)
  await row(page, 'Shopping').click()
  // The other editor has to show its text before anything is typed, or the keys could still go to
  // the previous note.
  await expect.poll(() => page.locator('.cm-content').innerText(), patient).toBe('Lids')
  await page.locator('.cm-content').click()
  await page.keyboard.press('Control+End')
  await page.keyboard.type(' and a tap')
  await page.getByText('Queued').first().waitFor(patient)

  await world.startServer()
  // Dispatched by hand, so that sending the changes does not depend on the browser noticing by
  // itself that the server is back.
  await page.evaluate(() => window.dispatchEvent(new Event('online')))
  const stored = async ({ id }: Note) => (await world.request<Note>(`/notes/${id}`)).contentText
  // This note also holds a picture, so only its sentence is looked for. The shopping list is plain
  // text and is compared as a whole: "Lids" plus " and a tap".
  await expect.poll(() => stored(note), patient).toContain('Two hundred litres. And it leaks.')
  await expect.poll(() => stored(shopping), patient).toBe('Lids and a tap')
})

it('opens files, and creates and deletes documents offline', async () => {
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  const markdown = { notebookId: notebook?.id, contentFormat: 'markdown' }
  const make = (title: string) => world.request<Note>('/notes', { method: 'POST', body: { ...markdown, title } })
  // Both notes are created, one after the other, but only the first is kept in a variable. The
  // second is later found by its title.
  const [lease] = [await make('Lease'), await make('Not needed')]
  const page = await world.open()
  // Arguments of `evaluate` are serialized, so the bytes of the PDF travel as an ordinary array of
  // numbers and become a `Uint8Array` again in the page.
  const url = await page.evaluate(
    async ([noteId, bytes]) => {
      const form = new FormData()
      form.append('noteId', noteId as string)
      form.append('file', new File([new Uint8Array(bytes as number[])], 'lease.pdf', { type: 'application/pdf' }))
      const headers = { Authorization: `Bearer ${localStorage.getItem('sorna-token')}` }
      const answer = await fetch('/api/attachments', { method: 'POST', body: form, headers })
      return ((await answer.json()) as Attachment).url
    },
    [lease!.id, [...pdfWith('The tenant waters the lemons')]] as const,
  )
  const body = { content: `[lease.pdf](${url})`, contentText: 'lease.pdf', version: lease!.version }
  await world.request(`/notes/${lease!.id}`, { method: 'PUT', body })
  // The viewer of the file.
  const arrivals = [/pdf\.worker/, /AttachmentPdfPreview/].map((address) =>
    page.waitForResponse((response) => address.test(response.url()), { timeout: 90_000 }),
  )
  // The waits for the viewer's scripts are already registered, since these may be requested as
  // soon as the copy begins. They get 90 seconds each, three times as long as the other waits.
  await keepSpaces(page, url)
  for (const response of await Promise.all(arrivals)) await response.finished()
  await fetchAhead(page)

  await world.stopServer()
  await row(page, 'Lease').click()
  // The note contains a Markdown link, which can be clicked as a link once the preview renders it.
  await page.getByRole('button', { name: 'Preview', exact: true }).first().click()
  await page.getByRole('link', { name: 'lease.pdf' }).click()
  const file = page.getByRole('dialog', { name: 'File details' })
  // With the server stopped, both the viewer and the file have to come from the device for this
  // count to appear.
  await file.getByText('1 / 1').waitFor(patient)
  await page.keyboard.press('Escape')

  const leaf = (name: string) => page.getByRole('treeitem', { name })
  await leaf('Not needed').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Move to Trash' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click()
  await leaf('Not needed').waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Create at the top level' }).click()
  await page.getByRole('menuitem', { name: 'Markdown note' }).click()
  // Selects whatever name the new note has been given, so that typing replaces it instead of
  // adding to it.
  await page.keyboard.press('ControlOrMeta+a')
  await page.keyboard.type('Written on the train')
  await page.keyboard.press('Enter')
  await leaf('Written on the train').waitFor()

  await world.startServer()
  await page.evaluate(() => window.dispatchEvent(new Event('online')))
  const titles = async () => (await world.request<Note[]>('/notes')).map(({ title }) => title)
  await expect.poll(titles, patient).toContain('Written on the train')
  // Polled separately, because the deletion may reach the server later than the new note.
  await expect.poll(titles, patient).not.toContain('Not needed')
})
