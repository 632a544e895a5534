/*
 * Shows a floating bar of tools at the selected text. `selectionBubblePlugin` watches the editor
 * and reports a position, or null when the bar has to go; the parent passes that position to
 * `SelectionBubble`. The bar reads the selection when it renders, and its buttons act on the
 * editor or hand a tool name to `onTool`.
 */
import type { Extension } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { Copy, ExternalLink, Phone, TextSelect } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { stripBlockMarkerTokens } from '@/content/blockMarkers'
import { detectPhoneOrUrl, openDetectedTarget } from '@/editor/links'
import { type Point, placeFloatingMenu } from '@/editor/ui/bubblePositions'
import { useRegisterSelectionMenu } from '@/editor/ui/selectionMenus'
import { SelectionSlot, type SelectionToolProps } from '@/editor/ui/selectionSlot'
import { copyTextToClipboard } from '@/platform/clipboard'
import { toast } from '@/shell/feedback'
import { IconButton } from '@/ui/IconButton'
import { focusAfterClick } from '../commands/formatting'
import { keepSelectedText } from '../source/formattedSelection'
import { EntryButton, keepFocus } from './MarkdownToolbar'
import { aiEntry, captureEntry, inlineEntries, type ToolKind } from './toolbarEntries'
import '@/editor/texts'

/** Width with all tools, used to keep the bubble on the screen. */
const barWidth = 344

export function selectionBubblePlugin(onChange: (position: Point | null) => void): Extension {
  // Remembers whether a position was reported last. An open bar thus still gets its closing null
  // once the selection is empty, while updates without bar and selection cost nothing.
  let isOpen = false
  // With the same key, a newer request replaces the waiting one, so several updates in a row lead
  // to one measurement.
  const key = {}
  return EditorView.updateListener.of(({ view, selectionSet, docChanged, focusChanged, geometryChanged }) => {
    const hasSelection = !view.state.selection.main.empty && view.hasFocus
    if (!isOpen && !hasSelection) return
    if (!selectionSet && !docChanged && !focusChanged && !geometryChanged) return
    // CodeMirror doesn't allow reading the layout during an update, so the position is read in the
    // measure phase and reported in its write step.
    view.requestMeasure({
      key,
      read: measurePosition,
      write(position) {
        isOpen = position !== null
        onChange(position)
      },
    })
  })
}

function measurePosition(view: EditorView): Point | null {
  const { from, to, empty } = view.state.selection.main
  // The sides point into the selection: 1 measures the character after `from`, and -1 the one
  // before `to`. This matters at line wraps, where one position has two places. Positions that
  // aren't drawn give null, which closes the bar.
  const start = empty || !view.hasFocus ? null : view.coordsAtPos(from, 1)
  const end = start && view.coordsAtPos(to, -1)
  if (!start || !end) return null
  const { top, left } = start
  // If the selection ends on a later line, `width` can be negative: a start at 300 and an end at
  // 120 give -180.
  return placeFloatingMenu({ top, left, bottom: end.bottom, width: end.right - left }, 40, barWidth)
}

interface SelectionBubbleProps {
  view: EditorView
  position: Point
  isGuest: boolean
  onTool(kind: ToolKind): void
}

export function SelectionBubble({ view, position, isGuest, onTool }: SelectionBubbleProps) {
  const { t } = useTranslation()
  useRegisterSelectionMenu()
  const { from, to } = view.state.selection.main
  const text = stripBlockMarkerTokens(view.state.sliceDoc(from, to))
  // Longer selections aren't searched for a phone number or address: 2047 characters still are,
  // 2048 are not.
  const target = text.length < 2048 ? detectPhoneOrUrl(text) : null

  const copy = async () => {
    if (await copyTextToClipboard(text)) toast.success(t('tiptap.copySelectionText'))
    else toast.info(t('tiptap.copySelectionFail'))
    focusAfterClick(view)
  }

  const selectAll = () => {
    // Selecting everything is itself a selection change, so the plugin measures again and the bar
    // moves or closes.
    view.dispatch({ selection: { anchor: 0, head: view.state.doc.length } })
    focusAfterClick(view)
  }
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: keys also click the buttons
    <div
      role="toolbar"
      onMouseDown={keepFocus}
      onMouseUp={keepFocus}
      onClick={() => keepSelectedText(view)}
      style={position}
      className="ui-panel fixed z-popover flex items-center gap-px p-1"
    >
      <IconButton label={t('common.copy')} onClick={copy}>
        <Copy />
      </IconButton>
      <IconButton label={t('tiptap.selectAllText')} onClick={selectAll}>
        <TextSelect />
      </IconButton>
      {target && (
        <IconButton label={target.value} onClick={() => void openDetectedTarget(target)}>
          {target.type === 'phone' ? <Phone /> : <ExternalLink />}
        </IconButton>
      )}
      {[...inlineEntries, captureEntry, aiEntry].map((entry) => (
        <EntryButton key={entry.name} entry={entry} getView={() => view} onTool={onTool} isGuest={isGuest} />
      ))}
      <SelectionSlot editor={view} Button={BarButton} />
    </div>
  )
}

/**
 * Maps the `title` that slot tools pass to the `label` of `IconButton`. Defined outside the
 * component, because a new function on each render would make React mount the buttons again.
 */
const BarButton: SelectionToolProps['Button'] = ({ title, ...rest }) => <IconButton label={title} {...rest} />
