import 'fake-indexeddb/auto'
import { builtinEnvironments } from 'vitest/runtime'

/*
 * Test files share a process, since loading packages takes longer than most tests. Each still gets its own page: the
 * last file's globals, timers and channels are removed, and the application's modules load again (`testSetup.ts`).
 */

type Scope = Record<string | symbol, unknown>

export async function openTestPage(): Promise<() => void> {
  const before = new Map(Reflect.ownKeys(globalThis).map((key) => [key, getDescriptor(key)]))
  const endTimers = trackTimers()
  const closeChannels = trackChannels()
  await builtinEnvironments.jsdom!.setup(globalThis, {})
  const { jsdom } = globalThis as unknown as { jsdom: { window: Window } }
  return () => {
    endTimers()
    closeChannels()
    jsdom.window.close()
    for (const key of Reflect.ownKeys(globalThis)) restore(key, before.get(key))
  }
}

const getDescriptor = (key: string | symbol) => Object.getOwnPropertyDescriptor(globalThis, key)

function restore(key: string | symbol, before: PropertyDescriptor | undefined): void {
  const now = getDescriptor(key)
  // The test runner has its own globals.
  if (!now?.configurable || String(key).includes('vitest')) return
  if (!before) delete (globalThis as unknown as Scope)[key]
  else if (now.value !== before.value || now.get !== before.get) Object.defineProperty(globalThis, key, before)
}

function trackTimers(): () => void {
  const timers = new Set<ReturnType<typeof setTimeout>>()
  for (const name of ['setTimeout', 'setInterval'] as const) {
    const start = globalThis[name] as (...args: unknown[]) => ReturnType<typeof setTimeout>
    const startTracked = (...args: unknown[]) => {
      const timer = start(...args)
      timers.add(timer)
      return timer
    }
    Object.assign(globalThis, { [name]: Object.assign(startTracked, start) })
  }
  return () => {
    for (const timer of timers) clearTimeout(timer)
  }
}

function trackChannels(): () => void {
  const channels = new Set<BroadcastChannel>()
  globalThis.BroadcastChannel = class extends BroadcastChannel {
    constructor(name: string) {
      super(name)
      channels.add(this)
    }
  }
  return () => {
    for (const channel of channels) channel.close()
  }
}
