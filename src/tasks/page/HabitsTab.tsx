/*
 * Lists the habits of a space with their statistics, a filter and, for users who may write, a
 * field for a new habit. The habits and the operations on them come from the `store` passed in;
 * only the filter and the unsent title belong to this component. The title is a persisted draft
 * that is emptied on submission and put back if the creation fails. Which rows appear depends on
 * the entries from `useSteady`, while the rows themselves show the current habits.
 */
import { useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { getCurrentWorkspace } from '@/api/session'
import { isComposing } from '@/lib/isComposing'
import { useLatest } from '@/lib/useLatest'
import { usePersistedDraft } from '@/offline'
import { PageHeader } from '@/shell/PageHeader'
import { Button } from '@/ui/Button'
import { EmptyState } from '@/ui/EmptyState'
import { continueTyping } from '@/ui/focusField'
import { Input } from '@/ui/Input'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import { Spinner } from '@/ui/Spinner'
import { useMayWriteInSpace } from '@/workspace/workspaces'
import { useSteady } from '../rows/useSteadyOrder'
import { planningScreens } from './planningScreens'
import type { Habits } from './useHabits'
import '../texts'

const filters = ['active', 'archived', 'all'] as const

export function HabitsTab({ store }: { store: Habits }) {
  const { t } = useTranslation()
  const [filter, setFilter] = useState<(typeof filters)[number]>('active')
  const [draft, storeDraft] = usePersistedDraft<string>('new-habit', getCurrentWorkspace())
  // The stored draft is null after submission, but the input needs a string to stay controlled.
  const title = draft ?? ''
  // `create` waits for the store, and the `title` it has captured is that of the key press. The
  // ref gives the text that is in the field when the answer arrives.
  const latestTitle = useLatest(title)
  const field = useRef<HTMLInputElement>(null)
  const mayWrite = useMayWriteInSpace()
  const { HabitRow, HabitStatsStrip } = planningScreens
  const { steady, hold } = useSteady(store.habits, filter)
  const shown = store.habits.filter((habit) => {
    // The archived state is taken from the steady entry if there is one. A habit without such an
    // entry is judged by its own `archivedAt`.
    const { archivedAt } = steady.find(({ id }) => id === habit.id) ?? habit
    // With 'active' the right side is false, so habits without `archivedAt` pass; with 'archived'
    // it is true and the others pass.
    return filter === 'all' || !!archivedAt === (filter === 'archived')
  })

  const create = async () => {
    const name = title.trim()
    if (!name) return
    // Emptied before the request, so the next title can be typed while this one is being created,
    // and a repeated Enter finds a blank title and stops.
    storeDraft(null)
    continueTyping(field.current)
    // A falsy result counts as failure. The name then goes in front of what was typed meanwhile:
    // 'Read' and 'Run' become 'Read Run'. `filter(Boolean)` avoids a trailing space if nothing was
    // typed.
    if (!(await store.create(name))) storeDraft([name, latestTitle.current].filter(Boolean).join(' '))
  }
  return (
    <>
      <PageHeader isSubheader title={t('habits.title')} detail={t('habits.summary')} className="max-md:hidden" />
      <div className="w-full max-w-3xl space-y-4 p-4 md:px-6 md:pt-2">
        <HabitStatsStrip stats={store.stats} />
        {mayWrite && (
          <div className="flex gap-2">
            <Input
              ref={field}
              value={title}
              placeholder={t('habits.createPlaceholder')}
              aria-label={t('habits.createPlaceholder')}
              onChange={(event) => storeDraft(event.target.value)}
              onKeyDown={(event) => void (event.key === 'Enter' && !isComposing(event.nativeEvent) && create())}
            />
            <Button disabled={!title.trim()} onClick={create}>
              {t('habits.add')}
            </Button>
          </div>
        )}
        <SegmentedChoice
          look="plain"
          label={t('habits.title')}
          value={filter}
          options={filters.map((value) => ({ value, label: t(`habits.filters.${value}`) }))}
          onChange={setFilter}
        />
        {shown.length === 0 && store.state === 'ready' && <EmptyState title={t('habits.empty')} />}
        {store.state === 'loading' && <Spinner label={t('common.loading')} className="mx-auto my-10 size-5" />}
        {shown.length === 0 && store.state === 'failed' && (
          <EmptyState
            failed
            title={t('habits.loadFailed')}
            action={
              <Button size="sm" variant="outline" onClick={() => void store.reload()}>
                {t('tasks.reminderCenter.retry')}
              </Button>
            }
          />
        )}
        <ul className="divide-y divide-line">
          {shown.map((habit) => (
            <li key={habit.id} data-sorna-habit-row>
              <HabitRow
                habit={habit}
                onCheckin={store.checkIn}
                onArchiveToggle={(changed, isArchived) => {
                  // Has to come before `archive`, which changes the very property that the filter
                  // above goes by.
                  hold()
                  return store.archive(changed, isArchived)
                }}
                onDelete={store.remove}
              />
            </li>
          ))}
        </ul>
      </div>
    </>
  )
}
