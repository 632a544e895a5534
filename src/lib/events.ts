/**
 * All window events between features, with the type of their `detail`. Add new ones here: `announce` and `on` accept no
 * others. Some are only sent or only received here, since the other side is a shell or a script around the page.
 */
export interface SornaEvents {
  // Session, server and workspace
  /** The user has signed out, and the page could not be reloaded. */
  'sorna:signed-out': undefined
  'sorna:token-changed': undefined
  'sorna:server-url-changed': { serverUrl: string }
  /** The saved accounts of this device have changed, or one of them has to sign in again. */
  'sorna:account-history-changed': undefined
  /** The pending second-factor challenge has begun or ended. */
  'sorna:two-factor-login-challenge': undefined
  'sorna:cloud-degraded': { reason: string; serverUrl: string }
  'sorna:open-mindmap': { id?: string }
  'sorna:mindmap-appearance-state': { activeId: string | null; nodeStyle: 'card' | 'minimal' }
  'sorna:workspace-changed': { workspaceId: string; reason?: string }
  'sorna:workspace-features-changed': { workspaceId: string; features: Record<string, boolean> }

  // Notes and folders
  /** The open note is about to be replaced. The editor hands over unsaved text synchronously. */
  'sorna:before-note-switch': undefined
  'sorna:new-note': undefined
  'sorna:open-file': { name: string; content: string }
  /** New values of a note's fields, never its text. */
  'sorna:note-changed': {
    id: string
    title?: string
    notebookId?: string
    isPinned?: 0 | 1
    isFavorite?: 0 | 1
    isLocked?: 0 | 1
    isTrashed?: 0 | 1
    tags?: { id: string; name: string; color: string }[]
  }
  'sorna:open-note': { noteId: string }
  /** Another window has emptied the stored copy of the note's shared document. */
  'sorna:shared-copy-emptied': { noteId: string }
  /** Notes were changed without updating the lists: these reload. */
  'sorna:notes-changed': { noteId: string } | undefined
  /** A Word document of the note has a new version. Only for scripts around the page. */
  'sorna:note-updated': { noteId: string }
  'sorna:focus-note-list': undefined
  'sorna:open-note-link': {
    noteId: string
    blockId: string | null
    href: string
    /** The server redirected the link to another target. */
    redirected: boolean
  }
  'sorna:block-navigation': { noteId: string; blockId: string; createdAt: number }
  /** Asks for the password of a locked folder, and calls `onUnlocked` once it has been entered. */
  'sorna:unlock-folder': { id: string; name: string; onUnlocked(): void }
  'sorna:share-note': { noteId: string; noteTitle: string }
  /** Opens the dialog of the notebook's members, links and publication. */
  'sorna:share-notebook': { id: string; name: string; icon: string; workspaceId: string | null }
  'sorna:note-image-export-request': { requestId: string; note: object; options: object }
  /** Share links of notes were created, changed or deleted. */
  'sorna:note-shares-changed': undefined
  /** Opens a panel in the pane that shows the note (`src/pane/NotePanels.tsx`). */
  'sorna:open-note-panel': { noteId: string; panel: string }
  'sorna:request-note-format-conversion': { noteId: string; targetFormat: 'markdown' | 'tiptap-json' }
  'sorna:notebooks-invalidated': { reason: string }
  /** Notes were copied or moved between workspaces. */
  'sorna:note-transfer-complete': object | undefined
  'sorna:open-note-transfer': undefined
  /** A package import has finished. */
  'sorna:roundtrip-import-completed': { batchId: string }
  'sorna:open-roundtrip-import-history': { batchId?: string }
  'sorna:storage-changed': { reason: string }
  /** A dynamic import failed because the server is offline. */
  'sorna:code-missing': undefined
  /** A conflict was merged. `note`: server's version, `resolvedLocal`: this page's text, `copy`: conflict copy. */
  'sorna:note-conflict-auto-resolved': { noteId: string; note: object | null; resolvedLocal: object; copy?: object }

  // The knowledge tree
  /** All views of the tree reload. Carries the new title after a rename. */
  'sorna:knowledge-tree-changed': {
    reason: string
    workspaceId?: string
    noteId?: string
    resourceId?: string
    title?: string
    updatedAt?: string
    at?: number
  }
  /** The current workspace was reloaded from the server. */
  'sorna:workspace-refresh-applied': { reason: string; at: number }
  /** Moves the focus to the tree's filter box, and fills in `query`. */
  'sorna:focus-knowledge-tree': { query: string } | undefined
  'sorna:open-knowledge-tree': undefined
  'sorna:knowledge-tree-sort-changed': { mode: string }
  'sorna:desktop-knowledge-tree-view-mode-changed': { mode: string }
  'sorna:mobile-knowledge-tree-view-mode-changed': { mode: string }
  'sorna:mobile-knowledge-tree-compact-changed': { compact: boolean }
  'sorna:knowledge-tree-password-session-changed': undefined
  'sorna:knowledge-tree-password-locked': {
    reason: 'manual' | 'expired' | 'idle' | 'background' | 'remote' | 'account-changed'
    folderIds: string[]
  }

