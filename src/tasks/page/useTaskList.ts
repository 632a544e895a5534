/*
 * Combines the tasks loaded by `useLoadedTasks` with the actions that edit them. Edits of listed
 * tasks go through `change`, which alters the list, sends the request, merges the answer and
 * leaves it to `endChange` to catch up with the server. Creating a task, and deleting tasks
 * without subtasks, goes through the offline code instead, which has to be loaded first. The
 * actions share the counters in `changeState`: `changes` grows with local edits, while `running`
 * and `creating` enclose pending work and must be lowered once for each time they are raised.
 */
import { useMemo } from 'react'
import { api } from '@/api'
import type { NewTask, Task, TaskChange, TaskUpdateResult } from '@/api/routes/tasks'
import { getCurrentWorkspace, runInWorkspace } from '@/api/session'
import { t } from '@/i18n'
import { messageOf, statusOf } from '@/lib/errors'
import { useLatest } from '@/lib/useLatest'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { refusalText } from '@/workspace/workspaces'
import { toAtomicChange, withoutMergeMetadata } from '../model/fields'
import { applyUpdateResult, upsertTask } from '../model/lists'
import { isDone, withDescendants } from '../model/tree'
import { taskOffline } from '../offline/install'
import { withNormalizedRepeatRule } from '../saveGuard'
import '../texts'
import { type TaskListCallbacks, useLoadedTasks } from './useLoadedTasks'

export type TaskList = ReturnType<typeof useTaskList>

interface NewTaskOptions {
  /** Minutes before it is due. */
  reminders: readonly number[]
  /**
   * Attachment ids. They are bound to the task once its server id is known.
   */
  pictures?: readonly string[]
  /**
   * Receives the local id, or the server id if there was no local task to show.
   */
  onShown(id: string): void
}

/** Milliseconds during which a deletion can be undone. */
const undoDuration = 8000

