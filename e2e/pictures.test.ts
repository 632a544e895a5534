/*
 * Checks how images in notes are edited, copied and displayed, using generated photos whose halves
 * have different colours. Most tests follow the same path: create a note through the API, upload a
 * photo from a page that is signed in, write the note's content with the photo's URL, then work on
 * the page. Results are read from the server's stored content, from the decoded pixels or from the
 * layout. The tests share one world, so notes are told apart by their titles. A write has to carry
 * the note's current version, which is why some tests fetch it just before.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, Notebook } from '@/api/records'
import type { NoteShare } from '@/api/routes/sharing'
import { createWorld, editor, signIn, type World } from './world'

let world: World
/**
 * For polls that wait for image loading, saving or syncing, which can take longer than the default
 * time.
 */
const patient = { timeout: 20_000 }

beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

/** Uploads an image with a red left half and a blue right half to a note. */
function upload(page: Page, noteId: string, width: number, height: number): Promise<string> {
  // The function below runs in the browser and cannot see variables of the test, so the values are
  // passed in as one argument.
  const shape = { noteId, width, height }
  return page.evaluate(async ({ noteId, width, height }) => {
    const canvas = new OffscreenCanvas(width, height)
    const context = canvas.getContext('2d') as OffscreenCanvasRenderingContext2D
    for (const [index, color] of ['red', 'blue'].entries()) {
      context.fillStyle = color
      // For a width of 40, red fills 0 to 20 and blue 20 to 40. The two halves make a mirrored or
      // turned picture recognisable by its corners.
      context.fillRect((index * width) / 2, 0, width / 2, height)
    }
    const form = new FormData()
    form.append('noteId', noteId)
    form.append('file', await canvas.convertToBlob({ type: 'image/jpeg' }), 'photo.jpg')
    // The token is read from the page's own storage, so the page must already be signed in.
    const headers = { Authorization: `Bearer ${localStorage.getItem('sorna-token')}` }
    const answer = await fetch('/api/attachments', { method: 'POST', body: form, headers })
    return (await answer.json()).url
  }, shape)
}

/** The image's size, and the colours of its upper left and lower right corner. */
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
      // JPEG does not keep colours exactly, so a channel above 200 is enough. The samples lie 5
      // pixels inside the corners, away from the outermost edge.
      return red > 200 ? 'red' : blue > 200 ? 'blue' : 'other'
    }
    return { type: file.type, width, height, corners: [color(5, 5), color(width - 5, height - 5)] }
  }, url)
}

