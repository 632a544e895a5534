/*
 * Checks that typed text survives when two browsers edit a note at once, when its format is
 * converted, and when the user leaves while an editor loads. Notes are created through the API and
 * opened in separate pages, where the tests place carets and type. They then poll the stored or
 * displayed text, since saving and merging finish some time after the keystrokes. The notes stay
 * in the shared world, so titles must differ; several tests also count them to notice an extra
 * copy.
 */
import type { Locator, Page } from 'playwright-core'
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
/**
 * doc('one', 'two') gives two plain paragraphs that carry no ids, so merging cannot rely on stored
 * ones.
 */
const doc = (...texts: string[]) => JSON.stringify({ type: 'doc', content: texts.map(line) })

async function addNote(title: string, contentFormat: string, content: string): Promise<Note> {
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  const body = { notebookId: notebook?.id, title, content, contentFormat }
  return world.request<Note>('/notes', { method: 'POST', body })
}

async function open(note: Note): Promise<Page> {
  const page = await world.open()
  // hasText matches substrings and ignores case, and the click allows one match only, so a title
  // may not occur within another listed entry.
  await page.locator('[role=option][data-note-id]', { hasText: note.title }).click()
  await editor(page).waitFor()
  return page
}

async function placeBehind(page: Page, text: string): Promise<void> {
  // With exact, "one" is no longer found once something has been typed behind it. Place the carets
  // before the typing starts.
  await editor(page).getByText(text, { exact: true }).click()
  await page.keyboard.press('End')
}

const stored = async ({ id }: Note) => (await world.request<Note>(`/notes/${id}`)).contentText
const titles = async () => (await world.request<NoteListItem[]>('/notes')).map(({ title }) => title)
const shown = (page: Page) => editor(page).innerText()

it('merges continuous typing of two browsers in a rich-text note without block ids', async () => {
  const note = await addNote('Rich together', 'tiptap-json', doc('one', 'two', 'three'))
  const [first, second] = [await open(note), await open(note)]
  await placeBehind(first, 'one')
  await placeBehind(second, 'three')
  const write = async (page: Page, word: string) => {
    // The delay applies to each character. The 20 words have 70 characters, so each browser types
    // for about 2.8 seconds and the two overlap.
    for (let count = 0; count < 20; count += 1) await page.keyboard.type(` ${word}${count}`, { delay: 40 })
  }
  await Promise.all([write(first, 'a'), write(second, 'b')])
  const words = (word: string) => Array.from({ length: 20 }, (_, count) => ` ${word}${count}`).join('')
  const text = `one${words('a')}\ntwo\nthree${words('b')}`
  await expect.poll(() => stored(note), patience).toBe(text)
  for (const page of [first, second]) {
    // innerText may put several line breaks between paragraphs, so they are reduced to one before
    // comparing.
    await expect.poll(async () => (await shown(page)).replace(/\n+/g, '\n').trim(), patience).toBe(text)
    await page.context().close()
  }
  // Using includes also finds a copy whose title has something added to it.
  expect((await titles()).filter((title) => title.includes('Rich together'))).toHaveLength(1)
})

it('keeps a moved paragraph once, including text that another user types in it', async () => {
  const note = await addNote('Cut together', 'tiptap-json', doc('one', 'two', 'three'))
  const [first, second] = [await open(note), await open(note)]
  await first.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await placeBehind(second, 'two')
  await placeBehind(first, 'two')
  const text = Array.from({ length: 40 }, (_, count) => ` b${count}`).join('')
  // Not awaited on purpose: the 150 characters take about six seconds, and the paragraph is cut
  // and pasted meanwhile.
  const typing = second.keyboard.type(text, { delay: 40 })
  await first.keyboard.press('Shift+Home')
  await first.keyboard.press('Control+x')
  // Seeing b20 proves that typing went on after the cut, while about half of the words are still
  // to come.
  await expect.poll(() => shown(second), patience).toContain('b20')
  await placeBehind(first, 'three')
  await first.keyboard.press('Enter')
  await first.keyboard.press('Control+v')
  await typing
  // Empty lines may remain where the paragraph was, but "two" and all words from b0 to b39 must
  // stand once, at the new place.
  await expect.poll(() => stored(note), patience).toMatch(new RegExp(`^one\\n+three\\ntwo${text}$`))
  expect((await titles()).filter((title) => title.includes('Cut together'))).toHaveLength(1)
  for (const page of [first, second]) await page.context().close()
})

