import { useSyncExternalStore } from 'react'
import { toLocalDateTime } from './dateKeys'
import { createListeners } from './listeners'

/* One clock for all: whatever shows days or how long ago something was turns with it, also after a night's sleep. */

const listeners = createListeners()
let timer: ReturnType<typeof setTimeout> | undefined
let listening: AbortController | null = null
const wakings = ['focus', 'pageshow', 'visibilitychange'] as const

/** What `read` says, asked again with each minute. It has to give a plain value, such as a text. */
export const useClock = <T extends string | number | boolean>(read: () => T): T => useSyncExternalStore(subscribe, read)

function subscribe(listener: () => void): () => void {
  const leave = listeners.add(listener)
  if (listeners.size === 1) {
    listening = new AbortController()
    const { signal } = listening
    for (const waking of wakings) window.addEventListener(waking, tick, { capture: true, signal })
    timer = setTimeout(tick, 60_000 - (Date.now() % 60_000))
  }
  return () => {
    leave()
    if (listeners.size > 0) return
    listening?.abort()
    clearTimeout(timer)
  }
}

function tick(): void {
  clearTimeout(timer)
  timer = setTimeout(tick, 60_000 - (Date.now() % 60_000))
  listeners.tell()
}

/** "2024-05-06T09:30", drawn anew with each minute. */
export const useNow = () => useClock(() => toLocalDateTime())

/** "2024-05-06", drawn anew with each day. */
export const useToday = () => useClock(() => toLocalDateTime().slice(0, 10))
