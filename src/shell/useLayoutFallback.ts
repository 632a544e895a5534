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

/** Folded by the user's choice, or temporarily for lack of space. Never in views that consist of the list only. */
export function isNoteListFolded(view: {
  viewMode: ViewMode
  noteListCollapsed: boolean
  fallback: LayoutFallbackReason | null
}): boolean {
  if (['favorites', 'trash', 'tag'].includes(view.viewMode)) return false
  return view.noteListCollapsed || view.fallback !== null
}