it('rotates a large mirrored photo on a phone correctly and in place, while another one is inserted above it', async () => {
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  const start = { notebookId: notebook?.id, title: 'Photos', contentFormat: 'tiptap-json' }
  const note = await world.request<Note>('/notes', { method: 'POST', body: start })
  const page = await world.open({ viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true })
  const [photo, other] = [await upload(page, note.id, 6000, 3000), await upload(page, note.id, 40, 20)]
  const write = async (...pictures: string[]) => {
    // Only the large photo is marked as mirrored. The other image stays unflipped, so a flip found
    // later can only belong to the photo.
    const images = pictures.map((src) => ({
      type: 'paragraph',
      content: [{ type: 'image', attrs: { src, flipX: src === photo } }],
    }))
    const content = JSON.stringify({ type: 'doc', content: images })
    // The version is read immediately before the write, because the open page may have saved the
    // note in the meantime.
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
  // This write comes while the photo is open in the image editor, and moves it from first to
  // second place. Saving to the remembered position would replace the wrong image.
  await write(other, photo)
  // Both images must be on the page before saving; otherwise the save would not meet the changed
  // note.
  await expect.poll(() => shown.count(), patient).toBe(2)
  await page.getByRole('button', { name: 'Save', exact: true }).tap()

  // The edited picture gets a new URL, so the disappearance of the old one shows that the result
  // has been stored.
  await expect.poll(async () => (await written()).includes(photo), patient).toBe(false)
  const { content } = await world.request<Note>(`/notes/${note.id}`)
  // The mirroring is now part of the pixels. Keeping the attribute as well would flip the picture
  // a second time.
  expect(content).not.toContain('"flipX":true')
  const [first, second = ''] = await written()
  expect(first).toBe(other)
  // Mirrored, the photo is blue on the left and red on the right. A turn to the right brings the
  // left side to the top, so blue is above red. The 6000 by 3000 pixels become 3000 by 6000, and
  // scaling the height to 4096 gives a width of 3000 × 4096 / 6000 = 2048.
  expect(await look(page, second)).toEqual({
    width: 2048,
    height: 4096,
    corners: ['blue', 'red'],
    type: 'image/jpeg',
  })
}, 90_000)

it('copies photos as images for other programs, and as references to stored files for notes', async () => {
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  const add = (title: string, contentFormat: string) =>
    world.request<Note>('/notes', { method: 'POST', body: { notebookId: notebook?.id, title, contentFormat } })
  const [from, rich, plain] = [
    await add('Copied from here', 'tiptap-json'),
    await add('Pasted as rich text', 'tiptap-json'),
    await add('Pasted as Markdown', 'markdown'),
  ]
  const page = await world.open()
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  const photo = await upload(page, from.id, 3000, 1500)
  // The rotation is only an attribute of the note; the stored file stays 3000 wide and 1500 high.
  const image = { type: 'image', attrs: { src: photo, rotation: 90 } }
  // A hundred blank paragraphs put the photo far below the text that is clicked, so the copy has
  // to include an image well away from the cursor.
  const content = JSON.stringify({
    type: 'doc',
    content: [
      { type: 'paragraph', content: [{ type: 'text', text: 'See' }] },
      ...Array.from({ length: 100 }, () => ({ type: 'paragraph' })),
      { type: 'paragraph', content: [image] },
    ],
  })
  await world.request(`/notes/${from.id}`, {
    method: 'PUT',
    body: { content, contentText: 'See', version: from.version },
  })
  const open = (title: string) => page.locator('[role=option][data-note-id]', { hasText: title }).click()

  await open(from.title)
  await page.locator('.note-text').getByText('See').click()
  await page.keyboard.press('Control+a')
  const shown = page.locator('.resizable-image-wrapper img')
  // Copying starts once the original has loaded at its full width, so a picture that is still
  // loading cannot decide the result.
  await expect.poll(() => shown.evaluate((picture: HTMLImageElement) => picture.naturalWidth), patient).toBe(3000)
  await page.keyboard.press('Control+c')
  // The clipboard as another program reads it.
  const taken = await page.evaluate(async () => {
    const [item] = await navigator.clipboard.read()
    const html = await (await item?.getType('text/html'))?.text()
    return (
      new DOMParser()
        .parseFromString(html ?? '', 'text/html')
        .querySelector('img')
        ?.getAttribute('src') ?? ''
    )
  })
  // Here the rotation has been applied to the pixels: 3000 by 1500 turns into 1500 by 3000 and is
  // reduced to 800 by 1600. The red left half is now at the top.
  expect(await look(page, taken)).toEqual({ type: 'image/jpeg', width: 800, height: 1600, corners: ['red', 'blue'] })

  // The same clipboard content is pasted into both formats. The selector below matches whichever
  // of the two editors is open.
  for (const { id, title } of [rich, plain]) {
    await open(title)
    await page.locator('.ProseMirror, .cm-content').first().click()
    await page.keyboard.press('Control+v')
    const written = async () => (await world.request<Note>(`/notes/${id}`)).content
    await expect.poll(written, patient).toContain(photo)
    // The content now holds the reference to the stored photo; embedded image data beside it would
    // mean that the picture was written into the note itself.
    expect(await written()).not.toContain('data:image')
  }
})

it('copies images into a note of a user without access to the originals, also from a shared page', async () => {
  const lin = { username: 'lin', password: 'secret-password' }
  await world.request('/auth/register', { method: 'POST', body: lin })
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  const place = { notebookId: notebook?.id, title: 'Of the administrator', contentFormat: 'tiptap-json' }
  const note = await world.request<Note>('/notes', { method: 'POST', body: place })
  const page = await world.open()
  const image = { type: 'image', attrs: { src: await upload(page, note.id, 300, 150), rotation: 90 } }
  const content = JSON.stringify({ type: 'doc', content: [{ type: 'paragraph', content: [image] }] })
  await world.request(`/notes/${note.id}`, { method: 'PUT', body: { content, contentText: '', version: note.version } })
  const { shareToken } = await world.request<NoteShare>('/shares', {
    method: 'POST',
    body: { noteId: note.id, permission: 'view' },
  })
  // The guest has no account and reaches the note through the share link alone, while the reader
  // has an account but no share of this note.
  const guest = await world.open({ signedIn: false, path: `/share/${shareToken}` })
  const reader = await world.open({ signedIn: false })
  await signIn(reader, lin)
  // The reader's own space must have appeared before the loop uses that page, because signing in
  // loads it.
  await reader.getByRole('treeitem', { name: 'My notes' }).waitFor()

  await page.locator('[role=option][data-note-id]', { hasText: note.title }).click()
  // The signed-in page and the guest take turns, with each copy pasted before the next one
  // replaces the clipboard.
  for (const from of [page, guest]) {
    await from.context().grantPermissions(['clipboard-read', 'clipboard-write'])
    const picture = from.locator('.resizable-image-wrapper img, .shared-note-content img').first()
    // The natural width ignores the rotation attribute, so the loaded original reports 300.
    await expect.poll(() => picture.evaluate((shown: HTMLImageElement) => shown.naturalWidth), patient).toBe(300)
    // The shared page is selected through the DOM instead of through an editor, so that the
    // selection covers just the note's content.
    if (from === page) await editor(from).press('Control+a')
    else await from.evaluate(() => getSelection()?.selectAllChildren(document.querySelector('.shared-note-content')!))
    await from.keyboard.press('Control+c')
    // A new note for each source keeps one image in the editor. With two, the locator below would
    // be ambiguous and Playwright would refuse to evaluate it.
    await reader.getByRole('button', { name: 'New Note' }).first().click()
    await reader.getByRole('menuitem').first().click()
    await editor(reader).click()
    await reader.keyboard.press('Control+v')
    const pasted = editor(reader).locator('.resizable-image-wrapper img')
    // An image that the browser could not load has a natural width of 0, so any positive width
    // proves that this user can read the pasted picture.
    await expect
      .poll(() => pasted.evaluate((shown: HTMLImageElement) => shown.naturalWidth), patient)
      .toBeGreaterThan(0)
  }
}, 90_000)

it('keeps the scroll position while images above it are loading', async () => {
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  const body = { notebookId: notebook?.id, title: 'A journey', contentFormat: 'tiptap-json' }
  const note = await world.request<Note>('/notes', { method: 'POST', body })
  const page = await world.open()
  const photo = await upload(page, note.id, 600, 400)
  // Nine days of a heading, twelve paragraphs and an image give 9 × 14 = 126 blocks, which the
  // call to flat below joins into one list.
  const days = Array.from({ length: 9 }, (_, day) => [
    { type: 'heading', attrs: { level: 2 }, content: [{ type: 'text', text: `Day ${day}` }] },
    ...Array.from({ length: 12 }, () => ({ type: 'paragraph', content: [{ type: 'text', text: 'We walked.' }] })),
    // Unique URLs, so that the browser loads each one separately.
    { type: 'image', attrs: { src: `${photo.split('?')[0]}?day=${day}` } },
  ])
  const content = JSON.stringify({ type: 'doc', content: days.flat() })
  await world.request(`/notes/${note.id}`, { method: 'PUT', body: { content, contentText: '', version: note.version } })
  // Set up before the note is opened, so that every image arrives late, after the text is already
  // laid out.
  await page.route('**/api/attachments/**', async (route) => {
    await new Promise((resolve) => setTimeout(resolve, 700))
    await route.continue()
  })
  await page.locator('[role=option][data-note-id]', { hasText: note.title }).click()
  await page.getByRole('button', { name: 'More', exact: true }).last().click()
  await page.getByRole('menuitem', { name: 'Show Outline' }).click()
  const heading = page.locator('.note-text h2', { hasText: 'Day 7' })
  // Measured against the sheet instead of the window: near 0 means the heading is at the top, and
  // a larger value means that it stands further down.
  const distance = () =>
    heading.evaluate((element) => {
      const sheet = element.closest('.note-sheet') as Element
      return Math.round(element.getBoundingClientRect().top - sheet.getBoundingClientRect().top)
    })
  await page.getByRole('button', { name: 'Day 7' }).click()
  // Counting starts at 0, so this is the image of Day 6, the last one above the heading of Day 7.
  const above = page.locator('.resizable-image-wrapper img').nth(6)
  await expect.poll(() => above.evaluate((picture: HTMLImageElement) => picture.naturalHeight), patient).toBe(400)
  // Checked after that image has its height of 400, because the heading must still be at the top
  // once the space above has grown.
  await expect.poll(distance, patient).toBeLessThan(40)

  // After scrolling up, other images load above the visible text.
  await page.mouse.move(900, 500)
  const start = await distance()
  // Each step must move the heading down by exactly 100. From a start of 20 it would be at 120,
  // 220 and finally 1220. An image of 400 that loads above and is not compensated for would break
  // the series.
  for (let moves = 1; moves <= 12; moves += 1) {
    await page.mouse.wheel(0, -100)
    await expect.poll(distance).toBe(start + 100 * moves)
  }
})

it('a second tap on "More" deletes no image, and a word composed behind a selected image arrives whole', async () => {
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  const start = { notebookId: notebook?.id, title: 'Selected', contentFormat: 'tiptap-json' }
  const note = await world.request<Note>('/notes', { method: 'POST', body: start })
  const page = await world.open({ viewport: { width: 390, height: 450 }, hasTouch: true, isMobile: true })
  const image = { type: 'image', attrs: { src: await upload(page, note.id, 200, 100) } }
  const content = JSON.stringify({ type: 'doc', content: [{ type: 'paragraph', content: [image] }] })
  const { version } = await world.request<Note>(`/notes/${note.id}`)
  await world.request(`/notes/${note.id}`, { method: 'PUT', body: { content, contentText: '', version } })
  await page.locator('[role=option][data-note-id]', { hasText: 'Selected' }).tap()
  await page.locator('.resizable-image-wrapper img').tap()
  const more = page.getByRole('button', { name: 'More', exact: true }).last()
  // The position is taken once and used for both taps. The second one therefore lands on the same
  // spot of the screen, even if the button has moved or something else now covers it.
  const { x, y } = (await more.boundingBox())!
  await page.touchscreen.tap(x + 10, y + 10)
  // The second tap must come after the first one has taken effect, so the test waits for the menu
  // to be open.
  await expect.poll(() => more.getAttribute('aria-expanded'), patient).toBe('true')
  await page.touchscreen.tap(x + 10, y + 10)

  const inputMethod = await page.context().newCDPSession(page)
  // Imitates an input method through the browser's debugging protocol. Key code 229 is what
  // browsers report for keys that an input method handles. Each round replaces the composed text,
  // with the caret at its end: 1, 2, then 5 for nihao.
  for (const text of ['n', 'ni', 'nihao']) {
    await inputMethod.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Process', windowsVirtualKeyCode: 229 })
    const end = text.length
    await inputMethod.send('Input.imeSetComposition', { text, selectionStart: end, selectionEnd: end })
  }
  await inputMethod.send('Input.insertText', { text: '你好' })
  const stored = async () => (await world.request<Note>(`/notes/${note.id}`)).content
  // The image must still be there, before the text, and the text node must hold exactly the
  // finished word. A leftover letter, as in "n你好", would not match.
  await expect.poll(stored, patient).toMatch(/"image".*"text":"你好"/)
})
