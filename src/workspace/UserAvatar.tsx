/*
 * Shows a user's picture, or the first letter of the name on a coloured circle if there is none.
 */
import clsx from 'clsx'

interface UserAvatarProps {
  name: string
  avatarUrl?: string | null
  className?: string
}

/** Hidden from screen readers, since the name is always beside it. */
export function UserAvatar({ name, avatarUrl, className = 'size-7' }: UserAvatarProps) {
  if (avatarUrl) return <img src={avatarUrl} alt="" className={clsx('shrink-0 rounded-full object-cover', className)} />
  // Spreading splits by code point, so a leading emoji isn't cut in half. An empty name leaves the
  // circle blank.
  return (
    <span
      aria-hidden
      className={clsx(
        'grid shrink-0 place-items-center rounded-full bg-accent-muted font-semibold text-accent-strong text-xs',
        className,
      )}
    >
      {[...name][0]?.toLocaleUpperCase()}
    </span>
  )
}
