/*
 * Looks for buttons that can be clicked although they can't be seen, on the main pages and in an
 * open note, with mouse, tablet and phone. The setup first creates notes, tasks, files and other
 * entries, so that lists have rows with buttons. With a mouse, hidden buttons are accepted if
 * hover and keyboard focus reveal them; on touch devices none may be hidden. A separate test
 * checks what double clicks do in the table toolbar.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Note, Notebook } from '@/api/records'
import type { Task } from '@/api/routes/tasks'
import { toDateKey } from '@/lib/dateKeys'
import { mainPages, openMainPage, watchRequests } from './mainPages'
import { admin, createWorld, editor, openNewNote, type World } from './world'

/* Rows and cards show their buttons on hover and focus. Invisible buttons must not be clickable. */

let world: World
let note: Note
beforeAll(async () => {
  world = await createWorld()
  const post = <T>(path: string, body: unknown) => world.request<T>(path, { method: 'POST', body })
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  const text = { content: 'The roof first.', contentText: 'The roof first.', contentFormat: 'markdown' }
  note = await post<Note>('/notes', { notebookId: notebook?.id, title: 'House', ...text })
  const tag = await post<{ id: string }>('/tags', { name: 'repairs', color: '#3b82f6' })
  await post(`/tags/note/${note.id}/tag/${tag.id}`, {})
  await post(`/shares/note/${note.id}/comments`, { content: 'Who climbs up?' })
  await post('/shares', { noteId: note.id, permission: 'view' })
  const project = await post<{ id: string }>('/task-projects', { name: 'Summer', color: '#3b82f6', icon: '📁' })
  const task = await post<Task>('/tasks', { title: 'Ask for offers', projectId: project.id, priority: 1 })
  await post('/tasks', { title: 'Find three addresses', parentId: task.id })
  // The plan is stored under today's date, so that the task can appear in the "My Day" view.
  const plan = { date: toDateKey(new Date()), taskIds: [task.id], focusTaskIds: [] }
  await world.request('/user-preferences/task-day-plans', { method: 'PUT', body: plan })
  await post('/mindmaps', {
    title: 'Garden',
    data: JSON.stringify({ root: { id: 'root', text: 'Garden', children: [] } }),
  })
  await post('/diary', { contentText: 'The first snow.' })
  await post('/ai/conversations', { title: 'Boilers' })
  const { token } = await post<{ token: string }>('/auth/login', admin)
  const form = new FormData()
  form.set('file', new File(['We met.'], 'minutes.txt', { type: 'text/plain' }))
  // No content type is set: fetch adds it for the form, including the boundary between the parts.
  const headers = { Authorization: `Bearer ${token}` }
  await fetch(`${world.url}/api/files/upload`, { method: 'POST', headers, body: form })
})
afterAll(() => world.close())

/** Finds clickable but invisible buttons, one per name, and marks each with its index in the result. */
function findUnseen(place: Element): string[] {
  // Runs inside the browser, so it can't use variables or imports of this module.
  const unseen: string[] = []
  const buttons = 'button, a[href], [role=button]'
  // Accepts a single button as well as a container, so the same check can be repeated on one
  // button after hover or focus.
  for (const button of place.matches(buttons) ? [place] : place.querySelectorAll(buttons)) {
    // Marks of an earlier run would otherwise make an index point to two buttons.
    button.removeAttribute('data-unseen')
    const isThere = button.checkVisibility({ visibilityProperty: true }) && !button.matches(':disabled, [inert] *')
    if (!isThere || getComputedStyle(button).pointerEvents === 'none') continue
    let opacity = 1
    // Opacity isn't inherited but multiplies along the ancestors: a button of 0.5 in a row of 0.3
    // is drawn at 0.15, and counts as invisible.
    for (let at: Element | null = button; at; at = at.parentElement) opacity *= Number(getComputedStyle(at).opacity)
    const name = button.getAttribute('aria-label') ?? button.textContent ?? ''
    if (opacity > 0.2 || unseen.includes(name)) continue
    // push returns the new length, so the first button gets index 0.
    button.setAttribute('data-unseen', String(unseen.push(name) - 1))
  }
  return unseen
}

