import { registerAccessUrls } from '../attachmentAccess'
import { normalizeSharedCommentName, sendWithGuestName } from '../guestName'
import type { ContentFormat, Flag, Note, Notebook, SuccessResponse } from '../records'
import { ApiError } from '../request'
import {
  cacheNoteAnswer,
  getJson,
  getJsonWithFolderUnlock,
  getList,
  guestRequest,
  keepEmpty,
  postEachTime,
  requestFailed,
  route,
  sendJson,
  withQuery,
} from '../routeHelpers'
import { type UpdateMergeBase, withBase } from '../updateBody'

type NotebookRole = 'viewer' | 'editor' | 'owner'

export interface NotebookMember {
  userId: string
  role: NotebookRole
  displayName?: string | null
  username?: string
  email?: string | null
  avatarUrl?: string | null
  /** How the member was added. Other values: directly. */
  source?: 'invite_link' | 'publication' | (string & {})
}

export interface NotebookShareLink {
  token: string
  role: NotebookRole
  /** null: unlimited. */
  maxUses: number | null
  useCount: number
  expiresAt: string | null
  /** A folder above has a password. The link can't be used until it is removed. */
  isBehindPassword?: boolean
}

type NotebookShareLinkSettings = Partial<Pick<NotebookShareLink, 'role' | 'maxUses' | 'expiresAt'>>

/** `token`: the link that the form shows. */
type NotebookShareLinkForm = NotebookShareLinkSettings & Pick<NotebookShareLink, 'token'>

/** `rotateToken`: replaces the link, so that the old one stops working. `resetUses`: sets `useCount` to 0. */
export type NotebookShareLinkChange = NotebookShareLinkForm | { rotateToken: true } | { resetUses: true }

/** `notebookId` is absent from older servers. */
export type JoinedNotebook = SuccessResponse & { notebookId?: string }

export interface NotebookShareInfo {
  name: string
  icon: string
  ownerDisplayName: string | null
  ownerUsername: string
  role: NotebookRole
}

export type SharePermission = 'view' | 'comment' | 'edit' | 'edit_auth'
export type ShareStatus = 'active' | 'disabled' | 'expired' | 'exhausted'
/** `revoked`: active, but the link doesn't open, since its creator may no longer share the note. */
export type ListedShareStatus = ShareStatus | 'revoked'

export interface NoteShare {
  id: string
  noteId: string
  shareToken: string
  permission: SharePermission
  isActive: Flag | boolean
  hasPassword: Flag | boolean
  /** Fingerprint of the password, which doesn't reveal it. */
  passwordMark?: string
  viewCount?: number
  maxViews?: number | null
  expiresAt?: string | null
  effectiveStatus?: ShareStatus
  /** Only for active links: the creator's name if they may no longer share the note. The link doesn't open. */
  revokedCreator?: string
  /** The note is in a folder with a password. The link can't be opened until it is removed. */
  isBehindPassword?: boolean
}

/** Title and token are empty if the note is in a folder that is locked in this tab. */
export interface ManagedNoteShare extends NoteShare {
  noteTitle: string
  workspaceName: string
  notebookName: string
  noteMissing?: Flag | boolean
  noteIsTrashed?: Flag | boolean
}

interface CreateNoteShareRequest {
  noteId: string
  permission: SharePermission
  password?: string
  expiresAt?: string
  maxViews?: number
}

interface NoteShareSettings {
  permission: SharePermission
  expiresAt?: string | null
  maxViews?: number | null
}

/** Without `password`, the stored one is kept. It can't be removed. */
type UpdateNoteShareRequest =
  (NoteShareSettings & { password?: string }) | { isActive: Flag } | { rotateToken: true } | { resetViews: true }

export interface ShareManagementQuery {
  q?: string
  status?: ListedShareStatus
  permission?: SharePermission
  hasPassword?: boolean
  sort?: 'updatedAt' | 'createdAt' | 'expiresAt' | 'noteTitle'
  order?: 'asc' | 'desc'
  page?: number
  pageSize?: number
}

/** `active` excludes the revoked links. */
export type ShareStats = Record<'total' | ShareStatus, number> & { revoked?: number }

export interface ShareManagementPage {
  items: ManagedNoteShare[]
  total: number
  page: number
  pageSize: number
  stats?: ShareStats
}

export interface NoteVersion {
  id: string
  version: number
  title: string
  /** May be absent in lists. */
  content?: string
  contentText?: string
  contentFormat?: ContentFormat
  changeType: 'edit' | 'restore' | 'comment' | 'guest_edit'
  changeSummary?: string | null
  createdAt: string
  /** Signed URLs of the attachments. */
  accessUrls?: Record<string, string>
}

