import { useSyncExternalStore } from 'react'
import { toLocalDateTime } from './dateKeys'
import { createListeners } from './listeners'

/* One timer for all components that show days or ages. It also ticks when the page wakes up or gets the focus. */

const listeners = createListeners()
let timer: ReturnType<typeof setTimeout> | undefined
let listening: AbortController | null = null
const wakings = ['focus', 'pageshow', 'visibilitychange'] as const

/** The result of `read`, updated every minute. Components render again only when it changes. */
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
  listeners.notify()
}

/** "2024-05-06T09:30" */
export const useNow = () => useClock(() => toLocalDateTime())

/** "2024-05-06" */
export const useToday = () => useClock(() => toLocalDateTime().slice(0, 10))
