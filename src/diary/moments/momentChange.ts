import { api } from '@/api'
import { classifyFailure } from '@/api/failures'
import type { DiaryPost } from '@/api/routes/diary'
import { isMarkedUnconfirmed } from '@/api/unconfirmedWrites'
import { t } from '@/i18n'
import { addDaysToDateKey } from '@/lib/dateKeys'
import { messageOf } from '@/lib/errors'
import { isEqual } from '@/lib/mergeChange'
import { randomUuid } from '@/lib/randomUuid'
import { getOfflineScope } from '@/offline'
import { toast } from '@/shell/feedback'
import { momentMediaList } from './media'
import { momentDay, toDatetimeLocalValue } from './momentTime'
import { notifyMomentListeners, toBody, uploadMedia } from './sending'
import { releasePreview, UnsentMoment } from './unsentMoment'
import {
  changedMoments,
  listOwnAndOrphaned,
  type MomentDraft,
  type MomentForm,
  moveToNewMoment,
  openUserMomentStore,
} from './unsentMomentStore'
import '../texts'

const maxMomentsPerDay = 200
const openChanges = new Map<string, MomentChange>()

export function openMomentChange(post: DiaryPost, workspaceId: string): MomentChange {
  const key = changeKey(post.id)
  const change = openChanges.get(key) ?? new MomentChange(post, workspaceId)
  openChanges.set(key, change)
  return change
}

/** An unsaved change of an existing moment. It is restored together with the card of the moment. */
class MomentChange extends UnsentMoment {
  /** The form as opened. Only differences from it are saved, because others may have changed the moment since. */
  private readonly base: MomentForm
  private readonly writer: string
  private readonly createdAt: string

  constructor(post: DiaryPost, workspaceId: string) {
    super(workspaceId, openUserMomentStore('moment-changes'), post.id)
    const media = momentMediaList(post).map((item) => ({ ...item, localKey: item.id }))
    const { contentText: text, mood, createdAt } = post
    const original = { text, mood, time: toDatetimeLocalValue(createdAt), media }
    const [orphaned] = this.store.listOrphaned(post.id).slice(-1)
    if (orphaned) this.store.takeOver(orphaned)
    const storedChange = this.store.read(post.id)
    this.createdAt = createdAt
    this.base = storedChange?.base ?? original
    this.writer = storedChange?.writer ?? randomUuid()
    this.loadRecord(storedChange ?? { workspaceId, ...original }, false)
  }

  protected override draft(): MomentDraft {
    return { ...super.draft(), createdAt: this.createdAt, base: this.base, writer: this.writer }
  }

  protected override shouldStore(draft: MomentDraft): boolean {
    return !hasSameContent(draft, this.base)
  }

  /** Saves the change. Returns `null` after a failure; the change stays in the form. */
  async save(): Promise<DiaryPost | null> {
    if (!this.canSend || !(await this.confirmWithoutFailedFiles())) return null
    this.setState({ isSending: true })
    try {
      const draft = await uploadMedia(this.store, this.id, this.draft(), (localKey, { failure, ...stored }) =>
        this.updateItem(
          localKey,
          failure ? { status: 'error', errorMessage: failure } : { ...stored, status: 'ready' },
        ),
      )
      const post = await api.updateDiary(this.id, toBody(draft), toBody(this.base), this.writer)
      if (hasSameContent(this.draft(), draft)) return post
      // The user has continued to write, so it is saved again.
      this.setState({ isSending: false })
      return this.save()
    } catch (error) {
      console.error('Save diary failed:', error)
      // Unconfirmed writes have their own message: the server may have saved the change.
      const kind = classifyFailure(error)
      const canRetry = kind === 'offline' || (kind !== 'rejected' && !isMarkedUnconfirmed(error))
      toast.error(canRetry ? t('diary.changeWaits') : messageOf(error, t('diary.saveFailed')))
      this.setState({ isSending: false })
      return null
    }
  }

  dispose(): void {
    this.store.delete(this.id)
    for (const { previewUrl } of this.get().items) releasePreview(previewUrl)
  }
}

function hasSameContent(one: MomentForm, other: MomentForm): boolean {
  const [first, second] = [one, other].map(({ text, mood, time, media }) => [
    text,
    mood,
    time,
    media.map(({ id, localKey }) => id ?? localKey),
  ])
  return isEqual(first, second)
}

const changeKey = (id: string) => `${getOfflineScope()}:${id}`

/** Whether the moment has an unsaved change from this or a closed window. */
export const isBeingEdited = (id: string) => openChanges.has(changeKey(id)) || hasUnsavedMomentChange(id)

export const hasUnsavedMomentChange = (id: string) =>
  listOwnAndOrphaned(changedMoments).some((record) => record.id === id)

/** Checks whether a moment was deleted. Returns `false` if its day has too many moments to tell. */
export async function isMomentDeleted(
  { id, createdAt }: Pick<DiaryPost, 'id' | 'createdAt'>,
  workspaceId: string,
): Promise<boolean> {
  const from = momentDay(createdAt)
  if (!from) return false
  const day = { from, to: addDaysToDateKey(from, 1) }
  const { items, hasMore } = await api.getDiaryTimeline(null, maxMomentsPerDay, day, workspaceId)
  return !hasMore && items.every((moment) => moment.id !== id)
}

/** Converts the change of a deleted or inaccessible moment to a new moment. Returns its key. */
export async function convertChangeToNewMoment(id: string, workspaceId?: string): Promise<string | null> {
  let newId: string | null = null
  openChanges.delete(changeKey(id))
  for (const record of listOwnAndOrphaned(changedMoments).filter((one) => one.id === id)) {
    newId = (await moveToNewMoment(changedMoments, record, workspaceId ?? record.content.workspaceId)) ?? newId
  }
  notifyMomentListeners()
  return newId
}

export function discardChange(id: string): void {
  openChanges.get(changeKey(id))?.dispose()
  openChanges.delete(changeKey(id))
}
