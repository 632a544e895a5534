import { createObservableValue, useObservableValue } from '@/lib/observableValue'

export type AiAction = 'title' | 'tags'

/** Keys of the running actions, by action and note. An action can't run twice for the same note. */
const running = createObservableValue<ReadonlySet<string>>(new Set())

export const isAiRunning = (action: AiAction, noteId: string) => running.get().has(keyOf(action, noteId))

const keyOf = (action: AiAction, noteId: string) => `${action} ${noteId}`

export function useAiRunning(action: AiAction, noteId: string): boolean {
  return useObservableValue(running).has(keyOf(action, noteId))
}

export async function runOnce(action: AiAction, noteId: string, run: () => Promise<void>): Promise<void> {
  const key = keyOf(action, noteId)
  if (running.get().has(key)) return
  running.set(new Set(running.get()).add(key))
  try {
    await run()
  } finally {
    running.set(new Set([...running.get()].filter((one) => one !== key)))
  }
}
