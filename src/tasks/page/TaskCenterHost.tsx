import '@/tasks/texts'
import { useEffect, useState } from 'react'
import { getCurrentWorkspace, WORKSPACE_CHANGED_EVENT } from '@/api/session'
import { on } from '@/lib/events'
import { TaskSmartViewShell } from '../labels/TaskSmartViewShell'
import { TaskCenterPage } from './TaskCenterPage'

/** Another workspace begins afresh. */
export function TaskCenterHost() {
  const [workspace, setWorkspace] = useState(getCurrentWorkspace)
  useEffect(() => on(WORKSPACE_CHANGED_EVENT, () => setWorkspace(getCurrentWorkspace())), [])
  return (
    <TaskSmartViewShell key={workspace}>
      <TaskCenterPage />
    </TaskSmartViewShell>
  )
}
