/*
 * Measures in the browser how much of each title can be seen, then runs axe-core on the same
 * pages. The data is made once, with the same long title on a note, a task, a mind map, a diary
 * entry, a conversation and a file. `readTitles` serves both tests: the first judges its numbers,
 * while the second mainly uses it to tell that a page has received its data.
 */
import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Notebook } from '@/api/records'
import { mainPages, openMainPage, watchRequests } from './mainPages'
import { admin, createWorld, type World } from './world'

/*
 * Checks the eight main pages with very long titles: how much of a title is readable, and whether an accessibility
 * checker finds problems.
 */

const title = 'Minutes of the general assembly about the new roof, the boiler and the garden fence'

let world: World
beforeAll(async () => {
  world = await createWorld()
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  const post = <T>(path: string, body: unknown) => world.request<T>(path, { method: 'POST', body })
  const text = { content: 'The roof first.', contentText: 'The roof first.', contentFormat: 'markdown' }
  const note = await post<{ id: string }>('/notes', { notebookId: notebook?.id, title, ...text })
  await world.request(`/notes/${note.id}`, { method: 'PUT', body: { isFavorite: 1 } })
  await post(`/shares`, { noteId: note.id, permission: 'view' })
  await post('/tasks', { title, dueDate: '2030-01-05', priority: 3 })
  await post('/mindmaps', { title, data: JSON.stringify({ root: { id: 'root', text: title, children: [] } }) })
  // This request sends no title, so the long text is sent as the content.
  await post('/diary', { contentText: title })
  await post('/ai/conversations', { title })
  // The file goes up as a form through plain `fetch`, which needs a token of its own. No content
  // type is set, because `fetch` adds it together with the boundary of the form.
  const { token } = await post<{ token: string }>('/auth/login', admin)
  const form = new FormData()
  form.set('file', new File(['We met.'], `${title}.txt`, { type: 'text/plain' }))
  const headers = { Authorization: `Bearer ${token}` }
  await fetch(`${world.url}/api/files/upload`, { method: 'POST', headers, body: form })
})
afterAll(() => world.close())

/** These two are intentionally outside of the page's landmarks. */
const context = { exclude: [['[role=tooltip]'], ['[role=separator]']] }
/** A folder in the tree is named by its title alone, not by the buttons beside it. */
const options = { rules: { 'label-content-name-mismatch': { enabled: false } } }

/**
 * Returns the smallest number of visible characters among all elements with the title, except in the resizable tree, and
 * the headings that are truncated before their twentieth character.
 */
function readTitles(page: Page) {
  // The function is sent to the browser and cannot use variables of this module. That is why the
  // title is passed as an argument and `countShown` is nested inside.
  return page.evaluate((title) => {
    const cutHeadings: string[] = []
    let fewest: number | null = null
    for (const element of document.querySelectorAll<HTMLElement>('main *, [role=dialog] *')) {
      const isField = element instanceof HTMLTextAreaElement
      const text = (isField ? element.value : element.textContent?.trim()) ?? ''
      const isHeading = element.matches('h1, h2')
      // Only elements without child elements are measured, so a text is not counted again for each
      // of its ancestors.
      if (!text || element.childElementCount > 0 || !element.checkVisibility()) continue
      // Only for screen readers.
      if (element.clientWidth < 2 && getComputedStyle(element).position === 'absolute') continue
      if (!isHeading && text !== title && text !== `${title}.txt`) continue
      // A text area counts as all or nothing: if its content is more than 2 px higher than its
      // box, it scores 0, otherwise its full length.
      const shown = isField ? (element.scrollHeight > element.clientHeight + 2 ? 0 : text.length) : countShown(element)
      // Short headings must be visible as a whole: one of 8 letters needs all 8, while the title
      // with its 83 needs only 20.
      if (isHeading && shown < Math.min(20, text.length)) cutHeadings.push(text)
      // `fewest` stays null as long as no element with the title is visible, which callers use to
      // tell "not loaded yet" from "badly cut".
      if (text.startsWith(title)) fewest = Math.min(fewest ?? text.length, shown)
    }
    return { fewest, cutHeadings }

    // Finds the nearest box that clips the text, beginning with the element itself, and measures
    // letter by letter until one lies outside. If nothing clips, the body is the limit.
    function countShown(element: HTMLElement) {
      const text = element.firstChild as Text
      const range = document.createRange()
      let frame: HTMLElement | null = element
      while (frame && getComputedStyle(frame).overflowX === 'visible') frame = frame.parentElement
      // The ellipsis covers some of the characters.
      const dots = frame && frame.scrollWidth > frame.clientWidth + 1 ? 12 : -1
      const { right, bottom } = (frame ?? document.body).getBoundingClientRect()
      for (let end = 1; end <= text.length; end += 1) {
        range.setStart(text, end - 1)
        range.setEnd(text, end)
        const letter = range.getBoundingClientRect()
        // In a truncated box that ends at 300 px, letters must end by 288. If the 25th ends at
        // 290, the result is 24. Without truncation the limit is 301, which allows for rounding.
        if (letter.right > right - dots || letter.top >= bottom) return end - 1
      }
      return text.length
    }
  }, title)
}

