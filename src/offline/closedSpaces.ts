import { api } from '@/api'
import { realtimeClient } from '@/api/realtime'
import { personalWorkspace } from '@/api/session'
import { t } from '@/i18n'
import { statusOf } from '@/lib/errors'
import { on } from '@/lib/events'
import { toast } from '@/shell/feedback'
import { onSendOpportunity } from './device/onSendOpportunity'
import { getOfflineScope } from './device/scope'
import { withWindowLock } from './device/withWindowLock'

/*
 * Unsent content of a workspace in which the user may no longer write is moved to their personal space. After a refused
 * request, call `isWorkspaceClosed`; if it returns true, keep the record in its store and call `leaveClosedSpaces`.
 */

interface UnsentContent {
  /** Ids of the records' workspaces, or other ids that `isClosed` checks, such as those of notes. */
  listContainers(): string[]
  load(): Promise<ContentMover>
}

interface ContentMover {
  isClosed?(containerId: string): Promise<boolean>
  /** Uses new idempotency keys: the server may know the old ones. Returns `false` if there was nothing to move. */
  moveToPersonalSpace(containerId: string): Promise<boolean>
}

/** Delay (ms) in which open editors close and store their text. */
const checkDelay = 2000
const unsentContents: UnsentContent[] = []
let timer: ReturnType<typeof setTimeout> | undefined

export function registerUnsentContent(content: UnsentContent): void {
  unsentContents.push(content)
}

export function watchClosedSpaces(): void {
  function checkLater(): void {
    clearTimeout(timer)
    timer = setTimeout(() => void leaveClosedSpaces(), checkDelay)
  }
  onSendOpportunity(checkLater)
  on('sorna:workspace-changed', checkLater)
  realtimeClient.on('workspace:updated', checkLater)
  realtimeClient.on('notes:imported', ({ reason }) => {
    if (reason === 'rights-changed') checkLater()
  })
}

/** Asks the server, unless `error` has another cause. Returns `false` if there is no response. */
export async function isWorkspaceClosed(workspaceId: string | null, error?: unknown): Promise<boolean> {
  const mayBeClosed = error === undefined || [403, 404].includes(statusOf(error) ?? 0)
  if (!mayBeClosed || !workspaceId || workspaceId === personalWorkspace) return false
  try {
    const role = (await api.getWorkspaces()).find(({ id }) => id === workspaceId)?.role
    return !role || role === 'viewer' || role === 'commenter'
  } catch {
    return false
  }
}

/** Moves all unsent content of inaccessible workspaces to the personal space, and notifies the user once. */
export async function leaveClosedSpaces(): Promise<void> {
  if (unsentContents.every(({ listContainers }) => listContainers().length === 0)) return
  const scope = getOfflineScope()
  await withWindowLock('sorna-closed-spaces', async () => {
    let hasMovedContent = false
    for (const { listContainers, load } of unsentContents) {
      for (const containerId of new Set(listContainers())) {
        try {
          const { isClosed = isWorkspaceClosed, moveToPersonalSpace } = await load()
          if (!(await isClosed(containerId)) || getOfflineScope() !== scope) continue
          if (await moveToPersonalSpace(containerId)) hasMovedContent = true
        } catch (error) {
          // The content stays in its store until the next check.
          console.error('[offline] unsent content could not be moved', error)
        }
      }
    }
    if (hasMovedContent) toast.info(t('offline.movedToPersonalSpace'), 8000)
  })
}
