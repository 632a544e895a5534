import { createObservableValue } from '@/lib/observableValue'
import { readingTime } from './readingTime'

type ToastType = 'success' | 'error' | 'info' | 'warning'

export interface Toast {
  id: number
  type: ToastType
  message: string
  /** Milliseconds; 0 or less keeps the toast until it is dismissed. */
  duration: number
  /** A button such as "Undo". It also dismisses the toast. */
  action?: ToastAction
}

interface ToastAction {
  label: string
  run(): void
}

type ToastListener = (toasts: Toast[]) => void

const shortestTime = 2800
const toasts = createObservableValue<readonly Toast[]>([])
let lastId = 0

/** Shows messages at the top of the page and returns their id. By default, longer messages stay longer. */
export const toast = {
  success: (message: string, duration?: number, action?: ToastAction) => add('success', message, duration, action),
  error: (message: string, duration?: number) => add('error', message, duration),
  info: (message: string, duration?: number, action?: ToastAction) => add('info', message, duration, action),
  warning: (message: string, duration?: number) => add('warning', message, duration),
  /** Shows a message until `work` has ended. */
  during<T>(message: string, work: Promise<T>): Promise<T> {
    const id = add('info', message, 0)
    return work.finally(() => toast.dismiss(id))
  },
  dismiss(id: number): void {
    toasts.set(toasts.get().filter((entry) => entry.id !== id))
  },
}

/** Calls the listener now and after each change, with the oldest toast first. */
export function subscribeToasts(listener: ToastListener): () => void {
  const notify = () => listener([...toasts.get()])
  notify()
  return toasts.subscribe(notify)
}

function add(type: ToastType, message: string, chosenDuration?: number, action?: ToastAction): number {
  const id = ++lastId
  const duration = chosenDuration ?? readingTime(message, type === 'error' || type === 'warning', shortestTime)
  // Replaces an equal message, as when many uploads fail for the same reason.
  const isRepeated = (one: Toast) => one.type === type && one.message === message && one.duration > 0 && !one.action
  const others = duration > 0 && !action ? toasts.get().filter((one) => !isRepeated(one)) : toasts.get()
  toasts.set([...others, { id, type, message, duration, ...(action && { action }) }])
  if (duration > 0) setTimeout(() => toast.dismiss(id), duration)
  return id
}
