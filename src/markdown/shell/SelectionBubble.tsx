import type { Extension } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { Copy, ExternalLink, Phone, TextSelect } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { stripBlockMarkerTokens } from '@/content/blockMarkers'
import { detectPhoneOrUrl } from '@/editor/links'
import { getLastTouchTime } from '@/editor/viewState/lastTouch'
import { copyTextToClipboard } from '@/platform/clipboard'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { IconButton } from '@/ui/IconButton'
import { focusLater } from '../commands/formatting'
import { EntryButton } from './MarkdownToolbar'
import { inlineEntries } from './toolbarEntries'

export interface BubblePosition {
  top: number
  left: number
}

const TOUCH_MEMORY = 800
/** Above the selection; below it after a touch, where the finger's own menu leaves room. */
function placeBubble(view: EditorView): BubblePosition | null {
  const { from, to, empty } = view.state.selection.main
  const start = empty || !view.hasFocus ? null : view.coordsAtPos(from, 1)
  const end = start && view.coordsAtPos(to, -1)
  if (!start || !end) return null
  const left = Math.max(8, Math.min((start.left + end.right) / 2 - 110, window.innerWidth - 230))
  if (Date.now() - getLastTouchTime() >= TOUCH_MEMORY) return { top: Math.max(8, start.top - 44), left }
  const below = end.bottom + 8
  return { top: below + 40 > window.innerHeight - 16 ? Math.max(8, start.top - 48) : below, left }
}

/** Reports where the bubble belongs, and null when there is nothing selected. */
export function selectionBubblePlugin(report: (position: BubblePosition | null) => void): Extension {
  let isOpen = false
  const key = {}
  return EditorView.updateListener.of(({ view, selectionSet, docChanged, focusChanged, geometryChanged }) => {
    const hasSelection = !view.state.selection.main.empty && view.hasFocus
    if (!isOpen && !hasSelection) return
    if (!selectionSet && !docChanged && !focusChanged && !geometryChanged) return
    view.requestMeasure({
      key,
      read: placeBubble,
      write: (position) => {
        isOpen = position !== null
        report(position)
      },
    })
  })
}

export function SelectionBubble({ view, position }: { view: EditorView; position: BubblePosition }) {
  const { t } = useTranslation()
  const { from, to } = view.state.selection.main
  const text = stripBlockMarkerTokens(view.state.sliceDoc(from, to))
  const target = text.length < 2048 ? detectPhoneOrUrl(text) : null

  const copy = async () => {
    if (await copyTextToClipboard(text)) toast.success(t('tiptap.copySelectionText'))
    else toast.info(t('tiptap.copySelectionFail'))
    focusLater(view)
  }
  const selectAll = () => {
    view.dispatch({ selection: { anchor: 0, head: view.state.doc.length } })
    focusLater(view)
  }
  const openTarget = async () => {
    if (target?.type === 'url') window.open(target.href, '_blank', 'noopener,noreferrer')
    else if (target && (await showConfirmDialog({ title: t('tiptap.dialConfirm', { phone: target.value }) }))) {
      window.location.href = target.href
    }
  }
  return (
    <div
      role="toolbar"
      style={position}
      onMouseDown={(event) => event.preventDefault()}
      className="ui-panel fixed z-popover flex items-center gap-px p-1"
    >
      <IconButton label={t('common.copy')} onClick={copy}>
        <Copy />
      </IconButton>
      <IconButton label={t('tiptap.selectAllText')} onClick={selectAll}>
        <TextSelect />
      </IconButton>
      {target && (
        <IconButton label={target.value} onClick={openTarget}>
          {target.type === 'phone' ? <Phone /> : <ExternalLink />}
        </IconButton>
      )}
      {inlineEntries.map((entry) => (
        <EntryButton key={entry.name} entry={entry} getView={() => view} onPickFile={() => {}} />
      ))}
    </div>
  )
}
