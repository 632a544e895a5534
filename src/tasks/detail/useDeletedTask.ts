import { useEffect, useState } from 'react'
import { api } from '@/api'
import type { Task, TaskChange } from '@/api/routes/tasks'
import { messageOf, statusOf } from '@/lib/errors'
import { toast } from '@/shell/feedback'
import { withoutMergeMetadata } from '../model/fields'
import { deletedTaskEditId, shownDeletedTaskEditId } from '../offline/deletedTaskEdits'
import { taskOffline } from '../offline/install'

/** Whether another user has deleted the open task. Its unsaved text is then kept on this device. */
export function useDeletedTask(task: Task, isListed: boolean) {
  const { id } = task
  const [isMissing, setMissing] = useState(false)
  const [hasUnsavedText, setHasUnsavedText] = useState(false)
  useEffect(() => {
    setMissing(false)
    if (isListed) return
    let isCurrent = true
    // The list may be truncated because device storage is full, so ask the server.
    api.getTask(id).catch((error) => isCurrent && setMissing(statusOf(error) === 404))
    return () => {
      isCurrent = false
    }
  }, [id, isListed])

  const isDeleted = isMissing && !isListed
  useEffect(() => {
    if (!isDeleted) return
    shownDeletedTaskEditId.set(deletedTaskEditId(id))
    return () => shownDeletedTaskEditId.set(null)
  }, [id, isDeleted])

  const storeUnsavedText = async (_id: string, edit: TaskChange): Promise<boolean> => {
    try {
      const offline = await taskOffline()
      offline?.storeDeletedTaskEdit(task, withoutMergeMetadata(edit))
      setHasUnsavedText(true)
      return true
    } catch (error) {
      toast.error(messageOf(error, ''))
      return false
    }
  }

  return { isDeleted, hasUnsavedText, storeUnsavedText }
}
