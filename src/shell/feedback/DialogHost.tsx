import { type ReactNode, useCallback, useEffect, useEffectEvent, useRef, useState } from 'react'
import { announce } from '@/lib/events'
import { lazyComponent } from '@/ui/lazyComponent'
import { captureFocus, returnFocus, returnFocusSoon } from '@/ui/returnFocus'
import { type DialogRequest, setDialogHost } from './dialogs'

interface HostedRequest {
  id: number
  request: DialogRequest
  /** The element that had the focus when the dialog was requested. */
  origin: HTMLElement | null
  /** false once answered, during the closing animation. */
  open: boolean
  /** true once the dialog is in the document. */
  isReady: boolean
}

export const DialogView = lazyComponent(async () => (await import('./DialogView')).DialogView, {
  Waiting: () => null,
  Failed: CancelledDialog,
})

const closingDuration = 200
let lastId = 0

/** Shows the dialogs of `showConfirmDialog` and its siblings, the latest on top. Mount one around each page tree. */
export function DialogHost({ children }: { children: ReactNode }) {
  const requests = useRef<readonly HostedRequest[]>([])
  const [, rerender] = useState(0)

  const setRequests = useCallback((next: readonly HostedRequest[]) => {
    requests.current = next
    rerender((count) => count + 1)
  }, [])

  const closeRequest = useCallback(
    (id: number, value: boolean | string | null) => {
      const entry = requests.current.find((candidate) => candidate.id === id && candidate.open)
      if (!entry) return
      setRequests(requests.current.map((candidate) => (candidate === entry ? { ...entry, open: false } : candidate)))
      setTimeout(() => setRequests(requests.current.filter((candidate) => candidate.id !== id)), closingDuration)
      returnFocusSoon(entry.origin)
      resolveRequest(entry.request, value)
    },
    [setRequests],
  )

  const isMounted = useRef(false)
  useEffect(() => {
    isMounted.current = true
    setDialogHost({
      push: (request) => {
        const id = ++lastId
        setRequests([...requests.current, { id, request, origin: captureFocus(), open: true, isReady: false }])
        return id
      },
      resolve: closeRequest,
    })
    return () => {
      isMounted.current = false
      setDialogHost(null)
      // React's strict mode unmounts and remounts within the same task.
      queueMicrotask(() => {
        if (isMounted.current) return
        for (const entry of requests.current) if (entry.open) resolveRequest(entry.request, null)
        requests.current = []
      })
    }
  }, [closeRequest, setRequests])

  const open = requests.current.filter(({ open }) => open)
  const topId = open.at(-1)?.id

  // Each dialog hides the content behind it from screen readers, so simultaneous requests open one after the other.
  const firstUnready = requests.current.findIndex(({ isReady }) => !isReady)
  const renderedRequests = firstUnready === -1 ? requests.current : requests.current.slice(0, firstUnready + 1)
  return (
    <>
      {children}
      {renderedRequests.map(({ id, request, open, origin }) => (
        <DialogView
          key={id}
          request={request}
          open={open}
          isTop={id === topId}
          onCancel={() => closeRequest(id, null)}
          onConfirm={(value) => closeRequest(id, value ?? true)}
          onReady={() =>
            setRequests(requests.current.map((entry) => (entry.id === id ? { ...entry, isReady: true } : entry)))
          }
          onClosed={() => returnFocus(origin)}
        />
      ))}
    </>
  )
}

/** Cancels the request if the code of the dialogs can't be loaded. */
function CancelledDialog({ onCancel }: { onCancel(): void }) {
  const cancel = useEffectEvent(onCancel)
  useEffect(() => {
    announce('sorna:code-missing')
    cancel()
  }, [])
  return null
}

function resolveRequest(request: DialogRequest, value: boolean | string | null): void {
  if (request.kind === 'confirm') request.resolve(value === true)
  else request.resolve(typeof value === 'string' ? value : null)
}
