/*
 * Shows the current notice of the editor session as a pill at the bottom of the window. A notice
 * that asks for confirmation has an action and a close button, both of which go through
 * `closeNotice`; the other types have no controls here.
 */
import clsx from 'clsx'
import { CircleAlert, CircleCheck, Info, LoaderCircle, X } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { useObservableValue } from '@/lib/observableValue'
import { isTouchDevice } from '@/platform/isTouchDevice'
import { Button } from '@/ui/Button'
import { IconButton } from '@/ui/IconButton'
import { useRichTextEditor } from './editorContext'

/**
 * The keys are the notice types. A type without an entry would fail when its style is taken apart
 * below.
 */
const noticeStyles = {
  converting: { Icon: LoaderCircle, tone: 'text-accent-strong', icon: 'animate-spin' },
  success: { Icon: CircleCheck, tone: 'text-success', icon: '' },
  error: { Icon: CircleAlert, tone: 'text-danger', icon: '' },
  confirm: { Icon: Info, tone: 'text-accent-strong', icon: '' },
} as const

export function EditorNoticePill() {
  const { t } = useTranslation()
  const { editor, session } = useRichTextEditor()
  const { notices } = session
  const notice = useObservableValue(notices.current)
  if (!notice) return null
  const { Icon, tone, icon } = noticeStyles[notice.type]
  const closeNotice = (action?: () => void) => {
    // Cleared before the action runs, so that a notice set by the action itself isn't wiped.
    notices.clear()
    action?.()
    // Returns the keyboard to the text after the click. On touch devices, focusing the text would
    // bring up the on-screen keyboard.
    if (!isTouchDevice()) editor.view.focus()
  }
  return (
    <div role="status" className="pointer-events-none fixed inset-x-4 bottom-6 z-popover flex justify-center">
      <div className="ui-panel pointer-events-auto flex max-w-full animate-rise-in items-center gap-2.5 px-3.5 py-2">
        <Icon aria-hidden className={clsx('size-4 shrink-0', tone, icon)} />
        <span className="min-w-0">{notice.message}</span>
        {notice.type === 'confirm' && (
          <>
            <Button size="sm" onClick={() => closeNotice(notice.onAction)}>
              {notice.actionLabel}
            </Button>
            <IconButton label={t('common.close')} onClick={() => closeNotice()}>
              <X />
            </IconButton>
          </>
        )}
      </div>
    </div>
  )
}
