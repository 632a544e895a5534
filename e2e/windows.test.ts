/*
 * Checks that records land in the space shown when they are made, and that a logout clears the
 * browser for the next user. In the first test, three windows follow seeded random paths,
 * switching spaces and creating records, and note down per space what they expect; the lists on
 * the server must then match exactly. Since that includes the personal space, records made there
 * by an earlier test would break it. The second test looks into the browser's databases and local
 * storage after the logout.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { MindMap, NoteListItem } from '@/api/records'
import type { DiaryTimeline } from '@/api/routes/diary'
import type { FileListPage } from '@/api/routes/files'
import type { Task } from '@/api/routes/tasks'
import { createSeededRandom } from '@/offline/testBench'
import { createWorld, editor, signIn, type World } from './world'

let world: World
beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

/** `SORNA_SEED` repeats a failed run, except for differences in timing. */
const seed = Number(process.env.SORNA_SEED ?? Date.now() % 1_000_000)
/** `SORNA_MINUTES=10` sets the duration of the run. */
const duration = Number(process.env.SORNA_MINUTES ?? 0) * 60_000
const rail = (page: Page, name: string) =>
  page.getByRole('navigation', { name: /navigation/i }).getByRole('button', { name, exact: true })

const switcher = (page: Page) => page.getByRole('button', { name: /^Workspace:/ })

/** Creates each kind of record, mostly without waiting for the server. Maps are named after their templates. */
const make: Record<string, (page: Page, name: string) => Promise<void>> = {
  async note(page, name) {
    await page.getByRole('button', { name: 'Create at the top level' }).click()
    await page.getByRole('menuitem', { name: 'Rich text note' }).click()
    await page.getByLabel('Name of the new item').fill(name)
    await page.keyboard.press('Enter')
  },
  async task(page, name) {
    await rail(page, 'Tasks').click()
    await page.getByLabel('Add a new task').fill(name)
    await page.keyboard.press('Enter')
  },
  async moment(page, name) {
    await rail(page, 'Daily records').click()
    await page.getByPlaceholder("What's on your mind...").fill(name)
    await page.getByRole('button', { name: 'Post', exact: true }).click()
  },
  async map(page) {
    await rail(page, 'Mind Maps').click()
    await page.getByRole('button', { name: 'New Mind Map' }).first().click()
    await page.getByRole('button', { name: /Project Plan/ }).click()
  },
  async file(page, name) {
    await rail(page, 'Files').click()
    await page.getByRole('button', { name: 'Upload files' }).first().click()
    const dialog = page.getByRole('dialog', { name: 'Upload Files' })
    // Listening starts before the click, because the event could otherwise pass unnoticed; it is
    // awaited after the click that causes it.
    const chooser = page.waitForEvent('filechooser')
    await dialog.getByRole('button', { name: 'Select Files' }).click()
    await (await chooser).setFiles({ name, mimeType: 'text/plain', buffer: Buffer.from(name) })
    await dialog.getByRole('button', { name: /^Upload/ }).click()
    await dialog.waitFor({ state: 'detached' })
  },
}

/** Retries, because opening a note closes the list of spaces. */
async function switchTo(page: Page, name: string): Promise<void> {
  const isThere = page.getByRole('button', { name: `Workspace: ${name}` })
  // Five tries at most. The swallowed timeouts stand for a list that closed too early; the loop
  // then looks at the switcher again and starts over with Escape, which removes what is left open.
  for (let tries = 0; tries < 5 && !(await isThere.isVisible()); tries += 1) {
    await page.keyboard.press('Escape')
    await switcher(page).click()
    const entry = page.getByRole('dialog', { name: 'Workspace' }).getByText(name, { exact: true })
    await entry.click({ timeout: 5000 }).catch(() => {})
    await isThere.waitFor({ timeout: 5000 }).catch(() => {})
  }
  await page.keyboard.press('Escape')
}

async function listAll(workspaceId: string): Promise<string[]> {
  const here = `workspaceId=${workspaceId}`
  const [notes, tasks, moments, maps, files] = await Promise.all([
    world.request<NoteListItem[]>(`/notes?${here}`),
    world.request<Task[]>(`/tasks?${here}`),
    world.request<DiaryTimeline>(`/diary/timeline?${here}&limit=100`),
    world.request<MindMap[]>(`/mindmaps?${here}`),
    world.request<FileListPage>(`/files?${here}&pageSize=100`),
  ])
  // Sorting makes the order of creation irrelevant, but repeats stay in the list, so a record
  // created twice is noticed.
  return [
    ...[...notes, ...tasks, ...maps].map(({ title }) => title),
    ...moments.items.map(({ contentText }) => contentText),
    ...files.items.map(({ filename }) => filename),
  ].sort()
}

