/*
 * Shows avatars for the users in a note, with a counter for those that do not fit. The list is
 * first reduced to one entry per user, then cut to `maxVisible`, so the counter and the tooltip
 * count people rather than windows. The order of the given list decides who is visible.
 */
import clsx from 'clsx'
import { Users } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import type { PresenceUser } from '@/api/realtime'
import '../texts'

interface PresenceAvatarsProps {
  users: readonly PresenceUser[]
  isConnected: boolean
  maxVisible?: number
}

/** Who else has the note open. */
export function PresenceAvatars({ users, isConnected, maxVisible = 3 }: PresenceAvatarsProps) {
  const { t } = useTranslation()
  const people = deduplicateUsers(users)
  if (people.length === 0) {
    // An empty list means "nobody else" only while connected; otherwise a hint says that presence
    // is unavailable.
    if (isConnected) return null
    return (
      <span title={t('presence.offlineHint')} className="flex items-center gap-1.5 text-quaternary text-xs">
        <i aria-hidden className="size-1.5 rounded-full bg-current text-faint" />
        <span className="max-md:sr-only">{t('presence.offline')}</span>
      </span>
    )
  }
  // Negative if there is room left, hence the check for more than 0 below. With 5 people and 3
  // places, it shows "+2".
  const hidden = people.length - maxVisible
  const formatCount = (key: 'more' | 'viewing', number: number) => t(`presence.${key}`, { n: number })
  return (
    <span title={formatCount('viewing', people.length)} className="flex items-center gap-1.5">
      <Users className="size-3.5 text-tertiary" />
      <span className="flex gap-1">
        {people.slice(0, maxVisible).map((user) => (
          <PresenceAvatar key={user.connectionId || user.userId} user={user} />
        ))}
        {hidden > 0 && (
          <span
            title={formatCount('more', hidden)}
            className="grid size-6 place-items-center rounded-full bg-active font-semibold text-[10px] text-secondary"
          >
            +{hidden}
          </span>
        )}
      </span>
    </span>
  )
}

/**
 * Shows up to two characters of the name, or "?" if it is empty. Spreading the name splits it by
 * code points, so an emoji is not cut in half.
 */
function PresenceAvatar({ user, size = 24 }: { user: PresenceUser; size?: number }) {
  const { t } = useTranslation()
  const { userId, username, editing } = user
  // The typing state is part of the label, because the colored outline and dot say nothing to a
  // screen reader.
  const label = editing ? `${username}${t('presence.editing')}` : username
  return (
    <span
      role="img"
      aria-label={label}
      title={label}
      style={{ width: size, height: size, background: `hsl(${presenceAvatarHue(userId || username)}, 55%, 50%)` }}
      className={clsx(
        'relative grid shrink-0 place-items-center rounded-full font-semibold text-[10px] text-white leading-none',
        editing && 'outline-2 outline-warning outline-offset-1',
      )}
    >
      {[...username].slice(0, 2).join('').toUpperCase() || '?'}
      {editing && (
        <i aria-hidden className="absolute -right-0.5 -bottom-0.5 size-2 rounded-full border border-bg bg-warning" />
      )}
    </span>
  )
}

/** Keeps one entry for each user, preferring a window in which they are typing. */
function deduplicateUsers(users: readonly PresenceUser[]): PresenceUser[] {
  const people = new Map<string, PresenceUser>()
  for (const user of users) {
    const existing = people.get(user.userId)
    // Replacing an entry of a `Map` keeps its position, so a user stays where they first appeared.
    if (!existing || (user.editing && !existing.editing)) people.set(user.userId, user)
  }
  return [...people.values()]
}

/**
 * Gives the same name the same color everywhere. `| 0` keeps the hash within 32 bits, and
 * `Math.abs` is needed because it may turn negative. "ab" gives 97 * 31 + 98 = 3105, so hue 225.
 */
function presenceAvatarHue(name: string): number {
  let hash = 0
  for (let index = 0; index < name.length; index += 1) hash = (Math.imul(hash, 31) + name.charCodeAt(index)) | 0
  return Math.abs(hash) % 360
}
