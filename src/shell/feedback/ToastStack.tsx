/*
 * Draws the current toasts in a portal on the body, so no page container clips them. The list
 * comes from the toast store by subscription, and the buttons change it through `toast.dismiss`,
 * never through the local state. The stack itself lets clicks through to the page, while each
 * toast accepts them. It also turns the event for code that couldn't be loaded into an error
 * toast.
 */
import clsx from 'clsx'
import { CircleAlert, CircleCheck, Info, TriangleAlert, X } from 'lucide-react'
import { useEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { t } from '@/i18n'
import { on } from '@/lib/events'
import { IconButton } from '@/ui/IconButton'
import { subscribeToasts, type Toast, toast } from './toasts'

/**
 * Looked up by the toast's `type`, so a new type needs an entry here.
 */
const styles = {
  success: { Icon: CircleCheck, icon: 'text-success', border: 'border-success/30' },
  error: { Icon: CircleAlert, icon: 'text-danger', border: 'border-danger/30' },
  info: { Icon: Info, icon: 'text-accent', border: 'border-accent/30' },
  warning: { Icon: TriangleAlert, icon: 'text-warning', border: 'border-warning/30' },
}

/** Shows the toasts. Mount it once in each page tree. */
export function ToastStack() {
  const [toasts, setToasts] = useState<readonly Toast[]>([])
  // The listener is called at once on subscribing, so toasts from before the mount appear too.
  useEffect(() => subscribeToasts(setToasts), [])
  // Translated when the event arrives, so the text follows the language in use then.
  useEffect(() => on('sorna:code-missing', () => toast.error(t('app.screenNotLoaded.text'))), [])

  return createPortal(
    <div
      role="status"
      aria-live="polite"
      className="pointer-events-none fixed inset-x-4 top-[calc(16px+var(--safe-area-top,0px))] z-toast flex flex-col items-center gap-2"
    >
      {toasts.map(({ id, type, message, action }) => {
        const { Icon, icon, border } = styles[type]
        return (
          <div
            key={id}
            // Dialogs ignore clicks on toasts. Not set on the stack, since the click may have removed the toast there.
            data-toasts
            className={clsx(
              'ui-panel pointer-events-auto flex max-w-[480px] animate-drop-in items-start gap-2.5 py-2 pr-2 pl-3',
              border,
            )}
          >
            <Icon aria-hidden className={clsx('mt-0.5 size-4', icon)} />
            <span className="min-w-0 whitespace-pre-line break-words py-px">{message}</span>
            {action && (
              <button
                type="button"
                onClick={() => {
                  // Dismissed first, so the toast is gone even if the action throws, and a toast
                  // that the action shows isn't affected.
                  toast.dismiss(id)
                  action.run()
                }}
                className="shrink-0 rounded-button px-1.5 py-px font-medium text-accent-strong hover:bg-hover"
              >
                {action.label}
              </button>
            )}
            <IconButton label="dismiss" title="" onClick={() => toast.dismiss(id)} className="-my-0.5 size-6">
              <X className="size-3.5" />
            </IconButton>
          </div>
        )
      })}
    </div>,
    document.body,
  )
}
