/*
 * Provides the collapsible frame of the planning panels and the state behind it. `useExpanded`
 * decides whether a panel is open and stores that choice; its `isExpanded` and `toggle` fit the
 * props of `PlanningPanel`, which keeps no such state itself. The children are rendered only while
 * the panel is expanded, so collapsing it unmounts them and discards their local state.
 */
import clsx from 'clsx'
import { ChevronDown } from 'lucide-react'
import { type ReactNode, useCallback, useEffect, useId, useState } from 'react'
import { readFlag, writeFlag } from './expanded'

export interface PlanningPanelProps {
  onTaskMutated?(): void
  initiallyExpanded?: boolean
  /** Fills a page, and can't be collapsed. */
  standalone?: boolean
}

/** Whether a panel shows its body; kept for the next time unless it fills a page. */
export function useExpanded(
  key: `sorna-${string}-expanded`,
  { initiallyExpanded, standalone }: PlanningPanelProps,
  first: boolean,
) {
  // The stored flag is read only if neither option already forces the panel open; `first` is
  // passed on as its default.
  const [isExpanded, setExpanded] = useState(() => standalone || initiallyExpanded || readFlag(key, first))
  const toggle = useCallback(() => {
    if (!standalone) setExpanded((is) => !is)
  }, [standalone])
  // Also runs after the first render, so the initial value is stored even without a click. A panel
  // opened through `initiallyExpanded` writes nothing, which leaves the user's stored choice
  // untouched.
  useEffect(() => {
    if (!standalone && !initiallyExpanded) writeFlag(key, isExpanded)
  }, [key, isExpanded, standalone, initiallyExpanded])
  // Repeats the check, because `standalone` may become true after the initial state was computed.
  return { isExpanded: standalone || isExpanded, toggle }
}

interface FrameProps {
  icon: ReactNode
  title: string
  /** Beside the title. */
  detail?: ReactNode
  subtitle?: ReactNode
  actions?: ReactNode
  isExpanded: boolean
  standalone?: boolean
  onToggle(): void
  children: ReactNode
}

/** The common frame of inbox, day and hours. */
export function PlanningPanel(props: FrameProps) {
  // `title` is left out here, as that name is used below for the whole heading element.
  const { icon, detail, subtitle, actions, isExpanded, standalone, onToggle, children } = props
  // Links the button to the body through `aria-controls`, with an id unique to each panel.
  const body = useId()
  const heading = 'flex min-w-0 flex-1 items-center gap-3 text-left'
  const title = (
    <>
      <span aria-hidden className="relative shrink-0 text-tertiary [&>svg]:size-5">
        {icon}
      </span>
      <span className="min-w-0 flex-1">
        <span className="flex flex-wrap items-baseline gap-x-3">
          <span className={clsx('font-semibold', standalone && 'text-xl tracking-tight')}>{props.title}</span>
          {detail}
        </span>
        {subtitle && <span className="block truncate text-tertiary max-md:hidden">{subtitle}</span>}
      </span>
    </>
  )
  return (
    <section className={clsx(standalone ? 'mx-auto w-full max-w-5xl p-4 md:p-6' : 'border-line border-b px-4')}>
      <header className="flex min-h-12 items-center gap-2">
        {standalone ? (
          <div className={heading}>{title}</div>
        ) : (
          <button type="button" aria-expanded={isExpanded} aria-controls={body} className={heading} onClick={onToggle}>
            {title}
            <ChevronDown
              aria-hidden
              className={clsx('size-4 shrink-0 text-faint transition-transform', !isExpanded && '-rotate-90')}
            />
          </button>
        )}
        {actions}
      </header>
      {isExpanded && (
        <div id={body} className={standalone ? 'pt-4' : 'pb-4'}>
          {children}
        </div>
      )}
    </section>
  )
}
