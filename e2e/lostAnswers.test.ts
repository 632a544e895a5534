/*
 * Creates ten kinds of records in the browser while a proxy disturbs the creating request, and
 * checks that each ends up on the server exactly once. Every kind is an entry in `roads` that
 * knows how to fill in the form, send it, recognise success and count the records. `send` prepares
 * the page, counts, arms the proxy and sends; `expectOne` then waits, retries if needed and
 * compares the counts. Pages go through the proxy, while preparation and counting talk to the
 * server directly, so faults cannot distort them.
 */
import type { Locator, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Notebook, NoteListItem } from '@/api/records'
import { type Fault, openBadProxy } from './badProxy'
import { createWorld, type World } from './world'

/*
 * Creates records through a proxy that breaks connections and drops or delays responses. Moves between spaces and
 * packages, which report lost responses in more detail, are tested in `spaces.test.ts`.
 */

let world: World
let proxy: Awaited<ReturnType<typeof openBadProxy>>
let team: { id: string }

// The proxy needs the address of the running world. The team is the destination of the copied
// note, and `notesOfTeam` reads its id later.
beforeAll(async () => {
  world = await createWorld()
  proxy = await openBadProxy(world.url)
  team = await make<{ id: string }>('/workspaces', { name: 'Garden club' })
  await make<Notebook>('/notebooks', { name: 'Beds', workspaceId: team.id })
})
afterAll(async () => {
  proxy.close()
  await world.close()
})

const make = <T>(path: string, body: object) => world.request<T>(path, { method: 'POST', body })
const list = (path: string) => world.request<{ name?: string; title?: string }[]>(path)

/** A kind of record, and the request that creates it. */
interface Road {
  /**
   * Matched against requests by the proxy, so that the faults hit the creation and leave other
   * addresses alone.
   */
  address: RegExp
  /** All steps except the last click. */
  begin(page: Page, name: string): Promise<void>
  /**
   * Also called for the retry, so it must work again on the form that a failure leaves behind.
   */
  send(page: Page): Promise<void>
  /** What the page shows after a confirmed creation. */
  done(page: Page, name: string): Locator
  /** The number of such records on the server. */
  count(name: string): Promise<number>
}

/**
 * Compares the full name. Notes and similar records have a title instead, which is used if there
 * is no name.
 */
const named = (path: string) => async (name: string) =>
  (await list(path)).filter((one) => (one.name ?? one.title) === name).length

async function openTasks(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Tasks', exact: true }).click()
}

const press = (key: string) => (page: Page) => page.keyboard.press(key)
/**
 * Takes the last match, because the page may have another button of the same name before the one
 * in the form.
 */
const click = (name: string) => (page: Page) => page.getByRole('button', { name, exact: true }).last().click()

const metadata = '/user-preferences/task-metadata'
const blocks = '/user-preferences/task-time-blocks'
/**
 * The range is wide enough to include whatever time the form suggests for a block.
 */
const [first, last] = ['2020-01-01T00:00:00Z', '2099-01-01T00:00:00Z']

/**
 * Stops after the check of the transfer. The button that carries it out belongs to `send`, which
 * can be repeated.
 */
async function beginTransfer(page: Page, name: string, way: string): Promise<void> {
  await page.getByRole('button', { name: 'Spaces' }).click()
  await page.getByRole('menuitem', { name: /Transfer across spaces/ }).click()
  const dialog = page.getByRole('dialog')
  await dialog.getByRole('checkbox', { name }).click()
  await dialog.getByText(way, { exact: true }).click()
  await dialog.getByRole('button', { name: 'Check' }).click()
}

/**
 * Both tests use all entries in the same world, so records of the first test still exist in the
 * second. The names differ by their ending, and kinds that count without a name depend on the
 * difference to the count before.
 */
