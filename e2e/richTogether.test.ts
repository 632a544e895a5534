import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, Notebook, NoteListItem } from '@/api/records'
import { createWorld, editor, type World } from './world'

let world: World

beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

const patience = { timeout: 20_000 }
const line = (text: string) => ({ type: 'paragraph', content: [{ type: 'text', text }] })
const doc = (...texts: string[]) => JSON.stringify({ type: 'doc', content: texts.map(line) })

async function addNote(title: string, contentFormat: string, content: string): Promise<Note> {
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  const body = { notebookId: notebook?.id, title, content, contentFormat }
  return world.request<Note>('/notes', { method: 'POST', body })
}

async function open(note: Note): Promise<Page> {
  const page = await world.open()
  await page.locator('[role=option][data-note-id]', { hasText: note.title }).click()
  await editor(page).waitFor()
  return page
}

async function placeBehind(page: Page, text: string): Promise<void> {
  await editor(page).getByText(text, { exact: true }).click()
  await page.keyboard.press('End')
}

const stored = async ({ id }: Note) => (await world.request<Note>(`/notes/${id}`)).contentText
const titles = async () => (await world.request<NoteListItem[]>('/notes')).map(({ title }) => title)
const shown = (page: Page) => editor(page).innerText()

it('two browsers write without a pause in one rich-text note, which came without ids: both texts stand in it, in place', async () => {
  const note = await addNote('Rich together', 'tiptap-json', doc('one', 'two', 'three'))
  const [first, second] = [await open(note), await open(note)]
  await placeBehind(first, 'one')
  await placeBehind(second, 'three')
  const write = async (page: Page, word: string) => {
    for (let count = 0; count < 20; count += 1) await page.keyboard.type(` ${word}${count}`, { delay: 40 })
  }
  await Promise.all([write(first, 'a'), write(second, 'b')])
  const words = (word: string) => Array.from({ length: 20 }, (_, count) => ` ${word}${count}`).join('')
  const text = `one${words('a')}\ntwo\nthree${words('b')}`
  await expect.poll(() => stored(note), patience).toBe(text)
  for (const page of [first, second]) {
    await expect.poll(async () => (await shown(page)).replace(/\n+/g, '\n').trim(), patience).toBe(text)
    await page.context().close()
  }
  expect((await titles()).filter((title) => title.includes('Rich together'))).toHaveLength(1)
})

it.each([
  ['markdown', 'tiptap-json', doc('one', 'two')],
  ['tiptap-json', 'markdown', 'one\n\ntwo'],
] as const)('whoever writes in a note that becomes %s writes on in the new editor', async (target, format, content) => {
  const note = await addNote(`Becomes ${target}`, format, content)
  const [first, second] = [await open(note), await open(note)]
  await placeBehind(second, 'one')
  const typing = second.keyboard.type(' w0 w1 w2 w3 w4 w5 w6 w7 w8 w9 w10 w11 w12 w13 w14 w15 w16 w17 w18 w19', {
    delay: 60,
  })
  await first.waitForTimeout(1500)
  await first.evaluate(
    (detail) => window.dispatchEvent(new CustomEvent('sorna:request-note-format-conversion', { detail })),
    { noteId: note.id, targetFormat: target },
  )
  await typing
  const words = Array.from({ length: 20 }, (_, count) => ` w${count}`).join('')
  await expect.poll(async () => (await world.request<Note>(`/notes/${note.id}`)).contentFormat, patience).toBe(target)
  await expect.poll(() => stored(note), patience).toMatch(new RegExp(`^one${words}\\s+two$`))
  expect((await titles()).filter((title) => title.includes(`Becomes ${target}`))).toHaveLength(1)
  for (const page of [first, second]) await page.context().close()
})
