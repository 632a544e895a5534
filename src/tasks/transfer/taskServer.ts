import { ApiError } from '@/api/request'
import { tasksOnServer } from '@/api/routes/taskTransfers'
import { getCurrentWorkspace } from '@/api/session'
import { t } from '@/i18n'
import { taskOffline } from '../offline/install'
import './texts'

export type TaskServer = Awaited<ReturnType<typeof openTaskServer>>

/** Whether the server has rejected the request. Without a response the outcome is unknown. */
export const wasRefused = (error: unknown): error is ApiError => error instanceof ApiError

/** Opens direct access to the current space's tasks on the server, after sending pending changes. */
export async function openTaskServer() {
  const workspaceId = getCurrentWorkspace()
  const offline = await taskOffline()
  await offline?.flush()
  if (offline && (await offline.pending()) > 0) throw new Error(t('taskTransferFiles.changesWaiting'))
  return { workspaceId, ...tasksOnServer(workspaceId) }
}
