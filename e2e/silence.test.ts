/*
 * Checks that the client remains usable while the server accepts requests but doesn't answer, and
 * that it catches up afterwards. The pages reach the server through a proxy, `door`, whose flags
 * the tests switch, while `world.request` goes around it and shows what the server has really
 * stored. `shells` opens the client at the proxy in each environment, and `newThings` tells how to
 * create, see and load each kind of record. The door is shared, so each test has to open it again
 * before the next one starts.
 */
import { createServer, type IncomingMessage, request as sendOn } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Locator, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, Notebook } from '@/api/records'
import { dateKeyFromToday } from '@/lib/dateKeys'
import { openDesktopShell, openPhoneShell } from './shells'
import { createWorld, editor, fetchAhead, prepareWindows, signIn, usedBefore, type World } from './world'

let world: World
let door: Awaited<ReturnType<typeof openDoor>>

beforeAll(async () => {
  world = await createWorld()
  // Needs the address of the world, so it can't be opened at the same time.
  door = await openDoor(world.url)
})
afterAll(async () => {
  door.close()
  await world.close()
})

/**
 * A proxy in front of the server. When silent, it still delivers the page if `hasPage` is set, but never responds to API
 * requests. They only reach the server if `passesOn` is set.
 */
async function openDoor(address: string) {
  const { hostname, port } = new URL(address)
  // `held` is the number of requests waiting at the door at this moment, not a total.
  const door = { isSilent: false, hasPage: true, passesOn: false, held: 0, url: '', close: () => {} }
  // When silent with `hasPage`, "/assets/x.js" still gets through, whereas "/api/notes" and "/ws"
  // do not.
  const isOpenTo = ({ url = '' }: IncomingMessage) => !door.isSilent || (door.hasPage && !/^\/(api|ws)\b/.test(url))
  const server = createServer((request, response) => {
    // The request is neither answered nor refused, so the client sees a slow server and not a
    // failed connection. Opening the door later doesn't release it: it hangs until the client
    // gives up or the door is closed.
    if (!isOpenTo(request) && !door.passesOn) {
      door.held += 1
      response.once('close', () => {
        door.held -= 1
      })
      return
    }
    const { method, url: path, headers } = request
    const onward = sendOn({ hostname, port, method, path, headers }, (answer) => {
      // Checked a second time, as the door may be silent by now. With `passesOn`, this is where
      // the answer is lost after the server has done its work.
      if (!isOpenTo(request)) return
      response.writeHead(answer.statusCode ?? 502, answer.headers)
      answer.pipe(response)
    })
    // Without an answer from the server, the client gets a broken connection instead of waiting
    // for ever.
    onward.on('error', () => response.destroy())
    request.pipe(onward)
  })
  server.on('upgrade', (request, socket) => {
    if (!isOpenTo(request)) return
    const { method, url: path, headers } = request
    const onward = sendOn({ hostname, port, method, path, headers })
    onward.on('upgrade', (answer, far) => {
      // Node hands over a bare socket for an upgrade, so the response has to be written by hand.
      // The server's headers are passed on because the browser checks the accept key among them.
      const lines = Object.entries(answer.headers).map(([name, value]) => `${name}: ${value}`)
      socket.write(`HTTP/1.1 101 Switching Protocols\r\n${lines.join('\r\n')}\r\n\r\n`)
      // Checked for each piece of data, so that a connection made earlier falls silent too. What
      // arrives during the silence is dropped, not delivered later. The end of the server's
      // connection is concealed in the same way.
      far.on('data', (bytes) => isOpenTo(request) && socket.write(bytes))
      socket.on('data', (bytes) => isOpenTo(request) && far.write(bytes))
      far.on('close', () => isOpenTo(request) && socket.destroy())
      // An error without a listener would end the whole test process.
      for (const end of [far, socket]) end.on('error', () => {})
      socket.on('close', () => far.destroy())
    })
    onward.on('error', () => socket.destroy())
    onward.end()
  })
  // Port 0 lets the system choose a free port, which is known only once the server listens. The
  // address is therefore set afterwards.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  door.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  door.close = () => {
    // Held requests would otherwise keep the server from closing.
    server.closeAllConnections()
    server.close()
  }
  return door
}

/**
 * A function, because `door` doesn't exist until `beforeAll` has run. The shells take both the
 * page's address and the origin of its local storage from `url`.
 */
