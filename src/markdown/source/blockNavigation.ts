import { EditorView } from '@codemirror/view'
import { api } from '@/api'
import { onBlockNavigation, takePendingBlockNavigation } from '@/editor/nodes/links/blockNavigation'
import { t } from '@/i18n'
import { toast } from '@/shell/feedback'

/** Brings the block that a followed link names into view, now and whenever another link leads here. */
export function followBlockNavigation(noteId: string, view: EditorView): () => void {
  let turn = 0
  const goTo = async (blockId: string) => {
    const asked = ++turn
    try {
      const { startOffset } = await api.getBlock(noteId, blockId)
      if (asked !== turn || typeof startOffset !== 'number') return
      const anchor = Math.max(0, Math.min(startOffset, view.state.doc.length))
      view.dispatch({ selection: { anchor }, effects: EditorView.scrollIntoView(anchor, { y: 'center' }) })
      view.focus()
    } catch {
      // Deleted, or not for this reader: the server does not say which.
      if (asked === turn) toast.info(t('fixed.links.blockMissing'))
    }
  }
  const pending = takePendingBlockNavigation(noteId)
  if (pending) void goTo(pending.blockId)
  const stop = onBlockNavigation((navigation) => {
    if (navigation.noteId === noteId) void goTo(navigation.blockId)
  })
  return () => {
    turn = -1
    stop()
  }
}
