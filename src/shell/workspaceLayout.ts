import { announce } from '@/lib/events'
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import { detectPlatformSurface } from '@/platform/surface'

type StoredWorkspaceLayout = Exclude<WorkspaceLayoutMode, 'focus'>
export type LayoutFallbackReason = 'focus' | 'right-split' | 'viewport'

/** 'standard': tree and editor. 'three-column': also the note list. 'focus': only the editor, never stored. */
export const workspaceLayouts = ['standard', 'three-column', 'focus'] as const
export type WorkspaceLayoutMode = (typeof workspaceLayouts)[number]

const storageKey = 'sorna-note-workspace-layout'
export const noteListCollapsedKey = 'sorna-notelist-collapsed'

export function setWorkspaceLayout(mode: StoredWorkspaceLayout): void {
  writeLocalStorage(storageKey, mode)
  announce('sorna-note-workspace-layout-changed', mode)
}

/** false in the phone app, also on tablets: its columns can't be folded. */
export const hasWorkspaceLayouts = () => detectPlatformSurface() !== 'native-mobile'

/** Folds the note list at start, unless three columns were chosen. Call before the store is created. */
export function initWorkspaceLayout(): void {
  const isCollapsed = hasWorkspaceLayouts() && getWorkspaceLayout(true) === 'standard'
  writeLocalStorage(noteListCollapsedKey, isCollapsed ? '1' : '0')
}

/** The layout chosen on this device. Without a choice, it follows the note list. */
function getWorkspaceLayout(noteListCollapsed: boolean): StoredWorkspaceLayout {
  const stored = readLocalStorage(storageKey)
  if (stored === 'standard' || stored === 'three-column') return stored
  return noteListCollapsed ? 'standard' : 'three-column'
}

/** Why the note list must be folded, whatever layout was chosen. */
export function getLayoutFallbackReason(layout: {
  editorFullscreen: boolean
  isNarrow: boolean
  splitDirection: 'right' | 'down' | undefined
}): LayoutFallbackReason | null {
  if (layout.editorFullscreen) return 'focus'
  if (layout.splitDirection === 'right') return 'right-split'
  return layout.isNarrow ? 'viewport' : null
}
