import 'fake-indexeddb/auto'
import { configure } from '@testing-library/react'
import { IDBFactory } from 'fake-indexeddb'
import { afterEach, vi } from 'vitest'
import '@/allTexts'
import { loadOverlays } from '@/ui/useOverlays'

/** What a busy machine brings late has still come. */
const patience = 15_000
const { waitFor, waitUntil } = vi
vi.waitFor = (look, options = patience) => waitFor(look, options)
vi.waitUntil = (look, options = patience) => waitUntil(look, options)
configure({ asyncUtilTimeout: patience })

// As on a page that has stood for a moment.
await loadOverlays()

afterEach(() => {
  localStorage.clear()
  sessionStorage.clear()
  globalThis.indexedDB = new IDBFactory()
})
