/*
 * Turns work on workspaces, users, sign-in and access tokens into HTTP requests, and gives the
 * shape of their bodies and answers. A call builds its path by `route` or `withQuery`, then goes
 * through `getJson`, `getList` or `sendJson` to `apiRequest`, so a failed call rejects with that
 * function's errors. Edits that pass through `withBase` carry a base along with the new values.
 * The only state touched here is the sign-in token in `localStorage`, which two calls replace by
 * way of `storeNewToken`. Some calls depend on an earlier one: `requestSudoToken` yields the token
 * for password-protected actions, and `setupTwoFactor` yields the `pending` value for
 * `activateTwoFactor`.
 */
import type { SuccessResponse, User } from '../records'
import { getRegisterConfig, type RegisterConfig } from '../registration'
import { getJson, getList, keepEmpty, route, sendJson, withQuery } from '../routeHelpers'
import { tokenKey } from '../session'
import { type UpdateMergeBase, withBase } from '../updateBody'

export type WorkspaceRole = 'owner' | 'admin' | 'editor' | 'commenter' | 'viewer'

export interface Workspace {
  id: string
  name: string
  description?: string | null
  icon?: string | null
  role: WorkspaceRole
  memberCount: number
  /** The last four fields: only in the administrator's list. */
  ownerName?: string | null
  ownerUsername?: string
  notebookCount?: number
  createdAt?: string
}

/**
 * All optional, so that an edit can send only what changed. `createWorkspace` reuses it and makes
 * `name` mandatory again.
 */
export type WorkspaceChange = Partial<Pick<Workspace, 'name' | 'description' | 'icon'>>

export interface WorkspaceMember {
  userId: string
  username: string
  email?: string | null
  role: WorkspaceRole
  joinedAt: string
}

/** Invitations that a user knows and could use to return under another name. Removing the user revokes them. */
export interface KnownInvitations {
  knownCodes: number
  /** Invitation links to folders of other users. They get a new URL. */
  knownLinks: number
  /** Only for members of a workspace: the links that they have created there, which end with their membership. */
  ownLinks?: number
}

export interface WorkspaceInvite {
  id: string
  code: string
  role: WorkspaceRole
  /** 0 or absent: no limit. */
  maxUses?: number
  useCount: number
  expiresAt?: string | null
}

export type WorkspaceFeatures = Record<'notes' | 'diaries' | 'tasks' | 'mindmaps' | 'files' | 'favorites', boolean>

export interface ManagedUser extends User {
  isDisabled: boolean
  noteCount?: number
  lastLoginAt?: string | null
}

export interface NewUser {
  username: string
  password: string
  email?: string
  displayName?: string
  role: User['role']
}

/**
 * Has no password: that goes through `adminResetUserPassword`, a request of its own.
 */
export type UserChange = Partial<
  Pick<
    ManagedUser,
    'username' | 'email' | 'displayName' | 'role' | 'isDisabled' | 'personalExportEnabled' | 'personalImportEnabled'
  >
>

export type UserDataSummary = KnownInvitations &
  Record<
    'notebooks' | 'notes' | 'tags' | 'tasks' | 'diaries' | 'shares' | 'ownedWorkspaces' | 'workspaceMemberships',
    number
  >

/** Omitted fields are kept, null clears them. */
export interface AccountChange {
  /**
   * The one mandatory field, so even a change of only the display name has to supply it.
   */
  currentPassword: string
  newUsername?: string
  newEmail?: string | null
  newDisplayName?: string | null
  newPassword?: string
}

export interface TwoFactorStatus {
  enabled: boolean
  enabledAt?: string | null
  recoveryCodesRemaining: number
}

export interface TwoFactorSetup {
  secret: string
  otpauthUri: string
  /** Token to send back with the first code. */
  pending: string
}

export interface AuthSession {
  id: string
  userAgent: string
  ip: string
  lastSeenAt: string
  current: boolean
}

export interface TokenNotebookResource {
  notebookId: string
  notebookName: string
  permission: 'read' | 'write'
  includeDescendants: boolean
}

export interface TokenNotebookOption {
  id: string
  name: string
  /** Whether the user may grant write access. */
  canWrite: boolean
}

export interface PersonalAccessToken {
  id: string
  name: string
  scopes: string[]
  resourceMode: 'restricted' | 'unrestricted'
  notebookResources?: TokenNotebookResource[]
  createdAt: string
  expiresAt?: string | null
  lastUsedAt?: string | null
  lastUsedIp?: string | null
  revokedAt?: string | null
}

/**
 * Takes a duration in days, whereas the stored token reports a point in time as `expiresAt`. The
 * field can't be omitted: a token without expiry has to be asked for by an explicit null.
 */
