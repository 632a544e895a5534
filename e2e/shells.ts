/*
 * Opens the client in a page that believes it runs inside a desktop or phone shell. Each opener
 * builds a state object and a table of functions, which `openShell` connects to the page through a
 * single exposed function, `callShell`. Scripts injected before the page's own code lend it the
 * bridge it expects, and each function of that bridge passes its name and arguments to
 * `callShell`, which records them and runs the table's entry. Events go the other way, from `tell`
 * through `tellPage` to listeners kept in the page. Those scripts run again on each load, so
 * listeners are lost on a reload.
 */
import type { BrowserContextOptions, Page } from 'playwright-core'
import type { DesktopAccount, DesktopEvents, DesktopLogin } from '@/platform/desktopBridge'
import { syncFolders } from './folderSyncShell'
import { prepareWindows, usedBefore, type World } from './world'

/*
 * Simulates the desktop and phone shells, as far as the client uses them. Their state is kept outside the page, so that
 * it survives reloads and tests can read and change it.
 */

/**
 * The shell's functions by the name of the member or plug-in method: "dataDir.choose", "App.exitApp". Thrown errors reach
 * the page as rejections.
 */
export type ShellMembers = Record<string, (...given: never[]) => unknown>

/**
 * The inherited browser options replace the defaults of the shell one by one: a given `viewport`
 * replaces the whole default viewport.
 */
export interface ShellOptions extends BrowserContextOptions {
  /** Added to the default members, or replacing them. */
  members?: ShellMembers
  /** Members missing in an older shell: "folderSync", "StatusBar", or a single one by its full name. */
  without?: string[]
}

/**
 * The token stays on the shell's side of the list: `accountHistory.list` strips it, and the page
 * has to ask for it by id.
 */
type StoredAccount = DesktopAccount & { token: string }

interface ShellCall {
  /** As in `ShellMembers`. */
  name: string
  given: unknown[]
}

export interface DesktopShell {
  /**
   * `openShell` adds to this same array, so it may be emptied but not replaced. `accounts` and
   * `login` are replaced on changes and should be read through the shell object each time.
   */
  calls: ShellCall[]
  accounts: StoredAccount[]
  login: DesktopLogin | null
  /** The result of the folder picker. */
  chosenFolder: string
  /** Sends an event to the page: menu command, opened file or available update. */
  tell<Channel extends keyof DesktopEvents>(channel: Channel, detail?: DesktopEvents[Channel]): Promise<void>
}

export async function openDesktopShell(world: World, options: ShellOptions = {}) {
  const shell: DesktopShell = {
    calls: [],
    accounts: [],
    login: null,
    chosenFolder: '',
    // `page` is assigned further down. This works because it is read when `tell` is called, which
    // must not happen before `openShell` has returned.
    tell: (channel, detail) => tellPage(page, channel, detail),
  }
  const find = (id: unknown) => shell.accounts.find((account) => account.id === id)
  const members: ShellMembers = {
    'accountHistory.list': () => shell.accounts.map(({ token: _token, ...account }) => account),
    'accountHistory.save': (account: Omit<StoredAccount, 'id'>) => {
      // An account is identified by server and user together. Saving it again keeps its id,
      // replaces its data and moves it to the front of the list.
      const isSame = (other: StoredAccount) => other.serverUrl === account.serverUrl && other.userId === account.userId
      const id = shell.accounts.find(isSame)?.id ?? `account-${shell.accounts.length + 1}`
      shell.accounts = [{ ...account, id }, ...shell.accounts.filter((other) => !isSame(other))]
      return { ok: true, id }
    },
    'accountHistory.loadToken': (id: string) => {
      // An unknown id and an emptied token give the same answer.
      const token = find(id)?.token
      return token ? { ok: true, token } : { ok: false, error: 'TOKEN_UNAVAILABLE' }
    },
    'accountHistory.remove': (id: string) => {
      shell.accounts = shell.accounts.filter((account) => account.id !== id)
      return { ok: true }
    },
    'accountHistory.markRequiresReauth': (id: string) => {
      // Changes the stored account in place. With an unknown id, the changes go to an object that
      // is thrown away, and the answer is still `ok`. The emptied token makes `loadToken` fail
      // from then on.
      Object.assign(find(id) ?? {}, { token: '', requiresReauth: true })
      return { ok: true }
    },
    'credentials.load': () => shell.login && { ...shell.login, hasPassword: shell.login.password !== '' },
    'credentials.save': ({ serverUrl, username, password, autoLogin }: DesktopLogin) => {
      shell.login = { serverUrl, username, password, autoLogin }
      return { ok: true, encrypted: true }
    },
    'credentials.clear': () => {
      shell.login = null
    },
    'credentials.isEncryptionAvailable': () => true,
    ...Object.fromEntries(Object.entries(syncFolders(shell)).map(([name, member]) => [`folderSync.${name}`, member])),
  }
  const page = await openShell(world, members, options, lendDesktopBridge, shell.calls)
  return { page, shell }
}

