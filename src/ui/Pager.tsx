/*
 * Renders a footer with buttons for the previous and next page around a text from the caller. It
 * keeps no page of its own: a click only reports the wanted number, and the parent passes the new
 * `page` back.
 */
import { ChevronLeft, ChevronRight } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from './Button'
import './texts'

interface PagerProps {
  /**
   * Counted from 1, as the previous button is disabled there. With a `pageCount` of 0 both buttons
   * are disabled.
   */
  page: number
  pageCount: number
  text: string
  /** The next page is loading. */
  busy?: boolean
  onChange(page: number): void
  /** Shown at the end. */
  children?: ReactNode
}

export function Pager({ page, pageCount, text, busy = false, onChange, children }: PagerProps) {
  const { t } = useTranslation()
  // `as const` keeps the literal types that the button's props need.
  const buttonProps = { size: 'sm', variant: 'ghost', className: 'max-md:h-10' } as const
  return (
    <footer className="flex min-h-11 shrink-0 items-center gap-1.5 border-line border-t px-4 text-sm text-tertiary tabular-nums max-md:pb-(--safe-area-bottom,0px)">
      <Button {...buttonProps} icon={<ChevronLeft />} disabled={page <= 1 || busy} onClick={() => onChange(page - 1)}>
        {t('pager.previous')}
      </Button>
      <span className="max-md:flex-1 max-md:text-center">{text}</span>
      <Button {...buttonProps} disabled={page >= pageCount || busy} onClick={() => onChange(page + 1)}>
        {t('pager.next')}
        <ChevronRight />
      </Button>
      <span className="flex-1 max-md:hidden" />
      {children}
    </footer>
  )
}