export interface NoteVersionPage {
  versions: NoteVersion[]
  total: number
  /** Whether the user may delete the history, which requires more than write access. */
  mayClear?: boolean
}

export interface NoteComment {
  id: string
  userId: string | null
  username: string
  displayName: string | null
  isGuest?: Flag | boolean
  guestName?: string | null
  content: string
  /** The top-level comment that this one replies to. */
  parentId: string | null
  /** The text range of an inline comment, as JSON. */
  anchorData: string | null
  /** The range in the current text. Empty if the text was deleted, null if the note hasn't changed since. */
  anchorNow?: string | null
  isResolved: Flag | boolean
  createdAt: string
}

export interface NewNoteComment {
  /** Idempotency key: a repeated request creates no second comment. */
  id?: string
  content: string
  parentId?: string
  anchorData?: string
}

/** Visible before the password is entered. */
export interface SharedNoteInfo {
  needPassword: boolean
  permission: SharePermission
  ownerName: string
  noteTitle?: string
}

export interface SharedNoteContent {
  noteId?: string
  title: string
  content: string
  contentText: string
  contentFormat?: ContentFormat
  version?: number
  updatedAt: string
  permission: SharePermission
  isLocked?: Flag | boolean
  ownerId?: string
}

export interface SharedNoteUpdate {
  title: string
  content: string
  contentText: string
  contentFormat: ContentFormat
  /** The version that the guest edited. */
  version?: number
  guestName?: string
}

export interface SharedNoteSaveResult {
  version: number
  updatedAt: string
  contentFormat?: ContentFormat
}

