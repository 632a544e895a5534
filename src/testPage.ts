import 'fake-indexeddb/auto'
import { builtinEnvironments } from 'vitest/runtime'

/*
 * Test files share a process, since loading packages takes longer than most tests. Each still gets its own page: the
 * last file's globals, timers and channels are removed, and the application's modules load again (`testSetup.ts`).
 */

type Scope = Record<string | symbol, unknown>

/** Creates a page in the global scope. Returns the function that removes it. */
export async function openTestPage(): Promise<() => void> {
  const before = new Map(Reflect.ownKeys(globalThis).map((key) => [key, describe(key)]))
  const endTimers = followTimers()
  const closeChannels = followChannels()
  await builtinEnvironments.jsdom!.setup(globalThis, {})
  const { jsdom } = globalThis as unknown as { jsdom: { window: Window } }
  return () => {
    endTimers()
    closeChannels()
    jsdom.window.close()
    for (const key of Reflect.ownKeys(globalThis)) restore(key, before.get(key))
  }
}

const describe = (key: string | symbol) => Object.getOwnPropertyDescriptor(globalThis, key)

function restore(key: string | symbol, before: PropertyDescriptor | undefined): void {
  const now = describe(key)
  // The test runner has its own globals.
  if (!now?.configurable || String(key).includes('vitest')) return
  if (!before) delete (globalThis as unknown as Scope)[key]
  else if (now.value !== before.value || now.get !== before.get) Object.defineProperty(globalThis, key, before)
}

function followTimers(): () => void {
  const timers = new Set<ReturnType<typeof setTimeout>>()
  for (const name of ['setTimeout', 'setInterval'] as const) {
    const start = globalThis[name] as (...given: unknown[]) => ReturnType<typeof setTimeout>
    const follow = (...given: unknown[]) => {
      const timer = start(...given)
      timers.add(timer)
      return timer
    }
    Object.assign(globalThis, { [name]: Object.assign(follow, start) })
  }
  return () => {
    for (const timer of timers) clearTimeout(timer)
  }
}

function followChannels(): () => void {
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