export interface NewAccessToken
  extends Pick<PersonalAccessToken, 'name' | 'scopes' | 'resourceMode' | 'notebookResources'> {
  /** null: never expires. */
  expiresInDays: number | null
}

export interface TokenUsageReport {
  total: number
  prevTotal: number
  days: number
  series: { day: string; count: number }[]
  byToken: { tokenId: string; name: string; count: number }[]
}

export const accountRoutes = {
  // `getList` rejects if the answer isn't an array, so callers can loop over the result without
  // checking it.
  getWorkspaces: () => getList<Workspace>('/workspaces'),
  listAllWorkspaces: () => getList<Workspace>('/workspaces/all'),
  getWorkspace: (id: string) => getJson<Workspace>(route`/workspaces/${id}`),
  createWorkspace: (workspace: WorkspaceChange & Pick<Workspace, 'name'>) =>
    sendJson<Workspace>('POST', '/workspaces', workspace),
  updateWorkspace: (id: string, changes: WorkspaceChange, base: UpdateMergeBase<WorkspaceChange>) =>
    sendJson<Workspace>('PUT', route`/workspaces/${id}`, withBase(changes, base)),
  deleteWorkspace: (id: string) => sendJson<SuccessResponse>('DELETE', route`/workspaces/${id}`),
  leaveWorkspace: (id: string) => sendJson<SuccessResponse>('POST', route`/workspaces/${id}/leave`),
  getWorkspaceMembers: (id: string) => getList<WorkspaceMember>(route`/workspaces/${id}/members`),
  // `previousRole` is the role that the caller saw before the edit. Changing a viewer to editor
  // passes `{ role: 'editor' }` with the base `{ role: 'viewer' }`.
  updateWorkspaceMember: (id: string, userId: string, role: WorkspaceRole, previousRole: WorkspaceRole) =>
    sendJson<SuccessResponse>(
      'PUT',
      route`/workspaces/${id}/members/${userId}`,
      withBase({ role }, { role: previousRole }),
    ),
  removeWorkspaceMember: (id: string, userId: string) =>
    sendJson<SuccessResponse>('DELETE', route`/workspaces/${id}/members/${userId}`),
  getKnownInvitations: (id: string, userId: string) =>
    getJson<KnownInvitations>(route`/workspaces/${id}/members/${userId}/invitations`),
  getWorkspaceInvites: (id: string) => getList<WorkspaceInvite>(route`/workspaces/${id}/invites`),
  // An undefined `maxUses` or `expiresAt` disappears from the JSON text, while null and 0 are sent
  // as they are.
  createWorkspaceInvite: (id: string, invite: Pick<WorkspaceInvite, 'role' | 'maxUses' | 'expiresAt'>) =>
    sendJson<WorkspaceInvite>('POST', route`/workspaces/${id}/invites`, invite),
  deleteWorkspaceInvite: (id: string, inviteId: string) =>
    sendJson<SuccessResponse>('DELETE', route`/workspaces/${id}/invites/${inviteId}`),
  // Rely on `workspaceId` to open the workspace: `workspace` with its name may be absent.
  joinWorkspace: (code: string) =>
    sendJson<{ alreadyMember?: boolean; workspaceId: string; workspace?: Pick<Workspace, 'id' | 'name'> }>(
      'POST',
      '/workspaces/join',
      { code },
    ),
  getWorkspaceFeatures: (id: string) => getJson<WorkspaceFeatures>(route`/workspaces/${id}/features`),
  updateWorkspaceFeatures: (
    id: string,
    switches: Partial<WorkspaceFeatures>,
    base: UpdateMergeBase<WorkspaceFeatures>,
  ) => sendJson<WorkspaceFeatures>('PUT', route`/workspaces/${id}/features`, withBase(switches, base)),

  // Without `q`, or with an empty one, the path has no query at all.
  searchUsers: (q?: string) => getList<User>(withQuery('/users/search', { q })),
  // Unset and empty filters are left out: `{ q: '', status: 'disabled' }` gives
  // `/users?status=disabled`, and a call without arguments gives `/users`.
  adminListUsers: ({ q, role, status }: { q?: string; role?: User['role']; status?: 'active' | 'disabled' } = {}) =>
    getList<ManagedUser>(withQuery('/users', { q, role, status })),
  // The sudo token travels in the `X-Sudo-Token` header, not in the body. If it is missing or
  // empty, the request is sent without that header.
  adminCreateUser: (user: NewUser, sudoToken?: string) => sendJson<ManagedUser>('POST', '/users', user, sudoToken),
  adminUpdateUser: (id: string, changes: UserChange, base: UpdateMergeBase<UserChange>, sudoToken?: string) =>
    sendJson<ManagedUser>('PATCH', route`/users/${id}`, withBase(changes, base), sudoToken),
  adminResetUserPassword: (id: string, newPassword: string, sudoToken?: string) =>
    sendJson<SuccessResponse>('POST', route`/users/${id}/reset-password`, { newPassword }, sudoToken),
  /** `transferTo`: id of the user who receives the data. */
  adminDeleteUser: (id: string, sudoToken?: string, transferTo?: string) =>
    sendJson<SuccessResponse & { transferred?: boolean }>(
      'DELETE',
      withQuery(route`/users/${id}`, { transferTo }),
      undefined,
      sudoToken,
    ),
  adminGetUserDataSummary: (id: string) => getJson<UserDataSummary>(route`/users/${id}/data-summary`),
  getRegisterConfig,
  updateRegisterConfig: (allowRegistration: boolean) =>
    sendJson<RegisterConfig>('PUT', '/auth/register/config', withBase({ allowRegistration }, 'one value')),

  // A POST, so the types of `sendJson` don't demand a base here, unlike for PUT and PATCH. If the
  // answer brings a new token, it is stored before the caller's promise resolves, so that the
  // caller's next request can already use it.
  updateSecurity: (changes: AccountChange, base: UpdateMergeBase<AccountChange> = 'one value') =>
    storeNewToken(
      sendJson<SuccessResponse & { token?: string }>('POST', '/auth/change-password', withBase(changes, base)),
    ),
  factoryReset: (confirmText: string, sudoToken: string) =>
    storeNewToken(
      sendJson<SuccessResponse & { token?: string }>('POST', '/auth/factory-reset', { confirmText }, sudoToken),
    ),
  requestSudoToken: (password: string) => sendJson<{ sudoToken: string }>('POST', '/auth/sudo', { password }),
  getTwoFactorStatus: () => getJson<TwoFactorStatus>('/auth/2fa/status'),
  setupTwoFactor: () => sendJson<TwoFactorSetup>('POST', '/auth/2fa/setup'),
  activateTwoFactor: (pending: string, code: string) =>
    sendJson<{ recoveryCodes: string[] }>('POST', '/auth/2fa/activate', { pending, code }),
  disableTwoFactor: (code: string, sudoToken: string) =>
    sendJson<SuccessResponse>('POST', '/auth/2fa/disable', { code }, sudoToken),
  // The `undefined` fills the place of the body. Without it, the sudo token would be taken for the
  // body.
  regenerateRecoveryCodes: (sudoToken: string) =>
    sendJson<{ recoveryCodes: string[] }>('POST', '/auth/2fa/regenerate-recovery-codes', undefined, sudoToken),
  // The list is wrapped in an object, hence `getJson`: `getList` would reject this answer. Nothing
  // checks here that `sessions` is an array.
  listSessions: () => getJson<{ sessions: AuthSession[] }>('/auth/sessions'),
  revokeSession: (id: string) => sendJson<SuccessResponse>('DELETE', route`/auth/sessions/${id}`),
  // true becomes undefined and is left out, giving `/auth/sessions`; false gives
  // `/auth/sessions?keepCurrent=0`. The zero must be a string, since `withQuery` drops the number
  // 0.
  revokeOtherSessions: (keepCurrent = true) =>
    sendJson<SuccessResponse>('DELETE', withQuery('/auth/sessions', { keepCurrent: keepCurrent ? undefined : '0' })),
  // A failure becomes `{ success: false }` instead of a rejection, so callers can finish signing
  // out even if the server can't be reached. The stored token isn't removed here.
  logout: (): Promise<SuccessResponse> =>
    sendJson<SuccessResponse>('POST', '/auth/logout').catch(() => ({ success: false })),

  tokens: {
    list: () => getJson<{ tokens: PersonalAccessToken[]; availableScopes: string[] }>('/tokens'),
    /** The response is the only place where the token's text appears. */
    create: (token: NewAccessToken) => sendJson<{ name: string; token: string }>('POST', '/tokens', token),
    revoke: (id: string) => sendJson<SuccessResponse>('DELETE', route`/tokens/${id}`),
    // `keepEmpty` makes sure that 0 is sent, too: `usage(0)` asks for `?days=0`, `usage()` for
    // `?days=7`.
    usage: (days = 7) => getJson<TokenUsageReport>(withQuery('/tokens/usage', { days: keepEmpty(days) })),
  },
}

/**
 * Passes the answer through unchanged. If the request fails, the rejection reaches the caller and
 * the stored token stays as it was.
 */
async function storeNewToken<T extends { token?: string }>(request: Promise<T>): Promise<T> {
  const answer = await request
  // An answer that is null or has no token, or an empty one, leaves the stored token in place.
  if (answer?.token) {
    try {
      // `setItem` can throw, for example when the storage is full. Uncaught, that would report a
      // change as failed that the server has already made.
      localStorage.setItem(tokenKey, answer.token)
    } catch {
      // The change is saved, but the next request needs a new sign-in.
    }
  }
  return answer
}
