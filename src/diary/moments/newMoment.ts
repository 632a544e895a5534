import { personalWorkspace } from '@/api/session'
import { t } from '@/i18n'
import { dateKeyFromToday, toLocalTime } from '@/lib/dateKeys'
import { randomUuid } from '@/lib/randomUuid'
import { getOfflineScope, type UnsentRecord } from '@/offline'
import { toast } from '@/shell/feedback'
import { isBeingSent, sendMoment } from './sending'
import { emptyState, releasePreview, UnsentMoment } from './unsentMoment'
import { deleteExpiredDrafts, listUnsentMoments, type MomentDraft, openUserMomentStore } from './unsentMomentStore'
import '../texts'

const composers = new Map<string, NewMoment>()

export class NewMoment extends UnsentMoment {
  constructor(workspaceId: string) {
    super(workspaceId, openUserMomentStore('moments'), randomUuid())
    if (deleteExpiredDrafts() > 0) toast.info(t('diary.draftExpired'))
    const lastDraft = listUnsentMoments(workspaceId).findLast(({ content: draft }) => !draft.postedAt)
    if (lastDraft) this.continueDraft(lastDraft)
  }

  /** Changes when the user continues with another draft. */
  readonly getCurrentId = (): string => this.id

  readonly dismissNotice = (): void => this.setState({ isRestored: false })

  private get isEmpty(): boolean {
    return !this.shouldStore(this.draft()) && this.get().items.length === 0
  }

  /** Other drafts, and posted moments that the server doesn't have yet. */
  listOthers(): UnsentRecord<MomentDraft>[] {
    return listUnsentMoments(this.workspaceId).filter(({ id }) => id !== this.id)
  }

  /** Continues with another draft. The current one is kept in the list. */
  continueDraft(record: UnsentRecord<MomentDraft>): void {
    if (isBeingSent(record.id) || !this.store.takeOver(record)) return
    this.id = record.id
    this.loadRecord(record.content, true)
    this.saveDraft()
  }

  /** Starts a moment for a day. A draft for another day is kept in the list. */
  startForDay(day: string): void {
    const today = dateKeyFromToday()
    if ((this.get().time.slice(0, 10) || today) === day) return
    if (!this.isEmpty) this.startNew()
    this.change({ time: day === today ? '' : `${day}T${toLocalTime(new Date())}` })
  }

  /** Starts an empty moment. The previous draft stays stored. */
  startNew(): void {
    this.id = randomUuid()
    this.setState(emptyState)
  }

  /** Posts the moment. It leaves the composer immediately and returns only if the server rejects it. */
  async post(): Promise<void> {
    if (!this.canSend || !(await this.confirmWithoutFailedFiles())) return
    const { id } = this
    const postedDraft = { ...this.draft(), postedAt: Date.now() }
    const isStored = this.store.save(id, postedDraft)
    const { items } = this.get()
    this.startNew()
    this.setState({ isSending: true })
    const outcome = await sendMoment(id, postedDraft)
    this.setState({ isSending: false })
    if (outcome === 'refused' || (outcome !== 'sent' && !isStored)) this.restoreRejected(id, postedDraft)
    else if (outcome === 'waiting') toast.info(t('diary.postWaits'))
    else if (outcome === 'unconfirmed') toast.info(t('diary.postUnconfirmed'))
    else for (const { previewUrl } of items) releasePreview(previewUrl)
  }

  private restoreRejected(id: string, draft: MomentDraft): void {
    const record = this.listOthers().find((other) => other.id === id)
    const isComposerEmpty = this.isEmpty
    if (record && isComposerEmpty) this.continueDraft(record)
    else if (isComposerEmpty) {
      this.id = id
      this.loadRecord(draft, false)
    } else if (!record) this.change({ text: `${draft.text}\n\n${this.get().text}` })
    if (isComposerEmpty) this.setState({ isRestored: false })
  }

  clear(): void {
    for (const item of this.get().items) this.remove(item, true)
    this.store.delete(this.id)
    this.startNew()
  }
}

/** Returns the shared draft of an account and space. */
export function openNewMoment(workspaceId: string): NewMoment {
  const spaceId = workspaceId || personalWorkspace
  const key = `${getOfflineScope()}:${spaceId}`
  const composer = composers.get(key) ?? new NewMoment(spaceId)
  composers.set(key, composer)
  return composer
}