test.each([390, 1024, 1280, 1440, 1920])('at %i px, at least twenty letters of a title can be read', async (width) => {
  const page = await world.open({ viewport: { width, height: width < 768 ? 844 : 900 } })
  const expectReadable = async (place: string) => {
    // The numbers mean nothing before the data has arrived, so this waits for a first title. Then
    // everything is read once more, so that both values come from the same moment.
    await expect.poll(async () => (await readTitles(page)).fewest, { message: place, timeout: 40_000 }).not.toBeNull()
    const { fewest, cutHeadings } = await readTitles(page)
    expect(fewest, `${place} at ${width}`).toBeGreaterThanOrEqual(20)
    expect(cutHeadings, `${place} at ${width}`).toEqual([])
  }
  for (const name of mainPages.en) {
    await openMainPage(page, name)
    // At this width the note list is collapsed, and notes are opened from the tree.
    if (name === 'Notes' && width === 1024) await page.locator('aside').getByText(title).first().click()
    if (name === 'AI Chat' && width < 768) await page.getByRole('button', { name: 'Expand chat list' }).click()
    // No element with the long title is expected here, so waiting for one would run into the
    // timeout. Only the headings are checked.
    if (name === 'Settings') expect((await readTitles(page)).cutHeadings, `${name} at ${width}`).toEqual([])
    else await expectReadable(name)
    // Closes the chat list opened above, so that it does not cover the way to the next page.
    if (name === 'AI Chat' && width < 768) await page.keyboard.press('Escape')
    // From 768 px on, a task is also opened, because the details beside the list leave less room
    // for titles.
    if (name !== 'Tasks' || width < 768) continue
    await page.locator('main').getByText(title).first().click()
    await page.getByRole('complementary', { name: 'Task Details' }).waitFor()
    await expectReadable(`${name} beside details`)
  }
})

// Four of the eight possible combinations are enough for each theme to meet each language and each
// width, and each language each width.
test.each([
  ['light', 'en', 1440],
  ['dark', 'zh-CN', 1440],
  ['dark', 'en', 390],
  ['light', 'zh-CN', 390],
] as const)(
  'all pages pass an accessibility check in the %s theme, in %s, at %i px',
  async (theme, language, width) => {
    const checker = await readFile(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')
    const page = await world.open({ viewport: { width, height: width < 768 ? 844 : 900 } })
    await page.evaluate(
      ([theme, language]) => {
        localStorage.setItem('sorna-note-theme', theme)
        localStorage.setItem('i18nextLng', language)
      },
      [theme, language] as const,
    )
    // The theme and language were written to the local storage of a running page; the reload makes
    // the app start with them. The checker is evaluated afterwards, because a reload would discard
    // its global object.
    await page.reload()
    await page.locator(`html.${theme}`).waitFor({ state: 'attached' })
    await page.evaluate(checker)
    const untilFilled = watchRequests(page)
    const found: string[] = []
    for (const name of mainPages[language]) {
      await openMainPage(page, name)
      // The last page shows no long title, and neither does the one before it on a narrow screen.
      // Pages are picked by position, since their names depend on the language.
      const hasTitle = name !== mainPages[language][7] && !(name === mainPages[language][6] && width < 768)
      if (hasTitle) await expect.poll(async () => (await readTitles(page)).fewest, { timeout: 40_000 }).not.toBeNull()
      await untilFilled()
      // Elements that are still fading in have less contrast.
      await page.waitForFunction(() =>
        document
          .getAnimations()
          .every(({ playState, effect }) => playState !== 'running' || effect?.getTiming().iterations === Infinity),
      )
      // The checker runs in the page, so its context and options are passed in. Each violation
      // comes back as one line with its rule and at most four elements, cut to 160 characters
      // each.
      const faults = await page.evaluate(
        async ({ context, options }) => {
          const { axe } = window as unknown as {
            axe: { run(context: object, options: object): Promise<{ violations: AxeFault[] }> }
          }
          interface AxeFault {
            id: string
            nodes: { target: unknown[]; html: string }[]
          }
          return (await axe.run(context, options)).violations.map(
            ({ id, nodes }) =>
              `${id}: ${nodes
                .map((node) => node.html.slice(0, 160))
                .slice(0, 4)
                .join(' | ')}`,
          )
        },
        { context, options },
      )
      // Problems are collected with the name of their page and compared at the end, so a single
      // run reports those of all pages.
      found.push(...faults.map((fault) => `${name}: ${fault}`))
    }
    expect(found).toEqual([])
  },
)
