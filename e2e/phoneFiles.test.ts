/*
 * Drives the app in a phone shell against a test server and checks where files end up. Each test
 * starts with openNote, which creates a note through the API, signs in on the phone page and puts
 * the cursor in the editor. Functions passed as shell members answer the page's calls to the
 * phone. The first two tests compare the note stored on the server, and the last one reads the
 * page's message and the recorded phone calls. One world serves the whole file, so each note has
 * its own title.
 */
import { crc32, deflateSync } from 'node:zlib'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, Notebook } from '@/api/records'
import type { ShareImportPayload, ShareUpload } from '@/platform/shareImport'
import { openPhoneShell, type ShellMembers } from './shells'
import { createWorld, editor, signIn, type World } from './world'

let world: World
beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

/**
 * The note is created before the page signs in, because it is then picked from the list by its
 * title. The returned read asks the server again on every call, so polling it sees a save as soon
 * as it arrives.
 */
async function openNote(title: string, members: ShellMembers = {}, contentFormat = 'tiptap-json') {
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  const body = { notebookId: notebook?.id, title, content: '', contentText: '', contentFormat }
  const note = await world.request<Note>('/notes', { method: 'POST', body })
  const { page, phone } = await openPhoneShell(world, { members })
  await page.getByLabel('Server Address').fill(world.url)
  await signIn(page)
  await page.locator('[role=option][data-note-id]', { hasText: title }).click()
  await editor(page).click()
  return { page, phone, read: () => world.request<Note>(`/notes/${note.id}`) }
}

/** A valid image of one pixel, because the page and the server check the content. */
function picture(): Buffer {
  const chunk = (type: string, data: Buffer) => {
    const length = Buffer.alloc(4)
    length.writeUInt32BE(data.length)
    // A PNG checksum covers the type and the data but not the length before them. For IEND the
    // data is empty: the length is 0, and the sum covers just the four letters.
    const named = Buffer.concat([Buffer.from(type), data])
    const sum = Buffer.alloc(4)
    sum.writeUInt32BE(crc32(named))
    return Buffer.concat([length, named, sum])
  }
  const head = Buffer.from([0, 0, 0, 1, 0, 0, 0, 1, 8, 0, 0, 0, 0])
  const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])
  const pixel = chunk('IDAT', deflateSync(Buffer.from([0, 0])))
  return Buffer.concat([signature, chunk('IHDR', head), pixel, chunk('IEND', Buffer.alloc(0))])
}

