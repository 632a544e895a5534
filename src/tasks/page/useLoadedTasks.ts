import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { api } from '@/api'
import { followList, isRemoteChange, onServerReturn } from '@/api/followList'
import { type RealtimeMessages, realtimeClient } from '@/api/realtime'
import type { Task, TaskDependency } from '@/api/routes/tasks'
import { onUnconfirmedWrite } from '@/api/unconfirmedWrites'
import { statusOf } from '@/lib/errors'
import { on } from '@/lib/events'
import { createRetryBackoff } from '@/lib/retryBackoff'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { useLatest } from '@/lib/useLatest'
import { isServerSlow } from '@/offline'
import { isPendingCapture } from '../capture/inbox'
import { mergeTasks } from '../model/lists'
import { hasUnsentTaskChanges, taskOffline } from '../offline/install'
import { isLocalEntityId } from '../offline/state'

export interface TaskListCallbacks {
  onChanged(): void
  /** Tasks created offline have server ids now. */
  onNewIds(toServerId: (id: string) => string): void
}

/** If more tasks have changed, the whole list is reloaded. */
const maxSingleLoads = 20

/** Loads tasks and follows changes by others. Responses to requests sent before a change are discarded. */
export function useLoadedTasks(given: TaskListCallbacks) {
  const callbacks = useLatest(given)
  const [tasks, setTasks] = useState<readonly Task[]>([])
  const [dependencies, setDependencies] = useState<readonly TaskDependency[]>([])
  const [state, setState] = useState<'loading' | 'ready' | 'failed'>('loading')
  const latestTasks = useRef(tasks)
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
    const stops = [onServerReturn(() => void reload()), onUnconfirmedWrite(() => void reload())]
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

  return {
    tasks,
    dependencies,
    state,
    latestTasks,
    changeState,
    updateTasks,
    reload,
    reloadDependencies,
    reloadAll,
    loadRemoteChanges,
  }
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