export const sharingRoutes = {
  getSharedNotebooks: () => getList<Notebook>('/notebooks/shared-with-me'),
  getNotebookMembers: (id: string) => getList<NotebookMember>(route`/notebooks/${id}/members`),
  /** If another user has added the member meanwhile, the member keeps that role. */
  addNotebookMember: (id: string, member: Pick<NotebookMember, 'userId' | 'role'>) =>
    sendJson<SuccessResponse>('POST', route`/notebooks/${id}/members`, { ...member, base: { role: null } }),
  updateNotebookMember: (
    id: string,
    userId: string,
    changes: Pick<NotebookMember, 'role'>,
    base: UpdateMergeBase<Pick<NotebookMember, 'role'>>,
  ) => sendJson<SuccessResponse>('PATCH', route`/notebooks/${id}/members/${userId}`, withBase(changes, base)),
  /**
   * Sends the role that was shown: if another user has restricted it since, removing the member could give them the
   * higher role of a folder above.
   */
  removeNotebookMember: (id: string, { userId, role }: Pick<NotebookMember, 'userId' | 'role'>) =>
    sendJson<SuccessResponse>('DELETE', route`/notebooks/${id}/members/${userId}`, { base: { role } }),
  getNotebookShareLink: (id: string) => getJson<NotebookShareLink | null>(route`/notebooks/${id}/share-link`),
  createNotebookShareLink: (id: string, settings: NotebookShareLinkSettings = {}) =>
    sendJson<NotebookShareLink>('POST', route`/notebooks/${id}/share-link`, settings),
  updateNotebookShareLink: (
    id: string,
    changes: NotebookShareLinkChange,
    base: UpdateMergeBase<NotebookShareLinkForm>,
  ) => sendJson<NotebookShareLink>('PATCH', route`/notebooks/${id}/share-link`, withBase<object>(changes, base)),
  deleteNotebookShareLink: (id: string) => sendJson<SuccessResponse>('DELETE', route`/notebooks/${id}/share-link`),
  getNotebookShareInfo: (token: string) => getJson<NotebookShareInfo>(route`/notebooks/share/${token}`),
  joinNotebookShareLink: (token: string) => sendJson<JoinedNotebook>('POST', route`/notebooks/share/${token}/join`),

  createShare: (share: CreateNoteShareRequest) => sendJson<NoteShare>('POST', '/shares', share),
  getShares: () => getList<NoteShare>('/shares'),
  getShareManagement: ({ hasPassword, ...query }: ShareManagementQuery = {}) =>
    getJsonWithFolderUnlock<ShareManagementPage | ManagedNoteShare[]>(
      withQuery('/shares', {
        management: 1,
        q: query.q,
        status: query.status,
        permission: query.permission,
        hasPassword: hasPassword === undefined ? undefined : hasPassword ? '1' : '0',
        sort: query.sort,
        order: query.order,
        page: query.page,
        pageSize: query.pageSize,
      }),
    ),
  getSharesByNote: (noteId: string) => getList<NoteShare>(route`/shares/note/${noteId}`),
  getShare: (id: string) => getJson<NoteShare>(route`/shares/${id}`),
  updateShare: (
    id: string,
    changes: UpdateNoteShareRequest,
    base: UpdateMergeBase<NoteShareSettings & Pick<NoteShare, 'passwordMark'>>,
  ) => sendJson<NoteShare>('PUT', route`/shares/${id}`, withBase<object>(changes, base)),
  deleteShare: (id: string) => sendJson<SuccessResponse>('DELETE', route`/shares/${id}`),
  getSharedNoteIds: () => getList<string>('/shares/status/batch'),

  getNoteVersions: (noteId: string, limit = 20, offset = 0) =>
    getJson<NoteVersionPage>(
      withQuery(route`/shares/note/${noteId}/versions`, { limit: keepEmpty(limit), offset: keepEmpty(offset) }),
    ),
  getNoteVersion: async (noteId: string, versionId: string) => {
    const version = await getJson<NoteVersion>(route`/shares/note/${noteId}/versions/${versionId}`)
    registerAccessUrls(version)
    return version
  },
  restoreNoteVersion: async (noteId: string, versionId: string) =>
    cacheNoteAnswer(await postEachTime<Note>(route`/shares/note/${noteId}/versions/${versionId}/restore`)),
  clearNoteVersions: (noteId: string) => sendJson<{ count: number }>('DELETE', route`/shares/note/${noteId}/versions`),

  getNoteComments: (noteId: string) => getList<NoteComment>(route`/shares/note/${noteId}/comments`),
  addNoteComment: (noteId: string, comment: NewNoteComment) =>
    sendJson<NoteComment>('POST', route`/shares/note/${noteId}/comments`, comment),
  deleteNoteComment: (noteId: string, commentId: string) =>
    sendJson<SuccessResponse>('DELETE', route`/shares/note/${noteId}/comments/${commentId}`),
  toggleCommentResolved: (noteId: string, commentId: string, isResolved: boolean) =>
    sendJson<NoteComment>(
      'PATCH',
      route`/shares/note/${noteId}/comments/${commentId}/resolve`,
      withBase({ isResolved }, 'one value'),
    ),

  // Requests of share pages. `accessToken`: from `verifySharePassword`.
  getShareInfo: (token: string) =>
    guestRequest<SharedNoteInfo>(route`/shared/${token}`, { cache: 'no-store', failure: requestFailed }),
  verifySharePassword: (token: string, password: string) =>
    guestRequest<{ accessToken: string }>(route`/shared/${token}/verify`, {
      method: 'POST',
      body: { password },
      failure: requestFailed,
    }),
  getSharedContent: (token: string, accessToken?: string) =>
    guestRequest<SharedNoteContent>(route`/shared/${token}/content`, {
      accessToken,
      cache: 'no-store',
      failure: requestFailed,
    }),
  updateSharedContent: (token: string, content: SharedNoteUpdate, accessToken?: string) =>
    guestRequest<SharedNoteSaveResult>(route`/shared/${token}/content`, {
      method: 'PUT',
      body: withBase(content, 'version'),
      accessToken,
      failure: requestFailed,
    }),
  pollSharedNote: (token: string, accessToken?: string) =>
    guestRequest<Pick<SharedNoteContent, 'permission' | 'isLocked'> & { version: number }>(
      route`/shared/${token}/poll`,
      {
        accessToken,
        // Sent every few seconds: without a limit, stuck requests would soon occupy all connections.
        timeout: 10_000,
        cache: 'no-store',
        failure: requestFailed,
      },
    ),
  getSharedComments: async (token: string, accessToken?: string): Promise<NoteComment[]> => {
    try {
      const path = route`/shared/${token}/comments`
      const comments = await guestRequest<NoteComment[]>(path, {
        accessToken,
        cache: 'no-store',
        failure: requestFailed,
      })
      return comments.map(normalizeSharedCommentName)
    } catch (error) {
      if (error instanceof ApiError) return [] // comments are optional
      throw error
    }
  },
  addSharedComment: async (
    token: string,
    comment: Pick<NewNoteComment, 'id' | 'content'> & { guestName?: string },
    accessToken?: string,
  ) => {
    const path = route`/shared/${token}/comments`
    const added = await sendWithGuestName(comment, (body) =>
      guestRequest<NoteComment>(path, { method: 'POST', body, accessToken, failure: requestFailed }),
    )
    return normalizeSharedCommentName(added)
  },
}
