import type { TransferProgress } from '@/lib/transferProgress'

/*
 * The records that travel between client and server, typed once for both.
 * Flags are 0 or 1 on the wire. Server timestamps are `YYYY-MM-DD HH:MM:SS` in UTC, without a zone.
 */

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
  /** As a note's. */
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

/** What a note's own tag list holds. */
export type NoteTag = Pick<Tag, 'id' | 'name' | 'color'>

/** The user's right on a note; absent only in their own personal space. */
export type NotePermission = 'read' | 'comment' | 'write' | 'manage'

/** One note in full: the answer of reading, creating and updating it. */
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
  /** Raised by every save of title, text or format; never by flags or moves. */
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
  /** Whether the reader may hand it on by a link. Absent with `permission`. */
  canReshare?: boolean
  /** false: the reader may take nothing away. Absent means yes. */
  mayDownload?: boolean
  /** false: whoever may write in it has no say in where it stands, nor whether it goes into the trash. */
  mayMove?: boolean
}

/** What a note says of its reader's rights. */
export type NoteRightsFields = Pick<Note, 'permission' | 'canReshare' | 'mayDownload' | 'mayMove'>

/** Cuts a note at its headings: the named sections become notes of their own. */
export interface NoteSplitRequest {
  /** The client's own name for this split: sent again, it gets the first answer. */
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

/** One row of a note list: a note without its body. */
export interface NoteListItem extends Omit<Note, 'content'> {
  creatorName?: string
  /** Where `contentText` is only a beginning. */
  textLength?: number
  /** Words in `contentText` that are the title of another note: it may have a new one by now. */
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
  /** The bare address, `/api/attachments/<id>`: what notes store. */
  url: string
  filename: string
  size: number
  mimeType: string
  category: 'image' | 'file'
  /** Attachment id to signed address, ready to load. */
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

/** The first lists of a phone in one answer, each as its own route gives it. */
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

/** The settings that follow an account to every device. */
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
  /** The name of the front-end bundle that the server delivers now. */
  frontendBuildId?: string
  /** The lowest client version that the server accepts. */
  minClientVersion?: string
}

/** A file of a release. */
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

/** Work that goes on after the answer; `waitForJob` waits for its end. */
export interface BackgroundJob {
  id: string
  state: 'running'
  progress: TransferProgress | null
}

/** The answer of a write that has nothing to tell. */
export interface SuccessResponse {
  success: boolean
}

/** What the signed-in user may do with a note. Every menu, button, key and drag asks here before it offers anything. */
export function rightsOn({ permission, canReshare, mayDownload, mayMove }: NoteRightsFields) {
  const mayWrite = permission === undefined || permission === 'write' || permission === 'manage'
  return {
    mayWrite,
    /** Into another place or order, into the trash and out of it. */
    mayMove: mayWrite && mayMove !== false,
    /** By a link. */
    mayShare: permission === undefined || !!canReshare,
    mayDownload: mayDownload !== false,
  }
}

/** Whether the signed-in user may change this note, or put something into this folder. */
export const isWritableNote = (thing: Pick<Note, 'permission'>): boolean => rightsOn(thing).mayWrite

/** A mind map; its document (`src/mindmap/document.ts`) travels as JSON text. */
export interface MindMap {
  id: string
  userId: string
  workspaceId: string | null
  title: string
  /** Lists leave it out. */
  data: string
  /** Raised by every other `data`. */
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

/** A source of an answer. */
export interface AiReference {
  /** Missing: a note. */
  kind?: 'note' | 'attachment'
  /** The note's id. */
  id: string
  title: string
  attachmentId?: string
  attachmentFilename?: string
}

export interface AiTurn {
  role: 'user' | 'assistant'
  content: string
}

/** A provider of models, as one user has entered it. */
export interface AiProfile {
  id: string
  name: string
  /** One of the presets, or anything else for an address of one's own. */
  provider: string
  apiUrl: string
  /** Always empty in answers. */
  apiKey: string
  apiKeySet: boolean
  model: string
  /** Stands for provider, address and key together: which of them a form has read. */
  connection: string
}

/** A stored key belongs to the origin it was entered for: with another address, an empty key means none. */
export type AiProfileForm = Pick<AiProfile, 'name' | 'provider' | 'apiUrl' | 'apiKey' | 'model'>

export interface AiModel {
  id: string
  name: string
  /** Only where models for a search index are asked for. */
  recommended?: boolean
}

export interface AiReliableStatus {
  enabled: boolean
  provider: string
  model: string
  /** Empty: search by words only. */
  embeddingModel: string
  embedding?: { source: 'chat' | 'profile' | 'custom'; profileId: string; error: string }
  index: {
    configured: boolean
    vectorAvailable: boolean
    /** 0 until the first vector. */
    vectorDimension: number
    pending: number
    processing: number
    failed: number
    /** Behind the notes. */
    stale: boolean
    lastIndexedAt: string | null
    indexedNotes: number
    totalNotes: number
    indexedAttachments: number
    totalAttachments: number
  }
}

/** Where a model for the search index is looked for, or tried. */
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

/** How the evidence of one answer was found. */
export interface AiDiagnostics {
  requestId: string
  retrieval: string[]
  context: { includedChars: number; originalChars: number; omittedChars: number; truncated: boolean }
  index: { stale: boolean }
  hits: { kind: string; id: string; title: string; rankReason: string; score?: number; preview: string }[]
}
