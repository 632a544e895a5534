import { useEffect, useState } from 'react'
import { getCurrentWorkspace, WORKSPACE_CHANGED_EVENT } from '@/api/session'
import { TaskSmartViewShell } from '../labels/TaskSmartViewShell'
import { TaskCenterPage } from './TaskCenterPage'

/** Another workspace begins afresh. */
export function TaskCenterHost() {
  const [workspace, setWorkspace] = useState(getCurrentWorkspace)
  useEffect(() => {
    const follow = () => setWorkspace(getCurrentWorkspace())
    window.addEventListener(WORKSPACE_CHANGED_EVENT, follow)
    return () => window.removeEventListener(WORKSPACE_CHANGED_EVENT, follow)
  }, [])
  return (
    <TaskSmartViewShell key={workspace}>
      <TaskCenterPage />
    </TaskSmartViewShell>
  )
}
