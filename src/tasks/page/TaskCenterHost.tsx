/*
 * Mounts the task page with the current workspace as its key, so that a change of workspace makes
 * React discard the component state below it, such as an open dialog, and start afresh.
 */
import { useEffect, useState } from 'react'
import { getCurrentWorkspace } from '@/api/session'
import { on } from '@/lib/events'
import { TaskSmartViewShell } from '../labels/TaskSmartViewShell'
import { TaskCenterPage } from './TaskCenterPage'

export function TaskCenterHost() {
  const [workspaceId, setWorkspaceId] = useState(getCurrentWorkspace)
  useEffect(() => on('sorna:workspace-changed', () => setWorkspaceId(getCurrentWorkspace())), [])
  return (
    <TaskSmartViewShell key={workspaceId}>
      {(initialTaskId) => <TaskCenterPage initialTaskId={initialTaskId} />}
    </TaskSmartViewShell>
  )
}
