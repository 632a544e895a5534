import { t } from '@/i18n'
import { registerAccessUrls } from '../attachmentAccess'
import { callServer, type ServerCall } from '../callServer'
import type { ContentFormat, Flag, SuccessResponse } from '../records'
import { apiErrorFrom } from '../request'
import { guestTimeout, route } from '../routeHelpers'
import { getBaseUrl } from '../serverAddress'
import { type JsonRequestArguments, type UpdateMergeBase, withBase } from '../updateBody'
import type { NotebookMember } from './sharing'

/* Public pages work without the application: their requests are never queued and never sign anyone out. */

export type PublicationPermission = 'read' | 'comment' | 'write'

/** 'public' notebooks are listed. All others need the link, with 'code' and 'password' also a secret. */
export type PublicationMode = 'public' | 'link' | 'code' | 'password'

export interface NotebookPermissionSummary {
  /** Includes the owner. */
  members: NotebookMember[]
  /** Other users with access: by their workspace, a folder above, or an individual rule. */
  admitted: AdmittedUser[]
}

export interface AdmittedUser extends Omit<NotebookMember, 'role' | 'source'> {
  permission: Exclude<OverridePermission, 'none'>
  source: 'workspace' | 'grant'
}

export interface OwnershipTransferResult {
  /** The notebook was moved to the top level of its new owner's personal space. */
  detachedFromParent: boolean
}

interface PublicationTerms<T> {
  accessMode: PublicationMode
  permission: PublicationPermission
  expiresAt: string | null
  allowDownload: T
  allowComment: T
  allowEdit: T
  allowReshare: T
}

export interface NotebookPublication extends PublicationTerms<Flag | boolean> {
  token: string
  isActive: Flag | boolean
  /** The notebook or a folder above has a password. The public page can't be opened until it is removed. */
  isBehindPassword?: boolean
  hasSecret: Flag | boolean
  /** Fingerprint of the secret, which doesn't reveal it. */
  passwordMark?: string
}

/** Without `secret`, the stored one is kept. */
interface PublicationSettings extends PublicationTerms<boolean> {
  secret?: string
  /** The publication that the form shows. null: the notebook wasn't public. */
  token: string | null
}

export type OverridePermission = 'none' | 'read' | 'comment' | 'write' | 'manage'

export interface NotebookPermissionOverride {
  userId: string
  displayName: string | null
  username: string
  permission: OverridePermission
  allowDownload: Flag | boolean
  allowReshare: Flag | boolean
  /** The user has left the workspace. The rule has no effect until they return. */
  isAway?: Flag
}

interface PermissionRule extends Record<'allowDownload' | 'allowReshare', boolean> {
  permission: OverridePermission
  /** Fails if another user has added a rule since. */
  isNew?: true
}

export interface NotebookPermissionOverrides {
  direct: NotebookPermissionOverride[]
  inheritsFromParent: boolean
}

export interface PublicationComment {
  id: string
  nickname: string
  content: string
  createdAt: string
}

export interface NewPublicationComment extends Omit<PublicationComment, 'createdAt'> {
  /** Honeypot: a hidden field that only bots fill in. */
  _hp: string
}

export interface ManagedPublicationComment extends PublicationComment {
  noteTitle: string
  isHidden: Flag | boolean
  isResolved: Flag | boolean
}

interface PublicHead {
  name: string
  icon: string
  ownerDisplayName: string | null
  ownerUsername: string
  permission: PublicationPermission
}

export interface PublicNotebookSummary extends PublicHead {
  token: string
  noteCount: number
}

export interface PublicNotebookInfo extends PublicHead {
  accessMode: PublicationMode
  needSecret: boolean
  secretLabel?: string
  allowEdit: boolean
}

export interface PublicNotebookTree {
  /** In tree order. */
  notebooks: { id: string; name: string; icon: string; depth: number }[]
  notes: PublicTreeNote[]
  /** Some texts are truncated. Use `searchPublic` to search all of them. */
  isShortened?: true
}

export interface PublicTreeNote {
  id: string
  notebookId: string
  title: string
  contentText: string
  contentFormat: ContentFormat | 'md'
}

export interface PublicNote extends PublicTreeNote {
  content: string
  version: number
  updatedAt: string
  allowDownload: boolean
  allowComment: boolean
  /** Signed URLs of the attachments. */
  accessUrls?: Record<string, string>
}

export const notebookPermissionApi = {
  getSummary: (notebookId: string) =>
    notebookPermissionRequest<NotebookPermissionSummary>(route`/notebooks/${notebookId}/permission-summary`),
  transferOwnership: (notebookId: string, targetUserId: string) =>
    notebookPermissionRequest<OwnershipTransferResult>(route`/notebooks/${notebookId}/transfer-owner`, 'POST', {
      targetUserId,
    }),
}

/** Sends a request with the user's token and cookies. */
function notebookPermissionRequest<T>(path: string, ...[method = 'GET', body]: JsonRequestArguments): Promise<T> {
  return request<T>(path, { method, body, credentials: 'include', failure: (status) => `HTTP ${status}` })
}

interface Call extends Pick<ServerCall, 'method' | 'token' | 'credentials'> {
  body?: object
  failure(status: number): string
}

