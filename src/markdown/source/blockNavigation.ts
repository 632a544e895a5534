import { EditorView } from '@codemirror/view'
import { api } from '@/api'
import { onBlockNavigation, takePendingBlockNavigation } from '@/editor/nodes/links/blockNavigation'
import { t } from '@/i18n'
import { clamp } from '@/lib/clamp'
import { latest } from '@/lib/latest'
import { toast } from '@/shell/feedback'
import '@/editor/texts'

/** Brings the block that a followed link names into view, now and whenever another link leads here. */
export function followBlockNavigation(noteId: string, view: EditorView): () => void {
  const ask = latest()
  async function goTo(blockId: string): Promise<void> {
    const isLatest = ask()
    try {
      const { startOffset } = await api.getBlock(noteId, blockId)
      if (!isLatest() || typeof startOffset !== 'number') return
      const anchor = clamp(startOffset, 0, view.state.doc.length)
      view.dispatch({ selection: { anchor }, effects: EditorView.scrollIntoView(anchor, { y: 'center' }) })
      view.focus()
    } catch {
      // Deleted, or not for this reader: the server does not say which.
      if (isLatest()) toast.info(t('links.blockMissing'))
    }
  }
  const pending = takePendingBlockNavigation(noteId)
  if (pending) void goTo(pending.blockId)
  const stop = onBlockNavigation((navigation) => {
    if (navigation.noteId === noteId) void goTo(navigation.blockId)
  })
  return () => {
    ask()
    stop()
  }
}