const atDoor = () => ({ ...world, url: door.url })

const shells: Record<string, () => Promise<Page>> = {
  async 'a browser'() {
    const storageState = { cookies: [], origins: [{ origin: door.url, localStorage: usedBefore }] }
    const context = await world.browser.newContext({ locale: 'en-US', storageState })
    await prepareWindows(context)
    const page = await context.newPage()
    await page.goto(door.url)
    return page
  },
  'the desktop shell': async () => (await openDesktopShell(atDoor())).page,
  async 'the phone app'() {
    const { page } = await openPhoneShell(atDoor())
    await page.getByLabel('Server Address').fill(door.url)
    return page
  },
}

it.each(Object.keys(shells))(
  'shows all content in %s while the server does not respond, and sends changes later',
  async (name) => {
    const [notebook] = await world.request<Notebook[]>('/notebooks')
    function add(title: string): Promise<Note> {
      const text = { content: 'Still here', contentText: 'Still here', contentFormat: 'markdown' }
      return world.request<Note>('/notes', { method: 'POST', body: { notebookId: notebook?.id, title, ...text } })
    }
    const { id } = await add(`Open in ${name}`)
    // Measures how fast this machine opens the client, to scale the time limit below.
    const began = Date.now()
    const page = await shells[name]!()
    const opening = Date.now() - began
    await signIn(page)
    const row = (title: string) => page.locator('[data-note-id]', { hasText: title }).first()
    await row(`Open in ${name}`).click()
    await editor(page).waitFor()
    // Whatever is expected during the silence has to be loaded before it begins.
    await fetchAhead(page)

    door.isSilent = true
    await page.reload()
    // Must not wait for the request timeout of half a minute, but leaves time for slow machines.
    const timeout = 5000 + 3 * opening
    await editor(page).getByText('Still here').waitFor({ timeout })
    // On phones, the note covers the list, and the tree is in the drawer.
    await row(`Open in ${name}`).waitFor({ timeout, state: 'attached' })
    if (name !== 'the phone app') await page.getByRole('treeitem', { name: `Open in ${name}` }).waitFor({ timeout })
    await editor(page).click()
    // Moves the cursor to the end, so that the typed text follows "Still here", as the last check
    // expects.
    await page.keyboard.press('ControlOrMeta+End')
    await page.keyboard.type(', and written on')
    // Uses up the browser's connection limit per server.
    await expect.poll(() => door.held).toBeGreaterThanOrEqual(6)

    door.isSilent = false
    // Added behind the client's back: it can show up only if the client loads from the server
    // again.
    await add(`New for ${name}`)
    await row(`New for ${name}`).waitFor({ state: 'attached', timeout: 30_000 })
    const stored = async () => (await world.request<Note>(`/notes/${id}`)).content
    await expect.poll(stored, { timeout: 30_000 }).toBe('Still here, and written on')
  },
)

interface NewThing {
  /** The buttons that open the form. */
  room: readonly (string | RegExp)[]
  /**
   * Creates a record that carries the given name, by which it is later found on the page and
   * counted on the server.
   */
  make(page: Page, name: string): Promise<unknown>
  shown(page: Page, name: string): Locator
  /** Loads the server's records of this kind. */
  stored(): Promise<unknown>
}

/**
 * `exact` applies to plain strings; Playwright ignores it for regular expressions.
 */
const press = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true }).first().click()
const row = (page: Page, title: string) => page.locator('[role=option][data-note-id]', { hasText: title })

