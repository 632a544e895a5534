import type { BrowserContextOptions, Page } from 'playwright-core'
import type { DesktopAccount, DesktopBridge, DesktopLogin } from '@/platform/desktopBridge'
import { syncFolders } from './folderSyncShell'
import { usedBefore, type World } from './world'

/*
 * The shells around the page, as far as the client uses them. What they keep lives here, outside the page, and so
 * outlives its reloads. A journey may look into it, and change it.
 */

type StoredAccount = DesktopAccount & { token: string }

export interface DesktopShell {
  accounts: StoredAccount[]
  login: DesktopLogin | null
  /** What its folder picker gives. */
  chosenFolder: string
}

export async function openDesktopShell(world: World, options: BrowserContextOptions = {}) {
  const shell: DesktopShell = { accounts: [], login: null, chosenFolder: '' }
  const find = (id: unknown) => shell.accounts.find((account) => account.id === id)
  const members: Record<string, (argument: never) => unknown> = {
    'accountHistory.list': () => shell.accounts.map(({ token: _token, ...account }) => account),
    'accountHistory.save': (account: Omit<StoredAccount, 'id'>) => {
      const isSame = (other: StoredAccount) => other.serverUrl === account.serverUrl && other.userId === account.userId
      const id = shell.accounts.find(isSame)?.id ?? `account-${shell.accounts.length + 1}`
      shell.accounts = [{ ...account, id }, ...shell.accounts.filter((other) => !isSame(other))]
      return { ok: true, id }
    },
    'accountHistory.loadToken': (id: string) => {
      const token = find(id)?.token
      return token ? { ok: true, token } : { ok: false, error: 'TOKEN_UNAVAILABLE' }
    },
    'accountHistory.remove': (id: string) => {
      shell.accounts = shell.accounts.filter((account) => account.id !== id)
      return { ok: true }
    },
    'accountHistory.markRequiresReauth': (id: string) => {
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
    ...Object.fromEntries(
      Object.entries(syncFolders(shell)).map(([name, member]) => [
        `folderSync.${name}`,
        (given: unknown[]) => (member as (...given: unknown[]) => unknown)(...given),
      ]),
    ),
  }
  const page = await openShell(
    world,
    options,
    (name, argument) => members[name]?.(argument as never),
    lendDesktopBridge,
  )
  return { page, shell }
}

function lendDesktopBridge(): void {
  const call = (name: string) => (argument?: unknown) =>
    (window as unknown as { callShell(name: string, argument: unknown): Promise<never> }).callShell(name, argument)
  const folderSync = [
    'getConfigs',
    'saveConfig',
    'removeConfig',
    'selectFolder',
    'runNow',
    'getPendingUploads',
    'getUploadFile',
    'markUploadResult',
    'appendLog',
    'getLogs',
    'getIndex',
  ].map((name) => [name, (...given: unknown[]) => call(`folderSync.${name}`)(given)])
  const bridge: DesktopBridge = {
    isDesktop: true,
    platform: 'linux',
    accountHistory: {
      list: call('accountHistory.list'),
      save: call('accountHistory.save'),
      loadToken: call('accountHistory.loadToken'),
      remove: call('accountHistory.remove'),
      markRequiresReauth: call('accountHistory.markRequiresReauth'),
    },
    credentials: {
      load: call('credentials.load'),
      save: call('credentials.save'),
      clear: call('credentials.clear'),
      isEncryptionAvailable: call('credentials.isEncryptionAvailable'),
    },
    folderSync: Object.fromEntries(folderSync),
  }
  window.sornaDesktop = bridge
}

/** `secrets`: what the phone's secure storage holds, by its full key. */
export async function openPhoneShell(world: World, options: BrowserContextOptions = {}) {
  const secrets = new Map<string, string>()
  const members: Record<string, (argument: { prefixedKey: string; data: string }) => unknown> = {
    'SecureStorage.internalGetItem': ({ prefixedKey }) => ({ data: secrets.get(prefixedKey) ?? null }),
    'SecureStorage.internalSetItem': ({ prefixedKey, data }) => void secrets.set(prefixedKey, data),
    'SecureStorage.internalRemoveItem': ({ prefixedKey }) => ({ success: secrets.delete(prefixedKey) }),
  }
  const phone = { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true, ...options }
  const answer = (name: string, argument: unknown) => members[name]?.(argument as never)
  return { page: await openShell(world, phone, answer, lendNativeLayer), secrets }
}

function lendNativeLayer(): void {
  const methods = ['internalGetItem', 'internalSetItem', 'internalRemoveItem']
  const page = window as unknown as Record<string, unknown> & { callShell(name: string, argument: unknown): unknown }
  page.androidBridge = {}
  page.Capacitor = {
    isNativePlatform: () => true,
    getPlatform: () => 'android',
    PluginHeaders: [{ name: 'SecureStorage', methods: methods.map((name) => ({ name, rtype: 'promise' })) }],
    nativePromise: (plugin: string, method: string, options: unknown) => page.callShell(`${plugin}.${method}`, options),
  }
}

async function openShell(
  world: World,
  options: BrowserContextOptions,
  answer: (name: string, argument: unknown) => unknown,
  lend: () => void,
): Promise<Page> {
  const context = await world.browser.newContext({
    viewport: { width: 1440, height: 900 },
    locale: 'en-US',
    storageState: { cookies: [], origins: [{ origin: world.url, localStorage: usedBefore }] },
    ...options,
  })
  await context.exposeFunction('callShell', answer)
  await context.addInitScript(lend)
  const page = await context.newPage()
  await page.goto(world.url)
  return page
}
