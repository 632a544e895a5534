import { IDBFactory } from 'fake-indexeddb'
import { afterAll, afterEach, vi } from 'vitest'
import { openTestPage } from './testPage'

/** What a busy machine brings late has still come. */
const patience = 15_000

const closePage = await openTestPage()
// Only now: what follows looks at the page while it loads.
const { cleanup, configure, getQueriesForElement, queries, screen } = await import('@testing-library/react')
const { userEvent } = await import('@testing-library/user-event')
configure({ asyncUtilTimeout: patience })

// These stay in the process, and would go on with the first page that they have seen.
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
// These two pass no options on.
Object.assign(userEvent, {
  clear: (field: Element) => setup({ document }).clear(field),
  tab: (options?: { shift?: boolean }) => setup({ document }).tab(options),
})

const { waitFor, waitUntil } = vi
vi.waitFor = (look, options = patience) => waitFor(look, options)
vi.waitUntil = (look, options = patience) => waitUntil(look, options)

// As on a page that has stood for a moment.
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
  // What is under way comes to its end: focus that goes back, databases that answer in steps.
  await new Promise((resolve) => setTimeout(resolve, 20))
  Object.assign(userEvent, hands)
  Object.assign(vi, { waitFor, waitUntil })
  closePage()
  vi.resetModules()
})
