/*
 * Types into a note from two browser windows, or converts it while text is being typed, and checks
 * that the text comes out complete, once and in one expected order. The result is read on two
 * sides: as lines on the page, and as the note's content on the server. The tests share one world
 * from the first to the last, so notes pile up and are told apart by their titles.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, SearchHit } from '@/api/records'
import { createWorld, editor, openNewNote, type World } from './world'

let world: World

beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

const patience = { timeout: 20_000 }
const stored = async (note: Note) => (await world.request<Note>(`/notes/${note.id}`)).content
const isLive = (page: Page) => page.getByTitle('Live collaboration').waitFor()

async function openNote(page: Page, note: Note): Promise<void> {
  await page.locator('[role=option][data-note-id]', { hasText: note.title }).click()
  await isLive(page)
  await editor(page).click()
}

/** The text without the name labels of other users' cursors. */
const shown = (page: Page) =>
  editor(page).evaluate((content) => {
    // The labels are removed from a copy, since deleting nodes in the live editor would change
    // what the user sees and types into.
    const copy = content.cloneNode(true) as HTMLElement
    for (const cursor of copy.querySelectorAll('.cm-ySelectionCaret')) cursor.remove()
    return [...copy.querySelectorAll('.cm-line')].map(({ textContent }) => textContent).join('\n')
  })

it('merges concurrent typing of two browsers in one paragraph', async () => {
  const { page: first, note } = await openNewNote(world, 'Both at once', 'markdown')
  await isLive(first)
  await first.keyboard.type('middle')
  const second = await world.open()
  await openNote(second, note)
  await expect.poll(() => shown(second)).toBe('middle')
  // The carets go to opposite ends of 'middle', so the two insertions don't compete for one
  // position. Their order is then certain, whoever's keys arrive first.
  await second.keyboard.press('Control+Home')
  await first.keyboard.press('Control+End')
  await Promise.all([
    first.keyboard.type(' and words of the first', { delay: 20 }),
    second.keyboard.type('Words of the second, ', { delay: 20 }),
  ])
  const text = 'Words of the second, middle and words of the first'
  for (const page of [first, second]) {
    await expect.poll(() => shown(page), patience).toBe(text)
    await page.locator('.cm-ySelectionInfo', { hasText: 'admin' }).waitFor({ state: 'attached' })
  }
  // Read once, without polling: when both browsers show the merged text, the server must hold it
  // too.
  expect(await stored(note)).toBe(text)
  const hits = await world.request<SearchHit[]>(`/search?q=${encodeURIComponent('words of the second')}`)
  expect(hits.map(({ id }) => id)).toEqual([note.id])
  await second.reload()
  await openNote(second, note)
  await expect.poll(() => shown(second), patience).toBe(text)
})

it('neither loses nor duplicates text when the server is killed while two users type', async () => {
  const { page: first, note } = await openNewNote(world, 'Killed between', 'markdown')
  await isLive(first)
  const second = await world.open()
  await openNote(second, note)
  await first.keyboard.type('Before. ', { delay: 10 })
  await expect.poll(() => shown(second), patience).toBe('Before. ')
  // Both windows have the same text before the stop, and the caret of the first still stands at
  // its end. What is typed during the outage must then end up on either side of 'Before. '.
  await world.stopServer()
  await first.keyboard.type('Meanwhile the first. ')
  await second.keyboard.press('Control+Home')
  await second.keyboard.type('Meanwhile the second. ')
  await world.startServer()
  for (const page of [first, second]) {
    await expect
      .poll(() => shown(page), { timeout: 60_000 })
      .toBe('Meanwhile the second. Before. Meanwhile the first. ')
  }
  expect(await stored(note)).toBe(await shown(first))
})

