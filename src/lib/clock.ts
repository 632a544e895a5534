import { useSyncExternalStore } from 'react'
import { toLocalDateTime } from './dateKeys'
import { createListeners } from './listeners'

/* One timer for everything that depends on the time, such as shown days and ages. It also ticks when the page wakes up or gets the focus. */

const listeners = createListeners()
let timer: ReturnType<typeof setTimeout> | undefined
let abortController: AbortController | null = null
const wakeEvents = ['focus', 'pageshow', 'visibilitychange'] as const

/** The result of `read`, updated every minute. Components render again only when it changes. */
export const useClock = <T extends string | number | boolean>(read: () => T): T => useSyncExternalStore(onTick, read)

/** Returns a function that removes the listener. */
export function onTick(listener: () => void): () => void {
  const unsubscribe = listeners.add(listener)
  if (listeners.size === 1) {
    abortController = new AbortController()
    const { signal } = abortController
    for (const eventName of wakeEvents) window.addEventListener(eventName, tick, { capture: true, signal })
    timer = setTimeout(tick, 60_000 - (Date.now() % 60_000))
  }
  return () => {
    unsubscribe()
    if (listeners.size > 0) return
    abortController?.abort()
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
