/*
 * Display parts for the data panels: a result message, two layouts for a titled tool, and a row of
 * figures. They hold no state, so what they show depends on their props alone.
 */
import clsx from 'clsx'
import { CircleAlert, CircleCheck, Info } from 'lucide-react'
import type { ReactNode } from 'react'

export interface Message {
  kind: 'success' | 'error' | 'info'
  text: string
}

/**
 * The keys are the values of `Message.kind`. `Notice` looks its style up here, so a new kind needs
 * an entry too.
 */
const styles = {
  success: { icon: <CircleCheck />, color: 'bg-success-muted text-success' },
  error: { icon: <CircleAlert />, color: 'bg-danger-muted text-danger' },
  info: { icon: <Info />, color: 'bg-accent-muted text-accent-strong' },
} as const

/**
 * Callers can pass their state directly, since null renders nothing. Errors get the role `alert`,
 * which screen readers announce at once; other kinds get `status`, which waits for a pause.
 */
export function Notice({ message }: { message: Message | null }) {
  if (!message) return null
  const { icon, color } = styles[message.kind]
  return (
    <p
      role={message.kind === 'error' ? 'alert' : 'status'}
      className={clsx(
        'flex gap-2 whitespace-pre-line break-words rounded-button px-3 py-2 text-sm [&>svg]:mt-px [&>svg]:size-4 [&>svg]:shrink-0',
        color,
      )}
    >
      {icon}
      <span className="min-w-0 wrap-anywhere">{message.text}</span>
    </p>
  )
}

interface BlockProps {
  icon?: ReactNode
  title: string
  text?: ReactNode
  /** Shown at the right of the title. */
  action?: ReactNode
  children?: ReactNode
}

/** A section of a tab, separated by a line. */
export function Block({ icon, title, text, action, children }: BlockProps) {
  // The first section in its parent drops the line and most of the space above it, so that lines
  // appear just between sections.
  return (
    <section className="flex flex-col gap-3 border-line border-t py-5 first:border-t-0 first:pt-1">
      <header className="flex items-start gap-3">
        <div className="min-w-0 flex-1">
          <h4 className="flex items-center gap-2 font-semibold [&>svg]:size-[15px] [&>svg]:text-tertiary">
            {icon}
            {title}
          </h4>
          {text && <p className="mt-0.5 text-sm text-tertiary">{text}</p>}
        </div>
        {action}
      </header>
      {children}
    </section>
  )
}

/** A tool above the tabs, on one line. */
export function ToolLine({ icon, title, text, children }: BlockProps) {
  return (
    <section className="flex min-h-[42px] flex-wrap items-center gap-x-2.5 gap-y-1.5 border-line border-b py-1.5 [&>svg]:size-[15px] [&>svg]:shrink-0 [&>svg]:text-tertiary">
      {icon}
      <h4 className="font-medium">{title}</h4>
      <p className="min-w-0 flex-1 basis-56 text-sm text-tertiary">{text}</p>
      {children}
    </section>
  )
}

/** Figures side by side, separated by lines. */
export function Figures({ items }: { items: readonly { label: string; value: ReactNode; isWarning?: boolean }[] }) {
  // Labels serve as React keys, so two figures in one list need different labels. Narrow screens
  // get two columns, wider ones a single row with lines between the figures.
  return (
    <dl className="grid grid-cols-2 gap-y-4 sm:flex sm:divide-x sm:divide-line">
      {items.map(({ label, value, isWarning }) => (
        <div key={label} className="min-w-0 px-3.5 first:pl-0 max-sm:px-0 sm:not-last:shrink-0">
          <dt className="text-tertiary text-xs">{label}</dt>
          <dd className={clsx('mt-1 truncate font-semibold text-lg tabular-nums', isWarning && 'text-warning')}>
            {value}
          </dd>
        </div>
      ))}
    </dl>
  )
}
