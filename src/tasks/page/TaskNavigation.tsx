/*
 * Renders the navigation of the task page twice over: as a sidebar for wider screens and as a
 * scrollable strip for phones. CSS classes at the same breakpoint hide one or the other, so both
 * can be mounted together. They draw their entries from the lists in navigation.ts and take the
 * same props. Neither stores the selection: a press calls onTab or onFilter, and the highlight
 * follows from the tab and filter passed back in.
 */
import clsx from 'clsx'
import type { LucideIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import type { TaskFilter, TaskStats } from '@/api/routes/tasks'
import { inboxTab, planTabs, type TaskTab, taskFilters } from './navigation'
import '../texts'

interface TaskNavigationProps {
  tab: TaskTab
  filter: TaskFilter
  /**
   * A selected project takes the highlight away from the filter rows of the sidebar.
   */
  isProjectSelected: boolean
  /** Missing until the tasks are loaded. */
  stats?: TaskStats
  /** The number of habits without a check-in today. */
  openHabits?: number
  /**
   * Called instead of onTab for the filters, which have no tab entry of their own. The caller has
   * to make sure that the tasks tab is shown.
   */
  onFilter(filter: TaskFilter): void
  onTab(tab: TaskTab): void
  /** The projects: a list on desktops, chips at the end of the strip on phones. */
  children?: ReactNode
}

export function TaskNavigation({ children, ...props }: TaskNavigationProps) {
  const { t } = useTranslation()
  // A filter row is active only if the tasks tab is open, its filter is set and no project is
  // selected. Until stats arrive the counts are undefined and Row leaves them out. Overdue turns
  // urgent only above zero: 3 appears in the danger color, 0 in the normal one.
  const { tab, filter, isProjectSelected, stats, openHabits, onFilter, onTab } = props
  return (
    <nav
      aria-label={t('tasks.title')}
      className="flex w-50 shrink-0 flex-col gap-4 overflow-y-auto border-line border-r bg-surface px-2 py-3 max-md:hidden"
    >
      <div className="space-y-0.5">
        <h2 className="px-2 pb-2 font-semibold text-md">{t('tasks.title')}</h2>
        <Row
          icon={inboxTab.icon}
          label={t(inboxTab.labelKey)}
          active={tab === 'inbox'}
          onPress={() => onTab('inbox')}
        />
        {taskFilters.map(({ value, labelKey, icon, count }) => (
          <Row
            key={value}
            icon={icon}
            label={t(labelKey)}
            count={stats?.[count]}
            isUrgent={value === 'overdue' && !!stats?.overdue}
            active={tab === 'tasks' && filter === value && !isProjectSelected}
            onPress={() => onFilter(value)}
          />
        ))}
      </div>
      <div className="space-y-0.5">
        <h3 className="ui-caption px-2 pb-1">{t('tasks.planning')}</h3>
        {planTabs.map(({ value, labelKey, icon }) => (
          <Row
            key={value}
            icon={icon}
            label={t(labelKey)}
            count={value === 'habits' ? openHabits : undefined}
            active={tab === value}
            onPress={() => onTab(value)}
          />
        ))}
      </div>
      {children}
    </nav>
  )
}

interface RowProps {
  icon: LucideIcon
  label: string
  /**
   * Undefined hides the number, whereas 0 is shown.
   */
  count?: number
  isUrgent?: boolean
  active: boolean
  onPress(): void
}

/**
 * One sidebar entry. The active one is also marked with aria-current, so the selection isn't
 * conveyed by color alone.
 */
function Row({ icon: Icon, label, count, isUrgent, active, onPress }: RowProps) {
  return (
    <button
      type="button"
      aria-current={active ? 'page' : undefined}
      onClick={onPress}
      className={clsx('ui-row w-full gap-2.5 px-2', active && 'bg-active font-medium text-accent-strong')}
    >
      <Icon aria-hidden className={clsx('size-[15px] shrink-0', !active && 'text-tertiary')} />
      <span className="min-w-0 flex-1 truncate text-left">{label}</span>
      {count !== undefined && (
        <span className={clsx('text-sm tabular-nums', isUrgent ? 'font-medium text-danger' : 'text-tertiary')}>
          {count}
        </span>
      )}
    </button>
  )
}

/** Navigation on phones: one scrollable row. */
export function TaskStrip({ children, ...props }: TaskNavigationProps) {
  const { t } = useTranslation()
  const { tab, filter, stats, openHabits, onFilter, onTab } = props
  // The border stays in both states and only becomes transparent when active, so a pill doesn't
  // change its size because of the border.
  const pillClass = (isActive: boolean) =>
    clsx(
      'flex h-10 shrink-0 items-center gap-1.5 rounded-full border px-3 text-sm',
      isActive ? 'border-transparent bg-active font-medium text-accent-strong' : 'border-line text-secondary',
    )
  // Tertiary text has too little contrast on the background of the active item.
  const countClass = (isActive: boolean) => clsx('tabular-nums', !isActive && 'text-tertiary')
  // Unlike the sidebar, the strip leaves out the habit count at zero as well as while it is
  // missing. The filter counts do show zero.
  return (
    <nav
      aria-label={t('tasks.title')}
      className="flex shrink-0 items-center gap-1.5 overflow-x-auto px-3 py-2 [scrollbar-width:none] md:hidden"
    >
      <button type="button" onClick={() => onTab('inbox')} className={pillClass(tab === 'inbox')}>
        {t(inboxTab.labelKey)}
      </button>
      {taskFilters.map(({ value, labelKey, count }) => (
        <button
          key={value}
          type="button"
          aria-current={tab === 'tasks' && filter === value ? 'page' : undefined}
          onClick={() => onFilter(value)}
          className={pillClass(tab === 'tasks' && filter === value)}
        >
          {t(labelKey)}
          <span className={countClass(tab === 'tasks' && filter === value)}>{stats?.[count]}</span>
        </button>
      ))}
      {planTabs.map(({ value, labelKey }) => (
        <button key={value} type="button" onClick={() => onTab(value)} className={pillClass(tab === value)}>
          {t(labelKey)}
          {value === 'habits' && !!openHabits && <span className={countClass(tab === value)}>{openHabits}</span>}
        </button>
      ))}
      {children}
    </nav>
  )
}
