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
 * A user may lose write access to a workspace while this device still holds unsent content for it. That content goes on
 * in their personal space. Each feature registers once how its records get there; a sender whose request was refused
 * asks `isWorkspaceClosed`, leaves the record in its store, and calls `leaveClosedSpaces`.
 */

/** One feature's unsent records on this device. */
interface UnsentContent {
  /** Ids of the workspaces that they were written for, or of whatever `isClosed` asks about. */
  listPlaces(): string[]
  load(): Promise<ContentMover>
}

interface ContentMover {
  isClosed?(place: string): Promise<boolean>
  /**
   * Moves what was written for `place`, under idempotency keys that the server doesn't know: by the old ones it may
   * find a record that is out of reach now. `false`: there was nothing.
   */
  moveToPersonalSpace(place: string): Promise<boolean>
}

/** An open editor closes first, and stores what is being typed. */
const checkDelay = 2000
const contents: UnsentContent[] = []
let timer: ReturnType<typeof setTimeout> | undefined

export function registerUnsentContent(content: UnsentContent): void {
  contents.push(content)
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

/**
 * Whether the user may no longer write in the workspace. Asks the server, unless `refusal` has another reason; `false`
 * if there is no answer.
 */
export async function isWorkspaceClosed(workspaceId: string | null, refusal?: unknown): Promise<boolean> {
  const mayBeClosed = refusal === undefined || [403, 404].includes(statusOf(refusal) ?? 0)
  if (!mayBeClosed || !workspaceId || workspaceId === personalWorkspace) return false
  try {
    const role = (await api.getWorkspaces()).find(({ id }) => id === workspaceId)?.role
    return !role || role === 'viewer' || role === 'commenter'
  } catch {
    return false
  }
}

/** Moves the unsent content of all features from closed places to the personal space, and notifies the user once. */
export async function leaveClosedSpaces(): Promise<void> {
  if (contents.every(({ listPlaces }) => listPlaces().length === 0)) return
  const scope = getOfflineScope()
  await withWindowLock('sorna-closed-spaces', async () => {
    let hasMoved = false
    for (const { listPlaces, load } of contents) {
      for (const place of new Set(listPlaces())) {
        try {
          const { isClosed = isWorkspaceClosed, moveToPersonalSpace } = await load()
          if (!(await isClosed(place)) || getOfflineScope() !== scope) continue
          if (await moveToPersonalSpace(place)) hasMoved = true
        } catch (error) {
          // It stays where it is until the next check.
          console.error('[offline] unsent content could not be moved', error)
        }
      }
    }
    if (hasMoved) toast.info(t('offline.movedToPersonalSpace'), 8000)
  })
}
