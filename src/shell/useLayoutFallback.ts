import { useObservableValue } from '@/lib/observableValue'
import { useMediaQuery } from '@/ui/useMediaQuery'
import { isCommentPanelDocked } from './commentPanelDocked'
import { useAppValue, type ViewMode } from './store'
import { getLayoutFallbackReason, hasWorkspaceLayouts, type LayoutFallbackReason } from './workspaceLayout'

/** Why the note list is temporarily folded. null: the chosen layout applies. */
export function useLayoutFallback(): LayoutFallbackReason | null {
  const isNarrow = useMediaQuery(
    useObservableValue(isCommentPanelDocked) ? '(max-width: 1439.98px)' : '(max-width: 1119.98px)',
  )
  return useAppValue(({ editorFullscreen, editorSplit }) =>
    hasWorkspaceLayouts()
      ? getLayoutFallbackReason({ editorFullscreen, isNarrow, splitDirection: editorSplit?.direction })
      : null,
  )
}

/**
 * The user's choice counts, but a narrow window or a split takes the room; and some views are their list: folded away,
 * nothing would be left of them. Nothing of this is written back to the choice.
 */
export function isNoteListFolded(view: {
  viewMode: ViewMode
  noteListCollapsed: boolean
  fallback: LayoutFallbackReason | null
}): boolean {
  if (['favorites', 'trash', 'tag'].includes(view.viewMode)) return false
  return view.noteListCollapsed || view.fallback !== null
}
