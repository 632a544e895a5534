import type { MomentMedia } from '@/api/routes/diary'
import { randomUuid } from '@/lib/randomUuid'
import {
  areOtherPagesOpen,
  getOfflineScope,
  openUnsentStore,
  pageId,
  type UnsentRecord,
  type UnsentStore,
} from '@/offline'

/** A new moment, or a change of an existing one, that the server doesn't have yet. */
export interface MomentDraft {
  workspaceId: string
  text: string
  mood: string
  /** A local date and time, or `''` for the time of posting. */
  time: string
  media: UnsentMedia[]
  /** The time of posting. Posted moments are sent automatically. */
  postedAt?: number
  /** For a changed moment, its date on the server. */
  createdAt?: string
  base?: MomentForm
  /** Identifies all requests of this form for the server. */
  writer?: string
}

export type MomentForm = Pick<MomentDraft, 'text' | 'mood' | 'time' | 'media'>

export interface UnsentMedia extends Pick<MomentMedia, 'type' | 'mimeType'> {
  localKey: string
  /** `null` until the file is uploaded. */
  id: string | null
  /** The reason if the server has rejected the file. */
  failure?: string
}

const maxDraftAge = 30 * 86_400_000
/** New moments by client key, with which the server recognizes repeated requests. */
export const newMoments = openUnsentStore<MomentDraft>('moments')
export const changedMoments = openUnsentStore<MomentDraft>('moment-changes')

/** Opens the store of the current user, which stays the same store after another user has signed in. */
export function openUserMomentStore(name: 'moments' | 'moment-changes'): UnsentStore<MomentDraft> {
  const scope = getOfflineScope()
  return openUnsentStore(name, () => scope)
}

/** Unsent moments of this window and of closed ones, oldest first. */
export function listUnsentMoments(workspaceId: string): UnsentRecord<MomentDraft>[] {
  importFormerDrafts()
  return listOwnAndOrphaned(newMoments).filter(({ content: draft }) => draft.workspaceId === workspaceId)
}

export function listChanges(workspaceId: string): UnsentRecord<MomentDraft>[] {
  return listOwnAndOrphaned(changedMoments).filter(({ content: draft }) => draft.workspaceId === workspaceId)
}

/** The records of this window and those of closed windows. */
export function listOwnAndOrphaned(store: UnsentStore<MomentDraft>): UnsentRecord<MomentDraft>[] {
  const orphaned = new Set(store.listOrphaned())
  return store.list().filter((record) => record.page === pageId || orphaned.has(record))
}

/** Stores the text and the added files as a new moment. Returns its key, or `null` if it can't be stored. */
export async function moveToNewMoment(
  store: UnsentStore<MomentDraft>,
  record: UnsentRecord<MomentDraft>,
  workspaceId: string,
): Promise<string | null> {
  const { text, mood, time, base, postedAt, ...original } = record.content
  const id = randomUuid()
  const media: UnsentMedia[] = []
  for (const item of original.media.filter(({ localKey }) => !base?.media.some((one) => one.localKey === localKey))) {
    const { localKey, type, mimeType } = item
    const file = await store.readFile(record.id, localKey).catch(() => null)
    const isStored = file !== null && (await newMoments.saveFile(id, localKey, file))
    // Uploaded files belong to their workspace and have to be uploaded again.
    media.push(isStored && workspaceId !== original.workspaceId ? { localKey, type, mimeType, id: null } : item)
  }
  const isStored = newMoments.save(id, { workspaceId, text, mood, time, media, ...(postedAt && { postedAt }) })
  if (!isStored) return null
  store.delete(record.id, record)
  return id
}

/** Deletes drafts unused for a month, and returns their number. */
export function deleteExpiredDrafts(now = Date.now()): number {
  const expired = [newMoments, changedMoments].flatMap((store) =>
    store
      .listOrphaned()
      .filter(({ content: draft, savedAt }) => !draft.postedAt && now - savedAt > maxDraftAge)
      .map((record) => () => store.delete(record.id, record)),
  )
  for (const deleteRecord of expired) deleteRecord()
  return expired.length
}

/** The number of posted moments that the server doesn't have yet. */
export const countQueuedMoments = () => newMoments.list().filter(({ content: draft }) => draft.postedAt).length

/** Imports drafts of earlier versions, which had one draft per space for all windows. */
function importFormerDrafts(): void {
  const prefix = `sorna:diary:draft:${getOfflineScope()}:`
  try {
    for (const key of Object.keys(localStorage).filter((name) => name.startsWith(prefix))) {
      const formerDraft = JSON.parse(localStorage.getItem(key) ?? '{}') as {
        version?: number
        text?: string
        mood?: string
        media?: MomentMedia[]
        clientKey?: string
        updatedAt?: number
      }
      // A page of the earlier version may still be writing it.
      const isBeingWritten = areOtherPagesOpen() && Date.now() - (formerDraft.updatedAt ?? 0) < 60_000
      if (formerDraft.version !== 1 || isBeingWritten) continue
      const { text = '', mood = '', media = [], clientKey = randomUuid() } = formerDraft
      const workspaceId = key.slice(prefix.length)
      const storedMedia = media.map((item) => ({ ...item, localKey: item.id }))
      if (newMoments.save(clientKey, { workspaceId, text, mood, time: '', media: storedMedia }))
        localStorage.removeItem(key)
    }
  } catch {
    // The data is invalid, or storage is unavailable.
  }
}
