/*
 * Holds the passage a comment could be attached to, read anew from the selection after each
 * relevant event. Reading waits for the next animation frame, so several events in a row cause one
 * update, and the last pointer press determines whether the result is kept or replaced by null.
 */
import { useEffect, useState } from 'react'
import { mountedEditors } from '@/editor/focusedEditor'
import { findShownNote, useAppSnapshot } from '@/shell/store'
import { captureSelectionAnchor, type PendingSelectionComment } from './selection'

/** The selected passage, if it can be commented on. Pressing outside of the editors resets it. */
export function useSelectionOffer(): PendingSelectionComment | null {
  const getState = useAppSnapshot()
  const [offer, setOffer] = useState<PendingSelectionComment | null>(null)
  useEffect(() => {
    // Lives across events within the effect: a press outside sets it, and the next press inside an
    // editor lifts it again.
    let isGivenUp = false
    let frame = 0
    const capture = () => {
      cancelAnimationFrame(frame)
      frame = requestAnimationFrame(() =>
        setOffer(isGivenUp ? null : captureSelectionAnchor((id) => findShownNote(getState(), id))),
      )
    }
    const pressed = ({ target }: PointerEvent) => {
      // Controls marked with this attribute may lie outside of the editors, and pressing them must
      // not discard the passage they act on.
      if (!(target instanceof Element) || target.closest('[data-inline-comment-ui]')) return
      isGivenUp = !mountedEditors().some(({ root }) => root.contains(target))
      // Clears the offer at once, without waiting for the frame of a later capture.
      if (isGivenUp) setOffer(null)
    }
    const events = ['selectionchange', 'mouseup', 'keyup', 'scroll'] as const
    const listening = new AbortController()
    const { signal } = listening
    for (const name of events) {
      document.addEventListener(name, capture, { capture: name === 'scroll', passive: true, signal })
    }
    document.addEventListener('pointerdown', pressed, { signal })
    return () => {
      // A frame still pending here would otherwise set the state after the cleanup.
      cancelAnimationFrame(frame)
      listening.abort()
    }
  }, [getState])

  return offer
}
