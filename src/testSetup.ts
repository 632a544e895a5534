import 'fake-indexeddb/auto'
import { IDBFactory } from 'fake-indexeddb'
import { afterEach } from 'vitest'
import '@/allTexts'

afterEach(() => {
  localStorage.clear()
  sessionStorage.clear()
  globalThis.indexedDB = new IDBFactory()
})
