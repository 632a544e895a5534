import { IDBFactory } from 'fake-indexeddb'
import { afterAll, afterEach, vi } from 'vitest'
import { openTestPage } from './testPage'

/** Milliseconds. Long, for busy machines. */
const waitTimeout = 15_000

const closePage = await openTestPage()
// Imported after the page exists, since these modules read it while they load.
const { cleanup, configure, getQueriesForElement, queries, screen } = await import('@testing-library/react')
const { userEvent } = await import('@testing-library/user-event')
configure({ asyncUtilTimeout: waitTimeout })

// These packages stay loaded, and would otherwise keep using the first page.
Object.assign(screen, getQueriesForElement(document.body, queries))
const { setup, ...userActions } = userEvent
for (const [name, act] of Object.entries(userActions) as [string, (...args: unknown[]) => unknown][]) {
  const actInPage = (...args: unknown[]) => {
    const optionsIndex = act.length
    args[optionsIndex] = { document, ...(args[optionsIndex] as object) }
    return act(...args)
  }
  Object.assign(userEvent, { [name]: actInPage })
}
// These two functions don't pass on options.
Object.assign(userEvent, {
  clear: (field: Element) => setup({ document }).clear(field),
  tab: (options?: { shift?: boolean }) => setup({ document }).tab(options),
})

const { waitFor, waitUntil } = vi
vi.waitFor = (callback, options = waitTimeout) => waitFor(callback, options)
vi.waitUntil = (callback, options = waitTimeout) => waitUntil(callback, options)

// Preloads what the application loads shortly after its start.
await import('@/allTexts')
const { loadOverlays } = await import('@/ui/useOverlays')
await loadOverlays()

afterEach(() => {
  localStorage.clear()
  sessionStorage.clear()
  globalThis.indexedDB = new IDBFactory()
})

afterAll(async () => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
  await vi.dynamicImportSettled()
  cleanup()
  // Lets pending work finish, such as focus changes and database requests.
  await new Promise((resolve) => setTimeout(resolve, 20))
  Object.assign(userEvent, userActions)
  Object.assign(vi, { waitFor, waitUntil })
  closePage()
  vi.resetModules()
})
