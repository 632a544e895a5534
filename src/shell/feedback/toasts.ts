import { createObservableValue } from '@/lib/observableValue'
import { getReadingTime } from './readingTime'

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

const minDuration = 2800
const toasts = createObservableValue<readonly Toast[]>([])
let lastId = 0

/** Shows messages at the top of the page and returns their id. By default, longer messages stay longer. */
export const toast = {
  success: (message: string, duration?: number, action?: ToastAction) => addToast('success', message, duration, action),
  error: (message: string, duration?: number) => addToast('error', message, duration),
  info: (message: string, duration?: number, action?: ToastAction) => addToast('info', message, duration, action),
  warning: (message: string, duration?: number) => addToast('warning', message, duration),
  /** Shows a message until `work` has ended. */
  during<T>(message: string, work: Promise<T>): Promise<T> {
    const id = addToast('info', message, 0)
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

function addToast(type: ToastType, message: string, customDuration?: number, action?: ToastAction): number {
  const id = ++lastId
  const duration = customDuration ?? getReadingTime(message, type === 'error' || type === 'warning', minDuration)
  // Replaces an equal message, as when many uploads fail for the same reason.
  const isDuplicate = (one: Toast) => one.type === type && one.message === message && one.duration > 0 && !one.action
  const remaining = duration > 0 && !action ? toasts.get().filter((one) => !isDuplicate(one)) : toasts.get()
  toasts.set([...remaining, { id, type, message, duration, ...(action && { action }) }])
  if (duration > 0) setTimeout(() => toast.dismiss(id), duration)
  return id
}
