/*
 * Turns a followed block link into a text position and moves the caret there. The watcher asks the
 * server for the block's offset and stores the position in state, and an effect then scrolls to
 * it. Keeping these apart lets the position wait for a preview that is still rendering.
 */
import { EditorView } from '@codemirror/view'
import { useEffect, useState } from 'react'
import { api } from '@/api'
import { onBlockNavigation, takePendingBlockNavigation } from '@/editor/nodes/links/blockNavigation'
import { t } from '@/i18n'
import { clamp } from '@/lib/clamp'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { toast } from '@/shell/feedback'
import { highlightPreviewBlock, scrollPreviewToPosition } from '../preview/scrollPreview'
import '@/editor/texts'

interface ShownViews {
  view: EditorView | null
  isPreview: boolean
  /** `null` until it is rendered. */
  preview: HTMLElement | null
}

/** Scrolls to the target block of a followed link, also for later links to the same note. */
export function useBlockNavigation(noteId: string, { view, isPreview, preview }: ShownViews): void {
  const [position, setPosition] = useState<number | null>(null)

  useEffect(() => (view ? watchBlockNavigation(noteId, view, setPosition) : undefined), [view, noteId])

  useEffect(() => {
    if (position === null || !view || (isPreview && !preview)) return
    // Cleared so that following the same link again changes the state and scrolls once more.
    setPosition(null)
    if (preview && isPreview) scrollPreviewToPosition(preview, position, highlightPreviewBlock)
    const effects = EditorView.scrollIntoView(position, { y: 'center' })
    view.dispatch({ selection: { anchor: position }, effects })
    view.focus()
  }, [position, view, isPreview, preview])
}

function watchBlockNavigation(noteId: string, view: EditorView, onFound: (position: number) => void): () => void {
  const startRequest = trackLatestRequest()
  async function findBlock(blockId: string): Promise<void> {
    // Makes earlier requests outdated, so that a slow answer can't override a newer link.
    const isLatest = startRequest()
    try {
      const { startOffset } = await api.getBlock(noteId, blockId)
      if (!isLatest() || typeof startOffset !== 'number') return
      const { doc } = view.state
      const start = clamp(startOffset, 0, doc.length)
      // Places the caret after the indentation: a block at 10 with two leading spaces gives 12.
      const indent = /^[ \t]*/.exec(doc.sliceString(start, doc.lineAt(start).to))?.[0] ?? ''
      onFound(start + indent.length)
    } catch {
      // The block was deleted or the user may not read it; the server doesn't tell which.
      if (isLatest()) toast.info(t('links.blockMissing'))
    }
  }
  // Covers a link that was followed before this note was being watched.
  const pending = takePendingBlockNavigation(noteId)
  if (pending) void findBlock(pending.blockId)
  const stop = onBlockNavigation((navigation) => {
    if (navigation.noteId === noteId) void findBlock(navigation.blockId)
  })
  return () => {
    // Outdates a running request, so that its answer neither moves the caret nor shows a message
    // after cleanup.
    startRequest()
    stop()
  }
}
