/*
 * Holds the rules for displaying share links: status, labels, expiry conversion and the clean-up
 * of list answers. The functions keep no state, and values they don't know fall back to a default
 * instead of failing. `listedShareStatus` builds on `getEffectiveShareStatus`, and its result is
 * what `shareStatusBadge` translates. The two expiry converters are counterparts, one filling the
 * date field and the other reading it.
 */
import type {
  ListedShareStatus,
  ManagedNoteShare,
  NoteShare,
  ShareManagementPage,
  SharePermission,
  ShareStats,
  ShareStatus,
} from '@/api/routes/sharing'
import { type TextKey, t } from '@/i18n'
import { isSupportedDay } from '@/lib/dateKeys'
import { formatExpiry } from '@/lib/formatDate'
import { parseServerDate } from '@/lib/serverTime'
import type { BadgeProps } from '@/ui/Badge'
import './texts'

export interface ShareManagementList extends ShareManagementPage {
  stats: ShareStats
}

export const SHARE_MANAGEMENT_PAGE_SIZE = 20
/**
 * Shared constant: copy it before counting, as `normalizeShareManagementList` does.
 */
export const emptyStats: ShareStats = { total: 0, active: 0, disabled: 0, expired: 0, exhausted: 0 }
/** In the order of the menu. */
export const sharePermissions: readonly SharePermission[] = ['view', 'comment', 'edit', 'edit_auth']

const permissionLabels: Record<SharePermission, TextKey> = {
  view: 'shareLinks.viewOnly',
  comment: 'shareLinks.canComment',
  edit: 'shareLinks.guestsCanEdit',
  edit_auth: 'shareLinks.editableAfterSignIn',
}

/**
 * In the order of the status filter.
 */
export const shareStatuses: readonly ListedShareStatus[] = ['active', 'disabled', 'expired', 'exhausted', 'revoked']

const statusBadges: Record<ListedShareStatus, { label: TextKey; tone: NonNullable<BadgeProps['tone']> }> = {
  active: { label: 'shareLinks.active', tone: 'success' },
  disabled: { label: 'shareLinks.disabled', tone: 'plain' },
  expired: { label: 'shareLinks.expired', tone: 'warning' },
  exhausted: { label: 'shareLinks.sessionsUsedUp', tone: 'danger' },
  revoked: { label: 'shareLinks.revoked', tone: 'danger' },
}

export function shareLinkPermissionLabel(permission: SharePermission): string {
  // A permission without an entry is shown as view only, the narrowest one.
  return t(permissionLabels[permission] ?? permissionLabels.view)
}

/** `disabled` takes precedence over `expired`, and that over `exhausted`. */
export function getEffectiveShareStatus(share: Omit<NoteShare, 'id' | 'noteId' | 'shareToken'>): ShareStatus {
  // A status sent by the server wins; the rest is computed only without one.
  if (share.effectiveStatus) return share.effectiveStatus
  if (!share.isActive) return 'disabled'
  const expiry = parseServerDate(share.expiresAt)
  // The moment of expiry itself already counts as expired. A missing date means no expiry.
  if (expiry && expiry.getTime() <= Date.now()) return 'expired'
  const { viewCount = 0, maxViews } = share
  // Reaching the limit is enough: 5 views of 5 are exhausted, 4 of 5 still active. Without a
  // numeric limit a link can't be exhausted.
  return typeof maxViews === 'number' && viewCount >= maxViews ? 'exhausted' : 'active'
}

export const listedShareStatus = (share: NoteShare): ListedShareStatus =>
  share.revokedCreator ? 'revoked' : getEffectiveShareStatus(share)

export function shareStatusBadge(status: ListedShareStatus): { label: string; tone: NonNullable<BadgeProps['tone']> } {
  // A status without an entry gets the badge of an active link.
  const { label, tone } = statusBadges[status] ?? statusBadges.active
  return { label: t(label), tone }
}

export function formatShareLinkExpiry(expiresAt: string | null | undefined): string {
  if (!expiresAt) return t('shareLinks.noLimit')
  // The dash stands for a date that is set but yields no text, as opposed to no limit.
  return formatExpiry(expiresAt) || '—'
}

export function shortenShareToken(token: string): string {
  // A longer token becomes 7 + 1 + 5 = 13 characters, so shortening one of 14 would save almost
  // nothing.
  return token.length <= 14 ? token : `${token.slice(0, 7)}…${token.slice(-5)}`
}

/** Converts to the local time of a `datetime-local` field: `YYYY-MM-DDTHH:mm`. */
export function toShareLinkExpiryInput(expiresAt: string | null | undefined): string {
  const time = parseServerDate(expiresAt)
  if (!time) return ''
  // `toISOString` prints UTC, so the time is first shifted by the offset. In UTC+2 the offset is
  // -120 minutes: 10:00 UTC becomes 12:00, and the cut after 16 characters drops seconds and the
  // "Z".
  return new Date(time.getTime() - time.getTimezoneOffset() * 60_000).toISOString().slice(0, 16)
}

/** false for half-typed years, which browsers report, too. */
export const isShareLinkExpiryReadable = (value: string) => value === '' || isSupportedDay(value.slice(0, 10))

/** Converts the value of a `datetime-local` field to ISO 8601 in UTC. Throws if it can't be read. */
export const fromShareLinkExpiryInput = (value: string) => (value ? new Date(value).toISOString() : null)

/**
 * Accepts a bare array, an object with missing fields, or nothing at all, and returns a complete
 * list. Rows that aren't objects are dropped.
 */
export function normalizeShareManagementList(answer: unknown, page = 1, pageSize = 20): ShareManagementList {
  const partialList = (Array.isArray(answer) ? { items: answer } : (answer ?? {})) as Partial<ShareManagementList>
  const items = (Array.isArray(partialList.items) ? partialList.items : []).filter(
    (row): row is ManagedNoteShare => typeof row === 'object' && row !== null,
  )
  // The spread creates a new object; counting in `emptyStats` itself would add up across calls.
  // These numbers cover only the received rows and are used only if the answer has no `stats`.
  const countedStats = { ...emptyStats, total: items.length }
  for (const row of items) countedStats[getEffectiveShareStatus(row)] += 1
  const numberOr = (value: unknown, fallback: number) => (typeof value === 'number' ? value : fallback)
  return {
    items,
    total: numberOr(partialList.total, items.length),
    page: numberOr(partialList.page, page),
    pageSize: numberOr(partialList.pageSize, pageSize),
    stats: partialList.stats ?? countedStats,
  }
}
