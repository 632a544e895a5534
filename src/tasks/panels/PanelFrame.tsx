import clsx from 'clsx'
import { ChevronDown } from 'lucide-react'
import { type ReactNode, useCallback, useEffect, useId, useState } from 'react'
import { PageHeader } from '@/shell/PageHeader'
import type { TaskList } from '../page/useTaskList'
import { readFlag, writeFlag } from './storedFlag'

export interface PlanningPanelProps {
  initiallyExpanded?: boolean
  /** Shown as a full page that can't be collapsed. */
  standalone?: boolean
}

export interface TaskListPanelProps extends PlanningPanelProps {
  list: TaskList
  /** Returns the server id of a task created offline, or `id` itself if there is none yet. */
  toServerId(id: string): string
}

/** Whether a panel is expanded; stored unless it is shown as a full page. */
export function useExpanded(
  key: `sorna-${string}-expanded`,
  { initiallyExpanded, standalone }: PlanningPanelProps,
  defaultExpanded: boolean,
) {
  const [isExpanded, setExpanded] = useState(() => standalone || initiallyExpanded || readFlag(key, defaultExpanded))
  const toggle = useCallback(() => {
    if (!standalone) setExpanded((before) => !before)
  }, [standalone])

  useEffect(() => {
    if (!standalone && !initiallyExpanded) writeFlag(key, isExpanded)
  }, [key, isExpanded, standalone, initiallyExpanded])

  return { isExpanded: standalone || isExpanded, toggle }
}

interface FrameProps {
  icon: ReactNode
  title: string
  /** Shown next to the title. */
  detail?: ReactNode
  subtitle?: ReactNode
  actions?: ReactNode
  isExpanded: boolean
  standalone?: boolean
  onToggle(): void
  children: ReactNode
}

/** The common layout of inbox, day plan and time planner: header, subtitle and content. */
export function PanelFrame({
  icon,
  title,
  detail,
  subtitle,
  actions,
  isExpanded,
  standalone,
  onToggle,
  children,
}: FrameProps) {
  const bodyId = useId()
  const iconElement = (
    <span aria-hidden className="relative mr-1.5 shrink-0 text-tertiary [&>svg]:size-[18px]">
      {icon}
    </span>
  )
  return (
    <section className={clsx('@container flex flex-col', standalone ? 'min-h-full' : 'border-line border-b')}>
      {standalone ? (
        <PageHeader isSubheader start={iconElement} title={title} detail={detail}>
          {actions}
        </PageHeader>
      ) : (
        <header className="flex h-13 shrink-0 items-center gap-2 px-4 md:pl-6">
          <button
            type="button"
            aria-expanded={isExpanded}
            aria-controls={bodyId}
            onClick={onToggle}
            className="flex min-w-0 flex-1 items-center gap-1 text-left"
          >
            {iconElement}
            <span className="shrink-0 font-semibold">{title}</span>
            {detail && <span className="ml-1.5 min-w-0 flex-1 truncate text-secondary">{detail}</span>}
            <ChevronDown
              className={clsx('size-4 shrink-0 text-faint transition-transform', !isExpanded && '-rotate-90')}
            />
          </button>
          {actions}
        </header>
      )}
      {isExpanded && (
        <div id={bodyId} className="flex flex-1 flex-col">
          {subtitle && <p className="-mt-1.5 px-6 pb-4 text-tertiary max-md:hidden">{subtitle}</p>}
          {children}
        </div>
      )}
    </section>
  )
}
