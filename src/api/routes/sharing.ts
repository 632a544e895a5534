import { registerAccessUrls } from '../attachmentAccess'
import { changed, type UpdateMergeBase } from '../changed'
import { normalizeSharedCommentName, sendWithGuestName } from '../guestName'
import type { ContentFormat, Flag, Note, Notebook, SuccessResponse } from '../records'
import { ApiError } from '../request'
import {
  always,
  cacheNoteAnswer,
  getJson,
  getJsonWithFolderUnlock,
  getList,
  guestRequest,
  postEachTime,
  requestFailed,
  route,
  sendJson,
  withQuery,
} from '../routeHelpers'

type NotebookRole = 'viewer' | 'editor' | 'owner'

export interface NotebookMember {
  userId: string
  role: NotebookRole
  displayName?: string | null
  username?: string
  email?: string | null
  avatarUrl?: string | null
  /** How the member came in; any other value: added directly. */
  source?: 'invite_link' | 'publication' | (string & {})
}

/** The invitation link of a notebook. */
export interface NotebookShareLink {
  token: string
  role: NotebookRole
  /** null: unlimited. */
  maxUses: number | null
  useCount: number
  expiresAt: string | null
  /** A folder above has a password: nobody can join until it is removed. */
  isBehindPassword?: boolean
}

type NotebookShareLinkSettings = Partial<Pick<NotebookShareLink, 'role' | 'maxUses' | 'expiresAt'>>

/** `token`: which link the form was about. */
type NotebookShareLinkForm = NotebookShareLinkSettings & Pick<NotebookShareLink, 'token'>

/** `rotateToken`: a new link, the old one stops working. `resetUses`: the count starts again. */
export type NotebookShareLinkChange = NotebookShareLinkForm | { rotateToken: true } | { resetUses: true }

/** `notebookId` is missing in answers of older servers. */
export type JoinedNotebook = SuccessResponse & { notebookId?: string }

/** What an invitation offers. */
export interface NotebookShareInfo {
  name: string
  icon: string
  ownerDisplayName: string | null
  ownerUsername: string
  role: NotebookRole
}

export type SharePermission = 'view' | 'comment' | 'edit' | 'edit_auth'
export type ShareStatus = 'active' | 'disabled' | 'expired' | 'exhausted'

/** A share link of a note. */
export interface NoteShare {
  id: string
  noteId: string
  shareToken: string
  permission: SharePermission
  isActive: Flag | boolean
  hasPassword: Flag | boolean
  /** Another one for each password. It tells nothing of it. */
  passwordMark?: string
  viewCount?: number
  maxViews?: number | null
  expiresAt?: string | null
  effectiveStatus?: ShareStatus
  /** The note lies in a folder with a password: the link doesn't open until it is removed. */
  isBehindPassword?: boolean
}

/** Without title and token where the note lies in a folder that this tab hasn't unlocked. */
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

/** No form removes a password; leaving it out keeps it. */
type UpdateNoteShareRequest =
  (NoteShareSettings & { password?: string }) | { isActive: Flag } | { rotateToken: true } | { resetViews: true }

export interface ShareManagementQuery {
  q?: string
  status?: ShareStatus
  permission?: SharePermission
  hasPassword?: boolean
  sort?: 'updatedAt' | 'createdAt' | 'expiresAt' | 'noteTitle'
  order?: 'asc' | 'desc'
  page?: number
  pageSize?: number
}

export type ShareStats = Record<'total' | ShareStatus, number>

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
  /** Lists may leave the texts out. */
  content?: string
  contentText?: string
  contentFormat?: ContentFormat
  changeType: 'edit' | 'restore' | 'comment' | 'guest_edit'
  changeSummary?: string | null
  createdAt: string
  /** Signed addresses of the files that its text shows. */
  accessUrls?: Record<string, string>
}

export interface NoteVersionPage {
  versions: NoteVersion[]
  /** Of the whole history. */
  total: number
  /** Clearing takes more than the right to write. */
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
  /** The top-level comment that this one answers. */
  parentId: string | null
  /** Where in the text an inline comment belongs, as JSON text. */
  anchorData: string | null
  /** The same for the note's text as it is by now; empty: nothing is left of the passage. null: nobody has changed the text since. */
  anchorNow?: string | null
  isResolved: Flag | boolean
  createdAt: string
}

export interface NewNoteComment {
  /** The same for a repeated attempt, which then makes no second comment. */
  id?: string
  content: string
  parentId?: string
  anchorData?: string
}

/** What a guest may know of a share before giving its password. */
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
  /** Whom others have added meanwhile keeps the role that they have. */
  addNotebookMember: (id: string, member: Pick<NotebookMember, 'userId' | 'role'>) =>
    sendJson<SuccessResponse>('POST', route`/notebooks/${id}/members`, { ...member, base: { role: null } }),
  updateNotebookMember: (
    id: string,
    userId: string,
    changes: Pick<NotebookMember, 'role'>,
    base: UpdateMergeBase<Pick<NotebookMember, 'role'>>,
  ) => sendJson<SuccessResponse>('PATCH', route`/notebooks/${id}/members/${userId}`, changed(changes, base)),
  /** As they were shown: a folder above may give them more than others have left them here since. */
  removeNotebookMember: (id: string, { userId, role }: Pick<NotebookMember, 'userId' | 'role'>) =>
    sendJson<SuccessResponse>('DELETE', route`/notebooks/${id}/members/${userId}`, { base: { role } }),
  getNotebookShareLink: (id: string) => getJson<NotebookShareLink | null>(route`/notebooks/${id}/share-link`),
  createNotebookShareLink: (id: string, settings: NotebookShareLinkSettings = {}) =>
    sendJson<NotebookShareLink>('POST', route`/notebooks/${id}/share-link`, settings),
  updateNotebookShareLink: (
    id: string,
    changes: NotebookShareLinkChange,
    base: UpdateMergeBase<NotebookShareLinkForm>,
  ) => sendJson<NotebookShareLink>('PATCH', route`/notebooks/${id}/share-link`, changed<object>(changes, base)),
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
  ) => sendJson<NoteShare>('PUT', route`/shares/${id}`, changed<object>(changes, base)),
  deleteShare: (id: string) => sendJson<SuccessResponse>('DELETE', route`/shares/${id}`),
  getSharedNoteIds: () => getList<string>('/shares/status/batch'),

  getNoteVersions: (noteId: string, limit = 20, offset = 0) =>
    getJson<NoteVersionPage>(
      withQuery(route`/shares/note/${noteId}/versions`, { limit: always(limit), offset: always(offset) }),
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
      changed({ isResolved }, 'one value'),
    ),

  // Calls of a share link's guests. `accessToken`: what `verifySharePassword` answered.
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
      body: changed(content, 'version'),
      accessToken,
      failure: requestFailed,
    }),
  pollSharedNote: (token: string, accessToken?: string) =>
    guestRequest<Pick<SharedNoteContent, 'permission' | 'isLocked'> & { version: number }>(
      route`/shared/${token}/poll`,
      {
        accessToken,
        // Asked every few seconds: those without an answer would soon hold all connections to the server.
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
      if (error instanceof ApiError) return [] // the note reads well without them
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