it(
  'creates all records in the right space while three windows switch spaces at random',
  async () => {
    const spaces = new Map([['My notes', 'personal']])
    for (const name of ['Garden', 'Kitchen']) {
      const { id } = await world.request<{ id: string }>('/workspaces', { method: 'POST', body: { name } })
      spaces.set(name, id)
    }
    console.log(`SORNA_SEED=${seed}`)
    const roll = createSeededRandom(seed)
    const expected = new Map([...spaces.keys()].map((name) => [name, [] as string[]]))
    const first = await world.open()
    // Delays responses, so that they arrive after the user has moved on.
    await first.context().route(/\/api\//, async (route) => {
      // The request itself waits here before it goes on, so the server may also receive requests
      // in another order than they were made.
      await new Promise((resolve) => setTimeout(resolve, roll(400)))
      await route.continue().catch(() => {})
    })
    const pages = [first, await world.openBeside(first), await world.openBeside(first)]
    const end = Date.now() + duration
    const kinds = Object.keys(make)

    async function live(page: Page, number: number) {
      // Its own generator per window keeps the choices of one from depending on the pace of the
      // others.
      const choose = createSeededRandom(seed + number)
      // With a duration of 0 the second condition decides: five kinds give steps 0 to 9. Even
      // steps switch the space, odd ones create, so that step 1 makes a note, step 3 a task and
      // step 9 a file.
      for (let step = 0; Date.now() < end || step < 2 * kinds.length; step += 1) {
        // 'Workspace: Garden' gives 'Garden'. The label is asked anew at each step, so the
        // expectation follows the space that the window shows, even if a switch didn't succeed.
        const [, shown = ''] = (await switcher(page).getAttribute('aria-label'))?.split(': ') ?? []
        if (step % 2 === 0) {
          const others = [...spaces.keys()].filter((name) => name !== shown)
          const name = others[choose(others.length)] as string
          await switchTo(page, name)
          continue
        }
        const kind = kinds[((step - 1) / 2) % kinds.length] as string
        const title = kind === 'map' ? 'Project Plan' : `${kind} w${number}s${step}`
        // Noted before the record is made, for the space in view at that moment. Window 1 in step
        // 3 adds 'task w1s3'; maps all add the same 'Project Plan', so their number counts.
        expected.get(shown)?.push(title)
        await make[kind]?.(page, title)
      }
    }
    await Promise.all(pages.map(live))
    for (const [name, id] of spaces) await expect.poll(() => listAll(id)).toEqual(expected.get(name)?.sort())
  },
  duration + 240_000,
)

it('shows the next user of a shared computer no data or team notifications of the previous one', async () => {
  const next = { username: 'mona', password: 'secret-password' }
  await world.request('/users', { method: 'POST', body: next })
  const { id: workspaceId } = await world.request<{ id: string }>('/workspaces', {
    method: 'POST',
    body: { name: 'Board' },
  })
  await world.request('/notebooks', { method: 'POST', body: { name: 'Minutes', workspaceId } })
  const page = await world.open()
  await switchTo(page, 'Board')
  await page.getByRole('treeitem', { name: 'Minutes' }).waitFor()
  await page.getByRole('button', { name: 'New Note' }).first().click()
  await page.getByRole('menuitem', { name: /^New Note/ }).click()
  await editor(page).click()
  await page.keyboard.type('Salaries for next year')
  const texts = async () =>
    (await world.request<NoteListItem[]>(`/notes?workspaceId=${workspaceId}`)).map(({ contentText }) => contentText)
  await expect.poll(texts).toEqual(['Salaries for next year'])

  await page.getByRole('button', { name: 'Logout' }).click()
  await page.locator('input[autocomplete="username"]').waitFor()
  const left = () =>
    page.evaluate(async () => {
      const names = (await indexedDB.databases()).map(({ name }) => name)
      return [
        names.filter((name) => /sorna-(cache|y)-/.test(name ?? '')),
        JSON.stringify(localStorage).includes('Salaries'),
      ]
    })
  // The clearing may finish after the login form appears, hence the polling. The result must be no
  // database with a matching name, and no trace of the note's text in local storage.
  await expect.poll(left).toEqual([[], false])
  await signIn(page, next)
  await page.getByRole('button', { name: 'Workspace: My notes' }).waitFor()
  // count() doesn't wait, so it comes after the switcher has shown that the new user's page is
  // ready.
  expect(await page.getByText(/no longer belong/).count()).toBe(0)
})
