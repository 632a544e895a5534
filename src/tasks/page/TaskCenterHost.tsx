import { useEffect, useState } from 'react'
import { getCurrentWorkspace, workspaceChangedEvent } from '@/api/session'
import { on } from '@/lib/events'
import { TaskSmartViewShell } from '../labels/TaskSmartViewShell'
import { TaskCenterPage } from './TaskCenterPage'

/** Another workspace begins afresh. */
export function TaskCenterHost() {
  const [workspace, setWorkspace] = useState(getCurrentWorkspace)
  useEffect(() => on(workspaceChangedEvent, () => setWorkspace(getCurrentWorkspace())), [])
  return (
    <TaskSmartViewShell key={workspace}>
      <TaskCenterPage />
    </TaskSmartViewShell>
  )
}
