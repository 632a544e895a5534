import { useEffect } from 'react'
import type { NoteComment } from '@/api/routes/sharing'
import { mountedEditors, subscribeEditors } from '@/editor/focusedEditor'
import { clearCommentHighlights, paintCommentHighlights } from './highlights'

/** Highlights are painted again after this pause in typing, in milliseconds. */
const delay = 300

export function useHighlights(
  noteId: string | undefined,
  comments: readonly NoteComment[],
  activeId: string | null,
): void {
  useEffect(() => {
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
        timer = undefined
        paint()
      }, delay)
    }
    // Editors also render lines again without a change of the text, for example around the caret.
    const drawing = new MutationObserver(() => timer === undefined && paint())
    let watched: HTMLElement[] = []
    const watch = () => {
      const roots = mountedEditors().flatMap((editor) =>
        editor.kind === 'markdown' && editor.preview ? [editor.root, editor.preview] : [editor.root],
      )
      if (roots.length === watched.length && roots.every((root, index) => root === watched[index])) return
      watched = roots
      drawing.disconnect()
      for (const root of roots) drawing.observe(root, { childList: true, characterData: true, subtree: true })
    }
    const stop = subscribeEditors(() => {
      watch()
      paintLater()
    })
    watch()
    document.addEventListener('scroll', paint, { capture: true, passive: true })
    window.addEventListener('resize', paint)
    paint()
    return () => {
      cancelAnimationFrame(frame)
      clearTimeout(timer)
      drawing.disconnect()
      stop()
      document.removeEventListener('scroll', paint, true)
      window.removeEventListener('resize', paint)
    }
  }, [noteId, comments, activeId])

  useEffect(() => clearCommentHighlights, [])
}
