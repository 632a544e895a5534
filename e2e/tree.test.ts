/*
 * Works the document tree with mouse and keyboard, and compares the effects in the open note, in
 * the lists and on the server. User actions go through the page, while much of the setup and many
 * final checks go straight to the API. One world serves the whole file, so what a test leaves
 * behind, such as forty folders, is still in the tree for the next ones; lookups therefore go by
 * distinct titles.
 */
import type { Locator } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, Notebook } from '@/api/records'
import { createWorld, nextFrames, openNewNote, type World } from './world'

let world: World
beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

it('applies changes from the tree to the server and the open note', async () => {
  const { page, note } = await openNewNote(world, 'Seen from the tree', 'tiptap-json')
  const stored = () => world.request<Note>(`/notes/${note.id}`)
  // Matches the old and the new name, since the locator is looked up again at each use and the row
  // changes its name midway.
  const row = page.getByRole('treeitem', { name: /Seen from the tree|Renamed/ })
  const choose = async (name: string) => {
    await row.click({ button: 'right' })
    await page.getByRole('menuitem', { name, exact: true }).click()
  }
  await page.keyboard.type('words on their way')
  // There is no wait after the typing, so the rename can overtake words that are not saved yet.
  // Title, text and pin must all survive this.
  await choose('Rename')
  await page.getByRole('dialog').getByRole('textbox').fill('Renamed')
  await page.keyboard.press('Enter')
  await expect.poll(() => page.getByPlaceholder(/title/i).first().inputValue(), { timeout: 15_000 }).toBe('Renamed')
  await choose('Pin')
  const now = async () => {
    const { title, contentText, isPinned } = await stored()
    return [title, contentText, isPinned]
  }
  await expect.poll(now, { timeout: 15_000 }).toEqual(['Renamed', 'words on their way', 1])
})

it('opens a second document with Ctrl+click, and shows the whole menu in a low window', async () => {
  const { page } = await openNewNote(world, 'At the left', 'markdown')
  const body = { title: 'At the right', content: 'Beside', contentFormat: 'markdown' }
  await world.request('/notes', { method: 'POST', body })
  const row = page.getByRole('treeitem', { name: 'At the right' })
  await row.getByText('At the right').click({ modifiers: ['Control'] })
  await expect.poll(() => page.locator('.cm-content').count(), { timeout: 15_000 }).toBe(2)
  await page.setViewportSize({ width: 1000, height: 320 })
  // Scrolling the list closes its menu.
  await row.scrollIntoViewIfNeeded()
  // The scroll event can come a frame after the scrolling. Arriving after the right click, it
  // would close the new menu.
  await nextFrames(page)
  await row.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Export', exact: true }).hover()
  // Without a box both values are 0, and the check of y fails instead of passing by accident.
  const { y = 0, height = 0 } = (await page.getByRole('menuitem', { name: 'PDF', exact: true }).boundingBox()) ?? {}
  expect(y).toBeGreaterThan(0)
  expect(y + height).toBeLessThan(320)
})

it('shows and restores notes in the trash, and moves the focus to the next one, or to the empty list', async () => {
  const other = await world.request<Note>('/notes', { method: 'POST', body: { title: 'Thrown after it' } })
  const { page, note } = await openNewNote(world, 'Thrown away', 'markdown')
  // The last check expects an empty trash, so tests that run earlier must not leave notes there.
  for (const { id } of [other, note]) await world.request(`/notes/${id}`, { method: 'PUT', body: { isTrashed: 1 } })
  await page.getByRole('button', { name: 'Trash' }).first().click()
  await page.locator('[role=option][data-note-id]', { hasText: 'Thrown away' }).click()
  await page.getByText("This note is in the trash and can't be edited.").waitFor()
  await page.getByRole('button', { name: 'Restore' }).click()
  await expect.poll(async () => (await world.request<Note>(`/notes/${note.id}`)).isTrashed, { timeout: 15_000 }).toBe(0)
  // The focus is part of the selector: the row must have got it from the restoring, before the
  // test clicks anything.
  const next = page.locator('[role=option]:focus', { hasText: 'Thrown after it' })
  await next.waitFor()
  await next.click()
  await page.getByRole('button', { name: 'Restore' }).click()
  await page.locator('#note-list:focus', { hasText: 'Trash is empty' }).waitFor()
})

