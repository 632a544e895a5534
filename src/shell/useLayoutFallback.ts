import { useObservableValue } from '@/lib/observableValue'
import { useMediaQuery } from '@/ui/useMediaQuery'
import { isCommentPanelDocked } from './commentPanelDocked'
import { useAppValue } from './store'
import { getLayoutFallbackReason, hasWorkspaceLayouts, type LayoutFallbackReason } from './workspaceLayout'

/** Why the note list is folded for now. What was chosen stays as it is, and holds again as soon as there is room. */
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
