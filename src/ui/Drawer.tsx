/*
 * Shows a modal side panel whose open state belongs to the owner: the close button and Radix just
 * call `onClose`, and the panel leaves once `open` turns false. Title, actions and footer keep
 * their place around a scrolling middle that holds the children. That middle has its own error
 * boundary, so the close button still works when the children fail to render. It also sets
 * `InsideDialog`, which the emoji picker reads to decide whether it must be modal.
 */
import clsx from 'clsx'
import { X } from 'lucide-react'
import { Dialog as Radix } from 'radix-ui'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { ErrorBoundary } from './ErrorBoundary'
import { focusPanel } from './focusField'
import { IconButton } from './IconButton'
import { InsideDialog } from './insideDialog'
import { useLayer } from './layers'
import { useReturnFocus } from './returnFocus'

interface DrawerProps {
  open: boolean
  onClose(): void
  title: string
  /** Buttons before the close button. */
  actions?: ReactNode
  /**
   * Sits below the scrolling part, so it stays visible with long content. It is outside the error
   * boundary of the children: an error thrown here reaches the next boundary further up. A falsy
   * value leaves out the border and padding, too.
   */
  footer?: ReactNode
  /** Sets the width on wide screens. On phones the drawer fills the screen. */
  className?: string
  children: ReactNode
}

/** A panel that slides in from the right. The page behind stays readable. */
export function Drawer({ open, onClose, title, actions, footer, className, children }: DrawerProps) {
  const { t } = useTranslation()
  // The hooks also run while the drawer is closed, so they get `open` to tell whether it is
  // showing.
  const returnFocus = useReturnFocus(open)
  useLayer(open, onClose)
  return (
    <Radix.Root open={open} onOpenChange={onClose}>
      <Radix.Portal>
        <Radix.Overlay className="fixed inset-0 z-dialog animate-fade-in bg-[color-mix(in_srgb,var(--color-backdrop)_34%,transparent)] data-[state=closed]:animate-fade-out" />
        <Radix.Content
          aria-describedby={undefined}
          aria-modal="true"
          onOpenAutoFocus={focusPanel}
          onCloseAutoFocus={returnFocus}
          onInteractOutside={(event) => {
            // Clicks on toasts don't close the drawer.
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