const newThings: Record<string, NewThing> = {
  note: {
    room: [],
    async make(page, name) {
      await press(page, 'New Note')
      await page.getByRole('menuitem').first().click()
      // The new note must exist before its title is filled in, or the name could go to a note that
      // was open before.
      await row(page, 'Untitled Note').waitFor()
      await page.getByPlaceholder(/title/i).first().fill(name)
      await editor(page).click()
    },
    shown: row,
    stored: () => world.request('/notes'),
  },
  document: {
    room: [],
    async make(page, name) {
      await press(page, 'Create at the top level')
      await page.getByRole('menuitem', { name: 'Markdown note' }).click()
      // Selects the suggested name, so that typing replaces it.
      await page.keyboard.press('ControlOrMeta+a')
      await page.keyboard.type(name)
      await page.keyboard.press('Enter')
    },
    shown: (page, name) => page.getByRole('treeitem', { name }),
    stored: () => world.request('/notes'),
  },
  task: {
    room: ['Tasks'],
    async make(page, name) {
      await page.getByLabel('Add a new task').fill(name)
      await page.keyboard.press('Enter')
    },
    shown: (page, name) => page.locator('[data-task-id]', { hasText: name }),
    stored: () => world.request('/tasks'),
  },
  thought: {
    room: ['Tasks', /^Inbox/],
    async make(page, name) {
      await page.keyboard.press('Control+Shift+A')
      await page.getByRole('dialog').getByLabel('Task', { exact: true }).fill(name)
      await press(page, 'Add to Inbox')
    },
    shown: (page, name) => page.getByRole('listitem').getByText(name),
    stored: () => world.request('/tasks'),
  },
  'check-in': {
    room: ['Tasks', /^Habits/],
    async make(page, name) {
      // Each of the two check-ins gets its own habit: "check-in before it was known" goes to
      // "Read", "check-in afterwards" to "Walk".
      const habit = page.getByRole('article').filter({ hasText: name.includes('known') ? 'Read' : 'Walk' })
      await habit.getByRole('textbox').fill(name)
      await habit.getByRole('button', { name: 'Success', exact: true }).click()
    },
    shown: (page) => page.getByText('Check-in updated').first(),
    stored: () => world.request(`/habits/checkins?from=${dateKeyFromToday()}&to=${dateKeyFromToday()}`),
  },
  moment: {
    room: ['Daily records'],
    async make(page, name) {
      await page.getByPlaceholder("What's on your mind...").fill(name)
      await press(page, 'Post')
    },
    shown: (page, name) => page.getByText(name, { exact: true }),
    stored: () => world.request('/diary/timeline'),
  },
}

it('shows new records as soon as the page is offline, and creates them once', {
  timeout: 200_000,
}, async () => {
  // The check-ins need these habits, which must exist before the pages load their data.
  for (const title of ['Read', 'Walk']) await world.request('/habits', { method: 'POST', body: { title } })
  // From the silence on, requests still reach the server and take effect, but their answers are
  // lost. The client can't tell this from a request that never arrived.
  Object.assign(door, { passesOn: true, hasPage: false })
  const pages = await Promise.all(
    Object.entries(newThings).map(async ([kind, resource]) => {
      const page = await shells['a browser']!()
      await signIn(page)
      for (const name of resource.room) await press(page, name)
      await fetchAhead(page)
      return { kind, thing: resource, page }
    }),
  )
  // Set once all pages are signed in and loaded, as none of them could do so afterwards.
  door.isSilent = true
  const late: Record<string, number> = {}
  await Promise.all(
    pages.map(async ({ kind, thing: resource, page }) => {
      // The server has stored the first one, but its response never arrives.
      const made = resource.make(page, `${kind} before it was known`).then(async () => {
        await resource.shown(page, `${kind} before it was known`).waitFor()
        return Date.now()
      })
      await page.getByText('Offline', { exact: true }).first().waitFor()
      const saidAt = Date.now()
      // The delay of the record after the page said that it was offline. It is negative if the
      // record came first, which passes too.
      late[kind] = (await made) - saidAt
      await resource.make(page, `${kind} afterwards`)
      await resource.shown(page, `${kind} afterwards`).waitFor()
    }),
  )
  // Two seconds plus the time for six windows on a slow machine; the request timeout would be half a minute.
  expect(Object.entries(late).filter(([, time]) => time > 5000)).toEqual([])
  door.isSilent = false
  for (const { kind, thing: resource } of pages) {
    const names = [`${kind} before it was known`, `${kind} afterwards`]
    async function count(): Promise<number[]> {
      const all = JSON.stringify(await resource.stored())
      // Counts the name in the server's answer as a complete JSON string: one occurrence splits
      // the text into two parts, and 2 − 1 = 1.
      return names.map((name) => all.split(`"${name}"`).length - 1)
    }
    // A 0 means that a record hasn't arrived yet, and a 2 that sending it again created a second
    // one. The first record is the critical one, since the server already had it when the client
    // tried again.
    await expect.poll(count, { timeout: 45_000 }).toEqual([1, 1])
  }
})
