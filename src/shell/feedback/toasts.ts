import { createObservableValue } from '@/lib/observableValue'
import { readingTime } from './readingTime'

type ToastType = 'success' | 'error' | 'info' | 'warning'

export interface Toast {
  id: number
  type: ToastType
  message: string
  /** Milliseconds; 0 or less keeps the toast until it is dismissed. */
  duration: number
  /** A way back, beside the message. The toast goes with it. */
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

/**
 * Short messages at the top of the page, from anywhere in the code. Each stands as long as it takes to read, unless told
 * otherwise. Each call gives the new toast's id.
 */
export const toast = {
  success: (message: string, duration?: number, action?: ToastAction) => add('success', message, duration, action),
  error: (message: string, duration?: number) => add('error', message, duration),
  info: (message: string, duration?: number, action?: ToastAction) => add('info', message, duration, action),
  warning: (message: string, duration?: number) => add('warning', message, duration),
  /** Says what is under way until it is done: what became of it stands alone. */
  during<T>(message: string, work: Promise<T>): Promise<T> {
    const id = add('info', message, 0)
    return work.finally(() => toast.dismiss(id))
  },
  dismiss(id: number): void {
    toasts.set(toasts.get().filter((entry) => entry.id !== id))
  },
}

/** Hands over the list, oldest first, now and after every change. */
export function subscribeToasts(listener: ToastListener): () => void {
  const tell = () => listener([...toasts.get()])
  tell()
  return toasts.subscribe(tell)
}

function add(type: ToastType, message: string, asked?: number, action?: ToastAction): number {
  const id = ++lastId
  const duration = asked ?? readingTime(message, type === 'error' || type === 'warning', shortestTime)
  // Twenty files may be refused for one reason: it stands there once, for its whole time.
  const isSaidAgain = (one: Toast) => one.type === type && one.message === message && one.duration > 0 && !one.action
  const others = duration > 0 && !action ? toasts.get().filter((one) => !isSaidAgain(one)) : toasts.get()
  toasts.set([...others, { id, type, message, duration, ...(action && { action }) }])
  if (duration > 0) setTimeout(() => toast.dismiss(id), duration)
  return id
}
