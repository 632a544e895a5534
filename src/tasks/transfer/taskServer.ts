import { ApiError } from '@/api/request'
import { tasksOnServer } from '@/api/routes/taskTransfers'
import { getCurrentWorkspace } from '@/api/session'
import { t } from '@/i18n'
import { taskOffline } from '../offline/install'
import './texts'

export type TaskServer = Awaited<ReturnType<typeof openTaskServer>>

/** Without an answer nobody knows whether it was done; a refusal says so. */
export const wasRefused = (error: unknown): error is ApiError => error instanceof ApiError

/** The open space's tasks at the server. What still waits here goes first. */
export async function openTaskServer() {
  const workspaceId = getCurrentWorkspace()
  const offline = await taskOffline()
  await offline?.flush()
  if (offline && (await offline.pending()) > 0) throw new Error(t('taskTransferFiles.changesWaiting'))
  return { workspaceId, ...tasksOnServer(workspaceId) }
}
