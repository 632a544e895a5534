/*
 * Renders the controls of a task filter: labels, due range, project, keyword, priorities and
 * statuses. It keeps no state of its own. Each control reads its value from the filter prop and
 * reports a partial change through onChange, and the new choice becomes visible once the parent
 * passes the changed filter back. The controls with several choices compute their new list with
 * toggleValue.
 */
import clsx from 'clsx'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import type { DueRange, TaskLabel, TaskSmartFilter } from '@/api/routes/taskLabels'
import type { TaskProject } from '@/api/routes/tasks'
import { Button } from '@/ui/Button'
import { Input } from '@/ui/Input'
import { Select } from '@/ui/Select'
import { taskPriorities } from '../rows/statusAndPriority'
import { LabelChip } from './LabelDialogs'
import '../texts'

interface FilterPanelProps {
  filter: TaskSmartFilter
  labels: readonly TaskLabel[]
  projects: readonly TaskProject[]
  /**
   * Receives just the changed fields, to be merged into the current filter. Choosing "any project"
   * sends projectId as an explicit undefined, so the merge must let undefined overwrite the old
   * value; skipping undefined fields would keep the previous project.
   */
  onChange(change: Partial<TaskSmartFilter>): void
  /** Missing for users with read-only access. */
  onManageLabels?(): void
  /** Controls that don't fit into the bar on phones. */
  children?: ReactNode
}

/**
 * The order here is the order in the menu. Each value is also the end of a translation key under
 * tasks.smart.range, so a new range needs a text as well.
 */
const dueRanges: readonly DueRange[] = ['all', 'pending', 'today', 'week', 'overdue', 'completed']
/**
 * Declared as const so that the values keep their literal types, which the filter's statuses and
 * the translation keys under tasks.smart.state are built from.
 */
const statuses = ['todo', 'doing', 'blocked', 'done'] as const

export function FilterPanel({ filter, labels, projects, onChange, onManageLabels, children }: FilterPanelProps) {
  const { t } = useTranslation()
  const { labelIds, priorities, projectId } = filter
  // The project has three cases: undefined for any project, null for tasks without one, and
  // otherwise an id. The menu works with strings, so the first two become "any" and "none", and
  // onValueChange below turns them back. Testing for undefined first is essential, because ??
  // alone would treat undefined like null. This relies on no project having "any" or "none" as its
  // id.
  const projectValue = projectId === undefined ? 'any' : (projectId ?? 'none')
  // Shared by the buttons for label mode, priority and status, which show their state by colour
  // here and through aria-pressed for screen readers.
  const chipClass = (isOn: boolean) =>
    clsx(
      'h-7 rounded-full border px-3 text-sm',
      isOn ? 'border-transparent bg-active text-accent-strong' : 'border-line text-secondary',
    )
  return (
    <div className="grid gap-4 border-line border-b bg-surface px-4 py-3 md:grid-cols-3">
      <div className="flex flex-wrap items-center gap-1.5 md:col-span-3">
        {labels.map(({ id, name, color }) => (
          <LabelChip
            key={id}
            name={name}
            color={color}
            isChosen={labelIds.includes(id)}
            onPress={() => onChange({ labelIds: toggleValue(labelIds, id) })}
          />
        ))}
        {labels.length === 0 && onManageLabels && (
          <Button size="sm" variant="outline" onClick={onManageLabels}>
            {t('tasks.smart.newLabel')}
          </Button>
        )}
        {labelIds.length > 1 && (
          <span className="ml-2 flex gap-1">
            {(['any', 'all'] as const).map((labelMode) => (
              <button
                key={labelMode}
                type="button"
                aria-pressed={filter.labelMode === labelMode}
                onClick={() => onChange({ labelMode })}
                className={chipClass(filter.labelMode === labelMode)}
              >
                {t(`tasks.smart.${labelMode}`)}
              </button>
            ))}
          </span>
        )}
      </div>
      <FilterGroup label={t('tasks.smart.due')}>
        <Select
          aria-label={t('tasks.smart.due')}
          value={filter.due}
          options={dueRanges.map((value) => ({ value, label: t(`tasks.smart.range.${value}`) }))}
          onValueChange={(due) => onChange({ due })}
        />
      </FilterGroup>
      <FilterGroup label={t('tasks.smart.project')}>
        <Select
          aria-label={t('tasks.smart.project')}
          value={projectValue}
          options={[
            { value: 'any', label: t('tasks.smart.anyProject') },
            { value: 'none', label: t('tasks.smart.noProject') },
            ...projects.map(({ id, name }) => ({ value: id, label: name })),
          ]}
          onValueChange={(value) =>
            onChange({ projectId: value === 'any' ? undefined : value === 'none' ? null : value })
          }
        />
      </FilterGroup>
      <FilterGroup label={t('tasks.smart.keyword')}>
        <Input
          value={filter.keyword}
          aria-label={t('tasks.smart.keyword')}
          onChange={(event) => onChange({ keyword: event.target.value })}
        />
      </FilterGroup>
      <FilterGroup label={t('tasks.priority')}>
        <div className="flex flex-wrap gap-1">
          {taskPriorities.map(({ value, labelKey }) => (
            <button
              key={value}
              type="button"
              aria-pressed={priorities.includes(value)}
              onClick={() => onChange({ priorities: toggleValue(priorities, value) })}
              className={chipClass(priorities.includes(value))}
            >
              {t(labelKey)}
            </button>
          ))}
        </div>
      </FilterGroup>
      <FilterGroup label={t('tasks.status')}>
        <div className="flex flex-wrap gap-1">
          {statuses.map((status) => (
            <button
              key={status}
              type="button"
              aria-pressed={filter.statuses.includes(status)}
              onClick={() => onChange({ statuses: toggleValue(filter.statuses, status) })}
              className={chipClass(filter.statuses.includes(status))}
            >
              {t(`tasks.smart.state.${status}`)}
            </button>
          ))}
        </div>
      </FilterGroup>
      {children}
    </div>
  )
}

/**
 * Returns a new list and leaves the given one unchanged, since it belongs to the parent's filter.
 * Added values go to the end: toggling a in [a, b] gives [b], and toggling it again gives [b, a].
 * The order therefore reflects the clicks and not the order of the buttons.
 */
function toggleValue<T>(list: readonly T[], value: T): T[] {
  return list.includes(value) ? list.filter((one) => one !== value) : [...list, value]
}

/**
 * The caption is a plain paragraph without a link to the control, so the fields and menus inside
 * also get their own aria-label.
 */
function FilterGroup({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="min-w-0 space-y-1">
      <p className="ui-caption">{label}</p>
      {children}
    </div>
  )
}
