/*
 * Follows the text selection and offers the selected passage as the anchor of a new comment.
 * Selection, mouse, key and scroll events all lead to one capture per animation frame, and a
 * pointer press decides beforehand whether captures count at all.
 */
import { useEffect, useState } from 'react'
import { getMountedEditors } from '@/editor/focusedEditor'
import { findShownNote, useAppSnapshot } from '@/shell/store'
import { captureSelectionAnchor, type PendingSelectionComment } from './selection'

/** The selected passage, if it can be commented on. Pressing outside of the editors resets it. */
export function useSelectionComment(): PendingSelectionComment | null {
  const getState = useAppSnapshot()
  const [selectionComment, setSelectionComment] = useState<PendingSelectionComment | null>(null)
  useEffect(() => {
    // Set by the last press outside of the comment controls. While it is true, each capture gives
    // null, even if text is still selected.
    let isOutsideEditors = false
    let frame = 0
    const capture = () => {
      cancelAnimationFrame(frame)
      frame = requestAnimationFrame(() =>
        setSelectionComment(isOutsideEditors ? null : captureSelectionAnchor((id) => findShownNote(getState(), id))),
      )
    }
    const onPointerDown = ({ target }: PointerEvent) => {
      // A press on the comment controls changes nothing, so the passage is still there when their
      // click arrives.
      if (!(target instanceof Element) || target.closest('[data-inline-comment-ui]')) return
      isOutsideEditors = !getMountedEditors().some(({ root }) => root.contains(target))
      if (isOutsideEditors) setSelectionComment(null)
    }
    const events = ['selectionchange', 'mouseup', 'keyup', 'scroll'] as const
    const abortController = new AbortController()
    const { signal } = abortController
    for (const name of events) {
      // Only scroll needs the capture phase, as it does not bubble up from inner elements.
      document.addEventListener(name, capture, { capture: name === 'scroll', passive: true, signal })
    }
    document.addEventListener('pointerdown', onPointerDown, { signal })
    return () => {
      cancelAnimationFrame(frame)
      // One abort removes all five listeners, since they share the signal.
      abortController.abort()
    }
  }, [getState])

  return selectionComment
}
