import { announce } from '@/lib/events'
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import { detectPlatformSurface } from '@/platform/surface'

type StoredWorkspaceLayout = Exclude<WorkspaceLayoutMode, 'focus'>
export type LayoutFallbackReason = 'focus' | 'right-split' | 'viewport'

/** Tree and editor; with the note list between them; the editor alone. The last is its full screen, and never stored. */
export const workspaceLayouts = ['standard', 'three-column', 'focus'] as const
export type WorkspaceLayoutMode = (typeof workspaceLayouts)[number]

const storageKey = 'sorna-note-workspace-layout'
/** The store's own, by which it knows at its start whether the list is folded. */
export const noteListCollapsedKey = 'sorna-notelist-collapsed'

/** The store does so whenever the note list is folded or opened, by whichever control. */
export function setWorkspaceLayout(mode: StoredWorkspaceLayout): void {
  writeLocalStorage(storageKey, mode)
  announce('sorna-note-workspace-layout-changed', mode)
}

/** The phone app has columns of its own, also on a tablet, and nothing there folds them. */
export const hasWorkspaceLayouts = () => detectPlatformSurface() !== 'native-mobile'

/** At every start the note list is folded, unless three columns were chosen. Before the store reads it. */
export function startWorkspaceLayout(): void {
  const isFolded = hasWorkspaceLayouts() && getWorkspaceLayout(true) === 'standard'
  writeLocalStorage(noteListCollapsedKey, isFolded ? '1' : '0')
}

/** What was chosen on this device; before any choice, what the note list shows. */
function getWorkspaceLayout(noteListCollapsed: boolean): StoredWorkspaceLayout {
  const stored = readLocalStorage(storageKey)
  if (stored === 'standard' || stored === 'three-column') return stored
  return noteListCollapsed ? 'standard' : 'three-column'
}

/** Why there is no room for the note list now, whatever was chosen. */
export function getLayoutFallbackReason(now: {
  editorFullscreen: boolean
  isNarrow: boolean
  splitDirection: 'right' | 'down' | undefined
}): LayoutFallbackReason | null {
  if (now.editorFullscreen) return 'focus'
  if (now.splitDirection === 'right') return 'right-split'
  return now.isNarrow ? 'viewport' : null
}
