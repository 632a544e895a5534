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
import { bodyOf, notifyMomentListeners, withFilesSent } from './sending'
import { releasePreview, UnsentMoment } from './unsent'
import {
  changedMoments,
  listOwnAndOrphaned,
  type MomentForm,
  moveToNewMoment,
  openUserMomentStore,
  type UnsentMomentRecord,
} from './unsentMoments'
import '../texts'

const maxPerDay = 200
const changes = new Map<string, MomentChange>()

export function openMomentChange(post: DiaryPost, workspaceId: string): MomentChange {
  const key = changeKey(post.id)
  const known = changes.get(key) ?? new MomentChange(post, workspaceId)
  changes.set(key, known)
  return known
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
    const opened = { text, mood, time: toDatetimeLocalValue(createdAt), media }
    const [left] = this.shelf.listOrphaned(post.id).slice(-1)
    if (left) this.shelf.takeOver(left)
    const kept = this.shelf.read(post.id)
    this.createdAt = createdAt
    this.base = kept?.base ?? opened
    this.writer = kept?.writer ?? randomUuid()
    this.load(kept ?? { workspaceId, ...opened }, false)
  }

  protected override draft(): UnsentMomentRecord {
    return { ...super.draft(), createdAt: this.createdAt, base: this.base, writer: this.writer }
  }

  protected override isWorthKeeping(draft: UnsentMomentRecord): boolean {
    return !saysTheSame(draft, this.base)
  }

  /** Saves the change. Returns `null` after a failure; the change stays in the form. */
  async save(): Promise<DiaryPost | null> {
    if (!this.isReady || !(await this.leaveFailed())) return null
    this.show({ isSending: true })
    try {
      const draft = await withFilesSent(this.shelf, this.id, this.draft(), (localKey, { failure, ...stored }) =>
        this.changeItem(
          localKey,
          failure ? { status: 'error', errorMessage: failure } : { ...stored, status: 'ready' },
        ),
      )
      const post = await api.updateDiary(this.id, bodyOf(draft), bodyOf(this.base), this.writer)
      if (saysTheSame(this.draft(), draft)) return post
      // The user has continued to write, so it is saved again.
      this.show({ isSending: false })
      return this.save()
    } catch (error) {
      console.error('Save diary failed:', error)
      // If only the answer was lost, the server may have saved the change.
      const kind = classifyFailure(error)
      const isAway = kind === 'offline' || (kind !== 'rejected' && !isMarkedUnconfirmed(error))
      toast.error(isAway ? t('diary.changeWaits') : messageOf(error, t('diary.saveFailed')))
      this.show({ isSending: false })
      return null
    }
  }

  end(): void {
    this.shelf.delete(this.id)
    for (const { previewUrl } of this.get().items) releasePreview(previewUrl)
  }
}

function saysTheSame(one: MomentForm, other: MomentForm): boolean {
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
export const isBeingChanged = (id: string) => changes.has(changeKey(id)) || hasUnsavedMomentChange(id)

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
  const { items, hasMore } = await api.getDiaryTimeline(null, maxPerDay, day, workspaceId)
  return !hasMore && items.every((moment) => moment.id !== id)
}

/** Converts the change of a deleted or inaccessible moment to a new moment. Returns its key. */
export async function convertChangeToNewMoment(id: string, workspaceId?: string): Promise<string | null> {
  let free: string | null = null
  changes.delete(changeKey(id))
  for (const record of listOwnAndOrphaned(changedMoments).filter((one) => one.id === id)) {
    free = (await moveToNewMoment(changedMoments, record, workspaceId ?? record.content.workspaceId)) ?? free
  }
  notifyMomentListeners()
  return free
}

export function endChange(id: string): void {
  changes.get(changeKey(id))?.end()
  changes.delete(changeKey(id))
}
