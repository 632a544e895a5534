import type { ViewMode } from '@/shell/store'
import type { LayoutFallbackReason } from '@/shell/workspaceLayout'

interface PanelInput {
  editorFullscreen: boolean
  railVisible: boolean
  sidebarCollapsed: boolean
  noteListCollapsed: boolean
}

/** Which columns stand beside the main area on a wide screen. */
export function resolvePanelVisibility({
  editorFullscreen,
  railVisible,
  sidebarCollapsed,
  noteListCollapsed,
}: PanelInput): {
  isRailShown: boolean
  isSidebarShown: boolean
  isNoteListShown: boolean
} {
  return {
    isRailShown: !editorFullscreen && railVisible,
    isSidebarShown: !editorFullscreen && !sidebarCollapsed,
    isNoteListShown: !editorFullscreen && !noteListCollapsed,
  }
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
