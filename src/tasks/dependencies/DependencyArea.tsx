/*
 * Shows which tasks the given task waits for and which wait for it, and lets the user add or
 * remove such links or accept a suggested schedule. The lists, the warning and the suggestion are
 * derived from the props on each render; only the chosen option and the progress of sending are
 * state. A new link is checked for a cycle here, then handed to `onCreate`, and it appears once
 * the parent passes new `dependencies`.
 */
import { Plus, X } from 'lucide-react'
import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { Task, TaskChange, TaskDependency } from '@/api/routes/tasks'
import { codeOf } from '@/lib/errors'
import { useSending } from '@/shell/feedback/useSending'
import { Button } from '@/ui/Button'
import { ErrorLine, WarningLine } from '@/ui/Field'
import { IconButton } from '@/ui/IconButton'
import { onFirstClick } from '@/ui/onFirstClick'
import { Select } from '@/ui/Select'
import {
  applySuggestion,
  isTaskBlocked,
  suggestDependencySchedule,
  wouldCreateDependencyCycle,
} from '../model/dependencies'
import { isDone } from '../model/tree'
import { titleText } from '../rows/titleParts'
import '../texts'

interface DependencyAreaProps {
  task: Task
  allTasks: readonly Task[]
  dependencies: readonly TaskDependency[]
  onApply(change: TaskChange): void
  /**
   * Must reject on failure: the choice is cleared as soon as it resolves. An error with the code
   * `DEPENDENCY_CYCLE` gets its own message.
   */
  onCreate(predecessorId: string, successorId: string): Promise<void>
  onDelete(id: string): Promise<void>
}

/**
 * Limits the length of the rendered menu. With 620 candidates, the first 500 in the order of
 * `allTasks` are offered.
 */
const maxOptions = 500

export function DependencyArea({ task, allTasks, dependencies, onApply, onCreate, onDelete }: DependencyAreaProps) {
  const { t } = useTranslation()
  // The empty string means no choice: it is the value of the first option and disables the add
  // button.
  const [chosenId, setChosenId] = useState('')
  const cycleText = t('tasks.dependencies.cycleError')
  const { isBusy, error, setError, send } = useSending(cycleText)
  const byId = useMemo(() => new Map(allTasks.map((one) => [one.id, one])), [allTasks])
  // For an edge with predecessor A and successor B, the details of B list A as blocking it, and
  // the details of A list B as blocked.
  const predecessors = dependencies.filter(({ successorTaskId }) => successorTaskId === task.id)
  const successors = dependencies.filter(({ predecessorTaskId }) => predecessorTaskId === task.id)
  const suggestion = suggestDependencySchedule(task.id, dependencies, allTasks)
  // Leaves out the task itself and its direct predecessors. Other tasks that would close a cycle,
  // such as a successor, stay in the menu and are refused by `add`.
  const excludedIds = new Set([task.id, ...predecessors.map(({ predecessorTaskId }) => predecessorTaskId)])
  const candidates = allTasks.filter(({ id }) => !excludedIds.has(id))
  // A linked task may be absent from `allTasks`; then its id is shown.
  const nameOf = (id: string) => titleText(byId.get(id)?.title ?? id)

  const add = () => {
    // The chosen task becomes the predecessor, so it comes first, as in `onCreate`. This check
    // sees just the edges in `dependencies`; the `catch` below handles a cycle that is reported by
    // `onCreate`.
    if (wouldCreateDependencyCycle(dependencies, chosenId, task.id)) {
      setError(cycleText)
      return
    }
    void send(async () => {
      try {
        await onCreate(chosenId, task.id)
      } catch (error) {
        throw codeOf(error) === 'DEPENDENCY_CYCLE' ? new Error(cycleText) : error
      }
      // Reached only after success: after a failure the choice stays, ready for another try.
      setChosenId('')
    })
  }

  // `idOf` picks the other end of an edge, so that one function serves both directions. An empty
  // list renders nothing, not even its heading.
  const renderList = (edges: readonly TaskDependency[], heading: string, idOf: (edge: TaskDependency) => string) =>
    edges.length > 0 && (
      <div>
        <p className="text-sm text-tertiary">{heading}</p>
        <ul>
          {edges.map((edge) => (
            <li key={edge.id} className="flex h-7 items-center gap-2">
              <span className="min-w-0 flex-1 truncate">{nameOf(idOf(edge))}</span>
              <IconButton label={t('tasks.dependencies.delete')} onClick={onFirstClick(() => onDelete(edge.id))}>
                <X />
              </IconButton>
            </li>
          ))}
        </ul>
      </div>
    )
  return (
    <div className="space-y-2">
      <h3 className="ui-caption">{t('tasks.dependencies.title')}</h3>
      {!isDone(task) && isTaskBlocked(task.id, dependencies, allTasks) && (
        <WarningLine>{t('tasks.dependencies.blockedByIncomplete')}</WarningLine>
      )}
      {suggestion && (
        <p className="flex items-center gap-2 text-secondary text-sm">
          <span className="flex-1">
            {t('tasks.dependencies.scheduleWarning', { date: suggestion.dueDay ?? suggestion.startDay })}
          </span>
          <Button size="sm" variant="outline" onClick={() => onApply(applySuggestion(task, suggestion))}>
            {t('tasks.dependencies.applySuggestion')}
          </Button>
        </p>
      )}
      {renderList(predecessors, t('tasks.dependencies.blockedBy'), ({ predecessorTaskId }) => predecessorTaskId)}
      {renderList(successors, t('tasks.dependencies.blocks'), ({ successorTaskId }) => successorTaskId)}
      {predecessors.length + successors.length === 0 && (
        <p className="text-quaternary text-sm">{t('tasks.dependencies.noDependencies')}</p>
      )}
      {candidates.length > 0 && (
        <div className="flex items-center gap-2">
          <Select
            aria-label={t('tasks.dependencies.selectTask')}
            value={chosenId}
            options={[
              { value: '', label: t('tasks.dependencies.selectTask') },
              ...candidates.slice(0, maxOptions).map(({ id, title }) => ({ value: id, label: titleText(title) })),
            ]}
            onValueChange={(id) => {
              setChosenId(id)
              setError('')
            }}
            className="min-w-0 flex-1"
          />
          <IconButton label={t('tasks.dependencies.addPredecessor')} disabled={!chosenId || isBusy} onClick={add}>
            <Plus />
          </IconButton>
        </div>
      )}
      <ErrorLine text={error} />
    </div>
  )
}
