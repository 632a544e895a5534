import { t } from '@/i18n'
import { registerAccessUrls } from '../attachmentAccess'
import { callServer, type ServerCall } from '../callServer'
import { changed, type JsonRequestArguments, type UpdateMergeBase } from '../changed'
import type { ContentFormat, Flag, SuccessResponse } from '../records'
import { apiErrorFrom } from '../request'
import { guestTimeout, route } from '../routeHelpers'
import { getBaseUrl } from '../serverAddress'
import type { NotebookMember } from './sharing'

/*
 * Notebooks beyond their members: who holds what in them, their publication, and the public pages that anybody opens. The
 * pages stand outside the application, so nothing here waits in the offline queue or signs anybody out.
 */

export type PublicationPermission = 'read' | 'comment' | 'write'

/** Who finds a public notebook: everybody, whoever has its link, or whoever also knows its secret. */
export type PublicationMode = 'public' | 'link' | 'code' | 'password'

export interface NotebookPermissionSummary {
  /** The owner among them. */
  members: NotebookMember[]
  /** Whoever else may open the notebook: by their workspace, a folder above, or a rule for them alone. */
  admitted: AdmittedUser[]
}

export interface AdmittedUser extends Omit<NotebookMember, 'role' | 'source'> {
  permission: Exclude<OverridePermission, 'none'>
  source: 'workspace' | 'grant'
}

export interface OwnershipTransferResult {
  /** The notebook is now a root of its new owner's personal space. */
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
  /** The notebook or a folder above has a password: the public page doesn't open until it is removed. */
  isBehindPassword?: boolean
  hasSecret: Flag | boolean
  /** Another one for each secret. It tells nothing of it. */
  passwordMark?: string
}

/** Without a `secret`, the stored one stays. */
interface PublicationSettings extends PublicationTerms<boolean> {
  secret?: string
  /** Which publication the form was about; null: the notebook wasn't public. */
  token: string | null
}

export type OverridePermission = 'none' | 'read' | 'comment' | 'write' | 'manage'

/** What one user may do in a notebook, whatever they hold otherwise. */
export interface NotebookPermissionOverride {
  userId: string
  displayName: string | null
  username: string
  permission: OverridePermission
  allowDownload: Flag | boolean
  allowReshare: Flag | boolean
  /** They have left: until they are back, it allows nothing. */
  isAway?: Flag
}

interface PermissionRule extends Record<'allowDownload' | 'allowReshare', boolean> {
  permission: OverridePermission
  /** Takes the place of none that others have made meanwhile. */
  isNew?: true
}

export interface NotebookPermissionOverrides {
  direct: NotebookPermissionOverride[]
  inheritsFromParent: boolean
}

/** What a guest said about a public note. */
export interface PublicationComment {
  id: string
  nickname: string
  content: string
  createdAt: string
}

