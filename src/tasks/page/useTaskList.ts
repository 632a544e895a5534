import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { api } from '@/api'
import { followList, isRemoteChange } from '@/api/followList'
import { type RealtimeMessages, realtimeClient } from '@/api/realtime'
import type { NewTask, Task, TaskChange, TaskDependency, TaskUpdateResult } from '@/api/routes/tasks'
import { getCurrentWorkspace, runInWorkspace } from '@/api/session'
import { onUnconfirmedWrite } from '@/api/unconfirmedWrites'
import { t } from '@/i18n'
import { messageOf, statusOf } from '@/lib/errors'
import { on } from '@/lib/events'
import { createRetryBackoff } from '@/lib/retryBackoff'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { useLatest } from '@/lib/useLatest'
import { isServerSlow } from '@/offline'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { refusalText } from '@/workspace/workspaces'
import { isPendingCapture } from '../capture/inbox'
import { toAtomicChange, withoutMergeMetadata } from '../model/fields'
import { applyUpdateResult, mergeTasks, upsertTask } from '../model/lists'
import { isDone, withDescendants } from '../model/tree'
import { hasUnsentTaskChanges, taskOffline } from '../offline/install'
import { isLocalEntityId } from '../offline/state'
import { withNormalizedRepeatRule } from '../saveGuard'
import '../texts'

export type TaskList = ReturnType<typeof useTaskList>

interface NewTaskOptions {
  /** Minutes before it is due. */
  reminders: readonly number[]
  pictures?: readonly string[]
  onShown(id: string): void
}

/** Milliseconds during which a deletion can be undone. */
const undoDuration = 8000
/** If more tasks have changed, the whole list is reloaded. */
const maxSingleLoads = 20