async function request<T>(path: string, { body, failure, ...call }: Call): Promise<T> {
  const headers = body && { 'Content-Type': 'application/json' }
  const serverCall: ServerCall = {
    timeout: guestTimeout,
    ...call,
    cache: 'no-store',
    headers,
    body: body && JSON.stringify(body),
  }
  return callServer(getBaseUrl() + path, serverCall, async (response) => {
    const answer: unknown = await response.json().catch(() => ({}))
    if (!response.ok) throw apiErrorFrom(response.status, answer, failure(response.status))
    return answer as T
  })
}

const failure = (status: number) => t('app.requestFailed', { status })

export const publicationApi = {
  getPublication: (notebookId: string) =>
    asUser<NotebookPublication | null>(route`/notebooks/${notebookId}/publication`),
  savePublication: (
    notebookId: string,
    settings: PublicationSettings,
    base: UpdateMergeBase<PublicationSettings & Pick<NotebookPublication, 'passwordMark'>>,
  ) =>
    asUser<NotebookPublication>(route`/notebooks/${notebookId}/publication`, 'PUT', withBase<object>(settings, base)),
  revokePublication: (notebookId: string) =>
    asUser<SuccessResponse>(route`/notebooks/${notebookId}/publication`, 'DELETE'),
  getManagedComments: (notebookId: string) =>
    asUser<ManagedPublicationComment[]>(route`/notebooks/${notebookId}/publication/comments`),
  moderateComment: (notebookId: string, commentId: string, change: { isHidden: boolean } | { isResolved: boolean }) =>
    asUser<SuccessResponse>(
      route`/notebooks/${notebookId}/publication/comments/${commentId}`,
      'PATCH',
      withBase(change, 'one value'),
    ),
  deleteManagedComment: (notebookId: string, commentId: string) =>
    asUser<SuccessResponse>(route`/notebooks/${notebookId}/publication/comments/${commentId}`, 'DELETE'),
  getPermissionOverrides: (notebookId: string) =>
    asUser<NotebookPermissionOverrides>(route`/notebooks/${notebookId}/permission-overrides`),
  setPermissionOverride: (
    notebookId: string,
    userId: string,
    rule: PermissionRule,
    base: UpdateMergeBase<PermissionRule>,
  ) =>
    asUser<SuccessResponse>(
      route`/notebooks/${notebookId}/permission-overrides/${userId}`,
      'PUT',
      withBase(rule, base),
    ),
  /** Sends the rule that was shown: if another user has made it stricter since, it isn't removed. */
  removePermissionOverride: (
    notebookId: string,
    { userId, permission, allowDownload, allowReshare }: NotebookPermissionOverride,
  ) =>
    asUser<SuccessResponse>(route`/notebooks/${notebookId}/permission-overrides/${userId}`, 'DELETE', {
      base: { permission, allowDownload, allowReshare },
    }),

  getPublicIndex: () => asGuest<PublicNotebookSummary[]>('/shared/notebook-public/index'),
  getPublicInfo: (token: string) => asGuest<PublicNotebookInfo>(publicPath(token)),
  verifyPublicSecret: (token: string, secret: string) =>
    asGuest<{ accessToken: string }>(`${publicPath(token)}/verify`, undefined, 'POST', { secret }),
  getPublicTree: async (token: string, accessToken?: string): Promise<PublicNotebookTree> => {
    const tree = await asGuest<PublicNotebookTree>(`${publicPath(token)}/tree`, accessToken)
    return { ...tree, notes: tree.notes.map(toPublicContentFormat) }
  },
  /** Returns the ids of matching notes. */
  searchPublic: (token: string, query: string, accessToken?: string) =>
    asGuest<string[]>(`${publicPath(token)}/search?${new URLSearchParams({ q: query })}`, accessToken),
  getPublicNote: async (token: string, noteId: string, accessToken?: string): Promise<PublicNote> => {
    const note = await asGuest<PublicNote>(publicPath(token) + route`/notes/${noteId}`, accessToken)
    registerAccessUrls(note)
    return toPublicContentFormat(note)
  },
  getComments: (token: string, noteId: string, accessToken?: string) =>
    asGuest<PublicationComment[]>(commentsPath(token, noteId), accessToken),
  addComment: (token: string, noteId: string, comment: NewPublicationComment, accessToken?: string) =>
    asGuest<PublicationComment>(commentsPath(token, noteId), accessToken, 'POST', comment),
  joinPublication: (token: string, accessToken?: string) =>
    asUser<SuccessResponse>(`${publicPath(token)}/join`, 'POST', { accessToken: accessToken ?? '' }),
}

const asUser = <T>(path: string, ...[method = 'GET', body]: JsonRequestArguments) =>
  request<T>(path, { method, body, failure })

function asGuest<T>(path: string, accessToken?: string, method = 'GET', body?: object): Promise<T> {
  return request<T>(path, { method, body, token: accessToken || null, failure })
}

function toPublicContentFormat<T extends PublicTreeNote>(note: T): T {
  return note.contentFormat === 'markdown' ? { ...note, contentFormat: 'md' } : note
}

const commentsPath = (token: string, noteId: string) => publicPath(token) + route`/notes/${noteId}/comments`

const publicPath = (token: string) => route`/shared/notebook-public/${token}`
