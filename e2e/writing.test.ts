/*
 * Types into notes in a browser and checks that words are neither lost nor written into the wrong
 * place, and that the layout stays put. A test typically creates a note through the API with
 * `makeNote`, opens it by its `card`, types into `text`, and polls the server or the page until
 * the expected text is there. Some tests hold back requests or stop the server, to type while
 * nothing can be saved. One world serves all tests here, so notes of earlier tests stay in the
 * list, and titles must tell them apart.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import type { Note, Notebook } from '@/api/records'
import { createWorld, holdRequests, signIn, untilOnDisk, type World } from './world'

let world: World
/** A long timeout for busy machines. */
const patient = { timeout: 15_000 }

beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

const text = (page: Page) => page.locator('.note-text')
/**
 * `hasText` looks for a part of the card's text, so a title must not occur in another card if the
 * locator is clicked. An empty title matches every card.
 */
const card = (page: Page, title: string) => page.locator('[role=option][data-note-id]', { hasText: title })

/**
 * `content` is also sent as `contentText`, even when it is JSON. A poll for the full plain text,
 * such as "Windows and curtains", can't be met by what is sent here, but needs a save by the
 * editor.
 */
async function makeNote(title: string, content = '', contentFormat = 'tiptap-json'): Promise<Note> {
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  const body = { notebookId: notebook?.id, title, content, contentText: content, contentFormat }
  return world.request<Note>('/notes', { method: 'POST', body })
}

/**
 * A whole document. Tests that need the paragraph inside a larger one take its `content` array.
 */
const paragraph = (text: string) => ({
  type: 'doc',
  content: [{ type: 'paragraph', content: [{ type: 'text', text }] }],
})

const stored = (id: string) => world.request<Note>(`/notes/${id}`)

