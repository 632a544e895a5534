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
import { latest } from '@/lib/latest'
import { createRetryBackoff } from '@/lib/retryBackoff'
import { useLatest } from '@/lib/useLatest'
import { isServerSilent } from '@/offline'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { refusalText } from '@/workspace/workspaces'
import { isOnItsWay } from '../capture/inbox'
import { toAtomicChange, withoutMergeMetadata } from '../model/fields'
import { mergeTasks, upsertTask, withAnswer } from '../model/lists'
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
const undoShownFor = 8000
/** If more tasks have changed, the whole list is reloaded. */
const maxAskedFor = 20

/**
 * All tasks of the space, with optimistic updates. Responses to requests sent before a change are discarded and requested
 * again. `onChanged` is called after each change, to update counts; `onNewIds` when a list contains server ids for tasks
 * created offline.
 */
export function useTaskList(onChanged: () => void, onNewIds: (idOf: (id: string) => string) => void) {
  const [tasks, setTasks] = useState<readonly Task[]>([])
  const [dependencies, setDependencies] = useState<readonly TaskDependency[]>([])
  const [state, setState] = useState<'loading' | 'ready' | 'failed'>('loading')
  const current = useRef(tasks)
  const told = useLatest({ onChanged, onNewIds })
  const [ask] = useState(latest)
  const [tries] = useState(createRetryBackoff)
  const counts = useRef({ changes: 0, running: 0, making: 0, isStale: false })
  /** Whether the server has responded once. Until then the local copy is shown if it doesn't respond. */
  const hasLoaded = useRef(false)

  const put = useCallback((next: (tasks: readonly Task[]) => readonly Task[]) => {
    current.current = next(current.current)
    setTasks(current.current)
  }, [])

  const reload = useCallback(async (): Promise<void> => {
    const { changes, running } = counts.current
    const isLatest = ask()
    try {
      const coming = api.getTasks('all')
      if (!hasLoaded.current && (await isServerSilent(coming))) {
        const kept = (await taskOffline())?.listKept()
        if (kept && isLatest()) {
          put(() => [...kept])
          setState('ready')
        }
      }
      const loaded = await coming
      const idOf = (await taskOffline())?.readTaskIds()
      if (!isLatest()) return
      if (running > 0 || counts.current.running > 0 || changes !== counts.current.changes) {
        if (counts.current.running === 0) await reload()
        else counts.current.isStale = true
        return
      }
      // Drafts of an earlier visit may refer to a task by the local id that it had then.
      const mayHaveLocalIds = !hasLoaded.current || current.current.some(({ id }) => isLocalEntityId(id))
      if (idOf && mayHaveLocalIds) told.current.onNewIds(idOf)
      const isOther = hasLoaded.current && isCountedAnew(current.current, loaded)
      put(() => loaded)
      if (isOther) told.current.onChanged()
      hasLoaded.current = true
      setState('ready')
    } catch (error) {
      console.error('Failed to load tasks:', error)
      if (isLatest()) setState((before) => (before === 'ready' ? before : 'failed'))
    }
  }, [put, ask])

  const reloadDependencies = useCallback(async (): Promise<boolean> => {
    // The list also works without dependencies.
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
      for (const stop of stops) stop()
      window.removeEventListener('focus', refresh)
    }
  }, [reload, reloadAll])

  // Reloads once pending changes were sent, because local tasks have server ids then. Rejected changes stay queued.
  useEffect(() => {
    let waiting = 0
    let hasArrived = false
    return on('sorna:task-offline-state-changed', (state) => {
      const { pending, blocked } = state ?? { pending: 0, blocked: 0 }
      // Creations by this page update the list themselves.
      hasArrived ||= pending < waiting && waiting > counts.current.making
      waiting = pending
      if (!hasArrived || pending > blocked) return
      hasArrived = false
      void reload()
    })
  }, [reload])

  /** Loads tasks changed by others, once this page has no pending changes that the response may lack. */
  const followOthers = useMemo(() => {
    const changed = new Set<string>()
    /** Tasks that couldn't be loaded. There is no second event for them, so they are retried. */
    const unread = new Set<string>()
    let isFree = true
    return async function follow(ids: readonly string[] = []): Promise<void> {
      for (const id of ids) changed.add(id)
      if (!isFree) return
      isFree = false
      try {
        while (changed.size > 0 && counts.current.running === 0) {
          const asked = [...changed]
          changed.clear()
          const { changes } = counts.current
          // Pending changes are only applied when the whole list is loaded.
          const offline = await taskOffline()
          const isWaiting = hasUnsentTaskChanges() && offline?.isWaiting()
          const hasNewIds = current.current.some(({ id }) => isLocalEntityId(id))
          if (isWaiting || hasNewIds || asked.length > maxAskedFor) {
            await reload()
            continue
          }
          const answers = await Promise.all(asked.map((id) => api.getTask(id).catch(unlessGone)))
          if (changes !== counts.current.changes) {
            for (const id of asked) changed.add(id)
            continue
          }
          const before = current.current
          const found = answers.filter((task) => !!task)
          const deleted = new Set(asked.filter((_, index) => answers[index] === null))
          put((known) => mergeTasks(known, found, deleted))
          offline?.keepRead(found, deleted)
          counts.current.changes += 1
          if (isCountedAnew(before, current.current)) told.current.onChanged()
          for (const [index, id] of asked.entries()) {
            if (answers[index] === undefined) unread.add(id)
            else unread.delete(id)
          }
          if (unread.size > 0) tries.tryLater(() => follow([...unread]))
          else tries.end()
        }
      } finally {
        isFree = true
      }
    }
  }, [put, reload, tries])

  useEffect(() => {
    const follow = (change: RealtimeMessages['tasks:changed']) => {
      if (isRemoteChange(change)) void followOthers(change.taskIds)
    }
    // Tasks include their number of reminders.
    const stops = [realtimeClient.on('tasks:changed', follow), realtimeClient.on('reminders:changed', follow)]
    return () => {
      for (const stop of stops) stop()
      tries.end()
    }
  }, [followOthers, tries])

  // Quick capture creates tasks without using this list.
  useEffect(() => {
    return on('sorna:task-inbox-changed', (change) => {
      if (change && !isOnItsWay({ id: change.taskId })) void followOthers([change.taskId])
    })
  }, [followOthers])

  const actions = useMemo(() => {
    /** Ends a change. After the last one, reloads what was requested in the meantime. */
    const endChange = (mustReload = false) => {
      counts.current.running -= 1
      if (counts.current.running > 0) return
      void followOthers()
      if (!mustReload && !counts.current.isStale) return
      counts.current.isStale = false
      void reload()
    }
    /** Shows a change, sends it, and applies the response. After a failure the server's state is restored. */
    const change = async (
      show: (tasks: readonly Task[]) => Task[],
      send: () => Promise<TaskUpdateResult | undefined>,
      onFailure?: (error: unknown) => void,
    ): Promise<boolean> => {
      counts.current.changes += 1
      counts.current.running += 1
      put(show)
      let isDone = false
      let hasSubtasks = false
      try {
        const answer = await send()
        if (answer) put((known) => withAnswer(known, answer))
        // The next occurrence of a repeating task has its own subtasks.
        hasSubtasks = !!answer?.generatedTask && current.current.some(({ parentId }) => parentId === answer.task.id)
        isDone = true
      } catch (error) {
        console.error('[tasks] change failed:', error)
        onFailure?.(error)
      }
      endChange(!isDone || hasSubtasks)
      if (isDone) told.current.onChanged()
      return isDone
    }
    /** Deletes tasks with an option to undo. */
    const removeWithWayBack = async (ids: readonly string[]) => {
      const offline = await taskOffline()
      if (!offline) return
      counts.current.changes += 1
      const chosen = new Set(ids)
      const places = current.current
      const { undo, isOver } = offline.deleteLater(ids, undoShownFor)
      put((known) => known.filter(({ id }) => !chosen.has(id)))
      told.current.onChanged()
      const message = ids.length === 1 ? t('tasks.toast.deleted') : t('tasks.toast.deletedMany', { count: ids.length })
      const restore = () => {
        undo()
        counts.current.changes += 1
        put((known) => {
          const now = new Map(known.map((task) => [task.id, task]))
          const order = new Set(places.map(({ id }) => id))
          const back = places.flatMap((task) => now.get(task.id) ?? (chosen.has(task.id) ? task : []))
          return [...known.filter(({ id }) => !order.has(id)), ...back]
        })
        // Other users may have edited the tasks in the meantime.
        void reload()
        told.current.onChanged()
      }
      toast.success(message, undoShownFor, { label: t('tasks.toast.undo'), run: restore })
      isOver.then(
        (stayed) => {
          for (const reason of stayed) toast.info(reason)
          if (stayed.length > 0) void reload()
          told.current.onChanged()
        },
        (error) => {
          toast.error(withReason('bulkDeleteFailed', error))
          void reload()
        },
      )
    }
    const patched = (id: string, fields: TaskChange) => (known: readonly Task[]) =>
      known.map((task) => (task.id === id ? { ...task, ...fields } : task))
    const putChanged: typeof put = (next) => {
      counts.current.changes += 1
      put(next)
    }
    /** Shows the task before it is stored; `onShown` receives its local id. Resolves to false if it was rejected. */
    const create = async (fields: NewTask, { reminders, pictures = [], onShown }: NewTaskOptions): Promise<boolean> => {
      // The user may switch spaces while the code loads.
      const workspaceId = getCurrentWorkspace()
      const offline = await taskOffline()
      if (!offline) return false
      counts.current.making += 1
      let localId: string | undefined
      try {
        const make = () => offline.extras.makeTask(withNormalizedRepeatRule(fields), reminders)
        const { task, isSent } = runInWorkspace(workspaceId, make)
        const show = (shown: Task) => {
          putChanged((known) => upsertTask(known, shown))
          onShown(shown.id)
        }
        localId = task?.id
        if (task) show(task)
        const stored = await isSent
        if (!task) show(stored)
        else if (stored.id !== task.id) {
          told.current.onNewIds(offline.readTaskIds())
          putChanged((known) => withStored(known, task.id, stored))
        }
        // The task is stored: failures of these requests are ignored.
        await Promise.allSettled(pictures.map((id) => api.taskAttachments.bind(id, stored.id)))
        return true
      } catch (error) {
        console.error('Failed to create task:', error)
        putChanged((known) => known.filter(({ id }) => id !== localId))
        toast.error(messageOf(error, t('tasks.toast.createFailed')))
        return false
      } finally {
        counts.current.making -= 1
        told.current.onChanged()
      }
    }
    return {
      create,
      /** Sends the intended state, so that a task completed on another device isn't reopened. */
      toggle: (id: string) => {
        const task = current.current.find((one) => one.id === id)
        if (!task) return
        const isCompleted = isDone(task) ? 0 : 1
        const state = { isCompleted, status: isCompleted ? 'done' : 'todo' } as const
        void change(
          patched(id, state),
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
        const shown = current.current.find((task) => task.id === id)
        const whole = base || !shown ? { fields, base: base ?? ('one value' as const) } : toAtomicChange(shown, fields)
        return change(
          patched(id, withoutMergeMetadata(fields)),
          async () => {
            const answer = await api.updateTask(id, whole.fields, whole.base)
            const isReopened = fields.status && fields.status !== 'done'
            const isOpenHere = current.current.some((task) => task.id === id && !isDone(task))
            if (isReopened && isOpenHere && answer.task && isDone(answer.task))
              toast.info(t('tasks.toast.doneMeanwhile'))
            return answer
          },
          (error) => {
            // The panel reports that the task was deleted, and keeps the text.
            if (isDescription && statusOf(error) === 404) return
            // Failures of other fields are reported in `saveGuard.ts`.
            if (isDescription) toast.error(refusalText(error, t('tasks.toast.descriptionUpdateFailed')))
            else if (failure && isDateAlone(fields)) toast.error(refusalText(error, failure))
          },
        )
      },
      /** Asks for confirmation if there are subtasks, listed or not. Resolves to the deleted ids. */
      remove: async (ids: readonly string[]): Promise<ReadonlySet<string> | null> => {
        const chosenAt = Date.now()
        const deleted = withDescendants(ids, current.current)
        const below = deleted.size - ids.length
        if (below > 0) {
          const isAgreed = await showConfirmDialog({
            title: t('tasks.deleteTask'),
            description: t('tasks.confirmDeleteWithChildren', { count: below }),
            confirmText: t('common.delete'),
            danger: true,
          })
          if (!isAgreed) return null
        } else {
          await removeWithWayBack(ids)
          return deleted
        }
        const isSingle = ids.length === 1
        void change(
          (known) => known.filter(({ id }) => !deleted.has(id)),
          async () => {
            if (isSingle) await api.deleteTask(ids[0] as string, Date.now() - chosenAt)
            else await api.batchTasks([...ids], 'delete', Date.now() - chosenAt)
            return undefined
          },
          (error) =>
            toast.error(
              isSingle ? refusalText(error, t('tasks.toast.deleteFailed')) : withReason('bulkDeleteFailed', error),
            ),
        )
        return deleted
      },
      completeAll: async (ids: readonly string[]) => {
        const chosen = new Set(ids)
        const isSaved = await change(
          (known) => known.map((task) => (chosen.has(task.id) ? { ...task, isCompleted: 1, status: 'done' } : task)),
          async () => {
            await api.batchTasks([...ids], 'complete')
            return undefined
          },
          (error) => toast.error(withReason('bulkCompleteFailed', error)),
        )
        // Completed repeating tasks have a next occurrence.
        if (isSaved) await reload()
      },
      reorder: async (siblings: readonly Task[]) => {
        const items = siblings.map(({ id }, sortOrder) => ({ id, sortOrder }))
        const moved = new Set(siblings.map(({ id }) => id))
        const before = current.current.filter(({ id }) => moved.has(id))
        let isJoined: boolean | undefined
        await change(
          (known) => putInOrder(known, siblings),
          async () => {
            ;({ isJoined } = await api.reorderTasks(items, before))
            return undefined
          },
          (error) => toast.error(refusalText(error, t('tasks.toast.updateFailed'))),
        )
        if (isJoined) await reload()
      },
      setReminderCount: (id: string, count: number) => put(patched(id, { activeReminderCount: count })),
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
  }, [put, reload, reloadDependencies, followOthers])

  return { tasks, dependencies, state, reload: reloadAll, follow: followOthers, ...actions }
}

/** null: the task was deleted or is no longer accessible. undefined: unknown, so the task is kept. */
function unlessGone(error: unknown): null | undefined {
  const status = statusOf(error)
  return status === 404 || status === 403 ? null : undefined
}

/** Whether a change affects counts; edits of texts don't. */
function isCountedAnew(before: readonly Task[], after: readonly Task[]): boolean {
  function counted(tasks: readonly Task[]) {
    return tasks.map(({ id, isCompleted, dueDate, dueAt, projectId }) => [id, isCompleted, dueDate, dueAt, projectId])
  }
  return JSON.stringify(counted(before)) !== JSON.stringify(counted(after))
}

/** Replaces the local task with the stored one, unless it was deleted in the meantime. */
function withStored(tasks: readonly Task[], localId: string, stored: Task): readonly Task[] {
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

function isDateAlone(fields: TaskChange): boolean {
  return Object.keys(fields).every((name) => name === 'startDate' || name === 'dueDate')
}

function withReason(key: 'bulkDeleteFailed' | 'bulkCompleteFailed', error: unknown): string {
  const reason = messageOf(error, '')
  return reason ? `${t(`tasks.toast.${key}`)}: ${reason}` : t(`tasks.toast.${key}`)
}