const roads: Record<string, Road> = {
  folder: {
    address: /knowledge-tree\/nodes/,
    // A folder is created in the knowledge tree but counted among the notebooks.
    async begin(page, name) {
      await page.getByRole('button', { name: 'Create at the top level' }).click()
      await page.getByRole('menuitem', { name: 'Folder' }).click()
      await page.getByRole('textbox', { name: 'Name of the new item' }).fill(name)
    },
    send: press('Enter'),
    done: (page, name) => page.getByRole('treeitem', { name }),
    count: named('/notebooks'),
  },
  project: {
    address: /task-projects/,
    async begin(page, name) {
      await openTasks(page)
      await page.getByRole('button', { name: 'New Project' }).click()
      await page.getByRole('textbox', { name: 'Project name' }).fill(name)
    },
    send: press('Enter'),
    done: (page, name) => page.getByRole('region', { name: 'Projects' }).getByText(name),
    count: named('/task-projects'),
  },
  label: {
    address: /task-metadata\/labels/,
    async begin(page, name) {
      await openTasks(page)
      await page.getByRole('button', { name: 'Manage labels' }).click()
      await page.getByRole('textbox', { name: 'Label name' }).fill(name)
    },
    send: click('Create'),
    done: (page, name) => page.getByRole('dialog').getByRole('listitem').filter({ hasText: name }),
    async count(name) {
      const { labels } = await world.request<{ labels: { name: string }[] }>(metadata)
      return labels.filter((label) => label.name === name).length
    },
  },
  'time block': {
    address: /task-time-blocks/,
    async begin(page, title) {
      // The block gets its name from this task, which must exist before it can be selected.
      const { id } = await make<{ id: string }>('/tasks', { title })
      await openTasks(page)
      await page.getByRole('button', { name: 'Time Planning' }).click()
      await page.getByRole('combobox', { name: 'Task', exact: true }).selectOption(id)
    },
    send: click('Schedule'),
    done: (page, name) => page.getByRole('main').getByRole('listitem').filter({ hasText: name }),
    async count(name) {
      const found = await world.request<{ blocks: object[] }>(`${blocks}?from=${first}&to=${last}`)
      // Searches the whole block as JSON, so the name is found wherever the block holds it.
      return found.blocks.filter((block) => JSON.stringify(block).includes(name)).length
    },
  },
  template: {
    address: /task-templates/,
    async begin(page, name) {
      await make('/tasks', { title: `Task of ${name}` })
      await openTasks(page)
      await page.getByRole('button', { name: `Task of ${name}`, exact: true }).click()
      await page.getByRole('button', { name: 'Save as Template' }).click()
      await page.getByRole('textbox', { name: 'Template name' }).fill(name)
    },
    send: click('Create'),
    done: (page) => page.getByRole('button', { name: 'Save as Template' }),
    count: named('/task-templates'),
  },
  'mind map': {
    address: /\/mindmaps/,
    begin: (page) => page.getByRole('button', { name: 'Mind Maps' }).click(),
    // Both clicks are repeated in a retry, since the map is created by the second one and there is
    // no form to fill in before.
    async send(page) {
      await page.getByRole('button', { name: 'New Mind Map' }).first().click()
      await page.getByRole('button', { name: 'Blank' }).click()
    },
    done: (page) => page.getByRole('button', { name: 'Delete mind map' }),
    // The new map is not given a name here, so all maps are counted.
    count: async () => (await list('/mindmaps')).length,
  },
  'share link': {
    address: /\/shares$/,
    async begin(page, title) {
      await make('/notes', { title, contentFormat: 'markdown' })
      await page.locator('[role=option][data-note-id]', { hasText: title }).click()
      await page.getByRole('button', { name: 'Share Note' }).click()
    },
    send: click('Create link'),
    done: (page) => page.getByText('Valid', { exact: true }),
    count: async () => (await list('/shares')).length,
  },
  token: {
    address: /\/tokens/,
    async begin(page, name) {
      await page.getByRole('button', { name: 'Settings' }).click()
      await page.getByRole('tab', { name: 'Access Tokens' }).click()
      await page.getByRole('button', { name: 'Create token' }).click()
      await page.getByRole('textbox', { name: 'Name' }).fill(name)
      await page.getByRole('button', { name: /^Everything you can reach/ }).click()
    },
    send: click('Save'),
    done: (page, name) => page.getByText(name),
    async count(name) {
      const { tokens } = await world.request<{ tokens: { name: string }[] }>('/tokens')
      return tokens.filter((token) => token.name === name).length
    },
  },
  team: {
    address: /\/workspaces$/,
    async begin(page, name) {
      await page.getByRole('button', { name: /^Workspace:/ }).click()
      await page.getByRole('button', { name: 'Create team workspace' }).click()
      await page.getByRole('textbox', { name: 'Name' }).fill(name)
    },
    send: press('Enter'),
    // The button carries the name of the current workspace, so success also means that the page
    // has switched to the new team.
    done: (page, name) => page.getByRole('button', { name: `Workspace: ${name}` }),
    count: named('/workspaces'),
  },
  'copied note': {
    address: /\/note-transfers$/,
    async begin(page, title) {
      await make('/notes', { title, contentFormat: 'markdown' })
      // The page was opened before the note was made, and the reload lets it fetch the note for
      // the selection.
      await page.reload()
      await beginTransfer(page, title, 'Copy')
    },
    send: click('Copy now'),
    done: (page) => page.getByText('Notes created: 1'),
    // Counts in the team alone, because the original has the same title and stays in its own
    // space.
    count: async (title) => (await notesOfTeam()).filter((note) => note.title === title).length,
  },
}

