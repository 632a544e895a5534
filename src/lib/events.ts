/**
 * Every event that features send one another through the page's window, with its detail. `undefined`: it says all by itself.
 * A new event gets its line here; `announce` and `on` know no others. Some are announced or heard here alone: their other
 * side is a shell, or an extension in the same page.
 */
export interface SornaEvents {
  // Who is signed in, where, in which workspace
  /** Here, by somebody who wants to, while the page can't be loaded anew. */
  'sorna:signed-out': undefined
  'sorna:token-changed': undefined
  'sorna:server-url-changed': { serverUrl: string }
  /** An account was added to this device's list, taken off it, or has to sign in again. */
  'sorna:account-history-changed': undefined
  /** A sign-in waits for its second factor, or no longer does. */
  'sorna:two-factor-login-challenge': undefined
  'sorna:cloud-degraded': { reason: string; serverUrl: string }
  'sorna:open-mindmap': { id?: string }
  'sorna:mindmap-appearance-state': { activeId: string | null; nodeStyle: 'card' | 'minimal' }
  'sorna:workspace-changed': { workspaceId: string; reason?: string }
  'sorna:workspace-features-changed': { workspaceId: string; features: Record<string, boolean> }

  // Notes and folders
  /** The open note is about to go: its editor hands over what it still holds, before this returns. */
  'sorna:before-note-switch': undefined
  'sorna:new-note': undefined
  'sorna:open-file': { name: string; content: string }
  /** Fields of a note, but never its text, as they stand now. */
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
  /** Notes were written past the lists, which load again. */
  'sorna:notes-changed': { noteId: string } | undefined
  /** A Word document of the note has a new version. For scripts around the page. */
  'sorna:note-updated': { noteId: string }
  /** The note list comes to the screen and takes the keyboard. */
  'sorna:focus-note-list': undefined
  'sorna:open-note-link': {
    noteId: string
    blockId: string | null
    /** The link as it was opened. */
    href: string
    /** The server has sent the link on to another place. */
    redirected: boolean
  }
  'sorna:block-navigation': { noteId: string; blockId: string; createdAt: number }
  /** The dialog of the note's share links opens. */
  'sorna:share-note': { noteId: string; noteTitle: string }
  /** The dialog of the notebook's members, links and publication opens. */
  'sorna:share-notebook': { id: string; name: string; icon: string; workspaceId: string | null }
  /** The dialog that makes pictures of a note opens. */
  'sorna:note-image-export-request': { requestId: string; note: object; options: object }
  /** Links of notes were made, changed or deleted. */
  'sorna:note-shares-changed': undefined
  /** The pane that shows the note opens one of its panels (`src/pane/NotePanels.tsx`). */
  'sorna:open-note-panel': { noteId: string; panel: string }
  'sorna:request-note-format-conversion': { noteId: string; targetFormat: 'markdown' | 'tiptap-json' }
  'sorna:notebooks-invalidated': { reason: string }
  /** What was copied or moved between spaces. */
  'sorna:note-transfer-complete': object | undefined
  'sorna:open-note-transfer': undefined
  /** A package has come in; its history opens on it. */
  'sorna:roundtrip-import-completed': { batchId: string }
  'sorna:open-roundtrip-import-history': { batchId?: string }
  'sorna:storage-changed': { reason: string }
  /** Something was to open whose code can't be had, as the server is away. */
  'sorna:code-missing': undefined
  /** The note as the server has it, and what this page had written: records of the room that announces them. */
  /** What a conflict copy says beyond its note is wanted there, too. */
  'sorna:note-conflict-auto-resolved': { noteId: string; note: object | null; resolvedLocal: object; copy?: object }

  // The knowledge tree
  /** Every view of the tree loads again, whatever the reason; a note's new title comes with it. */
  'sorna:knowledge-tree-changed': {
    reason: string
    workspaceId?: string
    noteId?: string
    resourceId?: string
    title?: string
    updatedAt?: string
    at?: number
  }
  /** The current space was refreshed: lists and trees on the page are as the server has them. */
  'sorna:workspace-refresh-applied': { reason: string; at: number }
  /** The visible tree puts `query`, if there is one, into its filter box and takes the keyboard. */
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

