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

/** The change of an old moment comes back with its card. */
class MomentChange extends UnsentMoment {
  /** The form as it was opened: others may have changed the moment since, and only what differs from it is saved. */
  private readonly base: MomentForm
  private readonly writer: string
  private readonly createdAt: string

  constructor(post: DiaryPost, workspaceId: string) {
    super(workspaceId, openUserMomentStore('moment-changes'), post.id)
    const media = momentMediaList(post).map((item) => ({ ...item, localKey: item.id }))
    const { contentText: text, mood, createdAt } = post
    const opened = { text, mood, time: toDatetimeLocalValue(createdAt), media }
    const [left] = this.shelf.listLeft(post.id).slice(-1)
    if (left) this.shelf.takeOver(left)
    const kept = this.shelf.read(post.id)
    this.createdAt = createdAt
    this.base = kept?.base ?? opened
    this.writer = kept?.writer ?? randomUuid()
    this.load(kept ?? { workspaceId, ...opened }, false)
  }

  protected override words(): UnsentMomentRecord {
    return { ...super.words(), createdAt: this.createdAt, base: this.base, writer: this.writer }
  }

  protected override isWorthKeeping(words: UnsentMomentRecord): boolean {
    return !saysTheSame(words, this.base)
  }

  /** null: not saved; what was changed stays in its field. */
  async save(): Promise<DiaryPost | null> {
    if (!this.isReady || !(await this.leaveFailed())) return null
    this.show({ isSending: true })
    try {
      const words = await withFilesSent(this.shelf, this.id, this.words(), (localKey, { failure, ...stored }) =>
        this.changeItem(
          localKey,
          failure ? { status: 'error', errorMessage: failure } : { ...stored, status: 'ready' },
        ),
      )
      const post = await api.updateDiary(this.id, bodyOf(words), bodyOf(this.base), this.writer)
      if (saysTheSame(this.words(), words)) return post
      // Somebody has written on.
      this.show({ isSending: false })
      return this.save()
    } catch (error) {
      console.error('Save diary failed:', error)
      // Unless the server is away, it may have saved the change, and only its answer got lost.
      const kind = classifyFailure(error)
      const isAway = kind === 'offline' || (kind !== 'rejected' && !isMarkedUnconfirmed(error))
      toast.error(isAway ? t('diary.changeWaits') : messageOf(error, t('diary.saveFailed')))
      this.show({ isSending: false })
      return null
    }
  }

  end(): void {
    this.shelf.drop(this.id)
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

/** Here, or in a window that is gone. */
export const isBeingChanged = (id: string) => changes.has(changeKey(id)) || hasUnsavedMomentChange(id)

/** Somebody has written in it since it was opened. */
export const hasUnsavedMomentChange = (id: string) =>
  listOwnAndOrphaned(changedMoments).some((record) => record.id === id)

/** Of a day with more moments than that, the timeline tells. */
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

/** The moment is gone, or its workspace is closed: its change can still be posted as a new one. Returns the new key. */
export async function convertChangeToNewMoment(id: string, workspaceId?: string): Promise<string | null> {
  let free: string | null = null
  changes.delete(changeKey(id))
  for (const record of listOwnAndOrphaned(changedMoments).filter((one) => one.id === id)) {
    free = (await moveToNewMoment(changedMoments, record, workspaceId ?? record.words.workspaceId)) ?? free
  }
  notifyMomentListeners()
  return free
}

export function endChange(id: string): void {
  changes.get(changeKey(id))?.end()
  changes.delete(changeKey(id))
}
