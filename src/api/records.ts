import type { TransferProgress } from '@/lib/transferProgress'

/* Server timestamps are `YYYY-MM-DD HH:MM:SS` in UTC, without a time zone. */

export type Flag = 0 | 1

export type ContentFormat = 'tiptap-json' | 'markdown' | 'html'

export interface User {
  id: string
  username: string
  email: string | null
  displayName: string | null
  avatarUrl: string | null
  role: 'admin' | 'user'
  isDemo?: boolean
  personalExportEnabled?: boolean
  personalImportEnabled?: boolean
  createdAt?: string
}

export interface Notebook {
  id: string
  userId?: string
  name: string
  icon: string
  parentId: string | null
  sortOrder: number
  workspaceId: string | null
  noteCount: number
  isPasswordProtected?: Flag
  permission?: NotePermission
  createdAt?: string
  updatedAt?: string
}

export interface Tag {
  id: string
  name: string
  color: string
  workspaceId?: string | null
  noteCount?: number
}

export type NoteTag = Pick<Tag, 'id' | 'name' | 'color'>

/** The user's right on a note. Absent only in their personal space. */
export type NotePermission = 'read' | 'comment' | 'write' | 'manage'

/** A complete note, as returned when it is read, created or updated. */
export interface Note {
  id: string
  userId: string
  notebookId: string
  /** null or absent: the user's personal space. */
  workspaceId?: string | null
  title: string
  /** The stored body, encoded as `contentFormat` says. */
  content: string
  contentText: string
  /** Absent means rich text. */
  contentFormat?: ContentFormat
  /** Increases with each save of title, text or format, but not with flags or moves. */
  version: number
  createdAt: string
  updatedAt: string
  isPinned: Flag
  isFavorite: Flag
  isLocked: Flag
  isArchived: Flag
  isTrashed: Flag
  trashedAt?: string | null
  sortOrder?: number
  tags?: NoteTag[]
  permission?: NotePermission
  /** Whether the user may share it by a link. Absent with `permission`. */
  canReshare?: boolean
  /** false: the user can't download, export or copy it. Default: true. */
  mayDownload?: boolean
  /** false: the user can edit the note, but neither move nor delete it. Default: true. */
  mayMove?: boolean
}

export type NoteRightsFields = Pick<Note, 'permission' | 'canReshare' | 'mayDownload' | 'mayMove'>

/** Splits a note at its headings: the given sections become separate notes. */
export interface NoteSplitRequest {
  /** Idempotency key: a repeated request gets the first response. */
  operationId: string
  version: number
  headingLevel: 1 | 2
  /** Ascending. */
  sectionIndexes: number[]
  targetNotebookId: string
  preservePreamble: boolean
  /** Links to blocks of these sections may stop working. */
  acknowledgeBlockLinkRisk: boolean
}

export interface NoteSplitResult {
  sourceNote: Note
  createdNotes: { id: string; title: string }[]
  retainedSectionCount: number
  blockLinkWarningCount?: number
  operationId: string
}

export type MatchedField = 'title' | 'content' | 'title+content'

export interface NoteListItem extends Omit<Note, 'content'> {
  creatorName?: string
  /** Length of the whole text, if `contentText` is only its beginning. */
  textLength?: number
  /** Titles of linked notes within `contentText`, which may have been renamed since. */
  links?: readonly [words: string, noteId: string][]
  /** Search hits only: HTML whose matches are wrapped in `mark`. */
  titleHtml?: string
  snippetHtml?: string
  matchedField?: MatchedField
}

export interface SearchHit {
  id: string
  userId?: string
  workspaceId?: string | null
  notebookId: string
  notebookName?: string
  title: string
  /** HTML: the title with matches wrapped in `mark`. */
  titleHtml?: string
  /** Plain text. */
  snippet?: string
  /** HTML: the excerpt with matches wrapped in `mark`. */
  snippetHtml?: string
  matchCount?: number
  matchedField?: MatchedField
  contentFormat?: ContentFormat
  isPinned: Flag
  isFavorite: Flag
  updatedAt: string
}

export interface Attachment {
  id: string
  noteId?: string | null
  /** `/api/attachments/<id>`, as notes store it. */
  url: string
  filename: string
  size: number
  mimeType: string
  category: 'image' | 'file'
  /** Signed URLs by attachment id. */
  accessUrls?: Record<string, string>
}

export interface SiteSettings {
  site_title: string
  site_favicon: string
  site_icp_beian: string
  site_public_web_origin: string
  site_public_web_origin_source: 'settings' | 'environment' | 'current'
  editor_font_family: string
  web_ui_enabled: 'true' | 'false'
  feature_personal_export_enabled: 'true' | 'false'
  feature_personal_import_enabled: 'true' | 'false'
}

/** The lists that a phone needs at start, in one response. Each has the form of its own route. */
export interface MobileBootstrap {
  schemaVersion: 1
  /** "personal" for the user's own space. */
  workspaceId: string
  notes: NoteListItem[]
  notebooks: Notebook[]
  tags: Tag[]
  sharedNoteIds: string[]
  sharedNotebooks: Notebook[]
  preferences: Partial<UserPreferences>
}