  /** The panel of comments opens on this note. `anchor`: the passage that the next remark is about. */
  'sorna:inline-comments:open': { noteId: string; noteTitle?: string; anchor?: object; onClose?(): void }
  'sorna:inline-comments:close': undefined

  // Without the server
  'sorna:offline-queued': undefined
  /** Another window has taken this write out of the queue, as it was then: it has arrived, or become another one. */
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
  /** This device holds the server's lists of the current space, or with `offlineWorkspace` the notes of all that it keeps. */
  'sorna:sync-snapshot-applied': { lastSyncAt: number } & (
    | { notesPulled: true; notebooksPulled: true; tagsPulled: true }
    | { offlineWorkspace: true }
  )

  // Editors
  /** Of two editors on the page, the one focused last answers. */
  'sorna:format': {
    mark?: 'bold' | 'italic' | 'underline' | 'strike' | 'code'
    node?: 'paragraph' | 'heading'
    level?: 1 | 2 | 3 | 4 | 5 | 6
  }
  /** Opens the search of the editor focused last. */
  'sorna:open-search': undefined
  'sorna:editor-runtime-change': { noteId: string | null; decision: object }
  /** One "start" for every upload, then one "success" or one "error". */
  'sorna:media-upload-lifecycle': {
    phase: 'start' | 'success' | 'error'
    /** The very object being uploaded: listeners know their uploads by it. */
    file: File
    filename: string
    mediaType: 'image' | 'video'
    result?: object
    error?: string
  }
  /** Sent before the split closes: the pane that shows the note hands over its latest text. */
  'sorna:prepare-editor-split-close': { noteId: string | undefined }
  /** A second view of the open note asks for its current text; the main editor answers with the next event. */
  'sorna:request-editor-split-mirror': { noteId: string }
  'sorna:update-editor-split-mirror': {
    noteId: string
    update: { title: string; content?: string; contentText?: string; _noteId: string }
  }

  // The assistant
  /** A provider was entered, changed, removed or chosen. */
  'sorna:ai-profiles-changed': { activeProfileId: string | null }
  'sorna:ai-settings-changed': undefined
  'sorna:ai-manual-enabled-changed': { enabled: boolean }

  // Settings, each with its new value
  'sorna:editor-mode-change': 'tiptap' | 'md'
  'sorna:codeblock-theme-change': string
  'sorna:note-list-title-only-change': boolean
  'sorna:rail-mode-changed': undefined
  'sorna:live-preview-changed': undefined
  'sorna-note-workspace-layout-changed': 'standard' | 'three-column'
  'sorna:shortcut-overrides-changed': undefined
  'sorna:open-settings': undefined
  'sorna:close-settings': undefined
  /** The program is about to end: what is being typed is saved. */
  'sorna:before-desktop-update': { reason: string }

  // Search
  'sorna:open-command-palette': undefined
  'sorna:open-shortcut-help': undefined
  'sorna:sidebar-search-change': { value: string }
  'sorna:sidebar-search-pending': { pending: boolean }
  'sorna:sidebar-search-sync': { value: string }

  // Daily records
  /** The composer takes the text in. */
  'sorna:diary-use-report': { content: string }
  /** That text area is about to receive text, and leaves its preview. */
  'sorna:diary-force-write': { textarea: HTMLTextAreaElement }

  // Tasks
  /** The quick-capture dialog opens with what is given. */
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

/** Gives the way to stop. Shells and scripts of the page send events too, not always with their detail. */
export function on<T extends SornaEvent>(
  name: T,
  listener: (detail: SornaEvents[T] | undefined) => void,
  signal?: AbortSignal,
): () => void {
  const hear = (event: Event) => listener((event as CustomEvent).detail ?? undefined)
  window.addEventListener(name, hear, { signal })
  return () => window.removeEventListener(name, hear)
}