it('sends text written offline without reopening the note', async () => {
  const { page: away, note } = await openNewNote(world, 'On the train', 'markdown')
  await isLive(away)
  await away.keyboard.type('One line.')
  const home = await world.open()
  await openNote(home, note)
  await expect.poll(() => shown(home), patience).toBe('One line.')

  await away.context().setOffline(true)
  await away.keyboard.type(' Written in a tunnel.')
  await away.getByText('Queued').waitFor()
  await home.keyboard.press('Control+Home')
  await home.keyboard.type('At home: ')
  await expect.poll(() => stored(note), patience).toBe('At home: One line.')
  // Leaves the note and closes the window.
  const next = await away.context().newPage()
  // The new page shares the browser context, so it has the local data of the closed one. It loads
  // just the start address and doesn't open the note: the queued words must go out by themselves.
  await away.close()
  await away.context().setOffline(false)
  await next.goto(world.url)
  const both = 'At home: One line. Written in a tunnel.'
  await expect.poll(() => stored(note), { timeout: 60_000 }).toBe(both)
  await expect.poll(() => shown(home), patience).toBe(both)
})

it('converts a note to rich text and back while another user edits it offline', async () => {
  const { page: away, note } = await openNewNote(world, 'There and back', 'markdown')
  await isLive(away)
  await away.keyboard.type('One line.')
  // With this text on the server first, ' From afar.' is the one change that the offline window
  // still owes when the format changes twice.
  await expect.poll(() => stored(note), patience).toBe('One line.')
  await away.context().setOffline(true)
  await away.keyboard.type(' From afar.')

  const home = await world.open()
  await openNote(home, note)
  const convert = async (targetFormat: string, shownIn: string) => {
    const request = { detail: { noteId: note.id, targetFormat } }
    await home.evaluate(
      (init) => window.dispatchEvent(new CustomEvent('sorna:request-note-format-conversion', init)),
      request,
    )
    await home.locator(shownIn).waitFor()
    await editor(home).getByText('One line.').waitFor()
  }
  await convert('tiptap-json', '.ProseMirror')
  await convert('markdown', '.cm-content')
  await away.context().setOffline(false)
  for (const page of [away, home]) await expect.poll(() => shown(page), patience).toBe('One line. From afar.')
  await expect.poll(() => stored(note), patience).toBe('One line. From afar.')
  const notes = await world.request<Note[]>('/notes')
  // The prefix also counts a copy whose title merely begins like the original's.
  expect(notes.filter(({ title }) => title.startsWith(note.title))).toHaveLength(1)
})

it('switches a user who is typing to rich text without losing or duplicating text', async () => {
  const { page, note } = await openNewNote(world, 'Taken along', 'markdown')
  await isLive(page)
  await page.keyboard.type('one  two')
  // Four steps left put the caret between the two spaces of 'one  two', so the result reads 'one
  // v1 v2 … v30 two' with single spaces around the typed part.
  for (let step = 0; step < ' two'.length; step += 1) await page.keyboard.press('ArrowLeft')
  const typedText = Array.from({ length: 30 }, (_, index) => `v${index + 1}`).join(' ')
  // Not awaited: 110 characters at 60 ms each take over six seconds, and 'v7' ends at the
  // twentieth. The conversion can thus start while many words are still to come.
  const typing = page.keyboard.type(typedText, { delay: 60 })
  await expect.poll(() => stored(note), { timeout: 20_000, interval: 50 }).toContain('v7')
  async function convert(): Promise<boolean> {
    // Each try reads text and version afresh and sends them back as one rich text paragraph. A
    // refused update gives false and makes the poll try again; repeating the old body would send
    // text that the user has since typed past.
    const { content: text, version } = await world.request<Note>(`/notes/${note.id}`)
    const content = JSON.stringify({ type: 'doc', content: [{ type: 'paragraph', content: [{ type: 'text', text }] }] })
    const body = { content, contentText: text, contentFormat: 'tiptap-json', version }
    return world.request(`/notes/${note.id}`, { method: 'PUT', body }).then(
      () => true,
      () => false,
    )
  }
  await expect.poll(convert, { timeout: 20_000, interval: 20 }).toBe(true)
  await typing
  // The content is JSON after the conversion, so the plain text is compared instead.
  const readText = async () => (await world.request<Note>(`/notes/${note.id}`)).contentText
  await expect.poll(readText, patience).toBe(`one ${typedText} two`)
  const notes = await world.request<Note[]>('/notes')
  expect(notes.filter(({ title }) => title.startsWith(note.title))).toHaveLength(1)
})
