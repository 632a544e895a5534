/*
 * Shows the tasks planned for today beside suggestions or search results that can be added to
 * them. The stored plan is reduced to normalized id lists, and each edit builds new lists and goes
 * through one save function, which shows the change at once and takes it back if the request
 * fails. The order and placement of rows come from a steady snapshot of tasks, plan and query,
 * while their content comes from the current values. This way a row doesn't jump away under the
 * pointer when it is completed, removed or marked as focus.
 */
import clsx from 'clsx'
import { Check, Plus, RefreshCw, Star, Sun, TriangleAlert, X } from 'lucide-react'
import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { DayPlan } from '@/api/routes/taskPlans'
import type { Task } from '@/api/routes/tasks'
import { useNow } from '@/lib/clock'
import { formatMyDay } from '@/lib/formatDate'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { toast } from '@/shell/feedback'
import { EmptyState } from '@/ui/EmptyState'
import { IconButton } from '@/ui/IconButton'
import { onFirstClick } from '@/ui/onFirstClick'
import { SearchField } from '@/ui/SearchField'
import { Spinner } from '@/ui/Spinner'
import { refusalText } from '@/workspace/workspaces'
import { isTaskOverdue } from '../model/filter'
import { isDone } from '../model/tree'
import { Meter } from '../panels/Meter'
import { PanelFrame, type TaskListPanelProps, useExpanded } from '../panels/PanelFrame'
import { useDayRecord } from '../panels/useDayRecord'
import {
  emptyDayPlan,
  isDueOn,
  maxFocusTasks,
  normalizeDayPlanIds,
  orderDayPlanTasks,
  suggestMyDayTasks,
} from '../planning/myDay'
import { fetchDayPlan, saveDayPlan } from '../planning/requests'
import { percentOf } from '../planning/stats'
import { TaskCheck } from '../rows/statusAndPriority'
import { TaskTitleView } from '../rows/TaskTitleView'
import { titleText } from '../rows/titleParts'
import { useSteady } from '../rows/useSteadyOrder'
import './texts'

/**
 * The part of a plan that can be edited here. A removed task has to leave both lists.
 */
type DayPlanIds = Pick<DayPlan, 'taskIds' | 'focusTaskIds'>

/**
 * Is applied after sorting, so the matches with the highest priority remain.
 */
const maxResults = 8
const maxSuggestions = 6

