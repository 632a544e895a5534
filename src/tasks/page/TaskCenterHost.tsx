import { useEffect, useState } from 'react'
import { getCurrentWorkspace } from '@/api/session'
import { on } from '@/lib/events'
import { TaskSmartViewShell } from '../labels/TaskSmartViewShell'
import { TaskCenterPage } from './TaskCenterPage'

/** Another workspace begins afresh. */
export function TaskCenterHost() {
  const [workspace, setWorkspace] = useState(getCurrentWorkspace)
  useEffect(() => on('sorna:workspace-changed', () => setWorkspace(getCurrentWorkspace())), [])
  return (
    <TaskSmartViewShell key={workspace}>
      <TaskCenterPage />
    </TaskSmartViewShell>
  )
}
