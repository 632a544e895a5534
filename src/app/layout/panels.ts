import type { ViewMode } from '@/shell/store'

export interface PanelInput {
  editorFullscreen: boolean
  railVisible: boolean
  sidebarCollapsed: boolean
  noteListCollapsed: boolean
}

/** Which columns stand beside the main area on a wide screen. */
export function resolvePanelVisibility(input: PanelInput) {
  const { editorFullscreen, railVisible, sidebarCollapsed, noteListCollapsed } = input
  return {
    showRail: !editorFullscreen && railVisible,
    showSidebar: !editorFullscreen && !sidebarCollapsed,
    showNoteList: !editorFullscreen && !noteListCollapsed,
  }
}

/** These views are their list: folded away, nothing would be left of them. */
export function needsNoteList(viewMode: ViewMode): boolean {
  return viewMode === 'favorites' || viewMode === 'trash' || viewMode === 'tag'
}