  /** Opens the note's comments. `anchor`: the passage for a new comment. */
  'sorna:inline-comments:open': { noteId: string; noteTitle?: string; anchor?: object; onClose?(): void }
  'sorna:inline-comments:close': undefined

  // Offline
  'sorna:offline-queued': undefined
  /** Another window removed this write from the queue: it was sent or replaced. `payload`: its content at that time. */
  'sorna:offline-write-ended': { id: string; payload: string }
  'sorna:note-sync-pending': { noteId: string; queued: true }
  'sorna:offline-note-snapshot': {
    noteId: string
    version: number
    updatedAt: string | undefined
    capturedAt: number
    contentFingerprint: string | undefined
  }
  'sorna:offline-attachments-removed': { ids: string[] }
  /** The local store has the latest lists of the workspace or, with `offlineWorkspace`, all downloaded notes. */
  'sorna:sync-snapshot-applied': { lastSyncAt: number } & (
    | { notesPulled: true; notebooksPulled: true; tagsPulled: true }
    | { offlineWorkspace: true }
  )

  // Editors
  /** Formats the selection in the editor that was focused last. */
  'sorna:format': {
    mark?: 'bold' | 'italic' | 'underline' | 'strike' | 'code'
    node?: 'paragraph' | 'heading'
    level?: 1 | 2 | 3 | 4 | 5 | 6
  }
  'sorna:open-search': undefined
  'sorna:editor-runtime-change': { noteId: string | null; decision: object }
  /** Each upload sends "start", then "success" or "error". */
  'sorna:media-upload-lifecycle': {
    phase: 'start' | 'success' | 'error'
    /** The uploaded object itself: listeners identify their uploads by reference. */
    file: File
    filename: string
    mediaType: 'image' | 'video'
    result?: object
    error?: string
  }
  /** Sent before the split view closes. The note's pane hands over its latest text. */
  'sorna:prepare-editor-split-close': { noteId: string | undefined }
  /** A second view of the open note requests its current text. The main editor responds with the next event. */
  'sorna:request-editor-split-mirror': { noteId: string }
  'sorna:update-editor-split-mirror': {
    noteId: string
    update: { title: string; content?: string; contentText?: string; _noteId: string }
  }

  // The assistant
  'sorna:ai-profiles-changed': { activeProfileId: string | null }
  'sorna:ai-settings-changed': undefined
  'sorna:ai-manual-enabled-changed': { enabled: boolean }

  // Settings, with their new value
  'sorna:editor-mode-change': 'tiptap' | 'md'
  'sorna:codeblock-theme-change': string
  'sorna:note-list-title-only-change': boolean
  'sorna:rail-mode-changed': undefined
  'sorna:live-preview-changed': undefined
  'sorna-note-workspace-layout-changed': 'standard' | 'three-column'
  'sorna:shortcut-overrides-changed': undefined
  'sorna:open-settings': undefined
  'sorna:close-settings': undefined
  /** The desktop program is about to restart. Unsaved text has to be saved now. */
  'sorna:before-desktop-update': { reason: string }

  // Search
  'sorna:open-command-palette': undefined
  'sorna:open-shortcut-help': undefined
  'sorna:sidebar-search-change': { value: string }
  'sorna:sidebar-search-pending': { pending: boolean }
  'sorna:sidebar-search-sync': { value: string }

  // Daily records
  'sorna:diary-use-report': { content: string }
  /** The text area leaves its preview, since text is about to be inserted. */
  'sorna:diary-force-write': { textarea: HTMLTextAreaElement }

  // Tasks
  'sorna:open-task-capture': {
    text?: string
    /** "note", "diary", "selection", "share", "global", "manual", or what an element of the page declares. */
    sourceType?: string
    sourceId?: string | null
    sourceTitle?: string | null
    noteId?: string | null
  }
  'sorna:open-task-data-transfer': undefined
  'sorna:task-inbox-changed': { taskId: string; count?: number }
  'sorna:task-offline-state-changed': { pending: number; blocked: number; updatedAt: number }
}

export type SornaEvent = keyof SornaEvents

type DetailOf<T extends SornaEvent> = undefined extends SornaEvents[T]
  ? [detail?: SornaEvents[T]]
  : [detail: SornaEvents[T]]

export function announce<T extends SornaEvent>(name: T, ...[detail]: DetailOf<T>): void {
  window.dispatchEvent(new CustomEvent(name, { detail }))
}

/** Returns the function that removes the listener. `detail` may be missing: shells and scripts send events, too. */
export function on<T extends SornaEvent>(
  name: T,
  listener: (detail: SornaEvents[T] | undefined) => void,
  signal?: AbortSignal,
): () => void {
  const handler = (event: Event) => listener((event as CustomEvent).detail ?? undefined)
  window.addEventListener(name, handler, { signal })
  return () => window.removeEventListener(name, handler)
}