/** The tasks of the space, and what users do with them. A change is shown before the server has confirmed it. */
export function useTaskList(onChanged: TaskListCallbacks['onChanged'], onNewIds: TaskListCallbacks['onNewIds']) {
  // The memoized actions read the callbacks through `.current`, so new callback functions from the
  // caller don't rebuild the actions.
  const callbacks = useLatest({ onChanged, onNewIds })
  const loaded = useLoadedTasks({ onChanged, onNewIds })
  const { latestTasks, changeState, updateTasks, reload, reloadDependencies, loadRemoteChanges } = loaded

  const actions = useMemo(() => {
    /** Ends a change. After the last one, reloads what was requested in the meantime. */
    const endChange = (mustReload = false) => {
      changeState.current.running -= 1
      // With two changes running, the first to end stops here; a reload now could overwrite what
      // the second one shows.
      if (changeState.current.running > 0) return
      void loadRemoteChanges()
      if (!mustReload && !changeState.current.isStale) return
      // Cleared before the reload starts, so that a request arriving during it isn't lost.
      changeState.current.isStale = false
      void reload()
    }
    /** Shows a change, sends it, and applies the response. After a failure the server's state is restored. */
    const change = async (
      apply: (tasks: readonly Task[]) => Task[],
      send: () => Promise<TaskUpdateResult | undefined>,
      onFailure?: (error: unknown) => void,
    ): Promise<boolean> => {
      // Both counters go up before the list changes and before the first await, so loading code
      // that looks at them already sees this change.
      changeState.current.changes += 1
      changeState.current.running += 1
      updateTasks(apply)
      let isSaved = false
      let hasSubtasks = false
      try {
        const answer = await send()
        if (answer) updateTasks((previous) => applyUpdateResult(previous, answer))
        // The next occurrence of a repeating task has its own subtasks.
        hasSubtasks = !!answer?.generatedTask && latestTasks.current.some(({ parentId }) => parentId === answer.task.id)
        // Set last, so an error while applying the answer also counts as a failure and leads to a
        // reload.
        isSaved = true
      } catch (error) {
        console.error('[tasks] change failed:', error)
        onFailure?.(error)
      }
      // Runs after success and failure alike, because the catch block above doesn't rethrow.
      // Otherwise `running` would never return to 0.
      endChange(!isSaved || hasSubtasks)
      if (isSaved) callbacks.current.onChanged()
      return isSaved
    }
    const removeWithUndo = async (ids: readonly string[]) => {
      const offline = await taskOffline()
      if (!offline) return
      changeState.current.changes += 1
      const idSet = new Set(ids)
      // Must be read before the tasks are filtered out below: `restore` takes the deleted tasks
      // and the former order from it.
      const tasksBefore = latestTasks.current
      const { undo, result } = offline.deleteLater(ids, undoDuration)
      updateTasks((previous) => previous.filter(({ id }) => !idSet.has(id)))
      callbacks.current.onChanged()
      const message = ids.length === 1 ? t('tasks.toast.deleted') : t('tasks.toast.deletedMany', { count: ids.length })
      const restore = () => {
        undo()
        changeState.current.changes += 1
        // Rebuilds the former order with the current versions of the tasks. With [a, b, c] before
        // and b deleted, suppose c has since gone and d was added: the list is now [a, d] and
        // becomes [d, a, b]. New tasks come first, b returns from the snapshot, and c stays away
        // because this deletion didn't remove it.
        updateTasks((previous) => {
          const currentById = new Map(previous.map((task) => [task.id, task]))
          const idsBefore = new Set(tasksBefore.map(({ id }) => id))
          const restored = tasksBefore.flatMap((task) => currentById.get(task.id) ?? (idSet.has(task.id) ? task : []))
          return [...previous.filter(({ id }) => !idsBefore.has(id)), ...restored]
        })
        // Other users may have edited the tasks in the meantime.
        void reload()
        callbacks.current.onChanged()
      }
      toast.success(message, undoDuration, { label: t('tasks.toast.undo'), run: restore })
      result.then(
        (refusals) => {
          // A deletion can be refused for some tasks without rejecting `result`. The reload then
          // brings the refused ones back into the list.
          for (const reason of refusals) toast.info(reason)
          if (refusals.length > 0) void reload()
          callbacks.current.onChanged()
        },
        (error) => {
          toast.error(failureMessage('bulkDeleteFailed', error))
          void reload()
        },
      )
    }
    // Returns an updater for `updateTasks`. An id that isn't listed leaves the tasks as they are.
    const withFields = (id: string, fields: TaskChange) => (previous: readonly Task[]) =>
      previous.map((task) => (task.id === id ? { ...task, ...fields } : task))
    // For edits that `create` makes outside `change`: they count as changes, but aren't tracked as
    // running requests.
    const applyLocalChange: typeof updateTasks = (next) => {
      changeState.current.changes += 1
      updateTasks(next)
    }
    /** Shows the task before it is stored; `onShown` receives its local id. Resolves to false if it was rejected. */
    const create = async (fields: NewTask, { reminders, pictures = [], onShown }: NewTaskOptions): Promise<boolean> => {
      // The user may switch spaces while the code loads.
      const workspaceId = getCurrentWorkspace()
      const offline = await taskOffline()
      if (!offline) return false
      // Raised only after the early return above, so that the `finally` block below matches it
      // exactly.
      changeState.current.creating += 1
      // Stays undefined if no local task is shown; the filter in the catch block then removes
      // nothing.
      let localId: string | undefined
      try {
        const createTask = () => offline.newTasks.addTask(withNormalizedRepeatRule(fields), reminders)
        // The space noted at the start is used for the call, whichever one is current by now.
        const { task, serverTask } = runInWorkspace(workspaceId, createTask)
        const showTask = (shown: Task) => {
          applyLocalChange((previous) => upsertTask(previous, shown))
          onShown(shown.id)
        }
        localId = task?.id
        // The parent may still be listed by its local id.
        if (task) showTask({ ...task, parentId: fields.parentId ?? null })
        const stored = await serverTask
        // Three cases: without a local task the stored one is shown now; with a new id it replaces
        // the local one; with the same id the list stays as it is.
        if (!task) showTask(stored)
        else if (stored.id !== task.id) {
          // The id resolver is handed out before the local id disappears from the list, so that an
          // open panel can follow its task.
          callbacks.current.onNewIds(offline.createIdResolver())
          applyLocalChange((previous) => replaceLocalTask(previous, task.id, stored))
        }
        // The task is stored: failures of these requests are ignored.
        await Promise.allSettled(pictures.map((id) => api.taskAttachments.bind(id, stored.id)))
        return true
      } catch (error) {
        console.error('Failed to create task:', error)
        applyLocalChange((previous) => previous.filter(({ id }) => id !== localId))
        toast.error(messageOf(error, t('tasks.toast.createFailed')))
        return false
      } finally {
        changeState.current.creating -= 1
        callbacks.current.onChanged()
      }
    }
    return {
      create,
      /** Sends the intended state, so that a task completed on another device isn't reopened. */
      toggle: (id: string) => {
        // Reads the latest list instead of a rendered one, so two quick clicks don't send the same
        // state twice.
        const task = latestTasks.current.find((one) => one.id === id)
        if (!task) return
        const isCompleted = isDone(task) ? 0 : 1
        const state = { isCompleted, status: isCompleted ? 'done' : 'todo' } as const
        void change(
          withFields(id, state),
          () => api.toggleTask(id, !!isCompleted),
          (error) => toast.error(refusalText(error, t('tasks.toast.updateFailed'))),
        )
      },
      /** `base`: the merge base of a text. For other fields the listed values are used. */
      update: async (
        id: string,
        fields: TaskChange,
        { base, failure }: { base?: TaskChange | undefined; failure?: string } = {},
      ): Promise<boolean> => {
        const isDescription = Object.hasOwn(fields, 'description')
        const shown = latestTasks.current.find((task) => task.id === id)
        // Without an explicit base, the listed task supplies it. Changing only `repeatInterval`
        // from 1 to 2 sends the whole repeat rule, with the former rule as base. This has to
        // happen before `change` puts the new values into the list.
        const atomic = base || !shown ? { fields, base: base ?? ('one value' as const) } : toAtomicChange(shown, fields)
        return change(
          withFields(id, withoutMergeMetadata(fields)),
          async () => {
            const answer = await api.updateTask(id, atomic.fields, atomic.base)
            const isReopened = fields.status && fields.status !== 'done'
            // Checked after the answer arrives but before `change` applies it, so the list still
            // shows the user's own state. If the user has completed the task again meanwhile, no
            // message is needed.
            const isOpenHere = latestTasks.current.some((task) => task.id === id && !isDone(task))
            if (isReopened && isOpenHere && answer.task && isDone(answer.task))
              toast.info(t('tasks.toast.doneMeanwhile'))
            return answer
          },
          (error) => {
            // The panel reports that the task was deleted, and keeps the text.
            if (isDescription && statusOf(error) === 404) return
            // Failures of other fields are reported in `saveGuard.ts`.
            if (isDescription) toast.error(refusalText(error, t('tasks.toast.descriptionUpdateFailed')))
            else if (failure && hasOnlyDates(fields)) toast.error(refusalText(error, failure))
          },
        )
      },
      /** Asks for confirmation if there are subtasks, listed or not. Resolves to the deleted ids. */
      remove: async (ids: readonly string[]): Promise<ReadonlySet<string> | null> => {
        // Taken before the dialog opens, so the elapsed milliseconds sent below include the time
        // the user spent confirming.
        const requestedAt = Date.now()
        const deleted = withDescendants(ids, latestTasks.current)
        // The set includes the requested tasks: deleting a task with two subtasks gives 3 - 1 = 2.
        // This relies on `ids` having no duplicates.
        const subtaskCount = deleted.size - ids.length
        if (subtaskCount > 0) {
          const isConfirmed = await showConfirmDialog({
            title: t('tasks.deleteTask'),
            description: t('tasks.confirmDeleteWithChildren', { count: subtaskCount }),
            confirmText: t('common.delete'),
            danger: true,
          })
          if (!isConfirmed) return null
        } else {
          // Without subtasks there is no question; the undo toast takes its place.
          await removeWithUndo(ids)
          return deleted
        }
        const isSingle = ids.length === 1
        // Not awaited: the caller gets the deleted ids at once, and a failure is reported by a
        // toast.
        void change(
          (previous) => previous.filter(({ id }) => !deleted.has(id)),
          async () => {
            if (isSingle) await api.deleteTask(ids[0] as string, Date.now() - requestedAt)
            else await api.batchTasks([...ids], 'delete', Date.now() - requestedAt)
            return undefined
          },
          (error) =>
            toast.error(
              isSingle ? refusalText(error, t('tasks.toast.deleteFailed')) : failureMessage('bulkDeleteFailed', error),
            ),
        )
        return deleted
      },
      // The batch answer isn't merged into the list, so next occurrences can only appear through
      // the reload at the end.
      completeAll: async (ids: readonly string[]) => {
        const idSet = new Set(ids)
        const isSaved = await change(
          (previous) =>
            previous.map((task) => (idSet.has(task.id) ? { ...task, isCompleted: 1, status: 'done' } : task)),
          async () => {
            await api.batchTasks([...ids], 'complete')
            return undefined
          },
          (error) => toast.error(failureMessage('bulkCompleteFailed', error)),
        )
        // Completed repeating tasks have a next occurrence.
        if (isSaved) await reload()
      },
      reorder: async (siblings: readonly Task[]) => {
        // The position in `siblings` becomes the new `sortOrder`, starting at 0.
        const items = siblings.map(({ id }, sortOrder) => ({ id, sortOrder }))
        const moved = new Set(siblings.map(({ id }) => id))
        // The former tasks in their former order, captured before `change` rearranges the list,
        // and sent along as the base.
        const before = latestTasks.current.filter(({ id }) => moved.has(id))
        // Set by the request, and still undefined if it fails. When true, the order on the server
        // may differ from the one shown, so the list is loaded again.
        let isMerged: boolean | undefined
        await change(
          (previous) => putInOrder(previous, siblings),
          async () => {
            ;({ isJoined: isMerged } = await api.reorderTasks(items, before))
            return undefined
          },
          (error) => toast.error(refusalText(error, t('tasks.toast.updateFailed'))),
        )
        if (isMerged) await reload()
      },
      // Updates only the listed copy; nothing is sent.
      setReminderCount: (id: string, count: number) => updateTasks(withFields(id, { activeReminderCount: count })),
      // Dependencies aren't shown in advance but reloaded after the request. The error is rethrown
      // after the toast, so the caller can react to it, whereas `removeDependency` ends with the
      // toast.
      addDependency: async (predecessorTaskId: string, successorTaskId: string) => {
        try {
          await api.createTaskDependency({ predecessorTaskId, successorTaskId })
          await reloadDependencies()
          toast.success(t('tasks.toast.dependencyCreated'))
        } catch (error) {
          toast.error(refusalText(error, t('tasks.toast.dependencyCreateFailed')))
          throw error
        }
      },
      removeDependency: async (id: string) => {
        try {
          await api.deleteTaskDependency(id)
          await reloadDependencies()
          toast.success(t('tasks.toast.dependencyDeleted'))
        } catch (error) {
          toast.error(refusalText(error, t('tasks.toast.dependencyDeleteFailed')))
        }
      },
    }
  }, [latestTasks, changeState, updateTasks, reload, reloadDependencies, loadRemoteChanges])

  const { tasks, dependencies, state, reloadAll } = loaded
  // The `reload` given to callers is `reloadAll`, not the `reload` that the actions use
  // internally.
  return { tasks, dependencies, state, reload: reloadAll, loadChanged: loadRemoteChanges, ...actions }
}

