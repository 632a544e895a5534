import { api } from '@/api'
import { classifyFailure } from '@/api/failures'
import { ApiError } from '@/api/request'
import type { DiaryPost, DiaryPostBody } from '@/api/routes/diary'
import { isSessionOver } from '@/api/session'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { createListeners } from '@/lib/listeners'
import { createRetryBackoff } from '@/lib/retryBackoff'
import {
  isWorkspaceClosed,
  leaveClosedSpaces,
  onPageClosed,
  rejectIfServerOffline,
  type UnsentStore,
  withWindowLock,
} from '@/offline'
import { toast } from '@/shell/feedback'
import { momentMediaList } from './media'
import { datetimeLocalToIso } from './momentTime'
import {
  listOwnAndOrphaned,
  type MomentDraft,
  newMoments,
  openUserMomentStore,
  type UnsentMedia,
} from './unsentMomentStore'
import '../texts'

/* Sends posted moments until the server has them, even after their window was closed. Rejected ones become drafts. */

interface StoredFile {
  id: string
  type: 'image' | 'video'
  mimeType: string
}

/** Moments delayed by more milliseconds than this are dated by the time of posting instead of arrival. */
const maxSendDelay = 60_000
const sendingIds = new Set<string>()
/** Running and successful uploads of this page by space and file name. */
const uploads = new Map<string, Promise<StoredFile>>()
const listeners = createListeners()
const lastSentBySpace = new Map<string, DiaryPost>()
const backoff = createRetryBackoff()
let isRetryScheduled = false
let isWatchingWindows = false

export const isBeingSent = (id: string) => sendingIds.has(id)

/** Calls `listener` whenever the state of a posted moment may have changed, also when another window was closed. */
export function addMomentListener(listener: () => void): () => void {
  if (!isWatchingWindows) onPageClosed(notifyMomentListeners)
  isWatchingWindows = true
  return listeners.add(listener)
}

export const getLastSent = (workspaceId: string) => lastSentBySpace.get(workspaceId)

export function notifyMomentListeners(): void {
  listeners.notify()
}

/** `unconfirmed`: waiting, but the server may have it already. `moved`: the author has lost access to the workspace. */
type Outcome = 'sent' | 'waiting' | 'unconfirmed' | 'refused' | 'moved'

export async function sendMoment(id: string, content: MomentDraft): Promise<Outcome> {
  const store = openUserMomentStore('moments')
  sendingIds.add(id)
  notifyMomentListeners()
  let outcome: Outcome = 'sent'
  try {
    let current = content
    const uploadedDraft = await uploadMedia(store, id, content, (localKey, change) => {
      current = {
        ...current,
        media: current.media.map((item) => (item.localKey === localKey ? { ...item, ...change } : item)),
      }
      store.save(id, current)
    })
    const body = toBody(uploadedDraft)
    const stored = await api.postDiary({ ...body, clientKey: id }, content.workspaceId)
    // An earlier attempt had arrived, and the text has been changed since.
    const post = hasSameContent(stored, body) ? stored : await api.updateDiary(stored.id, body, {}, id)
    lastSentBySpace.set(content.workspaceId, post)
    store.delete(id)
    if (!isRetryScheduled) backoff.end()
  } catch (error) {
    console.error('Post failed:', error)
    const kind = classifyFailure(error)
    const isTemporary = kind !== 'rejected' || isSessionOver(error as ApiError)
    outcome = isTemporary ? (kind === 'offline' ? 'waiting' : 'unconfirmed') : 'refused'
    if (await isWorkspaceClosed(content.workspaceId, error)) {
      outcome = 'moved'
      void leaveClosedSpaces()
    } else if (isTemporary) scheduleRetry()
    else {
      // Only messages from the server are more specific.
      toast.error(error instanceof ApiError ? error.message : t('diary.postFailed'))
      const { postedAt: _, ...draft } = store.read(id) ?? content
      store.save(id, draft)
    }
  }
  sendingIds.delete(id)
  notifyMomentListeners()
  return outcome
}

/** Runs `work` while no other window sends or moves queued moments. */
export const withMomentLock = <T>(work: () => Promise<T>) => withWindowLock('sorna-moments', work)

/** Sends all waiting moments, including those of closed windows. */
export function sendQueuedMoments(): Promise<void> {
  isRetryScheduled = false
  return withMomentLock(async () => {
    for (const record of listOwnAndOrphaned(newMoments)) {
      if (!record.content.postedAt || sendingIds.has(record.id)) continue
      if (newMoments.takeOver(record)) await sendMoment(record.id, record.content)
    }
  })
}

function scheduleRetry(): void {
  if (isRetryScheduled) return
  isRetryScheduled = true
  backoff.tryLater(sendQueuedMoments)
}

/** Uploads the files of a moment. `onFileResult` is called after each one; a rejected file ends the attempt. */
export async function uploadMedia(
  store: UnsentStore<MomentDraft>,
  id: string,
  draft: MomentDraft,
  onFileResult: (localKey: string, change: Partial<UnsentMedia>) => void,
): Promise<MomentDraft> {
  const media: UnsentMedia[] = []
  for (const item of draft.media) {
    const { localKey, id: fileId, mimeType } = item
    const file = fileId ? null : await store.readFile(id, localKey)
    media.push(item)
    if (!file) continue
    try {
      const stored = await rejectIfServerOffline(uploadFile(file, localKey, mimeType, draft.workspaceId))
      onFileResult(localKey, stored)
      media[media.length - 1] = { ...item, ...stored }
    } catch (error) {
      if (classifyFailure(error) === 'rejected')
        onFileResult(localKey, { failure: messageOf(error, t('diary.media.uploadFailed')) })
      throw error
    }
  }
  return { ...draft, media }
}

/** Uploads a file once. A retry during a slow upload waits for that upload instead of starting another one. */
export function uploadFile(file: Blob, name: string, mimeType = '', workspaceId: string): Promise<StoredFile> {
  const key = `${workspaceId} ${name}`
  const upload = uploads.get(key) ?? send()
  uploads.set(key, upload)
  upload.catch(() => uploads.delete(key))
  return upload

  async function send(): Promise<StoredFile> {
    const namedFile = file instanceof File ? file : new File([file], name, { type: mimeType })
    const stored = await api.diaryImages.upload(namedFile, workspaceId)
    return { id: stored.id, type: stored.type, mimeType: stored.mimeType ?? namedFile.type }
  }
}

export function toBody({ text, mood, time, media, postedAt }: Omit<MomentDraft, 'workspaceId'>): DiaryPostBody {
  const files = media.flatMap(({ id, type }) => (id ? [{ id, type }] : []))
  const hasWaited = postedAt !== undefined && Date.now() - postedAt > maxSendDelay
  const createdAt = datetimeLocalToIso(time) ?? (hasWaited ? new Date(postedAt).toISOString() : undefined)
  return {
    contentText: text.trim(),
    mood,
    media: files,
    images: files.filter(({ type }) => type === 'image').map(({ id }) => id),
    ...(createdAt && { createdAt }),
  }
}

function hasSameContent(post: DiaryPost, { contentText, mood, media }: DiaryPostBody): boolean {
  const ids = (files: readonly { id: string }[]) => files.map(({ id }) => id).join()
  return post.contentText === contentText && post.mood === mood && ids(momentMediaList(post)) === ids(media)
}