export interface NewPublicationComment extends Omit<PublicationComment, 'createdAt'> {
  /** A field that people never see. */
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

/** What anybody may know before the secret is given. */
export interface PublicNotebookInfo extends PublicHead {
  accessMode: PublicationMode
  needSecret: boolean
  secretLabel?: string
  allowEdit: boolean
}

export interface PublicNotebookTree {
  /** In the order of the tree. */
  notebooks: { id: string; name: string; icon: string; depth: number }[]
  notes: PublicTreeNote[]
  /** Some texts are only beginnings, since all together would be too much. The server searches them whole. */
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
  /** Signed addresses of the files that the text shows. */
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

/** The signed-in user asks, and cookies go along. */
function notebookPermissionRequest<T>(path: string, ...[method = 'GET', body]: JsonRequestArguments): Promise<T> {
  return request<T>(path, { method, body, credentials: 'include', failure: (status) => `HTTP ${status}` })
}

interface Call extends Pick<ServerCall, 'method' | 'token' | 'credentials'> {
  body?: object
  failure(status: number): string
}

async function request<T>(path: string, { body, failure, ...call }: Call): Promise<T> {
  const headers = body && { 'Content-Type': 'application/json' }
  const sent: ServerCall = {
    timeout: guestTimeout,
    ...call,
    cache: 'no-store',
    headers,
    body: body && JSON.stringify(body),
  }
  return callServer(getBaseUrl() + path, sent, async (response) => {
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
  ) => asUser<NotebookPublication>(route`/notebooks/${notebookId}/publication`, 'PUT', changed<object>(settings, base)),
  revokePublication: (notebookId: string) =>
    asUser<SuccessResponse>(route`/notebooks/${notebookId}/publication`, 'DELETE'),
  getManagedComments: (notebookId: string) =>
    asUser<ManagedPublicationComment[]>(route`/notebooks/${notebookId}/publication/comments`),
  moderateComment: (notebookId: string, commentId: string, change: { isHidden: boolean } | { isResolved: boolean }) =>
    asUser<SuccessResponse>(
      route`/notebooks/${notebookId}/publication/comments/${commentId}`,
      'PATCH',
      changed(change, 'one value'),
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
    asUser<SuccessResponse>(route`/notebooks/${notebookId}/permission-overrides/${userId}`, 'PUT', changed(rule, base)),
  /** What others have forbidden them since, as nobody has seen here, isn't allowed again by it. */
  removePermissionOverride: (
    notebookId: string,
    { userId, permission, allowDownload, allowReshare }: NotebookPermissionOverride,
  ) =>
    asUser<SuccessResponse>(route`/notebooks/${notebookId}/permission-overrides/${userId}`, 'DELETE', {
      base: { permission, allowDownload, allowReshare },
    }),

  // The public pages
  getPublicIndex: () => asGuest<PublicNotebookSummary[]>('/shared/notebook-public/index'),
  getPublicInfo: (token: string) => asGuest<PublicNotebookInfo>(publicPath(token)),
  verifyPublicSecret: (token: string, secret: string) =>
    asGuest<{ accessToken: string }>(`${publicPath(token)}/verify`, undefined, 'POST', { secret }),
  getPublicTree: async (token: string, accessToken?: string): Promise<PublicNotebookTree> => {
    const tree = await asGuest<PublicNotebookTree>(`${publicPath(token)}/tree`, accessToken)
    return { ...tree, notes: tree.notes.map(toPublicContentFormat) }
  },
  /** The ids of the notes whose title or text holds these words. */
  searchPublic: (token: string, words: string, accessToken?: string) =>
    asGuest<string[]>(`${publicPath(token)}/search?${new URLSearchParams({ q: words })}`, accessToken),
  getPublicNote: async (token: string, noteId: string, accessToken?: string): Promise<PublicNote> => {
    const note = await asGuest<PublicNote>(publicPath(token) + route`/notes/${noteId}`, accessToken)
    registerAccessUrls(note)
    return toPublicContentFormat(note)
  },
  getComments: (token: string, noteId: string, accessToken?: string) =>
    asGuest<PublicationComment[]>(commentsPath(token, noteId), accessToken),
  /** `_hp`: a field that people never see. Programs fill it in. */
  addComment: (token: string, noteId: string, comment: NewPublicationComment, accessToken?: string) =>
    asGuest<PublicationComment>(commentsPath(token, noteId), accessToken, 'POST', comment),
  joinPublication: (token: string, accessToken?: string) =>
    asUser<SuccessResponse>(`${publicPath(token)}/join`, 'POST', { accessToken: accessToken ?? '' }),
}

const asUser = <T>(path: string, ...[method = 'GET', body]: JsonRequestArguments) =>
  request<T>(path, { method, body, failure })

/** Nobody's rights but those that the page got for the notebook's secret. */
function asGuest<T>(path: string, accessToken?: string, method = 'GET', body?: object): Promise<T> {
  return request<T>(path, { method, body, token: accessToken || null, failure })
}

function toPublicContentFormat<T extends PublicTreeNote>(note: T): T {
  return note.contentFormat === 'markdown' ? { ...note, contentFormat: 'md' } : note
}

const commentsPath = (token: string, noteId: string) => publicPath(token) + route`/notes/${noteId}/comments`

const publicPath = (token: string) => route`/shared/notebook-public/${token}`
