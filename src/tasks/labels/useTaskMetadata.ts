/*
 * Keeps a local copy of the labels, views, projects and tasks, and runs the writes on them.
 * Metadata is read on mount and through followList, tasks only when loadTasks is called. Writes go
 * through attempt, which reloads after success and shows a message after failure. Label and
 * completion changes appear before the server answers and are put back if the request fails.
 */
import { useCallback, useEffect, useMemo, useState } from 'react'
import { api } from '@/api'
import { followList } from '@/api/followList'
import type { TaskMetadata } from '@/api/routes/taskLabels'
import type { Task, TaskProject, TaskUpdateResult } from '@/api/routes/tasks'
import { personalWorkspace } from '@/api/session'
import { t } from '@/i18n'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { toast } from '@/shell/feedback'
import { refusalText } from '@/workspace/workspaces'
import { applyUpdateResult } from '../model/lists'
import '../texts'

export type TaskMetadataStore = ReturnType<typeof useTaskMetadata>

const emptyMetadata: TaskMetadata = { workspaceId: personalWorkspace, labels: [], assignments: {}, views: [] }

/** Labels, views, projects and tasks of the space. Tasks are reloaded whenever a screen that shows them opens. */
export function useTaskMetadata() {
  const [metadata, setMetadata] = useState(emptyMetadata)
  const [projects, setProjects] = useState<readonly TaskProject[]>([])
  const [tasks, setTasks] = useState<readonly Task[] | 'failed' | null>(null)

  // Passed uncalled, so React runs it once and the tracker stays the same for the life of the
  // component.
  const [beginRequest] = useState(trackLatestRequest)
  // Resolves to false instead of throwing, so the caller decides whether the user hears of a
  // failure.
  const read = useCallback(async (): Promise<boolean> => {
    const isLatest = beginRequest()
    try {
      // If either request fails, neither result is stored.
      const [loadedMetadata, loadedProjects] = await Promise.all([api.taskMetadata.read(), api.getTaskProjects()])
      // An overtaken read counts as success, because something newer now determines the state.
      if (!isLatest()) return true
      setMetadata(loadedMetadata)
      setProjects(loadedProjects)
      return true
    } catch (error) {
      console.error('task metadata load failed', error)
      return false
    }
  }, [beginRequest])

  const reload = useCallback(async () => {
    if (!(await read())) toast.error(t('tasks.smart.loadFailed'))
  }, [read])

  const loadTasks = useCallback(async () => {
    try {
      setTasks(await api.getTasks('all'))
    } catch (error) {
      console.error('task metadata task load failed', error)
      toast.error(t('tasks.smart.loadFailed'))
      // A failed refresh keeps the list already on screen; 'failed' is for when there is none.
      setTasks((before) => (Array.isArray(before) ? before : 'failed'))
    }
    // Completed repeating tasks have passed their labels to the next occurrence.
    void read()
  }, [read])

  useEffect(() => void reload(), [reload])
  useEffect(() => followList('taskLabels', read), [read])

  const actions = useMemo(() => {
    /** Reports a failure to the user. Resolves to true on success. */
    const attempt = async (work: () => Promise<unknown>): Promise<boolean> => {
      try {
        await work()
        // A failed reload shows its own message and doesn't throw, so a saved change still
        // resolves to true.
        await reload()
        return true
      } catch (error) {
        toast.error(refusalText(error, t('tasks.smart.updateFailed')))
        // The server may have applied the change despite the error.
        void read()
        return false
      }
    }
    const showLabels = (taskId: string, labelIds: string[]) => {
      // Responses to earlier requests don't include this change and must be ignored.
      beginRequest()
      setMetadata((before) => ({ ...before, assignments: { ...before.assignments, [taskId]: labelIds } }))
    }
    return {
      attempt,
      setLabels: async (taskId: string, before: string[], labelIds: string[]) => {
        showLabels(taskId, labelIds)
        if (await attempt(() => api.taskMetadata.setLabels(taskId, labelIds, before))) return
        showLabels(taskId, before)
        // Putting the old labels back has made the read started by attempt outdated, so its answer
        // will be ignored and another is needed.
        await read()
      },
      toggle: async (task: Task) => {
        const isCompleted = task.isCompleted ? 0 : 1
        const fields = { isCompleted, status: isCompleted ? 'done' : 'todo' } as const
        const show = (answer: TaskUpdateResult) =>
          setTasks((before) => (Array.isArray(before) ? applyUpdateResult(before, answer) : before))
        // Shows the wished state at once. The server's answer then replaces it, possibly with a
        // generated task, or the original task is put back on failure.
        show({ task: { ...task, ...fields }, generatedTask: null })
        const isSaved = await attempt(async () => show(await api.updateTask(task.id, fields, 'one value')))
        if (!isSaved) show({ task, generatedTask: null })
      },
    }
  }, [reload, read, beginRequest])

  return { metadata, projects, tasks, loadTasks, ...actions }
}
