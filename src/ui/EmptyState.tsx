/*
 * Renders a centered message with optional icon, details and buttons. With `failed` it becomes an
 * alert and, if no description is given, explains that the server is away while it is offline.
 */
import clsx from 'clsx'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { useObservableValue } from '@/lib/observableValue'
import { isServerOffline } from '@/lib/serverOffline'

interface EmptyStateProps {
  icon?: ReactNode
  title: ReactNode
  description?: ReactNode
  action?: ReactNode
  /** Shows an error instead: red, and announced by screen readers. */
  failed?: boolean
  className?: string
}

export function EmptyState({ icon, title, description, action, failed = false, className }: EmptyStateProps) {
  const { t } = useTranslation()
  const isOffline = useObservableValue(isServerOffline)
  // A given description wins over the offline text. `??` lets an empty string through, too, which
  // then shows no details at all. Without a description, the result is falsy unless both `failed`
  // and `isOffline` hold, and the paragraph is left out.
  const details = description ?? (failed && isOffline && t('api.serverAway'))
  return (
    <div
      role={failed ? 'alert' : undefined}
      className={clsx('flex flex-col items-center justify-center gap-1 px-6 py-10 text-center', className)}
    >
      {icon && (
        <span className={clsx('mb-2 [&_svg]:size-7 [&_svg]:stroke-[1.4]', failed ? 'text-danger' : 'text-faint')}>
          {icon}
        </span>
      )}
      <p className="font-medium text-secondary">{title}</p>
      {details && <p className="max-w-72 text-sm text-tertiary">{details}</p>}
      {action && <div className="mt-3 flex flex-wrap justify-center gap-2">{action}</div>}
    </div>
  )
}