async function namesInText(content: string): Promise<string[]> {
  const { items } = await world.request<{ items: { id: string; filename: string }[] }>('/files?pageSize=100')
  const names = new Map(items.map(({ id, filename }) => [id, filename]))
  // Names come out in the order of the text, with repeats. An id that is not among the listed
  // files gives an empty name, so the comparison fails instead of silently skipping a picture.
  return [...content.matchAll(/"src":"\/api\/attachments\/([\w-]+)/g)].map(([, id = '']) => names.get(id) ?? '')
}

it('adds thirty photos to a note on a slow connection, and only retries the rejected one', async () => {
  const { page, read } = await openNote('Album')
  const photos = Array.from({ length: 30 }, (_, index) => `${String(index + 1).padStart(2, '0')}.png`)
  const sent: string[] = []
  await page.route('**/api/attachments', async (route) => {
    // Latin-1 maps each byte to one character, so the binary image data cannot break the search
    // for the file name in the multipart body.
    const [, name = ''] = /filename="(.*?)"/.exec(route.request().postDataBuffer()?.toString('latin1') ?? '') ?? []
    if (!name) return route.continue()
    sent.push(name)
    await new Promise((resolve) => setTimeout(resolve, 50))
    // The count is read after the delay, so 07.png is hit only if uploads run one at a time. With
    // several under way, the count could pass 7 before the check. The retry is request 31 and goes
    // through.
    if (sent.length === 7) return route.fulfill({ status: 507, json: { error: 'No space left' } })
    return route.continue()
  })
  await page.getByRole('button', { name: 'More', exact: true }).last().click()
  await page.getByRole('button', { name: 'Insert Image', exact: true }).click()
  const chooser = page.waitForEvent('filechooser')
  await page.getByRole('button', { name: 'Gallery' }).click()
  await (await chooser).setFiles(photos.map((name) => ({ name, mimeType: 'image/png', buffer: picture() })))
  await page.getByRole('button', { name: 'Insert 30' }).click()
  await page.getByText('29 done · 1 failed').waitFor({ timeout: 90_000 })
  await page.getByRole('button', { name: 'Retry failed' }).click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  expect(sent).toEqual([...photos, '07.png'])
  // 07.png reaches the server last but must still stand between 06.png and 08.png.
  await expect.poll(async () => namesInText((await read()).content)).toEqual(photos)
})

it.each(['tiptap-json', 'markdown'])(
  'adds a shared link and three files to the open note with unsaved text: %s',
  async (format) => {
    const file = (id: string) => ({ id, status: 'ready', name: `${id}.pdf`, mimeType: 'application/pdf', size: 4 })
    const url = 'https://example.com/?a=1&b=2'
    const items = ['one', 'two', 'three'].map(file)
    // Shared by the fake phone and the test: nothing is pending while the note opens, the share is
    // put in before the phone reports it, and completeItems empties it again.
    let waiting: ShareImportPayload[] = []
    const { page, phone, read } = await openNote(
      `Shared ${format}`,
      {
        'ShareImport.getPending': () => ({ payloads: waiting, maxFileBytes: 1e9 }),
        'ShareImport.uploadItem': async ({ itemId, apiBaseUrl, token, noteId = '' }: ShareUpload) => {
          const body = new FormData()
          body.append('file', new File(['data'], `${itemId}.pdf`, { type: 'application/pdf' }))
          body.append('noteId', noteId)
          const headers = { Authorization: `Bearer ${token}` }
          return {
            response: await (await fetch(`${apiBaseUrl}/attachments`, { method: 'POST', headers, body })).json(),
          }
        },
        'ShareImport.completeItems': () => {
          waiting = []
        },
      },
      format,
    )
    await page.keyboard.type('Just typed')
    // The text and the link are the same address here, and the expected list below has it once, so
    // it must not be inserted twice.
    waiting = [{ id: 'share', action: 'android.intent.action.SEND_MULTIPLE', text: url, url, items }]
    await phone.tell('ShareImport', 'shareReceived', { payloadId: 'share' })
    await page.getByText('Existing note').click()
    await page
      .getByRole('dialog')
      .getByRole('button', { name: `Shared ${format}` })
      .click()
    await page.getByRole('button', { name: 'Import', exact: true }).click()
    await page.getByRole('dialog').waitFor({ state: 'detached' })
    await editor(page).getByText('three.pdf').waitFor()
    await editor(page).click()
    await page.keyboard.press('Control+Home')
    await page.keyboard.type('Then: ')
    const words = /Then: |Just typed|example\.com\/\?a=1&b=2(?=[^"]*$)|(?:one|two|three)\.pdf/g
    const expected = ['Then: ', 'Just typed', 'example.com/?a=1&b=2', 'one.pdf', 'two.pdf', 'three.pdf']
    await expect.poll(async () => (await read()).contentText.match(words)).toEqual(expected)
  },
)

it('saves a note as a Word file on a phone while offline', async () => {
  const { page, phone } = await openNote('Report', {
    'MediaStoreSave.saveFile': ({ fileName }: { fileName: string }) => ({
      success: true,
      uri: 'content://documents/1',
      displayPath: `Download/${fileName}`,
    }),
  })
  await page.keyboard.type('Words')
  await page.getByText('Words').first().waitFor()
  // The app contains its scripts; only the server is unreachable.
  await page.route('**/api/**', (route) => route.abort())
  await page.getByRole('button', { name: /more/i }).first().click()
  await page.getByText('Export as Word').click()
  // The fake builds this path from the file name it receives, so the message also proves that the
  // title Report became Report.docx.
  await page.getByText('Saved to Download/Report.docx').waitFor()
  expect(phone.calls.some(({ name }) => name === 'MediaStoreSave.saveFile')).toBe(true)
})
