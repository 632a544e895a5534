/*
 * Connects a mounted Markdown editor to the application's commands: it registers the view, marks
 * it as focused, and turns format and search events into editor commands when the view is their
 * target. A second effect makes the preview focusable, so that undo and redo keys pressed there
 * reach the editor's keymap. Both effects remove their event listeners in their cleanup.
 */
import { openSearchPanel } from '@codemirror/search'
import { type EditorView, runScopeHandlers } from '@codemirror/view'
import { useEffect } from 'react'
import {
  isEditCommandTarget,
  isSearchCommandTarget,
  markEditorFocused,
  notifyEditorChanged,
  registerEditor,
} from '@/editor/focusedEditor'
import { onSearchKey } from '@/editor/search/searchKey'
import { on } from '@/lib/events'
import { registerCaretRestorer } from '@/lib/focusAgain'
import { getShortcutKey } from '@/lib/shortcutKey'
import { useLatest } from '@/lib/useLatest'
import type { FormatAction } from '@/shell/shortcuts'
import type { TitleHandle } from '@/ui/TitleField'
import {
  focusAfterClick,
  type MarkdownCommand,
  removeHeadingPrefix,
  setHeadingPrefix,
  toggleBold,
  toggleInlineCode,
  toggleItalic,
  toggleStrikethrough,
  toggleUnderline,
} from '../commands/formatting'

const markCommands: Record<NonNullable<FormatAction['mark']>, MarkdownCommand> = {
  bold: toggleBold,
  italic: toggleItalic,
  underline: toggleUnderline,
  strike: toggleStrikethrough,
  code: toggleInlineCode,
}

/** Registers the editor, and handles format and search events. `showSource` replaces the preview with the source. */
export function useEditorRegistration(
  view: EditorView | null,
  noteId: string,
  title: TitleHandle,
  preview: HTMLElement | null,
  showSource: () => void,
): void {
  // Lets the registration effect read the current preview and callback without depending on them,
  // so toggling the preview doesn't register the editor again.
  const latest = useLatest({ preview, showSource })
  useEffect(() => {
    if (!view) return
    const unregister = registerEditor(view, {
      kind: 'markdown',
      root: view.contentDOM,
      title,
      view,
      noteId,
      // A getter, so that the registered object gives the preview of the moment it is read.
      get preview() {
        return latest.current.preview
      },
    })
    registerCaretRestorer(view.contentDOM, () => view.focus())
    const onFocusIn = () => markEditorFocused(view)
    view.dom.addEventListener('focusin', onFocusIn)
    const stopFormats = on('sorna:format', (action) => {
      if (action && !view.state.readOnly && isEditCommandTarget(view)) applyFormat(view, action)
    })
    const openSearch = () => {
      if (view.dom.checkVisibility()) {
        openSearchPanel(view)
        return
      }
      // The source is hidden here, for example behind the preview. It is shown first, and the
      // panel opens in the next frame, when the switch could take effect.
      latest.current.showSource()
      requestAnimationFrame(() => openSearchPanel(view))
    }
    const stopSearchKey = onSearchKey(view, view.dom, openSearch)
    const stopSearch = on('sorna:open-search', () => isSearchCommandTarget(view) && openSearch())
    return () => {
      stopSearchKey()
      stopSearch()
      unregister()
      view.dom.removeEventListener('focusin', onFocusIn)
      stopFormats()
    }
  }, [view, noteId, title])

  // Boxes ticked in the preview can be undone there: the hidden source can't have the focus.
  useEffect(() => {
    if (!view || !preview) return
    // Focusable by script and click, but not a stop for the Tab key.
    preview.tabIndex = -1
    const onClick = () => {
      // Takes the focus just when the click left it on the body, so a control in the preview that
      // received it keeps it.
      if (document.activeElement === document.body) preview.focus({ preventScroll: true })
    }
    const onKeyDown = (event: KeyboardEvent) => {
      const isHistoryKey = (event.ctrlKey || event.metaKey) && /^[yz]$/.test(getShortcutKey(event))
      // Runs the view's own key bindings for the event. If none handles it, the browser keeps its
      // default action.
      if (isHistoryKey && runScopeHandlers(view, event, 'editor')) event.preventDefault()
    }
    preview.addEventListener('click', onClick)
    preview.addEventListener('keydown', onKeyDown)
    return () => {
      preview.removeEventListener('click', onClick)
      preview.removeEventListener('keydown', onKeyDown)
    }
  }, [view, preview])

  // biome-ignore lint/correctness/useExhaustiveDependencies: the preview also shows the text
  useEffect(notifyEditorChanged, [preview])
}

/**
 * A mark takes precedence over a node, and a heading without a level changes nothing.
 */
function applyFormat(view: EditorView, { mark, node, level }: FormatAction): void {
  if (mark) markCommands[mark]?.(view)
  else if (node === 'heading' && level) setHeadingPrefix(level)(view)
  else if (node === 'paragraph') removeHeadingPrefix(view)
  focusAfterClick(view)
}
