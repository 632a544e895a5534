import { type ReactNode, useCallback, useEffect, useEffectEvent, useRef, useState } from 'react'
import { announce } from '@/lib/events'
import { lazyComponent } from '@/ui/lazyComponent'
import { focusOrigin, giveFocusBack, giveFocusBackSoon } from '@/ui/returnFocus'
import { type DialogRequest, setDialogHost } from './dialogs'

interface HostedRequest {
  id: number
  request: DialogRequest
  /** What had the keyboard when the question came up. */
  origin: HTMLElement | null
  /** false once answered, while the dialog still fades away. */
  open: boolean
  /** true once the dialog stands on the page. */
  isReady: boolean
}

export const DialogView = lazyComponent(async () => (await import('./DialogView')).DialogView, {
  Waiting: () => null,
  Failed: NotAsked,
})

const leavingDelay = 200
let lastId = 0

/** Shows the questions that any code asks, the latest on top. One host stands around every tree of pages. */
export function DialogHost({ children }: { children: ReactNode }) {
  const requests = useRef<readonly HostedRequest[]>([])
  const [, redraw] = useState(0)

  const change = useCallback((next: readonly HostedRequest[]) => {
    requests.current = next
    redraw((count) => count + 1)
  }, [])

  const answer = useCallback(
    (id: number, value: boolean | string | null) => {
      const entry = requests.current.find((candidate) => candidate.id === id && candidate.open)
      if (!entry) return
      change(requests.current.map((candidate) => (candidate === entry ? { ...entry, open: false } : candidate)))
      setTimeout(() => change(requests.current.filter((candidate) => candidate.id !== id)), leavingDelay)
      giveFocusBackSoon(entry.origin)
      settle(entry.request, value)
    },
    [change],
  )

  const isMounted = useRef(false)
  useEffect(() => {
    isMounted.current = true
    setDialogHost({
      push: (request) => {
        const id = ++lastId
        change([...requests.current, { id, request, origin: focusOrigin(), open: true, isReady: false }])
        return id
      },
      resolve: answer,
    })
    return () => {
      isMounted.current = false
      setDialogHost(null)
      // Strict mode unmounts for a trial and is back within the same task.
      queueMicrotask(() => {
        if (isMounted.current) return
        for (const entry of requests.current) if (entry.open) settle(entry.request, null)
        requests.current = []
      })
    }
  }, [answer, change])

  const open = requests.current.filter(({ open }) => open)
  const topId = open.at(-1)?.id

  // Each dialog hides the page behind it from screen readers, so those asked together come one after the other.
  const firstNew = requests.current.findIndex(({ isReady }) => !isReady)
  const drawn = firstNew === -1 ? requests.current : requests.current.slice(0, firstNew + 1)
  return (
    <>
      {children}
      {drawn.map(({ id, request, open, origin }) => (
        <DialogView
          key={id}
          request={request}
          open={open}
          isTop={id === topId}
          onCancel={() => answer(id, null)}
          onConfirm={(value) => answer(id, value ?? true)}
          onReady={() =>
            change(requests.current.map((entry) => (entry.id === id ? { ...entry, isReady: true } : entry)))
          }
          onClosed={() => giveFocusBack(origin)}
        />
      ))}
    </>
  )
}

/** A question that nobody sees is declined. */
function NotAsked({ onCancel }: { onCancel(): void }) {
  const cancel = useEffectEvent(onCancel)
  useEffect(() => {
    announce('sorna:code-missing')
    cancel()
  }, [])
  return null
}

/** null stands for cancelled in all three kinds. */
function settle(request: DialogRequest, value: boolean | string | null): void {
  if (request.kind === 'confirm') request.resolve(value === true)
  else request.resolve(typeof value === 'string' ? value : null)
}