it.each([
  ['markdown', 'tiptap-json', doc('one', 'two'), false],
  ['tiptap-json', 'markdown', 'one\n\ntwo', true],
] as const)(
  'two users continue typing in the new editor after a conversion to %s',
  async (target, format, content, isMirrored) => {
    const title = `Becomes ${target}`
    const note = await addNote(title, format, content)
    const [first, second] = [await open(note), await open(note)]
    // In this case the second browser also shows the note in a split.
    if (isMirrored) {
      await second.getByRole('treeitem', { name: title }).click({ button: 'right' })
      await second.getByText('Open in split below').click()
      await second.getByRole('button', { name: 'Close split' }).waitFor()
    }
    await placeBehind(second, 'one')
    await placeBehind(first, 'two')
    const words = (word: string) => Array.from({ length: 20 }, (_, count) => ` ${word}${count}`).join('')
    // Typing starts without being awaited, so the conversion falls in the middle of it.
    const typing = Promise.all([
      first.keyboard.type(words('a'), { delay: 60 }),
      second.keyboard.type(words('b'), { delay: 60 }),
    ])
    await expect.poll(() => shown(second), patience).toContain('b5')
    // The event starts the conversion without a click, which would take the focus away from the
    // text being typed.
    await first.evaluate(
      (detail) => window.dispatchEvent(new CustomEvent('sorna:request-note-format-conversion', { detail })),
      { noteId: note.id, targetFormat: target },
    )
    await typing
    await expect.poll(async () => (await world.request<Note>(`/notes/${note.id}`)).contentFormat, patience).toBe(target)
    // The space between paragraphs may differ by format, but no word may be lost, doubled or moved
    // to the other paragraph.
    await expect.poll(() => stored(note), patience).toMatch(new RegExp(`^one${words('b')}\\s+two${words('a')}$`))
    expect((await titles()).filter((name) => name.includes(title))).toHaveLength(1)
    for (const page of [first, second]) await page.context().close()
  },
)

it('returns the focus to the title or text after the question about another format', async () => {
  const note = await addNote('Title', 'tiptap-json', doc('text'))
  const page = await open(note)
  const title = page.getByRole('textbox', { name: 'Note Title' })
  const answer = async (name: string) => {
    // Only the beginning is matched because the title changes during the test, from "Title" to
    // "Titl12e".
    await page.getByRole('treeitem', { name: /^Titl/ }).click({ button: 'right' })
    await page.getByRole('menuitem', { name: /^Convert to/ }).click()
    await page.getByRole('dialog').getByRole('button', { name }).last().click()
    await page.getByRole('dialog').waitFor({ state: 'detached' })
  }
  // The caret stands before the last letter, where a lost position would show. Typing 1 after
  // cancelling and 2 after converting turns "text" into "tex12t".
  const goOn = async (field: Locator, read: () => Promise<string>, before: string) => {
    await field.click()
    await page.keyboard.press('End')
    await page.keyboard.press('ArrowLeft')
    await answer('Cancel')
    await page.keyboard.type('1')
    await answer('Convert')
    await page.keyboard.type('2')
    await expect.poll(read, patience).toBe(`${before.slice(0, -1)}12${before.slice(-1)}`)
  }
  await goOn(title, () => title.inputValue(), 'Title')
  await page.locator('.cm-content').waitFor()
  await goOn(editor(page), () => stored(note), 'text')
})

it.each(['opens another note', 'reloads'])(
  'keeps text typed while the new editor is loading, also if the user %s',
  async (way) => {
    const other = await addNote(`Other: ${way}`, 'markdown', 'other')
    const note = await addNote(`Left: ${way}`, 'tiptap-json', doc('one two'))
    const page = await open(note)
    // The promise's callback runs at once, so this placeholder is replaced before anything can
    // call it.
    let bringEditor = () => {}
    const isAwaited = new Promise<void>((resolve) => {
      bringEditor = resolve
    })
    // Holds back the new editor's script until bringEditor is called. The route must be set before
    // the conversion requests the script.
    await page.route(/MarkdownEditor[^/]*\.js/, async (route) => {
      await isAwaited
      await route.continue().catch(() => {}) // the page has gone
    })
    await placeBehind(page, 'one two')
    await page.evaluate(
      (detail) => window.dispatchEvent(new CustomEvent('sorna:request-note-format-conversion', { detail })),
      { noteId: note.id, targetFormat: 'markdown' },
    )
    await page.locator('.ProseMirror').waitFor({ state: 'detached' })
    // The old editor is gone and the new one has not arrived, so these keys are typed with neither
    // in place.
    await page.keyboard.type(' three')
    if (way === 'reloads') await page.reload()
    else await page.locator('[role=option][data-note-id]', { hasText: other.title }).click()
    // Released only after leaving, so that the new editor cannot take over the text beforehand.
    bringEditor()
    await expect.poll(() => stored(note), patience).toBe('one two three')
    // The late text must not end up in the note that was opened instead.
    expect((await world.request<Note>(`/notes/${other.id}`)).content).toBe('other')
  },
)
