/*
 * Turns one action on a link into a single API request. Errors reach the caller, and so do
 * confirmation and reloading, which aren't handled here.
 */
import { api } from '@/api'
import type { NoteShare } from '@/api/routes/sharing'

export type ShareAction = 'switch' | 'reset' | 'rotate' | 'delete'

export function changeLink({ id, isActive, maxViews }: NoteShare, action: ShareAction): Promise<unknown> {
  if (action === 'delete') return api.deleteShare(id)
  if (action === 'reset') return api.updateShare(id, { resetViews: true }, { maxViews })
  if (action === 'rotate') return api.updateShare(id, { rotateToken: true }, 'one value')
  // Only 'switch' is left. The new value is the opposite of the one passed in, so an outdated
  // `link` would send the wrong direction.
  return api.updateShare(id, { isActive: isActive ? 0 : 1 }, 'one value')
}
