import type {
  ManagedNoteShare,
  NoteShare,
  ShareManagementPage,
  SharePermission,
  ShareStats,
  ShareStatus,
} from '@/api/routes/sharing'
import { inlineText } from '@/i18n/inlineTexts'
import { formatExpiry } from '@/lib/formatDate'
import { parseServerDate } from '@/lib/serverTime'
import type { BadgeProps } from '@/ui/Badge'

export const SHARE_MANAGEMENT_PAGE_SIZE = 20

export interface ShareManagementList extends ShareManagementPage {
  stats: ShareStats
}

export const noShares: ShareStats = { total: 0, active: 0, disabled: 0, expired: 0, exhausted: 0 }

/** In the order in which they are offered. */
export const sharePermissions: readonly SharePermission[] = ['view', 'comment', 'edit', 'edit_auth']

const permissionLabels: Record<SharePermission, readonly [string, string]> = {
  view: ['仅查看', 'View only'],
  comment: ['可评论', 'Can comment'],
  edit: ['访客可编辑', 'Guests can edit'],
  edit_auth: ['登录后可编辑', 'Editable after sign-in'],
}

export function shareLinkPermissionLabel(permission: SharePermission): string {
  return inlineText(permissionLabels[permission] ?? permissionLabels.view)
}

/** Switched off counts before the dates, and the expiry before the cap. */
export function getEffectiveShareStatus(share: Omit<NoteShare, 'id' | 'noteId' | 'shareToken'>): ShareStatus {
  if (share.effectiveStatus) return share.effectiveStatus
  if (!share.isActive) return 'disabled'
  const expiry = parseServerDate(share.expiresAt)
  if (expiry && expiry.getTime() <= Date.now()) return 'expired'
  const { viewCount = 0, maxViews } = share
  return typeof maxViews === 'number' && viewCount >= maxViews ? 'exhausted' : 'active'
}

export const shareStatuses: readonly ShareStatus[] = ['active', 'disabled', 'expired', 'exhausted']

const badges: Record<ShareStatus, { label: readonly [string, string]; tone: NonNullable<BadgeProps['tone']> }> = {
  active: { label: ['正常', 'Active'], tone: 'success' },
  disabled: { label: ['已停用', 'Disabled'], tone: 'plain' },
  expired: { label: ['已过期', 'Expired'], tone: 'warning' },
  exhausted: { label: ['次数耗尽', 'Sessions used up'], tone: 'danger' },
}

export function shareStatusBadge(status: ShareStatus): { label: string; tone: NonNullable<BadgeProps['tone']> } {
  const { label, tone } = badges[status] ?? badges.active
  return { label: inlineText(label), tone }
}

export function formatShareLinkExpiry(expiresAt: string | null | undefined): string {
  if (!expiresAt) return inlineText(['无限制', 'No limit'])
  return formatExpiry(expiresAt) || '—'
}

export function shortenShareToken(token: string): string {
  return token.length <= 14 ? token : `${token.slice(0, 7)}…${token.slice(-5)}`
}

/** For a field of local date and time, `YYYY-MM-DDTHH:mm`. */
export function toShareLinkExpiryInput(expiresAt: string | null | undefined): string {
  const time = parseServerDate(expiresAt)
  if (!time) return ''
  return new Date(time.getTime() - time.getTimezoneOffset() * 60_000).toISOString().slice(0, 16)
}

/** And back: the zone of this device is meant. */
export function fromShareLinkExpiryInput(value: string): string | null {
  const time = value ? new Date(value) : null
  return time && !Number.isNaN(time.getTime()) ? time.toISOString() : null
}

export function normalizeShareManagementList(answer: unknown, page = 1, pageSize = 20): ShareManagementList {
  const given = (Array.isArray(answer) ? { items: answer } : (answer ?? {})) as Partial<ShareManagementList>
  const items = (Array.isArray(given.items) ? given.items : []).filter(
    (row): row is ManagedNoteShare => typeof row === 'object' && row !== null,
  )
  const counted = { ...noShares, total: items.length }
  for (const row of items) counted[getEffectiveShareStatus(row)] += 1
  const number = (value: unknown, fallback: number) => (typeof value === 'number' ? value : fallback)
  return {
    items,
    total: number(given.total, items.length),
    page: number(given.page, page),
    pageSize: number(given.pageSize, pageSize),
    stats: given.stats ?? counted,
  }
}