/** With a mouse, buttons appear on hover and on keyboard focus. */
async function expectSeenByMouse(page: Page, place: string): Promise<void> {
  const waiting = await page.locator('body').evaluate(findUnseen)
  // The handles are fetched before the loop, since each repeated check removes the mark from its
  // button.
  const buttons = await Promise.all(waiting.map((_, index) => page.waitForSelector(`[data-unseen="${index}"]`)))
  for (const [index, button] of buttons.entries()) {
    const expectSeen = (how: string) =>
      expect.poll(() => button.evaluate(findUnseen), { message: `${place}, ${waiting[index]}, ${how}` }).toEqual([])
    await button.hover({ force: true })
    await expectSeen('pointed at')
    // Takes the pointer away, so that hover can't be what reveals the button in the second check.
    await page.mouse.move(0, 0)
    // After a key press, browsers treat focus set by script as keyboard focus, so :focus-visible
    // styles apply.
    await page.keyboard.press('Tab')
    await button.focus()
    await expectSeen('with the keyboard on it')
  }
}

/** Phones zoom in on focused fields with a smaller font size. */
function findSmallFields(): string[] {
  const fields = document.querySelectorAll('input, textarea, select, [contenteditable=true]')
  // Returns descriptions instead of a count, so a failed comparison with the empty list names the
  // fields.
  return [...fields]
    .filter((field) => field.checkVisibility() && Number.parseFloat(getComputedStyle(field).fontSize) < 16)
    .map((field) => `${field.getAttribute('aria-label')}, too small`)
}

test.each([
  { device: 'mouse', width: 1440, height: 900 },
  { device: 'tablet', width: 1180, height: 820 },
  { device: 'phone', width: 390, height: 844 },
])('invisible buttons cannot be clicked ($device)', async ({ device, width, height }) => {
  const isPhone = device === 'phone'
  const page = await world.open({
    viewport: { width, height },
    hasTouch: device !== 'mouse',
    isMobile: isPhone,
    reducedMotion: 'reduce',
  })
  const untilFilled = watchRequests(page)
  // Checks a place once its requests have settled. Polling allows for buttons and fields that
  // change shortly afterwards.
  const look = async (place: string) => {
    await untilFilled()
    if (device === 'mouse') return expectSeenByMouse(page, place)
    await expect.poll(() => page.locator('body').evaluate(findUnseen), { message: place }).toEqual([])
    if (isPhone) await expect.poll(() => page.evaluate(findSmallFields), { message: place }).toEqual([])
  }
  for (const name of mainPages.en) {
    await openMainPage(page, name)
    await look(name)
    // The other task views are checked on mouse and tablet only.
    if (name !== 'Tasks' || isPhone) continue
    for (const view of ['Board', 'My Day']) {
      await page.getByRole('button', { name: view, exact: true }).click()
      await look(view)
    }
  }
  await openNote(page, note)
  await look('Open note')
})

test('a double click deletes one row of a table, adds two, and leaves a panel open', async () => {
  const { page } = await openNewNote(world, 'Rows', 'tiptap-json')
  const button = (name: string) =>
    page.locator('[data-mobile-editor-toolbar]').getByRole('button', { name, exact: true })
  const rows = page.locator('.ProseMirror tr')
  // If the second click closed the panel again, the size couldn't be chosen in the next step.
  await button('Insert Table').dblclick({ delay: 20 })
  await page.getByRole('button', { name: '4 × 2', exact: true }).click()
  await expect.poll(() => rows.count()).toBe(4)
  // Four rows become three, so the second click of a deletion must have no effect. Adding is
  // different: both clicks count, and three rows become five.
  await button('Delete Row').dblclick({ delay: 20 })
  await expect.poll(() => rows.count()).toBe(3)
  await button('Add Row After').dblclick({ delay: 20 })
  await expect.poll(() => rows.count()).toBe(5)
})

/** Opens the note with its comments panel. */
async function openNote(page: Page, { id }: Note): Promise<void> {
  await page.goto(`${world.url}/`)
  await page.locator(`[role=option][data-note-id="${id}"]`).click()
  await editor(page).waitFor()
  // Opens the panel by the app's own event instead of a button, so this works the same at each
  // screen size.
  await page.evaluate((noteId) => {
    window.dispatchEvent(new CustomEvent('sorna:inline-comments:open', { detail: { noteId } }))
  }, id)
  await page.getByText('Who climbs up?').waitFor()
}