/** The plan for today with up to three focus tasks. Planning doesn't change the dates of tasks. */
export function MyDay(props: TaskListPanelProps) {
  const { list, toServerId, standalone } = props
  const { tasks } = list
  const { t } = useTranslation()
  const { isExpanded, toggle } = useExpanded('sorna-my-day-expanded', props, true)
  const now = useNow()
  // Takes the date from the front of the timestamp, so "2025-03-07T09:30" gives "2025-03-07". When
  // the clock passes midnight, the panel switches to the record of the new day.
  const day = now.slice(0, 10)
  // Without a response the plan still has a value, but isKnown is false. The panel then reports a
  // loading failure for an empty plan instead of claiming that nothing is planned.
  const stored = useDayRecord('myDay', day, async () => {
    const { plan, response, isFresh } = await fetchDayPlan(day)
    return { value: plan, isKnown: response !== null, isFresh }
  })
  const { value: storedPlan, setValue: setStoredPlan, isKnown, isLoading, load, markChanged } = stored
  const [search, setSearch] = useState('')
  // React calls trackLatestRequest once as the initializer, so all saves of this panel share one
  // tracker across renders.
  const [beginSave] = useState(trackLatestRequest)
  // null until the list is loaded: deleted tasks can't be detected before.
  const existingIds = useMemo(
    () => (list.state === 'ready' ? new Set(tasks.map(({ id }) => id)) : null),
    [list.state, tasks],
  )
  // Stored ids are translated first, because they are compared with the ids of the loaded tasks.
  // While existingIds is null, no id can be judged as deleted.
  const plan = useMemo(() => {
    const { taskIds, focusTaskIds } = storedPlan ?? emptyDayPlan(day)
    return normalizeDayPlanIds(taskIds.map(toServerId), focusTaskIds.map(toServerId), existingIds)
  }, [storedPlan, day, toServerId, existingIds])
  // Titles are lowercased for the comparison too. A search of spaces alone counts as no search.
  const query = search.trim().toLowerCase()
  // Edits call hold() before they change anything, and typing in the search field calls settle()
  // first. Code below uses steady for what stays in place and the live values for what is true
  // now.
  const { steady, hold, settle } = useSteady({ tasks, plan, query })

  // Shows the next plan before the request and then replaces it with the server's answer, or with
  // the previous plan on failure. Errors are handled here, so callers needn't wait for the
  // promise.
  const save = async (next: DayPlanIds) => {
    hold()
    // Must be taken before the request. If a second save starts while the first is running, the
    // first one's answer no longer touches the shown plan.
    const isLatest = beginSave()
    // Is the value to return to. It has to be read before the optimistic change below.
    const before = storedPlan
    // Applies the same normalization as the displayed plan, so the lists that are sent match what
    // is shown.
    const ids = normalizeDayPlanIds(next.taskIds, next.focusTaskIds, existingIds)
    // Keeps the other fields of the stored record. If nothing is stored yet, an empty plan for the
    // day provides them.
    setStoredPlan({ ...(storedPlan ?? emptyDayPlan(day)), ...ids })
    // Runs before the request and again after it, whether the save succeeded or failed.
    markChanged()
    try {
      // The last argument is the plan as it was before this edit.
      const saved = await saveDayPlan(day, ids, plan)
      if (isLatest()) setStoredPlan(saved)
    } catch (error) {
      console.error('[MyDay] save failed', error)
      // Going back after a newer save has begun would wipe out that newer change. The message
      // appears in both cases.
      if (isLatest()) setStoredPlan(before)
      toast.error(refusalText(error, t('myDay.saveFailed')))
    }
    markChanged()
  }

  // Appends the task to the plan, not to the focus list. The field is cleared without settle(),
  // since the candidates follow the steady query and an added one can stay in place with a check
  // mark.
  const add = (id: string) => {
    setSearch('')
    void save({ taskIds: [...plan.taskIds, id], focusTaskIds: plan.focusTaskIds })
  }

  const withoutId = (ids: readonly string[], id: string) => ids.filter((one) => one !== id)
  // Removal is tested first, so a focus can be unset when the limit is reached. Adding one more at
  // the limit shows a message and saves nothing.
  const toggleFocus = (id: string) => {
    const { taskIds, focusTaskIds } = plan
    if (focusTaskIds.includes(id)) void save({ taskIds, focusTaskIds: withoutId(focusTaskIds, id) })
    else if (focusTaskIds.length >= maxFocusTasks) toast.error(t('myDay.focusLimit'))
    else void save({ taskIds, focusTaskIds: [...focusTaskIds, id] })
  }

  // The next two tests ask the current plan, which decides about icons and whether a row can be
  // used. The tests of the steady plan after them decide about size and position.
  const isPlanned = ({ id }: Task) => plan.taskIds.includes(id)
  const isFocus = ({ id }: Task) => plan.focusTaskIds.includes(id)
  const isPlacedAsFocus = ({ id }: Task) => steady.plan.focusTaskIds.includes(id)
  // Follows the steady plan, so the reserved height doesn't collapse at the moment the first task
  // is added.
  const isPlacedEmpty = steady.plan.taskIds.length === 0
  // Counts tasks that are present in the list, not ids in the plan. Four planned tasks with one
  // done show as 1/4.
  const planned = tasks.filter(isPlanned)
  const completed = planned.filter(isDone).length
  const percent = percentOf(completed, planned.length)
  // Joins the steady ids with those added since. With a and b steady and b and c planned now, the
  // ids are a, b, c: a stays visible but inert, and c joins.
  const rows = useMemo(() => {
    const currentById = new Map(tasks.map((task) => [task.id, task]))
    const taskIds = [...new Set([...steady.plan.taskIds, ...plan.taskIds])]
    const ordered = orderDayPlanTasks(steady.tasks, { ...steady.plan, taskIds })
    // Replaces each snapshot by the current task, so a new title or status shows up. A task that
    // has left the list yields an empty array and disappears.
    return ordered.flatMap(({ id }) => currentById.get(id) ?? [])
  }, [tasks, plan.taskIds, steady.tasks, steady.plan])
  // Compares with the steady plan, so a task added a moment ago stays among the candidates. The
  // filter makes a new array, which keeps the sort from reordering the snapshot, and tasks of
  // equal priority keep their order.
  const candidates = useMemo(() => {
    if (!steady.query) return suggestMyDayTasks(steady.tasks, now, steady.plan.taskIds).slice(0, maxSuggestions)
    const inPlan = new Set(steady.plan.taskIds)
    const matches = ({ title }: Task) => titleText(title).toLowerCase().includes(steady.query)
    return steady.tasks
      .filter((task) => !isDone(task) && !inPlan.has(task.id) && matches(task))
      .sort((a, b) => b.priority - a.priority)
      .slice(0, maxResults)
  }, [steady.tasks, steady.plan, steady.query, now])
  return (
    <PanelFrame
      icon={<Sun />}
      title={t('myDay.title')}
      detail={formatMyDay(day)}
      subtitle={t('myDay.subtitle')}
      isExpanded={isExpanded}
      standalone={standalone}
      onToggle={toggle}
      actions={
        <>
          {(planned.length > 0 || (isKnown && existingIds !== null)) && (
            <>
              <Meter percent={percent} className="w-30 max-md:hidden" />
              <span className="text-sm text-tertiary tabular-nums">
                {`${completed}/${planned.length} ${t('myDay.completed')}`}
              </span>
            </>
          )}
          <IconButton
            label={t('myDay.refresh')}
            disabled={isLoading}
            onClick={() => {
              // The task list and the plan are loaded independently, and neither waits for the
              // other.
              void list.reload()
              void load(true)
            }}
          >
            <RefreshCw className={clsx(isLoading && 'animate-spin')} />
          </IconButton>
        </>
      }
    >
      {(isLoading && !storedPlan) || (list.state === 'loading' && tasks.length === 0) ? (
        <div className="grid h-32 place-items-center text-tertiary">
          <Spinner />
        </div>
      ) : (
        <div
          className={clsx(
            'flex flex-1 @max-3xl:flex-col border-line border-t',
            !standalone && 'max-h-[42vh] overflow-y-auto',
          )}
        >
          {/* In one column, an empty plan has room for the first three rows. */}
          <div className={clsx('min-w-0 px-4 pt-4 pb-6 @3xl:flex-1 md:px-6', isPlacedEmpty && '@max-3xl:min-h-64')}>
            <h2 className="flex h-7 items-center gap-2 font-semibold text-md">
              <span className="flex-1">{t('myDay.planned')}</span>
              {plan.focusTaskIds.length > 0 && (
                <span className="flex items-center gap-2 font-normal text-sm text-tertiary">
                  <Star className="size-4 fill-star text-star" />
                  {`${t('myDay.focus')} ${plan.focusTaskIds.length}/${maxFocusTasks}`}
                </span>
              )}
            </h2>
            {rows.length === 0 && isKnown && existingIds !== null && (
              <EmptyState icon={<Sun />} title={t('myDay.empty')} description={t('myDay.emptyHint')} />
            )}
            {planned.length === 0 && !(isKnown && existingIds !== null) && (
              <EmptyState failed title={t('myDay.loadFailed')} />
            )}
            <ul className="pt-1">
              {rows.map((task, index) => {
                // The star follows the current plan and the row size the steady one. A click on
                // the star therefore changes the icon without resizing the row.
                const isFocusTask = isFocus(task)
                const isLarge = isPlacedAsFocus(task)
                // Is undefined for the first row. It is needed to put a gap between the last large
                // row and the first normal one.
                const before = rows[index - 1]
                return (
                  <li
                    key={task.id}
                    inert={!isPlanned(task)}
                    className={clsx(
                      'ui-host -mx-3 flex items-center gap-3 rounded-button py-1.5 pr-2 pl-3 inert:opacity-50 hover:bg-hover',
                      isLarge ? 'min-h-15' : 'min-h-13',
                      before && isPlacedAsFocus(before) && !isLarge && 'mt-3',
                      // In one column, another row would move the suggestions below.
                      !steady.plan.taskIds.includes(task.id) && !(isPlacedEmpty && index < 3) && '@max-3xl:hidden',
                    )}
                  >
                    <span className="grid size-4 shrink-0 place-items-center">
                      <TaskCheck
                        task={task}
                        label={titleText(task.title)}
                        onToggle={() => {
                          // Has to come before the toggle, so that the snapshot is held while the
                          // task's status changes.
                          hold()
                          list.toggle(task.id)
                        }}
                      />
                    </span>
                    <span className="min-w-0 flex-1">
                      <span className={clsx('flex items-center gap-2', isLarge && 'font-semibold text-lg')}>
                        <TaskTitleView title={task.title} compact isCompleted={isDone(task)} />
                        {isFocusTask && <Star className="size-3.5 shrink-0 fill-star text-star" />}
                      </span>
                      {isTaskOverdue(task, now) ? (
                        <span className="flex items-center gap-1 text-danger text-sm">
                          <TriangleAlert className="size-3" />
                          {t('myDay.overdue')}
                        </span>
                      ) : (
                        isDueOn(task, day) && <span className="text-sm text-tertiary">{t('myDay.dueToday')}</span>
                      )}
                    </span>
                    <span className="ui-tools flex shrink-0 gap-1">
                      <IconButton
                        label={t(isFocusTask ? 'myDay.unsetFocus' : 'myDay.setFocus')}
                        onClick={onFirstClick(() => toggleFocus(task.id))}
                      >
                        <Star className={clsx(isFocusTask && 'fill-star text-star')} />
                      </IconButton>
                      <IconButton
                        label={t('myDay.remove')}
                        onClick={onFirstClick(() =>
                          save({
                            taskIds: withoutId(plan.taskIds, task.id),
                            focusTaskIds: withoutId(plan.focusTaskIds, task.id),
                          }),
                        )}
                      >
                        <X />
                      </IconButton>
                    </span>
                  </li>
                )
              })}
            </ul>
          </div>
          <div className="min-w-0 border-line @3xl:w-80 shrink-0 px-4 pt-4 pb-6 @max-3xl:border-t @3xl:border-l md:px-6">
            <form
              onSubmit={(event) => {
                // Without this, the browser would submit the form and reload the page.
                event.preventDefault()
                const [first] = candidates
                // The query is required, because Enter in an empty field would otherwise add the
                // first suggestion.
                if (query && first) add(first.id)
              }}
              className="pb-4"
            >
              <SearchField
                label={t('myDay.search')}
                value={search}
                onChange={(text) => {
                  // Releases the held order before the new text arrives, so the results can follow
                  // the typing.
                  settle()
                  setSearch(text)
                }}
              />
            </form>
            <h2 className="pb-1 font-semibold text-md">
              {t(steady.query ? 'myDay.searchResults' : 'myDay.suggestions')}
            </h2>
            {candidates.length === 0 && existingIds !== null && (
              <p className="py-3 text-tertiary">{t('myDay.noSuggestions')}</p>
            )}
            <ul className="-mx-2">
              {candidates.map((task) => (
                <li key={task.id}>
                  <button
                    type="button"
                    title={t('myDay.add')}
                    aria-disabled={isPlanned(task)}
                    onClick={onFirstClick(() => isPlanned(task) || add(task.id))}
                    className="ui-menu-item h-9 w-full text-left text-secondary"
                  >
                    {isPlanned(task) ? <Check /> : <Plus />}
                    <span className="min-w-0 flex-1 truncate">{titleText(task.title)}</span>
                    {isTaskOverdue(task, now) && (
                      <TriangleAlert role="img" aria-label={t('myDay.overdue')} className="text-danger" />
                    )}
                  </button>
                </li>
              ))}
            </ul>
          </div>
        </div>
      )}
    </PanelFrame>
  )
}
