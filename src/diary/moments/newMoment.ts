import { personalWorkspace } from '@/api/session'
import { t } from '@/i18n'
import { clockOf, dateKeyFromToday } from '@/lib/dateKeys'
import { randomUuid } from '@/lib/randomUuid'
import { getOfflineScope, type UnsentRecord } from '@/offline'
import { toast } from '@/shell/feedback'
import { isOnTheWay, sendMoment } from './sending'
import { emptyState, releasePreview, UnsentMoment } from './unsent'
import { dropExpired, listUnsentMoments, openUserMomentStore, type UnsentMomentRecord } from './unsentMoments'
import '../texts'

const composers = new Map<string, NewMoment>()

export class NewMoment extends UnsentMoment {
  constructor(workspaceId: string) {
    super(workspaceId, openUserMomentStore('moments'), randomUuid())
    if (dropExpired() > 0) toast.info(t('diary.draftExpired'))
    const left = listUnsentMoments(workspaceId).findLast(({ content: draft }) => !draft.postedAt)
    if (left) this.goOn(left)
  }

  /** Changes when the user continues with another draft. */
  readonly currentId = (): string => this.id

  readonly dismissNotice = (): void => this.show({ isRestored: false })

  private get isEmpty(): boolean {
    return !this.isWorthKeeping(this.draft()) && this.get().items.length === 0
  }

  /** Other drafts, and posted moments that the server doesn't have yet. */
  listOthers(): UnsentRecord<UnsentMomentRecord>[] {
    return listUnsentMoments(this.workspaceId).filter(({ id }) => id !== this.id)
  }

  /** Continues with another draft. The current one is kept in the list. */
  goOn(record: UnsentRecord<UnsentMomentRecord>): void {
    if (isOnTheWay(record.id) || !this.shelf.takeOver(record)) return
    this.id = record.id
    this.load(record.content, true)
    this.saveDraft()
  }

  /** Starts a moment for a day. A draft for another day is kept in the list. */
  beginOn(day: string): void {
    const today = dateKeyFromToday()
    if ((this.get().time.slice(0, 10) || today) === day) return
    if (!this.isEmpty) this.begin()
    this.change({ time: day === today ? '' : `${day}T${clockOf(new Date())}` })
  }

  /** Starts an empty moment. The previous draft stays stored. */
  begin(): void {
    this.id = randomUuid()
    this.show(emptyState)
  }

  /** Posts the moment. It leaves the composer immediately and returns only if the server rejects it. */
  async post(): Promise<void> {
    if (!this.isReady || !(await this.leaveFailed())) return
    const { id } = this
    const words = { ...this.draft(), postedAt: Date.now() }
    const isKept = this.shelf.save(id, words)
    const { items } = this.get()
    this.begin()
    this.show({ isSending: true })
    const outcome = await sendMoment(id, words)
    this.show({ isSending: false })
    if (outcome === 'refused' || (outcome !== 'sent' && !isKept)) this.takeBack(id, words)
    else if (outcome === 'waiting') toast.info(t('diary.postWaits'))
    else if (outcome === 'unconfirmed') toast.info(t('diary.postUnconfirmed'))
    else for (const { previewUrl } of items) releasePreview(previewUrl)
  }

  private takeBack(id: string, draft: UnsentMomentRecord): void {
    const record = this.listOthers().find((other) => other.id === id)
    const isFree = this.isEmpty
    if (record && isFree) this.goOn(record)
    else if (isFree) {
      this.id = id
      this.load(draft, false)
    } else if (!record) this.change({ text: `${draft.text}\n\n${this.get().text}` })
    if (isFree) this.show({ isRestored: false })
  }

  clear(): void {
    for (const item of this.get().items) this.remove(item, true)
    this.shelf.delete(this.id)
    this.begin()
  }
}

/** Returns the shared draft of an account and space. */
export function openNewMoment(workspaceId: string): NewMoment {
  const place = workspaceId || personalWorkspace
  const key = `${getOfflineScope()}:${place}`
  const known = composers.get(key) ?? new NewMoment(place)
  composers.set(key, known)
  return known
}