it('creates a child document once if the response is lost, and keeps what is typed meanwhile', async () => {
  const { page } = await openNewNote(world, 'Above it', 'markdown')
  // The server gets the first request and creates the note, but the page sees a failed connection.
  // A repeated request passes, as the route works once; if it made a second note, the list below
  // would have two entries.
  await page.route('**/api/notes', (route) => route.fetch().then(() => route.abort()), { times: 1 })
  await page.getByRole('treeitem', { name: 'Above it' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'New', exact: true }).hover()
  await page.getByRole('menuitem', { name: 'Markdown note' }).click()
  await page.keyboard.type('Below it')
  await page.keyboard.press('Enter')
  await page.keyboard.type('at once')
  await page.getByRole('treeitem', { name: 'Below it' }).waitFor()
  const made = async () =>
    (await world.request<Note[]>('/notes'))
      .filter(({ title }) => title.startsWith('Below'))
      .map(({ title, contentText }) => [title, contentText])
  await expect.poll(made).toEqual([['Below it', 'at once']])
})

it('can create a folder and a note while the creation of another folder is pending and then rejected', async () => {
  // Makes the tree long, so that the later check whether the field and its error are in sight has
  // a meaning.
  for (let index = 0; index < 40; index += 1) {
    await world.request('/notebooks', { method: 'POST', body: { name: `Box ${index}` } })
  }
  const page = await world.open()
  let lose = () => {}
  const isLost = new Promise<void>((resolve) => {
    lose = resolve
  })
  await page.route('**/api/knowledge-tree/nodes?*', async (route) => {
    if (!route.request().postData()?.includes('Zulu')) return route.continue()
    await isLost
    // Without a response the page would keep retrying.
    await route.fulfill({ status: 507, json: { error: 'The disk is full.' } })
  })
  const begin = async (kind: string) => {
    await page.getByRole('button', { name: 'Create at the top level' }).click()
    await page.getByRole('menuitem', { name: kind }).click()
    // No click is needed: the field has the focus.
    await page.locator('[data-knowledge-tree-inline-create] input:focus').waitFor()
  }
  await begin('Folder')
  await page.keyboard.type('Zulu')
  await page.keyboard.press('Enter')
  await begin('Folder')
  await page.keyboard.type('Yankee')
  await page.keyboard.press('Enter')
  await page.getByRole('treeitem', { name: 'Yankee' }).waitFor()
  await begin('Markdown note')
  await page.keyboard.type('Whiskey and ')
  // The rejection arrives in the middle of the third name. The field of 'Zulu' then shows its
  // error, but must not take the focus: the rest still belongs after 'Whiskey and '.
  lose()
  const reason = page.locator('[data-knowledge-tree-inline-create] [role=alert]')
  await reason.waitFor()
  await page.keyboard.type('a long name')
  const fields = page.getByRole('textbox', { name: 'Name of the new item' })
  expect(await fields.evaluateAll((all) => all.map((one) => (one as HTMLInputElement).value))).toEqual([
    'Zulu',
    'Whiskey and a long name',
  ])
  const isInSight = (locator: Locator) =>
    locator.evaluate((element) => {
      // Asks which element is on top at a point 20 pixels from the left edge and 4 above the
      // bottom. Something covering it, or a point outside the window, for which the result is
      // null, gives false.
      const { left, bottom } = element.getBoundingClientRect()
      return element.contains(document.elementFromPoint(left + 20, bottom - 4))
    })
  expect([await isInSight(reason), await isInSight(fields.last())]).toEqual([true, true])

  await page.unroute('**/api/knowledge-tree/nodes?*')
  await fields.first().press('Enter')
  // Enter on the remaining field needs a locator that fits one element, so the retried 'Zulu'
  // field has to be gone first.
  await expect.poll(() => fields.count()).toBe(1)
  await fields.press('Enter')
  await page.getByRole('treeitem', { name: 'Whiskey and a long name' }).waitFor()
  const folders = await world.request<Notebook[]>('/notebooks')
  expect(folders.filter(({ name }) => !name.startsWith('Box')).map(({ name }) => name)).toEqual(
    expect.arrayContaining(['Zulu', 'Yankee']),
  )
  // arrayContaining would accept 'Zulu' twice, so the count rules out a folder made by both
  // attempts.
  expect(folders.filter(({ name }) => name === 'Zulu')).toHaveLength(1)
})