describe('writing', () => {
  it('lets a new user sign in and create a first note', async () => {
    const page = await world.open()
    await page.getByRole('button', { name: 'New Note' }).first().click()
    await page.getByRole('menuitem').first().click()
    await text(page).click()
    await page.keyboard.type('The very first words.')
    // Takes the first note of the list, so it relies on no other note coming before the new one.
    await expect
      .poll(async () => (await world.request<Note[]>('/notes'))[0]?.contentText, patient)
      .toBe('The very first words.')
    await page.reload()
    await page.locator('[role=option][data-note-id]').first().click()
    await expect.poll(() => text(page).innerText(), patient).toContain('The very first words.')
  })

  it('undoes nothing in the note while another field has the focus', async () => {
    const { id } = await makeNote('Spring cleaning', JSON.stringify(paragraph('Windows')))
    const page = await world.open()
    await card(page, 'Spring cleaning').click(patient)
    await text(page).click()
    await page.keyboard.press('Control+End')
    await page.keyboard.type(' and curtains')
    await page.getByPlaceholder('Filter folders').first().click()
    await page.keyboard.type('a')
    // One letter was typed in the filter, so three undos exceed the field's own history. The
    // surplus ones must not reach the note.
    for (let times = 0; times < 3; times += 1) await page.keyboard.press('Control+z')
    await expect.poll(async () => (await stored(id)).contentText, patient).toBe('Windows and curtains')
    expect(await text(page).innerText()).toContain('and curtains')
  })

  it('keeps words that were formatted or linked when the user writes on', async () => {
    const { id } = await makeNote('Shearing', JSON.stringify(paragraph('Ask Ida')))
    const page = await world.open()
    await card(page, 'Shearing').click(patient)
    await text(page).click()
    const { keyboard } = page
    await keyboard.press('Control+End')
    // Selects "Ida". The text typed after Bold must follow this word instead of replacing the
    // selection, hence "Ask Ida about shears".
    await keyboard.press('Control+Shift+ArrowLeft')
    await page.getByRole('button', { name: 'Bold' }).first().click()
    await keyboard.type(' about shears')
    await keyboard.press('Control+Shift+ArrowLeft')
    await keyboard.press('Control+k')
    // Without this wait, the address could be typed into the note before the link field has the
    // focus.
    await expect.poll(() => page.evaluate(() => document.activeElement?.localName), patient).toBe('input')
    await keyboard.press('Control+a')
    await keyboard.type('example.com')
    await keyboard.press('Enter')
    await page.getByRole('dialog').waitFor({ state: 'detached' })
    await keyboard.type(' today')
    await expect.poll(async () => (await stored(id)).contentText, patient).toBe('Ask Ida about shears today')
    expect(await text(page).locator('a').innerText()).toBe('shears')
  })

  it('creates a note by keyboard, and keeps its first word composed with an input method', async () => {
    const page = await world.open()
    await card(page, '').first().waitFor()
    // `page.keyboard` sends finished keys; the DevTools protocol can also send unfinished
    // compositions.
    const inputMethod = await page.context().newCDPSession(page)
    await page.keyboard.press('Alt+n')
    await expect.poll(() => page.evaluate(() => document.activeElement?.localName), patient).toBe('textarea')
    await page.keyboard.type('By keyboard')
    await page.keyboard.press('Enter')
    // Each step replaces the previous one, as when typing pinyin; `insertText` then commits the
    // final characters in place of "nihao".
    for (const letters of ['n', 'ni', 'nihao']) {
      const end = letters.length
      await inputMethod.send('Input.imeSetComposition', { text: letters, selectionStart: end, selectionEnd: end })
    }
    await inputMethod.send('Input.insertText', { text: '你好' })
    const written = async () => (await world.request<Note[]>('/notes')).find(({ title }) => title === 'By keyboard')
    await expect.poll(async () => (await written())?.contentText, patient).toBe('你好')
  })

  it('keeps a word that is composed, and what is pasted, while a new note is being created', async () => {
    const page = await world.open()
    await card(page, '').first().waitFor()
    await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
    const inputMethod = await page.context().newCDPSession(page)
    const compose = (text: string) =>
      inputMethod.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
    // Keeps the note from being created, so that the first three steps of the composition happen
    // before it exists.
    const release = await holdRequests(page, '**/api/notes', 'POST')
    await page.keyboard.press('Alt+n')
    for (const letters of ['j', 'ji', 'jih']) await compose(letters)
    // Released in the middle of the word: the composition goes on while the note appears, and
    // "jihua" must become one word, without leaving "jih" behind.
    release()
    await page.locator('.ProseMirror[contenteditable=true]').waitFor()
    for (const letters of ['jihu', 'jihua']) await compose(letters)
    await inputMethod.send('Input.insertText', { text: '计划' })
    const title = page.getByPlaceholder(/title/i).first()
    await expect.poll(() => title.inputValue(), patient).toBe('计划')

    await page.evaluate(async () => {
      const html = '<h2>Pasted heading</h2><p>and <a href="https://example.org/">a link</a></p>'
      const blobs = { 'text/html': new Blob([html], { type: 'text/html' }) }
      await navigator.clipboard.write([new ClipboardItem(blobs)])
      if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
    })
    // The earlier hold stays registered, but passes requests on since it was released. This one
    // stops the second note from being created until the paste and the words after it have been
    // entered.
    const releaseSecond = await holdRequests(page, '**/api/notes', 'POST')
    await page.keyboard.press('Alt+n')
    await page.keyboard.type('With a paste')
    await page.keyboard.press('Enter')
    await page.keyboard.press('Control+v')
    await page.keyboard.type(' and words')
    releaseSecond()
    await text(page).getByRole('heading', { name: 'Pasted heading' }).waitFor()
    await expect.poll(() => text(page).innerText(), patient).toMatch(/and a link and words/)
    expect(await title.inputValue()).toBe('With a paste')
  })

  it('opens the new note of a tap right after the start on a phone, not the last note', async () => {
    await makeNote('Open before')
    const page = await world.open({ viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true })
    await card(page, 'Open before').tap()
    await text(page).waitFor()
    // Two holds fix the order of events: the tap comes before the folders have loaded, and the
    // list arrives before the new note. Without them, the order would vary with the speed of the
    // machine.
    const releaseNote = await holdRequests(page, '**/api/notes', 'POST')
    const releaseFolders = await holdRequests(page, /\/api\/knowledge-tree/, 'GET')
    await page.reload()
    await page.getByRole('button', { name: 'New Note' }).last().tap()
    releaseFolders()
    // The new note may be open before the list is seen.
    await card(page, 'Open before').waitFor({ state: 'attached' })
    releaseNote()
    await text(page).waitFor()
    expect(await page.getByPlaceholder(/title/i).first().inputValue()).toBe('Untitled Note')
  })

  it('opens new notes for editing, even if notes open locked and in preview by default', async () => {
    const preferences = { lockOnOpen: true, markdownDefaultViewMode: 'preview' }
    await world.request('/user-preferences', { method: 'PUT', body: preferences })
    const page = await world.open()
    await page.getByRole('button', { name: 'Create at the top level' }).click()
    await page.getByRole('menuitem', { name: 'Markdown note' }).click()
    await page.keyboard.type('Begun')
    await page.keyboard.press('Enter')
    // Editable despite `lockOnOpen`, because the note is new. After the reload below, the same
    // note opens locked and in preview, which shows that the preferences were in force.
    await page.locator('.cm-content[contenteditable=true]').waitFor()
    await page.keyboard.type('at once')
    const begun = async () => (await world.request<Note[]>('/notes')).find(({ title }) => title === 'Begun')
    await expect.poll(async () => (await begun())?.contentText, patient).toBe('at once')
    await page.reload()
    await card(page, 'Begun').click()
    await page.locator('.sorna-md-preview', { hasText: 'at once' }).waitFor()
    await page.getByRole('button', { name: 'Unlock Note' }).waitFor()
    // The preferences are stored for the account that later tests use, too, so the usual values
    // have to be put back.
    const usual = { lockOnOpen: false, markdownDefaultViewMode: 'source' }
    await world.request('/user-preferences', { method: 'PUT', body: usual })
  })

  it('keeps the last word when another note is opened immediately', async () => {
    const [first, second] = [await makeNote('One before'), await makeNote('One after')]
    const page = await world.open()
    await card(page, first.title).click()
    await text(page).click()
    await page.keyboard.type('last word of the one before')
    // Nothing waits before the switch: the last word may still be on its way from the editor to
    // the server.
    await card(page, second.title).click()
    await text(page).click()
    await page.keyboard.type('only in the one after')
    await expect.poll(async () => (await stored(second.id)).contentText, patient).toBe('only in the one after')
    // Read once, without polling: what was typed first has to be stored by the time the later text
    // is.
    expect((await stored(first.id)).contentText).toBe('last word of the one before')
  })

  it('can move the caret to the beginning right after the first click', async () => {
    await makeNote('Just opened', JSON.stringify(paragraph('comes second')))
    const page = await world.open()
    await card(page, 'Just opened').click()
    await text(page).getByText('comes second').click()
    // Pressed directly after the click, to catch a caret that is set late and would undo this
    // jump. In that case, "First, then " would end up within or behind "comes second".
    await page.keyboard.press('Home')
    await page.keyboard.type('First, then ')
    await expect.poll(() => text(page).innerText(), patient).toBe('First, then comes second')
  })

  it('scrolls to a heading on the first click in the outline, and sets the caret there', async () => {
    const days = Array.from({ length: 9 }, (_, day) => [
      { type: 'heading', attrs: { level: 2 }, content: [{ type: 'text', text: `Day ${day}` }] },
      ...Array.from({ length: 12 }, () => paragraph('We walked.').content).flat(),
    ])
    await makeNote('Long walk', JSON.stringify({ type: 'doc', content: days.flat() }))
    const page = await world.open()
    await card(page, 'Long walk').click()
    await page.getByRole('button', { name: 'More', exact: true }).last().click()
    await page.getByRole('menuitem', { name: 'Show Outline' }).click()
    for (const day of ['Day 6', 'Day 3']) {
      await page.getByRole('button', { name: day, exact: true }).click()
      const heading = text(page).locator('h2', { hasText: day })
      // Distance from the top of the sheet to the heading; without a sheet, the window's top edge
      // counts. It is polled, since scrolling may take time.
      const belowTools = () =>
        heading.evaluate((element) => {
          const sheet = element.closest('.note-sheet')
          return element.getBoundingClientRect().top - (sheet?.getBoundingClientRect().top ?? 0)
        })
      await expect.poll(belowTools, patient).toBeLessThan(40)
      // Typed without a click into the text, so "On Day 6" proves that the outline has set the
      // caret before the heading's first letter.
      await page.keyboard.type('On ')
      await expect.poll(() => heading.innerText(), patient).toBe(`On ${day}`)
    }
  })

  it('shows a change from another window while the user is not typing', async () => {
    const note = await makeNote('Shared between windows')
    // Two profiles with sessions of their own, so the change has to travel through the server, not
    // through shared storage.
    const [here, there] = [await world.open(), await world.open()]
    for (const page of [here, there]) await card(page, note.title).click()
    await text(here).click()
    await here.keyboard.type('seen on the other side')
    await expect.poll(() => text(there).innerText(), patient).toContain('seen on the other side')
  })

  it('saves Markdown as it was typed', async () => {
    const note = await makeNote('Plain text', '# Plain text\n', 'markdown')
    const page = await world.open()
    await card(page, note.title).click()
    await page.locator('.cm-content').click()
    await page.keyboard.press('Control+End')
    // The editor continues the list on the new line: "two" gets a "- " that wasn't typed. The
    // asterisks must be stored as they are.
    await page.keyboard.type('- one\ntwo **bold**')
    await expect.poll(async () => (await stored(note.id)).content, patient).toContain('- two **bold**')
  })

  it('moves the caret past a table at the end, keeps the layout stable, and adds a column with each click', async () => {
    const cell = (text: string) => ({ type: 'tableCell', content: paragraph(text).content })
    const rows = [
      ['one', 'two'],
      ['three', 'four'],
    ].map((words) => ({ type: 'tableRow', content: words.map(cell) }))
    const content = [...paragraph('above').content, { type: 'table', content: rows }]
    const note = await makeNote('Ends with a table', JSON.stringify({ type: 'doc', content }))
    const page = await world.open()
    await card(page, note.title).click()
    // At this width, the table buttons need a second toolbar row.
    await page.setViewportSize({ width: 1024, height: 800 })
    await text(page).getByText('above').click()
    const top = async () => (await text(page).boundingBox())?.y
    // Measured with the caret outside the table. `Control+End` then moves it into the last cell,
    // where the toolbar needs its second row, and the text must not shift down.
    const before = await top()
    await page.keyboard.press('Control+End')
    await page.keyboard.type(' and last')
    await expect.poll(() => text(page).locator('td').last().innerText(), patient).toBe('four and last')
    expect(await top()).toBe(before)

    await text(page).getByText('one').click()
    // Measured once and used for both clicks, so the second click works only if the button stays
    // under the pointer: 2 columns become 3, then 4.
    const box = await page.getByRole('button', { name: 'Add Column Before' }).boundingBox()
    for (const columns of [3, 4]) {
      await page.mouse.click((box?.x ?? 0) + 10, (box?.y ?? 0) + 10)
      await expect.poll(() => text(page).locator('tr').first().locator('td').count(), patient).toBe(columns)
    }
  })

  it('moves selected text to the line above, where its toolbar was', async () => {
    const lines = [paragraph('One two.'), paragraph('Three four.')].flatMap(({ content }) => content)
    await makeNote('Order', JSON.stringify({ type: 'doc', content: lines }))
    const page = await world.open()
    await card(page, 'Order').click()
    const [above, line] = [text(page).getByText('One two.'), text(page).getByText('Three four.')]
    await line.dblclick({ position: { x: 10, y: 10 } })
    await page.locator('[data-floating]').waitFor()
    const [to, from] = [(await above.boundingBox())!, (await line.boundingBox())!]
    await page.mouse.move(from.x + 10, from.y + 10)
    await page.mouse.down()
    // A few small steps come first, so that a drag begins; the next move ends one pixel inside the
    // line above, before "One".
    await page.mouse.move(from.x + 14, from.y + 10, { steps: 4 })
    await page.mouse.move(to.x + 1, to.y + 10, { steps: 5 })
    await page.mouse.up()
    // The pattern accepts the moved word with or without a space behind it.
    await expect.poll(() => text(page).innerText(), patient).toMatch(/^Three ?One two\.\s+four\.$/)
  })

  it('resizes a table row from anywhere near its edge', async () => {
    const row = { type: 'tableRow', content: [{ type: 'tableCell', content: [{ type: 'paragraph' }] }] }
    await makeNote('Rows', JSON.stringify({ type: 'doc', content: [{ type: 'table', content: [row, row] }] }))
    const page = await world.open()
    await card(page, 'Rows').click()
    const first = text(page).locator('tr').first()
    const grown: number[] = []
    // Offsets in pixels from the row's lower edge: two inside the row and one below it.
    for (const fromEdge of [-5, -1, 2]) {
      const before = (await first.boundingBox())!
      const [x, edge] = [before.x + 60, before.y + before.height + fromEdge]
      await page.mouse.move(x, edge - 3)
      await page.mouse.move(x, edge, { steps: 3 })
      await page.mouse.down()
      // Twenty pixels of dragging must add 20 to the height wherever the edge was grabbed. If the
      // edge jumped to the pointer instead, the offset -5 would give 15.
      await page.mouse.move(x, edge + 20, { steps: 3 })
      await page.mouse.up()
      grown.push(Math.round((await first.boundingBox())!.height - before.height))
    }
    expect(grown).toEqual([20, 20, 20])
  })

  it('a tap ticks a task without opening the keyboard, and resizes nothing near the edge of a table cell', async () => {
    const cell = (word: string) => ({
      type: 'tableCell',
      content: [{ type: 'paragraph', content: [{ type: 'text', text: word }] }],
    })
    const row = { type: 'tableRow', content: [cell('one'), cell('two')] }
    const task = { type: 'taskItem', content: [{ type: 'paragraph' }] }
    const blocks = [
      { type: 'table', content: [row] },
      { type: 'taskList', content: [task] },
    ]
    const { id } = await makeNote('Taps', JSON.stringify({ type: 'doc', content: blocks }))
    const page = await world.open({ hasTouch: true })
    await card(page, 'Taps').click()
    await text(page).getByRole('checkbox').tap()
    const read = async () => (await world.request<Note>(`/notes/${id}`)).content
    await expect.poll(read, patient).toContain('"checked":true')
    // With the focus outside the text, a phone has no reason to open its keyboard.
    expect(await text(page).evaluate((element) => element.contains(document.activeElement))).toBe(false)
    // Puts the caret into the other cell, so that the first "!" shows whether the tap moved it.
    await text(page).getByText('one').click()
    const { x, y, width, height } = (await text(page).locator('td').last().boundingBox())!
    // The first point lies 3 pixels above the cell's lower edge, the second 3 pixels left of its
    // right edge. A "!" typed after each tap must land in the cell, hence "two!!".
    for (const [left, top] of [
      [80, height - 3],
      [width - 3, 15],
    ] as const) {
      await page.touchscreen.tap(x + left, y + top)
      await page.keyboard.type('!')
    }
    await expect.poll(read, patient).toContain('two!!')
    // Matches a height or column width followed by anything but "n": `"height":null` passes, while
    // `"height":60` would mean that a tap has resized something.
    expect(await read()).not.toMatch(/"(?:height|colwidth)":[^n]/)
  })
})

