/*
 * Holds one message and one timer. Showing a text replaces the previous one and starts its time
 * again, and the caller must render the returned portal.
 */
import { type ReactNode, useCallback, useEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'

const noticeDuration = 2000

/** A short message at the bottom right that disappears automatically. */
export function useNotice(): [notice: ReactNode, showNotice: (text: string) => void] {
  const [text, setText] = useState('')
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const show = useCallback((next: string) => {
    // Otherwise the timer of the previous message would remove this one too early.
    clearTimeout(timer.current)
    setText(next)
    timer.current = setTimeout(() => setText(''), noticeDuration)
  }, [])

  useEffect(() => () => clearTimeout(timer.current), [])

  // The status element stays without a text, so that screen readers notice when one is inserted.
  const notice = (
    <div
      role="status"
      className="pointer-events-none fixed right-4 bottom-4 z-toast max-w-[min(320px,calc(100vw-32px))]"
    >
      {text && (
        <p className="animate-fade-in break-words rounded-button bg-tooltip px-3 py-2 text-on-tooltip text-sm shadow-floating">
          {text}
        </p>
      )}
    </div>
  )
  return [createPortal(notice, document.body), show]
}
