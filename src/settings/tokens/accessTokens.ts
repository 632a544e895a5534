/*
 * Holds the rules for access tokens that the settings views share: texts for scopes and dates, the
 * state of a token, and starting values for forms and notebook grants. The functions keep no state
 * of their own, though texts depend on the language and token states on the clock.
 */
import type {
  NewAccessToken,
  PersonalAccessToken,
  TokenNotebookOption,
  TokenNotebookResource,
} from '@/api/routes/accounts'
import { hasText, t } from '@/i18n'
import { formatDayAndTime } from '@/lib/formatDate'
import { parseServerDate } from '@/lib/serverTime'
import './texts'

export interface AccessTokenForm extends NewAccessToken {
  notebookResources: TokenNotebookResource[]
}

export const lifetimesInDays = [30, 90, 180, 365] as const

/** Unknown scopes are shown as they are. */
export function tokenScopeLabel(scope: string): string {
  const key = `accessTokens.${scope}`
  return hasText(key) ? t(key) : scope
}

export function formatTokenExpiry(value: string | null | undefined): string {
  if (!value) return t('accessTokens.never')
  return formatDayAndTime(value) || '—'
}

export function getTokenState({ revokedAt, expiresAt }: PersonalAccessToken): 'active' | 'expired' | 'revoked' {
  // Comes first, so a token that is both revoked and past its end counts as revoked. A token
  // without a readable end date never expires here.
  if (revokedAt) return 'revoked'
  const end = parseServerDate(expiresAt)
  return end && end.getTime() < Date.now() ? 'expired' : 'active'
}

export function createTokenForm(availableScopes: readonly string[]): AccessTokenForm {
  // Preselects reading only, and drops a scope that the server doesn't offer.
  return {
    name: '',
    scopes: ['notes:read', 'notebooks:read'].filter((scope) => availableScopes.includes(scope)),
    expiresInDays: 90,
    resourceMode: 'restricted',
    notebookResources: [],
  }
}

/** The default for a newly selected notebook: everything that the user may grant. */
export function createNotebookGrant({ id, name, canWrite }: TokenNotebookOption): TokenNotebookResource {
  return {
    notebookId: id,
    notebookName: name,
    permission: canWrite ? 'write' : 'read',
    includeDescendants: false,
  }
}
