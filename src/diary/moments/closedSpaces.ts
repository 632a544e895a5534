import { api } from '@/api'
import { personalWorkspace } from '@/api/session'
import { getOfflineScope } from '@/offline'
import { convertChangeToNewMoment } from './momentChange'
import { openNewMoment } from './newMoment'
import { isAccessDenied, isOnTheWay, notifyMomentListeners, notifyMomentsMoved } from './sending'
import {
  changedMoments,
  copyForPersonalSpace,
  listOwnAndOrphaned,
  listTeamsWithUnsentMoments,
  listUnsentMoments,
  newMoments,
} from './unsentMoments'

/**
 * Somebody was put out of a team, or may only read there by now: their drafts go on in their own space. What they have posted
 * already finds its way there by itself.
 */
export async function moveDraftsFromClosedSpaces(): Promise<void> {
  const writer = getOfflineScope()
  for (const workspaceId of listTeamsWithUnsentMoments()) {
    if ((await isClosedToWriter(workspaceId)) && getOfflineScope() === writer) await moveDrafts(workspaceId)
  }
}

function isClosedToWriter(workspaceId: string): Promise<boolean> {
  return api
    .getDiaryTimeline(null, 1, {}, workspaceId)
    .then(({ permission }) => permission === 'read' || permission === 'comment', isAccessDenied)
}

async function moveDrafts(workspaceId: string): Promise<void> {
  const drafts = listUnsentMoments(workspaceId).filter(({ id, words }) => !words.postedAt && !isOnTheWay(id))
  const changes = listOwnAndOrphaned(changedMoments).filter(({ words }) => words.workspaceId === workspaceId)
  if (drafts.length + changes.length === 0) return
  openNewMoment(workspaceId).begin()
  for (const record of drafts) {
    if (newMoments.takeOver(record))
      newMoments.keep(record.id, await copyForPersonalSpace(newMoments, record.id, record.words))
  }
  for (const { id } of changes) await convertChangeToNewMoment(id, personalWorkspace)
  notifyMomentListeners()
  notifyMomentsMoved()
}
