import clsx from 'clsx'
import { X } from 'lucide-react'
import { Dialog as Radix } from 'radix-ui'
import type { ComponentProps, KeyboardEvent, ReactNode, RefObject } from 'react'
import { useTranslation } from 'react-i18next'
import { isTouchDevice } from '@/platform/isTouchDevice'
import { ErrorBoundary } from '../ErrorBoundary'
import { findTextField, focusField } from '../focusField'
import { IconButton } from '../IconButton'
import { InsideDialog } from '../insideDialog'
import { useLayer } from '../layers'
import { useReturnFocus } from '../returnFocus'

const widths = { sm: 'md:max-w-sm', md: 'md:max-w-lg', lg: 'md:max-w-3xl', xl: 'md:max-w-5xl' }

export interface DialogProps extends Omit<ComponentProps<'div'>, 'title'> {
  open: boolean
  /** Called with false by the close button, Escape and clicks outside. */
  onOpenChange(open: boolean): void
  title: ReactNode
  /** Hides the title except for screen readers, for dialogs with their own header. */
  isTitleHidden?: boolean
  description?: ReactNode
  icon?: ReactNode
  /** Width: sm 384, md 512, lg 768, xl 1024 px. On phones, sm and md are bottom sheets, lg and xl fill the screen. */
  size?: keyof typeof widths
  /** Buttons: cancel first, the main action last. */
  footer?: ReactNode
  /** false while closing would lose something. Then only the caller's own buttons can close the dialog. */
  dismissible?: boolean
  /** Name of the close button, for dialogs in which closing is a choice, such as "Not now". */
  closeLabel?: string
  headerEnd?: ReactNode
  /** By default the first text field of a small dialog, or else the dialog itself. The text of a field is selected. */
  initialFocus?: RefObject<HTMLElement | null>
}

export function Dialog({
  open,
  onOpenChange,
  title,
  isTitleHidden = false,
  description,
  icon,
  size = 'md',
  footer,
  dismissible = true,
  closeLabel,
  headerEnd,
  initialFocus,
  className,
  children,
  ...rest
}: DialogProps) {
  const { t } = useTranslation()
  const returnFocus = useReturnFocus(open)
  const handleOpenChange = (next: boolean) => (next || dismissible) && onOpenChange(next)
  useLayer(open, () => handleOpenChange(false))
  const fillsPhone = size === 'lg' || size === 'xl'
  return (
    <Radix.Root open={open} onOpenChange={handleOpenChange}>
      <Radix.Portal>
        <Radix.Overlay
          // The click that closes the dialog must not take the focus from the text again.
          onMouseDown={(event) => event.target === event.currentTarget && event.preventDefault()}
          className="ui-backdrop fixed inset-0 z-dialog flex animate-fade-in items-end justify-center bg-backdrop data-[state=closed]:animate-fade-out md:items-center md:p-6"
        >
          <Radix.Content
            onKeyDown={ignoreHeldEnter}
            {...rest}
            {...(description ? {} : { 'aria-describedby': undefined })}
            aria-modal="true"
            onOpenAutoFocus={(event) => {
              event.preventDefault()
              const dialog = event.currentTarget as HTMLElement
              // Large dialogs are read first. On touch devices, the keyboard would cover even a small one.
              const field = fillsPhone || isTouchDevice() ? null : findTextField(dialog)
              focusField(initialFocus?.current ?? field ?? dialog)
            }}
            onCloseAutoFocus={returnFocus}
            onInteractOutside={(event) => {
              // Clicks on toasts don't close the dialog.
              if (event.target instanceof Element && event.target.closest('[data-toasts]')) event.preventDefault()
            }}
            className={clsx(
              'ui-panel relative flex w-full animate-rise-in flex-col overflow-hidden data-[state=closed]:animate-sink-out',
              // A second tap during the closing animation would submit again.
              'data-[state=closed]:pointer-events-none!',
              'max-md:border-x-0 max-md:border-b-0 max-md:pb-(--safe-area-bottom,0px)',
              fillsPhone
                ? 'max-md:h-full max-md:rounded-none max-md:border-t-0 max-md:pt-(--safe-area-top,0px)'
                : 'max-md:max-h-[88%] max-md:rounded-b-none max-md:rounded-t-2xl',
              'md:max-h-full',
              widths[size],
              className,
            )}
          >
            {isTitleHidden ? (
              <Radix.Title className="sr-only">{title}</Radix.Title>
            ) : (
              <header className="flex shrink-0 items-start gap-2.5 pt-4 pr-3 pb-3 pl-5">
                {icon && <span className="mt-0.5 text-tertiary [&_svg]:size-[18px]">{icon}</span>}
                <div className="min-w-0 flex-1 pt-0.5">
                  <Radix.Title className="text-lg font-semibold tracking-tight">{title}</Radix.Title>
                  {description && <Radix.Description className="mt-1 text-tertiary">{description}</Radix.Description>}
                </div>
                {headerEnd}
                {dismissible && (
                  <Radix.Close asChild>
                    <IconButton label={closeLabel ?? t('common.close')} title="" size="md" className="-mt-1">
                      <X />
                    </IconButton>
                  </Radix.Close>
                )}
              </header>
            )}
            <InsideDialog value={true}>
              <ErrorBoundary>{isTitleHidden ? children : <DialogBody>{children}</DialogBody>}</ErrorBoundary>
            </InsideDialog>
            {footer && (
              <footer className="flex shrink-0 flex-wrap items-center justify-end gap-2 border-line border-t px-5 py-3">
                {footer}
              </footer>
            )}
          </Radix.Content>
        </Radix.Overlay>
      </Radix.Portal>
    </Radix.Root>
  )
}

/** A held Enter would submit a form repeatedly, or submit the form that it has just opened. */
function ignoreHeldEnter(event: KeyboardEvent): void {
  const isOnControl = event.target instanceof Element && event.target.matches('button, input')
  if (event.repeat && event.key === 'Enter' && isOnControl) event.preventDefault()
}

function DialogBody({ children }: { children: ReactNode }) {
  return <div className="min-h-0 flex-1 overflow-y-auto overflow-x-hidden overscroll-contain px-5 pb-5">{children}</div>
}