/** Replaces the local task with the stored one, unless it was deleted in the meantime. */
function replaceLocalTask(tasks: readonly Task[], localId: string, stored: Task): readonly Task[] {
  // Returning the same array keeps a deleted task from coming back under its server id.
  if (!tasks.some(({ id }) => id === localId)) return tasks
  // The stored task may already be listed, for example after a remote change, so that copy is
  // dropped first. Then the local one takes the stored fields in place, and subtasks pointing to
  // the local id are moved to the stored one.
  return tasks
    .filter(({ id }) => id !== stored.id)
    .map((task) => {
      // While its deletion can be undone, only the id is known.
      if (task.id === localId) return { ...task, ...stored }
      return task.parentId === localId ? { ...task, parentId: stored.id } : task
    })
}

/** Moves the siblings, in their new order, to the position of the first one. */
function putInOrder(tasks: readonly Task[], siblings: readonly Task[]): Task[] {
  // With [x, a, y, b] and the siblings [b, a], `first` is 1 and `others` is [x, y], which gives
  // [x, b, a, y]. Everything before `first` is no sibling, so the same index is valid in `others`.
  // The moved entries are copies of the passed siblings, not of the listed tasks.
  const order = new Map(siblings.map(({ id }, sortOrder) => [id, sortOrder]))
  const first = tasks.findIndex(({ id }) => order.has(id))
  const others = tasks.filter(({ id }) => !order.has(id))
  const moved = siblings.map((task, sortOrder) => ({ ...task, sortOrder }))
  return [...others.slice(0, first), ...moved, ...others.slice(first)]
}

/**
 * True for `startDate`, `dueDate` or both, and also for a change without fields. A single other
 * name, such as `dueAt`, makes it false.
 */
function hasOnlyDates(fields: TaskChange): boolean {
  return Object.keys(fields).every((name) => name === 'startDate' || name === 'dueDate')
}

/**
 * Adds the reason after a colon if the error provides one, otherwise returns the general text
 * alone.
 */
function failureMessage(key: 'bulkDeleteFailed' | 'bulkCompleteFailed', error: unknown): string {
  const reason = messageOf(error, '')
  return reason ? `${t(`tasks.toast.${key}`)}: ${reason}` : t(`tasks.toast.${key}`)
}