/** Settings of the account, on all its devices. */
export interface UserPreferences {
  noteTitleAsAppTitle: boolean
  outlineDefaultOpen: boolean
  lockOnOpen: boolean
  folderAutoLockMinutes: 0 | 5 | 15 | 30 | 60
  folderLockOnBackground: boolean
  readingDensity: 'cozy' | 'compact'
  showNoteListUpdatedTime: boolean
  enableNoteTabs: boolean
  markdownDefaultViewMode: 'source' | 'preview' | 'split'
  defaultEditorMode: 'tiptap' | 'md'
  codeBlockTheme: 'github-dark' | 'github-light' | 'dracula' | 'monokai' | 'solarized-light' | 'one-dark' | 'nord'
  noteListTitleOnly: boolean
}

export interface ServerVersionInfo {
  appVersion: string
  frontendBuildId?: string
  minClientVersion?: string
}

export interface ReleaseAsset {
  name: string
  size: number
  browserDownloadUrl: string
}

export interface LatestReleaseInfo {
  available: boolean
  /** Why there is none: "not_configured", "timeout", "unreachable", "unreadable", or "HTTP" with the status. */
  reason?: string
  /** Without the leading "v". */
  version?: string
  tag?: string
  name?: string
  htmlUrl?: string
  /** The packed source, over https only. */
  sourceUrl?: string
  assets?: ReleaseAsset[]
}

/** A job that continues after the response. `waitForJob` waits for its result. */
export interface BackgroundJob {
  id: string
  state: 'running'
  progress: TransferProgress | null
}

export interface SuccessResponse {
  success: boolean
}

/** What the signed-in user may do with a note. Check it before offering any action. */
export function rightsOn({ permission, canReshare, mayDownload, mayMove }: NoteRightsFields) {
  const mayWrite = permission === undefined || permission === 'write' || permission === 'manage'
  return {
    mayWrite,
    /** Move, reorder, delete and restore. */
    mayMove: mayWrite && mayMove !== false,
    /** Create a share link. */
    mayShare: permission === undefined || !!canReshare,
    mayDownload: mayDownload !== false,
  }
}

/** Whether the user may edit the note, or add something to the folder. */
export const isWritableNote = (resource: Pick<Note, 'permission'>): boolean => rightsOn(resource).mayWrite

/** A mind map. `data` is its document (`src/mindmap/document.ts`) as JSON. */
export interface MindMap {
  id: string
  userId: string
  workspaceId: string | null
  title: string
  /** Absent in lists. */
  data: string
  /** Increases when `data` changes. */
  version: number
  createdAt: string
  updatedAt: string
  starred?: boolean
  folderId?: string | null
  creatorName?: string | null
  permission?: NotePermission
}

export interface MindMapFolder {
  id: string
  name: string
  /** null: on the top level. */
  parentId: string | null
}

export interface AiReference {
  /** Default: 'note'. */
  kind?: 'note' | 'attachment'
  id: string
  title: string
  attachmentId?: string
  attachmentFilename?: string
}

export interface AiTurn {
  role: 'user' | 'assistant'
  content: string
}

export interface AiProfile {
  id: string
  name: string
  /** A preset, or any other name for a custom URL. */
  provider: string
  apiUrl: string
  /** Always empty in responses. */
  apiKey: string
  apiKeySet: boolean
  model: string
  /** Fingerprint of provider, URL and key, which detects that another form has changed them. */
  connection: string
}

/** The stored key is only kept for URLs of the same origin. With another origin, an empty key means none. */
export type AiProfileForm = Pick<AiProfile, 'name' | 'provider' | 'apiUrl' | 'apiKey' | 'model'>

export interface AiModel {
  id: string
  name: string
  /** Only for embedding models. */
  recommended?: boolean
}

export interface AiReliableStatus {
  enabled: boolean
  provider: string
  model: string
  /** Empty: full-text search only. */
  embeddingModel: string
  embedding?: { source: 'chat' | 'profile' | 'custom'; profileId: string; error: string }
  index: {
    configured: boolean
    vectorAvailable: boolean
    /** 0 while the index is empty. */
    vectorDimension: number
    pending: number
    processing: number
    failed: number
    /** The index lacks recent changes. */
    stale: boolean
    lastIndexedAt: string | null
    indexedNotes: number
    totalNotes: number
    indexedAttachments: number
    totalAttachments: number
  }
}

/** The provider whose embedding models are listed or tested. */
export interface EmbeddingProbe {
  source: 'chat' | 'profile' | 'custom'
  profileId?: string
  url?: string
  apiKey?: string
  model?: string
}

export interface EmbeddingTest {
  dimension: number
  durationMs: number
  provider: string
}

export type ReliableContextMode = 'knowledge' | 'current-note' | 'selection'

export interface ReliableAskRequest {
  question: string
  history: readonly AiTurn[]
  mode: ReliableContextMode
  currentNoteId?: string
  selectedText?: string
  notebookId?: string
  includeChildren?: boolean
}

/** How the sources of an AI answer were found. */
export interface AiDiagnostics {
  requestId: string
  retrieval: string[]
  context: { includedChars: number; originalChars: number; omittedChars: number; truncated: boolean }
  index: { stale: boolean }
  hits: { kind: string; id: string; title: string; rankReason: string; score?: number; preview: string }[]
}