const notesOfTeam = () => world.request<NoteListItem[]>(`/notes?workspaceId=${team.id}`)

type Sent = Awaited<ReturnType<typeof send>>

/** Creates one record while faults occur. */
async function send(road: Road, name: string, faults: Omit<Fault, 'address'>[]) {
  const page = await world.open({ at: proxy.url })
  await road.begin(page, name)
  // Counted after `begin`, which may create records itself, and before anything is sent.
  const before = await road.count(name)
  // The faults are armed last, so the steps that lead to the form run undisturbed.
  for (const fault of faults) proxy.meet({ ...fault, address: road.address })
  await road.send(page)
  return { road, name, page, before }
}

/** Retries after each reported failure. In the end there is exactly one record, and the page confirms it. */
async function expectOne({ road, name, page, before }: Sent): Promise<void> {
  const done = road.done(page, name).first()
  // The wordings of the possible failure messages, in any case of letters. A new message that fits
  // none of them would look like a page without a response.
  const failed = page.getByText(/failed|did not|broke before|no answer|can’t be reached/i).first()
  // Longer than the 40 seconds for which a response can be held.
  await done.or(failed).first().waitFor({ timeout: 60_000 })
  // It may appear at this moment.
  if (!(await done.isVisible())) await Promise.race([road.send(page), done.waitFor({ timeout: 60_000 })])
  // The race above may end with the finished click, before the page has confirmed anything, so the
  // confirmation is awaited once more.
  await done.waitFor({ timeout: 60_000 })
  // The retry can follow a request that the server has already carried out. A difference of 2
  // would mean a duplicate, 0 a confirmation without a record.
  expect((await road.count(name)) - before, name).toBe(1)
  await page.context().close()
}

it('creates each record once despite a broken connection and a lost response', async () => {
  for (const [key, road] of Object.entries(roads)) {
    // The entries run one after another here, each with one fault of either kind.
    const sent = await send(road, `${key}, broken`, [
      { kind: 'lose', times: 1 },
      { kind: 'cut', times: 1 },
    ])
    await expectOne(sent)
  }
}, 300_000)

it('creates each record once if the response arrives after the timeout', async () => {
  const ends: Promise<void>[] = []
  // Sending happens in turn, but the waiting overlaps. Ten responses held for 40 seconds one after
  // another would take 400 seconds, more than the limit of 300. The entries do not disturb each
  // other's counts, because each counts its own kind.
  for (const [key, road] of Object.entries(roads)) {
    const sent = await send(road, `${key}, late`, [{ kind: 'hold', times: 1, seconds: 40 }])
    // The message about the timeout is only shown for a moment.
    ends.push(expectOne(sent))
  }
  // Waits for all entries even if one fails, and collects the reasons. Successful ones add nothing
  // to the list, so it must be empty at the end.
  const faults = (await Promise.allSettled(ends)).flatMap((end) =>
    end.status === 'rejected' ? String(end.reason) : [],
  )
  expect(faults).toEqual([])
}, 300_000)