/** Responses to requests sent before a change are discarded. `onNewIds`: tasks created offline have server ids now. */
export function useTaskList(onChanged: () => void, onNewIds: (toServerId: (id: string) => string) => void) {
  const [tasks, setTasks] = useState<readonly Task[]>([])
  const [dependencies, setDependencies] = useState<readonly TaskDependency[]>([])
  const [state, setState] = useState<'loading' | 'ready' | 'failed'>('loading')
  const latestTasks = useRef(tasks)
  const callbacks = useLatest({ onChanged, onNewIds })
  const [beginRequest] = useState(trackLatestRequest)
  const [backoff] = useState(createRetryBackoff)
  /** Changes so far, those awaiting a response, and tasks being created. `isStale`: reload after the last response. */
  const changeState = useRef({ changes: 0, running: 0, creating: 0, isStale: false })
  /** Whether the server has responded once. Until then the local copy is shown if it doesn't respond. */
  const hasLoaded = useRef(false)

  const updateTasks = useCallback((next: (tasks: readonly Task[]) => readonly Task[]) => {
    latestTasks.current = next(latestTasks.current)
    setTasks(latestTasks.current)
  }, [])

  const reload = useCallback(async (): Promise<void> => {
    const { changes, running } = changeState.current
    const isLatest = beginRequest()
    try {
      const request = api.getTasks('all')
      if (!hasLoaded.current && (await isServerSlow(request))) {
        const storedTasks = (await taskOffline())?.listStoredTasks()
        if (storedTasks && isLatest()) {
          updateTasks(() => [...storedTasks])
          setState('ready')
        }
      }
      const loaded = await request
      const toServerId = (await taskOffline())?.createIdResolver()
      if (!isLatest()) return
      if (running > 0 || changeState.current.running > 0 || changes !== changeState.current.changes) {
        if (changeState.current.running === 0) await reload()
        else changeState.current.isStale = true
        return
      }
      // Drafts of an earlier visit may refer to a task by the local id that it had then.
      const mayHaveLocalIds = !hasLoaded.current || latestTasks.current.some(({ id }) => isLocalEntityId(id))
      if (toServerId && mayHaveLocalIds) callbacks.current.onNewIds(toServerId)
      const mustUpdateCounts = hasLoaded.current && affectsCounts(latestTasks.current, loaded)
      updateTasks(() => loaded)
      if (mustUpdateCounts) callbacks.current.onChanged()
      hasLoaded.current = true
      setState('ready')
    } catch (error) {
      console.error('Failed to load tasks:', error)
      if (isLatest()) setState((before) => (before === 'ready' ? before : 'failed'))
    }
  }, [updateTasks, beginRequest])

  const reloadDependencies = useCallback(async (): Promise<boolean> => {
    const loaded = await api.getTaskDependencies().catch(() => null)
    setDependencies((before) => loaded ?? before)
    return loaded !== null
  }, [])

  useEffect(() => followList('taskDependencies', reloadDependencies), [reloadDependencies])

  const reloadAll = useCallback(() => Promise.all([reload(), reloadDependencies()]), [reload, reloadDependencies])

  // Reloads on focus and after a reconnect, because other windows and devices may have changed tasks.
  useEffect(() => {
    const refresh = () => void reloadAll()
    refresh()
    const stops = [realtimeClient.on('open', () => void reload()), onUnconfirmedWrite(() => void reload())]
    window.addEventListener('focus', refresh)
    return () => {
      for (const unsubscribe of stops) unsubscribe()
      window.removeEventListener('focus', refresh)
    }
  }, [reload, reloadAll])

  // Reloads once pending changes were sent, because local tasks have server ids then. Rejected changes stay queued.
  useEffect(() => {
    let lastPending = 0
    let hasSentChanges = false
    return on('sorna:task-offline-state-changed', (state) => {
      const { pending, blocked } = state ?? { pending: 0, blocked: 0 }
      // Creations by this page update the list themselves.
      hasSentChanges ||= pending < lastPending && lastPending > changeState.current.creating
      lastPending = pending
      if (!hasSentChanges || pending > blocked) return
      hasSentChanges = false
      void reload()
    })
  }, [reload])

  /** Loads tasks changed by others, once this page has no pending changes that the response may lack. */
  const loadRemoteChanges = useMemo(() => {
    const changedIds = new Set<string>()
    /** Tasks that couldn't be loaded. There is no second event for them, so they are retried. */
    const failedIds = new Set<string>()
    let isIdle = true
    return async function loadChanged(ids: readonly string[] = []): Promise<void> {
      for (const id of ids) changedIds.add(id)
      if (!isIdle) return
      isIdle = false
      try {
        while (changedIds.size > 0 && changeState.current.running === 0) {
          const requestedIds = [...changedIds]
          changedIds.clear()
          const { changes } = changeState.current
          // Pending changes are only applied when the whole list is loaded.
          const offline = await taskOffline()
          const hasQueuedChanges = hasUnsentTaskChanges() && offline?.hasPendingChanges()
          const hasLocalIds = latestTasks.current.some(({ id }) => isLocalEntityId(id))
          if (hasQueuedChanges || hasLocalIds || requestedIds.length > maxSingleLoads) {
            await reload()
            continue
          }
          const answers = await Promise.all(requestedIds.map((id) => api.getTask(id).catch(nullIfInaccessible)))
          if (changes !== changeState.current.changes) {
            for (const id of requestedIds) changedIds.add(id)
            continue
          }
          const before = latestTasks.current
          const loadedTasks = answers.filter((task) => !!task)
          const deleted = new Set(requestedIds.filter((_, index) => answers[index] === null))
          updateTasks((previous) => mergeTasks(previous, loadedTasks, deleted))
          offline?.storeLoadedTasks(loadedTasks, deleted)
          changeState.current.changes += 1
          if (affectsCounts(before, latestTasks.current)) callbacks.current.onChanged()
          for (const [index, id] of requestedIds.entries()) {
            if (answers[index] === undefined) failedIds.add(id)
            else failedIds.delete(id)
          }
          if (failedIds.size > 0) backoff.tryLater(() => loadChanged([...failedIds]))
          else backoff.end()
        }
      } finally {
        isIdle = true
      }
    }
  }, [updateTasks, reload, backoff])

  useEffect(() => {
    const loadChanged = (change: RealtimeMessages['tasks:changed']) => {
      if (isRemoteChange(change)) void loadRemoteChanges(change.taskIds)
    }
    // Tasks include their number of reminders.
    const stops = [realtimeClient.on('tasks:changed', loadChanged), realtimeClient.on('reminders:changed', loadChanged)]
    return () => {
      for (const unsubscribe of stops) unsubscribe()
      backoff.end()
    }
  }, [loadRemoteChanges, backoff])

  // Quick capture creates tasks without using this list.
  useEffect(() => {
    return on('sorna:task-inbox-changed', (change) => {
      if (change && !isPendingCapture({ id: change.taskId })) void loadRemoteChanges([change.taskId])
    })
  }, [loadRemoteChanges])

  const actions = useMemo(() => {
    /** Ends a change. After the last one, reloads what was requested in the meantime. */
    const endChange = (mustReload = false) => {
      changeState.current.running -= 1
      if (changeState.current.running > 0) return
      void loadRemoteChanges()
      if (!mustReload && !changeState.current.isStale) return
      changeState.current.isStale = false
      void reload()
    }
    /** Shows a change, sends it, and applies the response. After a failure the server's state is restored. */
    const change = async (
      apply: (tasks: readonly Task[]) => Task[],
      send: () => Promise<TaskUpdateResult | undefined>,
      onFailure?: (error: unknown) => void,
    ): Promise<boolean> => {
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
        isSaved = true
      } catch (error) {
        console.error('[tasks] change failed:', error)
        onFailure?.(error)
      }
      endChange(!isSaved || hasSubtasks)
      if (isSaved) callbacks.current.onChanged()
      return isSaved
    }
    const removeWithUndo = async (ids: readonly string[]) => {
      const offline = await taskOffline()
      if (!offline) return
      changeState.current.changes += 1
      const idSet = new Set(ids)
      const tasksBefore = latestTasks.current
      const { undo, result } = offline.deleteLater(ids, undoDuration)
      updateTasks((previous) => previous.filter(({ id }) => !idSet.has(id)))
      callbacks.current.onChanged()
      const message = ids.length === 1 ? t('tasks.toast.deleted') : t('tasks.toast.deletedMany', { count: ids.length })
      const restore = () => {
        undo()
        changeState.current.changes += 1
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
    const withFields = (id: string, fields: TaskChange) => (previous: readonly Task[]) =>
      previous.map((task) => (task.id === id ? { ...task, ...fields } : task))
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
      changeState.current.creating += 1
      let localId: string | undefined
      try {
        const createTask = () => offline.newTasks.addTask(withNormalizedRepeatRule(fields), reminders)
        const { task, serverTask } = runInWorkspace(workspaceId, createTask)
        const showTask = (shown: Task) => {
          applyLocalChange((previous) => upsertTask(previous, shown))
          onShown(shown.id)
        }
        localId = task?.id
        if (task) showTask(task)
        const stored = await serverTask
        if (!task) showTask(stored)
        else if (stored.id !== task.id) {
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
        const atomic = base || !shown ? { fields, base: base ?? ('one value' as const) } : toAtomicChange(shown, fields)
        return change(
          withFields(id, withoutMergeMetadata(fields)),
          async () => {
            const answer = await api.updateTask(id, atomic.fields, atomic.base)
            const isReopened = fields.status && fields.status !== 'done'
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
        const requestedAt = Date.now()
        const deleted = withDescendants(ids, latestTasks.current)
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
          await removeWithUndo(ids)
          return deleted
        }
        const isSingle = ids.length === 1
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
        const items = siblings.map(({ id }, sortOrder) => ({ id, sortOrder }))
        const moved = new Set(siblings.map(({ id }) => id))
        const before = latestTasks.current.filter(({ id }) => moved.has(id))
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
      setReminderCount: (id: string, count: number) => updateTasks(withFields(id, { activeReminderCount: count })),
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
  }, [updateTasks, reload, reloadDependencies, loadRemoteChanges])

  return { tasks, dependencies, state, reload: reloadAll, loadChanged: loadRemoteChanges, ...actions }
}

/** null: the task was deleted or is no longer accessible. undefined: unknown, so the task is kept. */
function nullIfInaccessible(error: unknown): null | undefined {
  const status = statusOf(error)
  return status === 404 || status === 403 ? null : undefined
}

/** Whether a change affects counts; edits of texts don't. */
function affectsCounts(before: readonly Task[], after: readonly Task[]): boolean {
  function countedFields(tasks: readonly Task[]) {
    return tasks.map(({ id, isCompleted, dueDate, dueAt, projectId }) => [id, isCompleted, dueDate, dueAt, projectId])
  }
  return JSON.stringify(countedFields(before)) !== JSON.stringify(countedFields(after))
}

/** Replaces the local task with the stored one, unless it was deleted in the meantime. */
function replaceLocalTask(tasks: readonly Task[], localId: string, stored: Task): readonly Task[] {
  if (!tasks.some(({ id }) => id === localId)) return tasks
  return tasks
    .filter(({ id }) => id !== stored.id)
    .map((task) => {
      if (task.id === localId) return stored
      return task.parentId === localId ? { ...task, parentId: stored.id } : task
    })
}

/** Moves the siblings, in their new order, to the position of the first one. */
function putInOrder(tasks: readonly Task[], siblings: readonly Task[]): Task[] {
  const order = new Map(siblings.map(({ id }, sortOrder) => [id, sortOrder]))
  const first = tasks.findIndex(({ id }) => order.has(id))
  const others = tasks.filter(({ id }) => !order.has(id))
  const moved = siblings.map((task, sortOrder) => ({ ...task, sortOrder }))
  return [...others.slice(0, first), ...moved, ...others.slice(first)]
}

function hasOnlyDates(fields: TaskChange): boolean {
  return Object.keys(fields).every((name) => name === 'startDate' || name === 'dueDate')
}

function failureMessage(key: 'bulkDeleteFailed' | 'bulkCompleteFailed', error: unknown): string {
  const reason = messageOf(error, '')
  return reason ? `${t(`tasks.toast.${key}`)}: ${reason}` : t(`tasks.toast.${key}`)
}
