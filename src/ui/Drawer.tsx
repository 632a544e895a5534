import clsx from 'clsx'
import { X } from 'lucide-react'
import { Dialog as Radix } from 'radix-ui'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { ErrorBoundary } from './ErrorBoundary'
import { IconButton } from './IconButton'
import { InsideDialog } from './insideDialog'
import { useLayer } from './layers'
import { useReturnFocus } from './returnFocus'

interface DrawerProps {
  open: boolean
  onClose(): void
  title: string
  /** More buttons, before the one that closes. */
  actions?: ReactNode
  footer?: ReactNode
  /** Its width on wide screens; phones give all of theirs. */
  className?: string
  children: ReactNode
}

/** Slides in from the right, over a veil that lets the page behind be read. */
export function Drawer({ open, onClose, title, actions, footer, className, children }: DrawerProps) {
  const { t } = useTranslation()
  const returnFocus = useReturnFocus(open)
  useLayer(open, onClose)
  return (
    <Radix.Root open={open} onOpenChange={onClose}>
      <Radix.Portal>
        <Radix.Overlay className="fixed inset-0 z-dialog animate-fade-in bg-[color-mix(in_srgb,var(--color-backdrop)_34%,transparent)] data-[state=closed]:animate-fade-out" />
        <Radix.Content
          aria-describedby={undefined}
          aria-modal="true"
          onCloseAutoFocus={returnFocus}
          onInteractOutside={(event) => {
            // A message may be dismissed while the drawer stays.
            if (event.target instanceof Element && event.target.closest('[data-toasts]')) event.preventDefault()
          }}
          className={clsx(
            'fixed inset-y-0 right-0 z-dialog flex w-full animate-slide-in-right flex-col bg-elevated shadow-floating transition-[width] duration-200 data-[state=closed]:animate-fade-out',
            className,
          )}
        >
          <header className="flex h-11 shrink-0 items-center gap-1 pr-2.5 pl-5 max-md:box-content max-md:pt-[calc(var(--safe-area-top,0px)+4px)]">
            <Radix.Title className="min-w-0 flex-1 truncate font-semibold text-md tracking-tight">{title}</Radix.Title>
            {actions}
            <IconButton label={t('common.close')} title="" size="md" onClick={onClose}>
              <X />
            </IconButton>
          </header>
          <InsideDialog value={true}>
            <div className="min-h-0 flex-1 overflow-y-auto overscroll-contain px-5 pb-5">
              <ErrorBoundary>{children}</ErrorBoundary>
            </div>
          </InsideDialog>
          {footer && (
            <footer className="flex shrink-0 gap-2 border-line border-t px-5 pt-3 pb-[calc(var(--safe-area-bottom,0px)+12px)]">
              {footer}
            </footer>
          )}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  )
}