it('asks with the Delete key about the marked notes or the focused row, not about the open note', async () => {
  const { page } = await openNewNote(world, 'Stays open', 'markdown')
  for (const title of ['Marked first', 'Marked second', 'Chosen by key']) {
    await world.request('/notes', { method: 'POST', body: { title } })
  }
  const question = page.getByRole('dialog')
  const answer = async (name: string) => {
    await question.getByRole('button', { name, exact: true }).click()
    await question.waitFor({ state: 'detached' })
  }
  const second = page.getByRole('option', { name: 'Marked second' })
  // Measured before the first mark, to prove that the appearing count doesn't push the rows away
  // under the mouse.
  const { y } = (await second.boundingBox()) ?? {}
  await page.getByRole('option', { name: 'Marked first' }).click({ modifiers: ['Control'] })
  await page.getByText('1 selected').waitFor()
  expect((await second.boundingBox())?.y).toBe(y)
  await second.click({ modifiers: ['Control'] })
  await page.keyboard.press('Delete')
  expect(await question.innerText()).toMatch(/Marked (first|second)\s+Marked (first|second)/)
  await answer('Confirm Delete')
  await second.waitFor({ state: 'detached' })

  const row = page.getByRole('treeitem', { name: 'Chosen by key' })
  await page.getByRole('treeitem', { name: 'Stays open' }).focus()
  await page.keyboard.press('Home')
  // Walks down from the top row until the focus is on the wanted one. The loop has no other end,
  // so the row must be in reach of the arrow key.
  while (!(await row.evaluate((element) => element === document.activeElement))) await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Delete')
  await question.getByText('Chosen by key').waitFor()
  await answer('Delete')
  await row.waitFor({ state: 'detached' })
  expect(await page.getByPlaceholder(/title/i).first().inputValue()).toBe('Stays open')
})

it('opens a note although the mouse slips during the click, moves it by a drag, and folds once at a double click', async () => {
  const folder = await world.request<Notebook>('/notebooks', { method: 'POST', body: { name: 'Shelf' } })
  const stored = async (title: string) => (await world.request<Note[]>('/notes')).find((note) => note.title === title)
  await world.request('/notes', { method: 'POST', body: { title: 'Loose leaf' } })
  const page = await world.open()
  const row = page.getByRole('treeitem', { name: 'Loose leaf' })
  await row.scrollIntoViewIfNeeded()
  const press = async (x: number, y: number, toX: number, toY: number) => {
    await page.mouse.move(x, y)
    await page.mouse.down()
    await page.mouse.move(toX, toY, { steps: 4 })
    await page.mouse.up()
  }
  const { x = 0, y = 0, height = 0 } = (await row.boundingBox()) ?? {}
  const before = await stored('Loose leaf')
  // The button goes down 5 pixels inside the row and up 6 above it, 11 in all and 1 sideways. That
  // is still a click: the note opens and keeps its notebook.
  await press(x + 80, y + 5, x + 81, y - 6)
  await expect.poll(() => page.getByPlaceholder(/title/i).first().inputValue()).toBe('Loose leaf')
  expect((await stored('Loose leaf'))?.notebookId).toBe(before?.notebookId)

  const shelf = page.getByRole('treeitem', { name: 'Shelf' })
  const target = await shelf.boundingBox()
  // Opening the note may have moved the rows, so their places are read again.
  const from = await row.boundingBox()
  await press(x + 80, (from?.y ?? 0) + height / 2, x + 80, (target?.y ?? 0) + height / 2)
  await expect.poll(async () => (await stored('Loose leaf'))?.notebookId).toBe(folder.id)
  await expect.poll(() => shelf.getAttribute('aria-expanded')).toBe('true')
  // The folder is open after the drop. One fold gives 'false'; if both clicks of the double click
  // counted, it would be open again.
  await shelf.dblclick()
  expect(await shelf.getAttribute('aria-expanded')).toBe('false')
})
