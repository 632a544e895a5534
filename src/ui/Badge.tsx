/*
 * Renders a `span` whose colors are looked up by tone in a table of class names.
 */
import clsx from 'clsx'
import type { ComponentProps } from 'react'

const tones = {
  plain: 'border-line text-tertiary',
  accent: 'border-transparent bg-accent-muted text-accent-strong',
  success: 'border-transparent bg-success-muted text-success',
  warning: 'border-transparent bg-warning-muted text-warning',
  danger: 'border-transparent bg-danger-muted text-danger',
  purple: 'border-transparent bg-purple-muted text-purple',
}

/**
 * The tones are the keys of the table, so a new entry there extends this type too.
 */
export interface BadgeProps extends ComponentProps<'span'> {
  tone?: keyof typeof tones
}

/** A short label beside a title: a format, a state, a count. */
export function Badge({ tone = 'plain', className, ...rest }: BadgeProps) {
  // `className` is taken out of `rest` and joined last: it adds to the classes of the badge
  // instead of replacing them.
  return (
    <span
      {...rest}
      className={clsx(
        'inline-flex h-[15px] shrink-0 items-center rounded-[4px] border px-1 font-semibold text-[10px] leading-none tracking-wide',
        tones[tone],
        className,
      )}
    />
  )
}
