import { useSyncExternalStore } from 'react'

export type AiAction = 'title' | 'tags'

/** Which actions work for which notes by now. A second start of the same does nothing. */
const running = new Set<string>()
const listeners = new Set<() => void>()
const keyOf = (action: AiAction, noteId: string) => `${action} ${noteId}`

const tell = () => {
  for (const listener of listeners) listener()
}
const subscribe = (listener: () => void) => {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

export const isAiRunning = (action: AiAction, noteId: string) => running.has(keyOf(action, noteId))

export function useAiRunning(action: AiAction, noteId: string): boolean {
  return useSyncExternalStore(subscribe, () => isAiRunning(action, noteId))
}

export async function runOnce(action: AiAction, noteId: string, run: () => Promise<void>): Promise<void> {
  const key = keyOf(action, noteId)
  if (running.has(key)) return
  running.add(key)
  tell()
  try {
    await run()
  } finally {
    running.delete(key)
    tell()
  }
}
