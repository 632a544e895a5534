import { IDBFactory } from 'fake-indexeddb'
import { afterAll, afterEach, vi } from 'vitest'
import { openTestPage } from './testPage'

/** Milliseconds. Long, for busy machines. */
const patience = 15_000

const closePage = await openTestPage()
// Imported after the page exists, since these modules read it while they load.
const { cleanup, configure, getQueriesForElement, queries, screen } = await import('@testing-library/react')
const { userEvent } = await import('@testing-library/user-event')
configure({ asyncUtilTimeout: patience })

// These packages stay loaded, and would otherwise keep using the first page.
Object.assign(screen, getQueriesForElement(document.body, queries))
const { setup, ...hands } = userEvent
for (const [name, act] of Object.entries(hands) as [string, (...given: unknown[]) => unknown][]) {
  const actHere = (...given: unknown[]) => {
    const options = act.length
    given[options] = { document, ...(given[options] as object) }
    return act(...given)
  }
  Object.assign(userEvent, { [name]: actHere })
}
// These two functions don't pass on options.
Object.assign(userEvent, {
  clear: (field: Element) => setup({ document }).clear(field),
  tab: (options?: { shift?: boolean }) => setup({ document }).tab(options),
})

const { waitFor, waitUntil } = vi
vi.waitFor = (look, options = patience) => waitFor(look, options)
vi.waitUntil = (look, options = patience) => waitUntil(look, options)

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
  Object.assign(userEvent, hands)
  Object.assign(vi, { waitFor, waitUntil })
  closePage()
  vi.resetModules()
})
