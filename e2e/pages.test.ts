import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Notebook } from '@/api/records'
import { createWorld, type World } from './world'

/*
 * The eight main pages, filled with titles that are longer than any page is wide: how much of them can be read, and
 * what a checker for accessibility has to say.
 */

const title = 'Minutes of the general assembly about the new roof, the boiler and the garden fence'

const pages = ['Notes', 'Tasks', 'Daily records', 'Mind Maps', 'Files', 'Share management', 'AI Chat', 'Favorites']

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
  await post('/diary', { contentText: title })
})
afterAll(() => world.close())

async function openPage(page: Page, name: string) {
  // Every window begins there.
  if (name === 'Notes') return page.locator('main').waitFor()
  const isPhone = (page.viewportSize()?.width ?? 0) < 768
  if (isPhone) await page.locator('[data-mobile-drawer-trigger]:visible').first().click()
  await page.getByRole('navigation', { name: 'Navigation' }).getByRole('button', { name, exact: true }).click()
  await page.getByRole('heading', { level: 1 }).first().waitFor()
}

/** These two stand between the parts of the page, where they belong. */
const context = { exclude: [['[role=tooltip]'], ['[role=separator]']] }
/** A folder in the tree is named by its title alone, not by the buttons beside it. */
const options = { rules: { 'label-content-name-mismatch': { enabled: false } } }

/** The fewest letters that one of the places with the title shows, without the tree, which is as wide as people like. */
function shownLetters(page: Page) {
  return page.evaluate((title) => {
    const places = [...document.querySelectorAll<HTMLElement>('main *')].filter(
      (element) => element.childElementCount === 0 && element.textContent?.trim() === title,
    )
    return places
      .filter((element) => element.checkVisibility())
      .map((element) => {
        const range = document.createRange()
        const text = element.firstChild
        if (!text) return title.length
        let frame: HTMLElement | null = element
        while (frame && getComputedStyle(frame).overflowX === 'visible') frame = frame.parentElement
        const { right, bottom } = (frame ?? document.body).getBoundingClientRect()
        for (let end = 1; end <= title.length; end += 1) {
          range.setStart(text, end - 1)
          range.setEnd(text, end)
          const letter = range.getBoundingClientRect()
          if (letter.right > right + 1 || letter.top >= bottom) return end - 1
        }
        return title.length
      })
  }, title)
}

test.each([390, 1024, 1280, 1440, 1920])('at %i px, at least twenty letters of a title can be read', async (width) => {
  const page = await world.open({ viewport: { width, height: width < 768 ? 844 : 900 } })
  page.setDefaultTimeout(8000)
  for (const name of pages) {
    await openPage(page, name)
    // At 1024 px the list of notes is folded.
    if (name === 'Files' || name === 'AI Chat' || (name === 'Notes' && width === 1024)) continue
    await expect.poll(() => shownLetters(page), { message: name, timeout: 5000 }).not.toEqual([])
    expect(Math.min(...(await shownLetters(page))), `${name} at ${width}`).toBeGreaterThanOrEqual(20)
    if (name !== 'Tasks' || width < 768) continue
    await page.locator('main').getByText(title).first().click()
    await page.getByRole('complementary', { name: 'Task Details' }).waitFor()
    expect(Math.min(...(await shownLetters(page))), `${name} beside details at ${width}`).toBeGreaterThanOrEqual(20)
  }
  await page.context().close()
})

test.each(['light', 'dark'] as const)(
  'no page has a fault that a checker finds, in the %s theme',
  async (colorScheme) => {
    const checker = await readFile(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')
    const page = await world.open({ colorScheme })
    page.setDefaultTimeout(8000)
    await page.evaluate(checker)
    const found: string[] = []
    for (const name of pages) {
      await openPage(page, name)
      await page.waitForTimeout(700)
      const faults = await page.evaluate(
        async ({ context, options }) => {
          const { axe } = window as unknown as {
            axe: { run(context: object, options: object): Promise<{ violations: AxeFault[] }> }
          }
          type AxeFault = { id: string; nodes: { target: unknown[]; html: string }[] }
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
      found.push(...faults.map((fault) => `${name}: ${fault}`))
    }
    expect(found).toEqual([])
    await page.context().close()
  },
)