describe('while offline', () => {
  it('keeps the text of two notes until the server is back', async () => {
    const [first, second] = [await makeNote('Away one'), await makeNote('Away two')]
    const page = await world.open()
    // Both notes are opened while the server runs, so that they can be opened again without it.
    // The second stays open, so the first sentence goes there.
    for (const note of [first, second]) {
      await card(page, note.title).click()
      await text(page).waitFor()
    }
    await world.stopServer()
    await text(page).click()
    await page.keyboard.type('written in the dark')
    await card(page, first.title).click()
    await text(page).click()
    await page.keyboard.type('this one too')
    // Must finish before the page closes, as the browser's database is then the sole place that
    // holds the text.
    for (const sentence of ['written in the dark', 'this one too']) await untilOnDisk(page, sentence)
    await page.close({ runBeforeUnload: false })

    await world.startServer()
    // A page in the same context shares its storage, so it finds the unsent text. No note is
    // opened: the app has to send the text by itself.
    const later = await page.context().newPage()
    await later.goto(world.url)
    await expect
      .poll(async () => (await stored(second.id)).contentText, { timeout: 20_000 })
      .toBe('written in the dark')
    await expect.poll(async () => (await stored(first.id)).contentText, { timeout: 20_000 }).toBe('this one too')
  })

  it('keeps both sentences written in two windows', async () => {
    const note = await makeNote('Two hands', JSON.stringify(paragraph('common ground')))
    const page = await world.open()
    // Both windows use the same storage. With the server gone, each sentence is written there from
    // its own window, and neither may overwrite the other.
    const beside = await world.openBeside(page)
    for (const window of [page, beside]) {
      await card(window, note.title).click()
      await text(window).waitFor()
    }
    await world.stopServer()
    for (const [window, sentence] of [
      [page, ' left hand'],
      [beside, ' right hand'],
    ] as const) {
      await text(window).click()
      await window.keyboard.press('Control+End')
      await window.keyboard.type(sentence)
      await untilOnDisk(window, sentence)
    }
    await Promise.all([page.close(), beside.close()])
    await world.startServer()
    const later = await page.context().newPage()
    await later.goto(world.url)
    // Joins all notes, because the check asks just that each sentence survives somewhere, in this
    // note or another.
    const everything = async () =>
      (await world.request<Note[]>('/notes')).map(({ contentText }) => contentText).join(' | ')
    await expect.poll(everything, { timeout: 20_000 }).toContain('left hand')
    await expect.poll(everything, { timeout: 20_000 }).toContain('right hand')
  })
})

describe('signing out', () => {
  it('shows the sign-in page in the other window, too', async () => {
    const page = await world.open()
    const beside = await world.openBeside(page)
    await beside.locator('.nav-rail').waitFor()
    await page.getByRole('button', { name: 'Logout' }).click()
    // Nothing is done in this window: it has to notice the sign-out by itself.
    await beside.locator('input[autocomplete="current-password"]').waitFor()
    await signIn(page)
  })
})
