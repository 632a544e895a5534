interface PanelInput {
  editorFullscreen: boolean
  railVisible: boolean
  sidebarCollapsed: boolean
  noteListCollapsed: boolean
}

/** Which columns beside the editor are visible on a wide screen. */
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
