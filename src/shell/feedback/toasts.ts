import { createValue } from '@/lib/value'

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

const usuallyShownFor = 2800
const toasts = createValue<readonly Toast[]>([])
let lastId = 0

/** Short messages at the top of the page, from anywhere in the code. Each call gives the new toast's id. */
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

function add(type: ToastType, message: string, duration = usuallyShownFor, action?: ToastAction): number {
  const id = ++lastId
  toasts.set([...toasts.get(), { id, type, message, duration, ...(action && { action }) }])
  if (duration > 0) setTimeout(() => toast.dismiss(id), duration)
  return id
}
