/*
 * Keeps the painted comment highlights in step with the comments, the active one and the layout of
 * the editors. Scrolling, resizing and DOM changes ask for a paint in the next frame, while editor
 * notifications wait for a pause first. Each request replaces the pending frame, so a burst paints
 * once. A new comments array restarts the effect, so callers should keep its identity stable.
 */
import { useEffect } from 'react'
import type { NoteComment } from '@/api/routes/sharing'
import { getMountedEditors, subscribeEditors } from '@/editor/focusedEditor'
import { clearCommentHighlights, paintCommentHighlights } from './highlights'

/** Highlights are painted again after this pause in typing, in milliseconds. */
const typingPause = 300

export function useHighlights(
  noteId: string | undefined,
  comments: readonly NoteComment[],
  activeId: string | null,
): void {
  useEffect(() => {
    // Without comments, what an earlier run painted is removed and nothing is observed.
    if (!noteId || comments.length === 0) return clearCommentHighlights()
    let frame = 0
    let timer: ReturnType<typeof setTimeout> | undefined
    const paint = () => {
      cancelAnimationFrame(frame)
      frame = requestAnimationFrame(() => paintCommentHighlights(noteId, comments, activeId))
    }
    const paintLater = () => {
      clearTimeout(timer)
      timer = setTimeout(() => {
        // The mutation observer stays quiet while a timer is set, so the id has to be reset here,
        // or later DOM changes would go unpainted.
        timer = undefined
        paint()
      }, typingPause)
    }
    // Editors also render lines again without a change of the text, for example around the caret.
    const mutationObserver = new MutationObserver(() => timer === undefined && paint())
    let observedRoots: HTMLElement[] = []
    const observeEditors = () => {
      const roots = getMountedEditors().flatMap((editor) =>
        editor.kind === 'markdown' && editor.preview ? [editor.root, editor.preview] : [editor.root],
      )
      // The same roots in the same order keep their observer; it is only reconnected when an
      // editor or a preview comes or goes.
      if (roots.length === observedRoots.length && roots.every((root, index) => root === observedRoots[index])) return
      observedRoots = roots
      mutationObserver.disconnect()
      for (const root of roots) mutationObserver.observe(root, { childList: true, characterData: true, subtree: true })
    }
    const unsubscribe = subscribeEditors(() => {
      observeEditors()
      paintLater()
    })
    observeEditors()
    // Scroll events of inner elements do not bubble, so only a capturing listener on the document
    // hears them.
    document.addEventListener('scroll', paint, { capture: true, passive: true })
    window.addEventListener('resize', paint)
    paint()
    return () => {
      cancelAnimationFrame(frame)
      clearTimeout(timer)
      mutationObserver.disconnect()
      unsubscribe()
      document.removeEventListener('scroll', paint, true)
      window.removeEventListener('resize', paint)
    }
  }, [noteId, comments, activeId])

  // Runs on unmount only. The cleanup above leaves the highlights standing, so they stay visible
  // until the next run paints.
  useEffect(() => clearCommentHighlights, [])
}
