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

const defaultDuration = 2800

let toasts: readonly Toast[] = []
let lastId = 0
const listeners = new Set<ToastListener>()

/** Short messages at the top of the page, from anywhere in the code. Each call gives the new toast's id. */
export const toast = {
  success: (message: string, duration?: number, action?: ToastAction) => add('success', message, duration, action),
  error: (message: string, duration?: number) => add('error', message, duration),
  info: (message: string, duration?: number, action?: ToastAction) => add('info', message, duration, action),
  warning: (message: string, duration?: number) => add('warning', message, duration),
  dismiss(id: number): void {
    change(toasts.filter((entry) => entry.id !== id))
  },
}

/** Hands over the list, oldest first, now and after every change. */
export function subscribeToasts(listener: ToastListener): () => void {
  listeners.add(listener)
  listener([...toasts])
  return () => {
    listeners.delete(listener)
  }
}

function add(type: ToastType, message: string, duration = defaultDuration, action?: ToastAction): number {
  const id = ++lastId
  change([...toasts, { id, type, message, duration, ...(action && { action }) }])
  if (duration > 0) setTimeout(() => toast.dismiss(id), duration)
  return id
}

function change(next: readonly Toast[]): void {
  toasts = next
  for (const listener of [...listeners]) listener([...toasts])
}
