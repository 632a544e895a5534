/*
 * Renders a coloured note with a title, a size badge and any further content, used by both the
 * large Markdown editor and the rich-text viewer.
 */
import clsx from 'clsx'
import type { ReactNode } from 'react'
import { Badge } from '@/ui/Badge'

interface LargeNoteBannerProps {
  tone: 'info' | 'warning'
  title: string
  /**
   * Text that is already formatted, for example by `formatDocumentSize`.
   */
  size: string
  /**
   * Added to the banner's own classes. The large editor uses it to hide the banner in low panes.
   */
  className?: string
  children: ReactNode
}

/** Explains why a large note is shown differently. */
export function LargeNoteBanner({ tone, title, size, className, children }: LargeNoteBannerProps) {
  return (
    <div
      role="note"
      className={clsx(
        'flex-none px-6 py-2 text-secondary text-sm max-md:px-[18px]',
        tone === 'info' ? 'bg-accent-muted' : 'bg-warning-muted',
        className,
      )}
    >
      <p className="flex items-center gap-2">
        <strong className="font-semibold text-primary">{title}</strong>
        <Badge>{size}</Badge>
      </p>
      {children}
    </div>
  )
}
