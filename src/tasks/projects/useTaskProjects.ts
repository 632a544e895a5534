/*
 * Keeps the list of projects and the selected filter in React state and sends changes to the
 * server. Requests that the user should hear about go through one helper, which turns a failure
 * into a toast and undefined, so the actions change state only after a success. The list is loaded
 * on mount and again through followList, which also drops a selection whose project is gone. A
 * second hook wraps creation with name trimming and a busy flag for forms.
 */
import { useCallback, useEffect, useMemo, useState } from 'react'
import { api } from '@/api'
import { followList } from '@/api/followList'
import type { TaskProject, TaskProjectChange } from '@/api/routes/tasks'
import { t } from '@/i18n'
import { toast } from '@/shell/feedback'
import { refusalText } from '@/workspace/workspaces'
import '../texts'

export type TaskProjects = ReturnType<typeof useTaskProjects>

/** The first one is the default for new projects. */
export const projectColors = [
  '#6366f1',
  '#ef4444',
  '#f59e0b',
  '#10b981',
  '#3b82f6',
  '#8b5cf6',
  '#ec4899',
  '#6b7280',
] as const

/** The projects of the space, and the one by which the task list is filtered. */
export function useTaskProjects() {
  const [projects, setProjects] = useState<readonly TaskProject[]>([])
  const [selectedProjectId, setSelectedProjectId] = useState<string | null>(null)

  // The empty dependency list keeps the functions identical between renders. The effects below
  // depend on them and would otherwise reload after each render.
  const actions = useMemo(() => {
    /** Reports a failure to the user and resolves to undefined. */
    const attempt = async <T>(operation: 'load' | 'create' | 'update' | 'delete', request: () => Promise<T>) => {
      try {
        return await request()
      } catch (error) {
        console.error(`Failed to ${operation} project:`, error)
        toast.error(refusalText(error, t(`tasks.projectFailed.${operation}`)))
        return undefined
      }
    }
    const actions = {
      reload: async () => {
        const loaded = await attempt('load', () => api.getTaskProjects())
        // After a failure the old list stays. An empty array is truthy, so it does replace the
        // list.
        if (loaded) setProjects(loaded)
      },
      /** Reloads the counts after a change to tasks. Failures are ignored. */
      refreshCounts: async () => {
        const loaded = await api.getTaskProjects().catch(() => null)
        if (loaded) setProjects(loaded)
        return loaded
      },
      createProject: async (name: string) => {
        const project = await attempt('create', () => api.createTaskProject({ name }))
        if (project) {
          // The id is filtered out first because a reload may already have brought the project.
          // Adding b to [a, b] gives [a, b], not [a, b, b].
          setProjects((before) => [...before.filter(({ id }) => id !== project.id), project])
          setSelectedProjectId(project.id)
        }
        // The server may have created it despite the error.
        else void actions.refreshCounts()
        return project !== undefined
      },
      updateProject: async (id: string, fields: TaskProjectChange, original: TaskProjectChange) => {
        const project = await attempt('update', () => api.updateTaskProject(id, fields, original))
        // Replaces the project in place, so the order of the list stays the same.
        if (project) setProjects((before) => before.map((one) => (one.id === id ? project : one)))
        return project
      },
      deleteProject: async (id: string) => {
        if (!(await attempt('delete', () => api.deleteTaskProject(id)))) return
        setProjects((before) => before.filter((one) => one.id !== id))
        // Another selected project stays selected.
        setSelectedProjectId((before) => (before === id ? null : before))
      },
    }
    return actions
  }, [])

  const { reload, refreshCounts } = actions
  // With void the effect returns undefined. React would take a returned promise for a cleanup
  // function.
  useEffect(() => void reload(), [reload])
  useEffect(() => {
    return followList('taskProjects', async () => {
      const loaded = await refreshCounts()
      // A failed refresh gives null and must not clear the filter, since it says nothing about
      // which projects exist.
      if (loaded) setSelectedProjectId((before) => (loaded.some(({ id }) => id === before) ? before : null))
      return loaded !== null
    })
  }, [refreshCounts])

  // Accepts just an id or null, while the raw setter would also take an updater function.
  const select = useCallback((id: string | null) => setSelectedProjectId(id), [])
  return { projects, selectedProjectId, setSelectedProjectId: select, ...actions }
}

export function useNewProject({ createProject }: Pick<TaskProjects, 'createProject'>) {
  const [isBusy, setBusy] = useState(false)
  const create = async (name: string): Promise<boolean> => {
    // A name of spaces counts as empty.
    if (isBusy || !name.trim()) return false
    setBusy(true)
    // createProject reports a failed request as false instead of rejecting, so the busy flag is
    // reset after failures, too.
    const isCreated = await createProject(name.trim())
    setBusy(false)
    return isCreated
  }

  return { isBusy, create }
}