/** Runs in the page, before any of its own code. */
function lendDesktopBridge(names: string[]): void {
  // Playwright sends this function to the page as text, so it can use its argument and the page's
  // globals, but nothing from this module.
  const shellWindow = window as unknown as ShellWindow
  const bridge: Record<string, unknown> = {
    isDesktop: true,
    platform: 'linux',
    on: (channel: string, listener: (detail: unknown) => void) => shellWindow.listenToShell(channel, listener),
  }
  // Builds nested objects from the names: "dataDir.choose" becomes `bridge.dataDir.choose`. Names
  // left out through `without` are not defined at all, so the client can notice that they are
  // missing.
  for (const name of names) {
    const path = name.split('.')
    const member = path.pop() as string
    let holder = bridge
    for (const part of path) {
      holder[part] ??= {}
      holder = holder[part] as Record<string, unknown>
    }
    holder[member] = (...given: unknown[]) => shellWindow.callShell(name, given)
  }
  Object.assign(window, { sornaDesktop: bridge })
}

export interface PhoneShell {
  /** The content of the phone's secure storage, by full key. */
  secrets: Map<string, string>
  calls: ShellCall[]
  /** Sends a plug-in event to the page's listeners: `tell('App', 'backButton')`. */
  tell(plugin: string, event: string, detail?: object): Promise<void>
}

export async function openPhoneShell(world: World, options: ShellOptions = {}) {
  // Shared by the test and the members below: what the page stores can be read at once, and what a
  // test puts in is there for the page's next read.
  const secrets = new Map<string, string>()
  const phone: PhoneShell = {
    secrets,
    calls: [],
    tell: (plugin, event, detail = {}) => tellPage(page, `${plugin}.${event}`, detail),
  }
  interface Secret {
    prefixedKey: string
    data: string
  }
  const members: ShellMembers = {
    'SecureStorage.internalGetItem': ({ prefixedKey }: Secret) => ({ data: secrets.get(prefixedKey) ?? null }),
    'SecureStorage.internalSetItem': ({ prefixedKey, data }: Secret) => void secrets.set(prefixedKey, data),
    'SecureStorage.internalRemoveItem': ({ prefixedKey }: Secret) => ({ success: secrets.delete(prefixedKey) }),
    // Node sends this request, not the page, so the browser's cross-origin rules and `page.route`
    // don't apply to it. The body is returned as text, whatever its type.
    async 'CapacitorHttp.request'({ url, method, headers }: { url: string; method: string; headers: HeadersInit }) {
      const answer = await fetch(url, { method, headers })
      return { status: answer.status, headers: Object.fromEntries(answer.headers), data: await answer.text() }
    },
    'App.exitApp': () => {},
    'Keyboard.hide': () => {},
    'SplashScreen.hide': () => {},
    'StatusBar.setOverlaysWebView': () => {},
    'StatusBar.setStyle': () => {},
    'StatusBar.setBackgroundColor': () => {},
  }
  const userAgent =
    'Mozilla/5.0 (Linux; Android 15; Phone) AppleWebKit/537.36 (KHTML, like Gecko) Version/4.0 Chrome/140.0.0.0 Mobile Safari/537.36'
  const screen = { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true, userAgent }
  const page = await openShell(world, members, { ...screen, ...options }, lendNativeLayer, phone.calls)
  return { page, phone }
}

