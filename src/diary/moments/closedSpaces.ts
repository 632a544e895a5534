import { api } from '@/api'
import { personalWorkspace } from '@/api/session'
import { getOfflineScope } from '@/offline'
import { changedMoments, inOwnSpace, listKept, listTeams, newMoments, ofThisWindow } from './kept'
import { freeChange } from './momentChange'
import { unsentFor } from './newMoment'
import { isClosed, isOnTheWay, tell, tellOfMove } from './sending'

/**
 * Somebody was put out of a team, or may only read there by now: their drafts go on in their own space. What they have posted
 * already finds its way there by itself.
 */
export async function leaveClosedSpaces(): Promise<void> {
  const writer = getOfflineScope()
  for (const workspaceId of listTeams()) {
    if ((await isClosedToWriter(workspaceId)) && getOfflineScope() === writer) await moveDrafts(workspaceId)
  }
}

function isClosedToWriter(workspaceId: string): Promise<boolean> {
  return api
    .getDiaryTimeline(null, 1, {}, workspaceId)
    .then(({ permission }) => permission === 'read' || permission === 'comment', isClosed)
}

async function moveDrafts(workspaceId: string): Promise<void> {
  const drafts = listKept(workspaceId).filter(({ id, words }) => !words.postedAt && !isOnTheWay(id))
  const changes = ofThisWindow(changedMoments).filter(({ words }) => words.workspaceId === workspaceId)
  if (drafts.length + changes.length === 0) return
  unsentFor(workspaceId).begin()
  for (const record of drafts) {
    if (newMoments.takeOver(record)) newMoments.keep(record.id, await inOwnSpace(newMoments, record.id, record.words))
  }
  for (const { id } of changes) await freeChange(id, personalWorkspace)
  tell()
  tellOfMove()
}
