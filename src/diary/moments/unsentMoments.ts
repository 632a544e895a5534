import type { MomentMedia } from '@/api/routes/diary'
import { randomUuid } from '@/lib/randomUuid'
import { areOthersOpen, getOfflineScope, openUnsentStore, pageId, type UnsentRecord, type UnsentStore } from '@/offline'

/** A moment, or the change of one, that the server hasn't got. */
export interface UnsentMomentRecord {
  workspaceId: string
  text: string
  mood: string
  /** A local date and time, or "" for the moment of posting. */
  time: string
  media: UnsentMedia[]
  /** When somebody pressed "Post": from then on it goes out by itself. */
  postedAt?: number
  /** Of a moment that is being changed: where it stands on the server. */
  createdAt?: string
  /** What the form showed when it was opened. */
  base?: MomentForm
  /** By which the server knows all that this form sends. */
  writer?: string
}

export type MomentForm = Pick<UnsentMomentRecord, 'text' | 'mood' | 'time' | 'media'>

export interface UnsentMedia extends Pick<MomentMedia, 'type' | 'mimeType'> {
  /** The name of its file on the shelf. */
  localKey: string
  /** null: the server hasn't got the file. */
  id: string | null
  /** The server has refused it. */
  failure?: string
}

const maxDraftAge = 30 * 86_400_000
/** New moments, each by its key: the server knows a moment again by that, so that none is posted twice. */
export const newMoments = openUnsentStore<UnsentMomentRecord>('moments')
/** Changes of old ones, by their ids. */
export const changedMoments = openUnsentStore<UnsentMomentRecord>('moment-changes')

/** One of these that stays with whoever is signed in: what comes late is still theirs. */
export function openUserMomentStore(name: 'moments' | 'moment-changes'): UnsentStore<UnsentMomentRecord> {
  const scope = getOfflineScope()
  return openUnsentStore(name, () => scope)
}

/** Those of this window and of windows that are gone, the oldest first. */
export function listUnsentMoments(workspaceId: string): UnsentRecord<UnsentMomentRecord>[] {
  takeOverFormer()
  return listOwnAndOrphaned(newMoments).filter(({ words }) => words.workspaceId === workspaceId)
}

export function listChanges(workspaceId: string): UnsentRecord<UnsentMomentRecord>[] {
  return listOwnAndOrphaned(changedMoments).filter(({ words }) => words.workspaceId === workspaceId)
}

/** Its own, and what no open window looks after. */
export function listOwnAndOrphaned(shelf: UnsentStore<UnsentMomentRecord>): UnsentRecord<UnsentMomentRecord>[] {
  const left = new Set(shelf.listLeft())
  return shelf.list().filter((record) => record.page === pageId || left.has(record))
}

/**
 * Continues a record as a new moment of `workspaceId`, without the files that the moment had before its change. Returns the
 * new key; null: the device has no room.
 */
export async function moveToNewMoment(
  shelf: UnsentStore<UnsentMomentRecord>,
  record: UnsentRecord<UnsentMomentRecord>,
  workspaceId: string,
): Promise<string | null> {
  const { text, mood, time, base, postedAt, ...words } = record.words
  const id = randomUuid()
  const media: UnsentMedia[] = []
  for (const item of words.media.filter(({ localKey }) => !base?.media.some((one) => one.localKey === localKey))) {
    const { localKey, type, mimeType } = item
    const file = await shelf.readFile(record.id, localKey).catch(() => null)
    const isKept = file !== null && (await newMoments.keepFile(id, localKey, file))
    // An uploaded file belongs to its workspace.
    media.push(isKept && workspaceId !== words.workspaceId ? { localKey, type, mimeType, id: null } : item)
  }
  const isKept = newMoments.keep(id, { workspaceId, text, mood, time, media, ...(postedAt && { postedAt }) })
  if (!isKept) return null
  shelf.drop(record.id, record)
  return id
}

/** Gives the number of drafts that nobody has looked at for a month, and drops them. */
export function dropExpired(now = Date.now()): number {
  const expired = [newMoments, changedMoments].flatMap((shelf) =>
    shelf
      .listLeft()
      .filter(({ words, keptAt }) => !words.postedAt && now - keptAt > maxDraftAge)
      .map((record) => () => shelf.drop(record.id, record)),
  )
  for (const drop of expired) drop()
  return expired.length
}

/** For whoever leaves the account. */
export const countQueuedMoments = () => newMoments.list().filter(({ words }) => words.postedAt).length

/** Earlier versions had one draft for each space, whichever window wrote it. */
function takeOverFormer(): void {
  const prefix = `sorna:diary:draft:${getOfflineScope()}:`
  try {
    for (const key of Object.keys(localStorage).filter((name) => name.startsWith(prefix))) {
      const former = JSON.parse(localStorage.getItem(key) ?? '{}') as {
        version?: number
        text?: string
        mood?: string
        media?: MomentMedia[]
        clientKey?: string
        updatedAt?: number
      }
      // Of a page that is older than the update, and still writes.
      const isBeingWritten = areOthersOpen() && Date.now() - (former.updatedAt ?? 0) < 60_000
      if (former.version !== 1 || isBeingWritten) continue
      const { text = '', mood = '', media = [], clientKey = randomUuid() } = former
      const workspaceId = key.slice(prefix.length)
      const kept = media.map((item) => ({ ...item, localKey: item.id }))
      if (newMoments.keep(clientKey, { workspaceId, text, mood, time: '', media: kept })) localStorage.removeItem(key)
    }
  } catch {
    // Written by something else, or there is no storage.
  }
}