/** Runs in the page, before any of its own code. */
function lendNativeLayer(names: string[]): void {
  const shellWindow = window as unknown as ShellWindow
  // Collects the methods by plug-in, in the form in which Capacitor expects its plug-in headers:
  // "App.exitApp" adds `exitApp` to the entry for "App".
  const methods = new Map<string, { name: string; rtype?: 'promise' | 'callback' }[]>()
  for (const name of names) {
    const [plugin = '', method = ''] = name.split('.')
    // Every plug-in supports listeners; `addListener` and `watch` use callbacks.
    const known = methods.get(plugin) ?? [{ name: 'addListener' }, { name: 'removeListener' }]
    methods.set(plugin, [...known, { name: method, rtype: method === 'watch' ? 'callback' : 'promise' }])
  }
  // Functions that end a subscription, by the id the page received for it.
  const stops = new Map<string, () => void>()
  Object.assign(window, {
    androidBridge: {},
    Capacitor: {
      isNativePlatform: () => true,
      getPlatform: () => 'android',
      PluginHeaders: [...methods].map(([name, methods]) => ({ name, methods })),
      // The members take a single object and destructure it, which would throw on `undefined`. A
      // call without options therefore passes an empty object.
      nativePromise: (plugin: string, method: string, options: unknown) =>
        shellWindow.callShell(`${plugin}.${method}`, [options ?? {}]),
      nativeCallback(
        plugin: string,
        method: string,
        options: { eventName: string; callbackId?: string },
        callback?: (detail: unknown) => void,
      ) {
        // Ends the subscription with the given id, and does nothing for an unknown one.
        if (method === 'removeListener') return stops.get(options.callbackId ?? '')?.()
        // Other callback methods report repeatedly: `tell('ZeroConf', 'watch', …)`.
        if (method !== 'addListener') void shellWindow.callShell(`${plugin}.${method}`, [options])
        // A listener hears the event it names, such as "App.backButton". Other callback methods
        // hear a channel named after the method itself.
        const event = method === 'addListener' ? options.eventName : method
        // Ended subscriptions stay in the map, so its size keeps growing and no id is given twice
        // on one page.
        const id = String(stops.size + 1)
        stops.set(
          id,
          shellWindow.listenToShell(`${plugin}.${event}`, (detail) => callback?.(detail)),
        )
        return id
      },
    },
  })
}

interface ShellWindow {
  callShell(name: string, given: unknown[]): Promise<unknown>
  listenToShell(channel: string, listener: (detail: unknown) => void): () => void
  hears(channel: string): boolean
  tellFromShell(channel: string, detail: unknown): void
}

/** Runs in the page before all other scripts. */
function lendEars(): void {
  const listeners = new Map<string, Set<(detail: unknown) => void>>()
  // `callShell` is left out because Playwright provides it through `exposeFunction`.
  const ears: Omit<ShellWindow, 'callShell'> = {
    listenToShell(channel, listener) {
      const heard = listeners.get(channel) ?? new Set()
      listeners.set(channel, heard.add(listener))
      return () => heard.delete(listener)
    },
    // A channel whose listeners have all been removed still has a set, but an empty one, and
    // counts as unheard.
    hears: (channel) => (listeners.get(channel)?.size ?? 0) > 0,
    tellFromShell(channel, detail) {
      // Goes through a copy, so that listeners can be added or removed by the ones being called
      // without changing this round.
      for (const listener of [...(listeners.get(channel) ?? [])]) listener(detail)
    },
  }
  Object.assign(window, ears)
}

/** Sends an event once the page listens to it, which may take a while on slow machines. */
async function tellPage(page: Page, channel: string, detail: unknown): Promise<void> {
  // If no listener turns up, this fails after Playwright's timeout, instead of sending an event
  // that nobody hears.
  await page.waitForFunction((channel) => (window as unknown as ShellWindow).hears(channel), channel)
  await page.evaluate(
    ([channel, detail]) => (window as unknown as ShellWindow).tellFromShell(channel as string, detail),
    [channel, detail],
  )
}

async function openShell(
  world: World,
  members: ShellMembers,
  { members: further, without = [], ...options }: ShellOptions,
  lend: (names: string[]) => void,
  calls: ShellCall[],
): Promise<Page> {
  // The test's members come last and win over the defaults of the same name.
  const known: ShellMembers = { ...members, ...further }
  // The dot matters: "App" removes "App.exitApp", but would not remove a plug-in whose name merely
  // starts with "App".
  const names = Object.keys(known).filter(
    (name) => !without.some((lacking) => name === lacking || name.startsWith(`${lacking}.`)),
  )
  // Local storage belongs to an origin, so the prepared entries must be stored for the very
  // address opened below.
  const context = await world.browser.newContext({
    viewport: { width: 1440, height: 900 },
    locale: 'en-US',
    storageState: { cookies: [], origins: [{ origin: world.url, localStorage: usedBefore }] },
    ...options,
  })
  await context.exposeFunction('callShell', (name: string, given: never[]) => {
    // Recorded before the call, so calls that throw are counted as well.
    calls.push({ name, given })
    return known[name]?.(...given)
  })
  await prepareWindows(context)
  // These scripts must be added before the page is opened. Their order among themselves doesn't
  // matter, since the lent functions look up `listenToShell` when they are called.
  await context.addInitScript(lendEars)
  await context.addInitScript(lend, names)
  const page = await context.newPage()
  await page.goto(world.url)
  return page
}
