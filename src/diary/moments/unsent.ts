import { api } from '@/api'
import type { DiaryPost } from '@/api/routes/diary'
import { t } from '@/i18n'
import { dateKeyFromToday } from '@/lib/dateKeys'
import { randomUuid } from '@/lib/randomUuid'
import { getOfflineScope, type KeptWords, type Shelf } from '@/offline'
import { showConfirmDialog, toast } from '@/shell/feedback'
import {
  changedMoments,
  dropExpired,
  type KeptMedia,
  type KeptMoment,
  listKept,
  newMoments,
  ofThisWindow,
  shelfOfWriter,
} from './kept'
import { diaryMediaUrl, type MediaKind, momentMediaList, sortOutFiles } from './media'
import { clockOf, toDatetimeLocalValue } from './momentTime'
import { bodyOf, isForLater, isOnTheWay, sendMoment, uploadFile, withFilesSent } from './sending'

/** A picture or video on its way into a moment. */
export interface ComposerMediaItem {
  localKey: string
  /** null until the upload has succeeded. */
  id: string | null
  type: MediaKind
  previewUrl: string
  mimeType: string
  /** `waiting`: the server is away, and gets it with the moment. */
  status: 'uploading' | 'ready' | 'waiting' | 'error'
  errorMessage?: string
}

export interface UnsentState {
  text: string
  mood: string
  /** A local date and time, or "" for the moment of posting. */
  time: string
  items: readonly ComposerMediaItem[]
  isSending: boolean
  /** What stands there was written earlier. */
  isRestored: boolean
  /** The device has no room for the draft. */
  isUnkept: boolean
}

const empty: UnsentState = {
  ...{ text: '', mood: '', time: '', items: [] },
  ...{ isSending: false, isRestored: false, isUnkept: false },
}

/** What somebody is writing, outside any component: uploads and the draft go on while they look at something else. */
class UnsentMoment {
  protected state: UnsentState = empty
  private readonly listeners = new Set<() => void>()
  /** On the shelf, or only in this page where the device is full. */
  private readonly files = new Map<string, { file: File; isKept?: boolean }>()

  constructor(
    readonly workspaceId: string,
    protected readonly shelf: Shelf<KeptMoment>,
    /** Under which its words are kept. */
    protected id: string,
  ) {}

  readonly get = (): UnsentState => this.state

  readonly subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener)
    return () => this.listeners.delete(listener)
  }

  protected show(patch: Partial<UnsentState>): void {
    this.state = { ...this.state, ...patch }
    for (const listener of this.listeners) listener()
  }

  change(patch: Partial<Pick<UnsentState, 'text' | 'mood' | 'time' | 'items'>>): void {
    this.show(patch)
    this.keep()
  }

  get isReady(): boolean {
    const { text, items, isSending } = this.state
    const isUploading = items.some(({ status }) => status === 'uploading')
    return !isSending && !isUploading && (text.trim() !== '' || items.some(({ status }) => status !== 'error'))
  }

  add(files: readonly File[], place: 'composer' | 'editor'): void {
    const held = this.state.items.map(({ type }) => type)
    const { accepted, refused } = sortOutFiles(files, held, place)
    for (const reason of refused) toast.error(reason)
    const items = accepted.map(({ file, type }): ComposerMediaItem => {
      const localKey = randomUuid()
      this.files.set(localKey, { file })
      const previewUrl = URL.createObjectURL(file)
      return { localKey, id: null, type, status: 'uploading', previewUrl, mimeType: file.type }
    })
    this.show({ items: [...this.state.items, ...items] })
    for (const item of items) void this.upload(item, place === 'composer')
  }

  /** For a file that could not be sent. */
  readonly tryAgain = (item: ComposerMediaItem): void => {
    this.changeItem(item.localKey, { status: 'uploading', errorMessage: undefined })
    void this.upload(item, true)
  }

  protected changeItem(localKey: string, fields: Partial<ComposerMediaItem>): void {
    this.change({
      items: this.state.items.map((item) => (item.localKey === localKey ? { ...item, ...fields } : item)),
    })
  }

  private async upload({ localKey, mimeType }: ComposerMediaItem, tells: boolean): Promise<void> {
    const { id: place } = this
    const known = this.files.get(localKey)
    const file = known?.file ?? (await this.shelf.readFile(place, localKey).catch(() => null))
    const keeping = known && !known.isKept ? this.shelf.keepFile(place, localKey, known.file) : Promise.resolve(true)
    void keeping.then((isKept) => {
      if (known) known.isKept = isKept
      this.keep()
    })
    try {
      if (!file) throw new Error(t('diary.media.uploadFailed'))
      const stored = await uploadFile(file, localKey, mimeType, this.workspaceId)
      this.changeItem(localKey, { ...stored, status: 'ready' })
    } catch (error) {
      console.error('Diary media upload failed:', error)
      const message = (error instanceof Error && error.message) || ''
      if (file && isForLater(error) && (await keeping)) return this.changeItem(localKey, { status: 'waiting' })
      if (tells) toast.error(message || t('diary.media.uploadFailed'))
      this.changeItem(localKey, { status: 'error', errorMessage: message || 'upload failed' })
    }
  }

  /** `deletes`: nothing else shows the file. */
  remove({ localKey, id, status, previewUrl }: ComposerMediaItem, deletes: boolean): void {
    this.change({ items: this.state.items.filter((item) => item.localKey !== localKey) })
    this.files.delete(localKey)
    releasePreview(previewUrl)
    if (deletes && status === 'ready' && id) api.diaryImages.remove(id).catch(() => {})
  }

  /** Asks before files stay behind. `false`: they shall not. */
  protected async leaveFailed(): Promise<boolean> {
    const failed = this.state.items.filter(({ status }) => status === 'error')
    if (failed.length === 0) return true
    const question = {
      title: t('fixed.diary.leaveFiles', { count: failed.length }),
      description: t('fixed.diary.leaveFilesText'),
      confirmText: t('fixed.diary.leaveFilesAction'),
    }
    if (!(await showConfirmDialog(question))) return false
    for (const item of failed) this.remove(item, false)
    return this.isReady
  }

  protected words(): KeptMoment {
    const { text, mood, time, items } = this.state
    const media = items.flatMap(({ localKey, id, type, mimeType, errorMessage }): KeptMedia[] => {
      const isHere = id !== null || this.files.get(localKey)?.isKept !== false
      return isHere ? [{ localKey, id, type, mimeType, ...(errorMessage && { failure: errorMessage }) }] : []
    })
    return { workspaceId: this.workspaceId, text, mood, time, media }
  }

  protected isWorthKeeping({ text, mood, media }: KeptMoment): boolean {
    return text.trim() !== '' || mood !== '' || media.length > 0
  }

  protected keep(): void {
    const words = this.words()
    const isWorth = this.isWorthKeeping(words)
    if (!isWorth) this.shelf.drop(this.id)
    const isUnkept = isWorth && !this.shelf.keep(this.id, words)
    if (isUnkept !== this.state.isUnkept) this.show({ isUnkept })
  }

  protected load({ text, mood, time, media }: KeptMoment, isRestored: boolean): void {
    this.show({ text, mood, time, items: media.map(keptItem), isRestored })
    void this.showFiles(media)
  }

  /** Addresses of pictures hold for a day or two; drafts wait longer. */
  private async showFiles(media: readonly KeptMedia[]): Promise<void> {
    const ids = media.flatMap(({ id }) => id ?? [])
    if (ids.length > 0) await api.diaryImages.refreshAddresses(ids).catch(() => {})
    const found = new Map<string, Partial<ComposerMediaItem>>()
    for (const { localKey, id } of media) {
      const file = id ? null : await this.shelf.readFile(this.id, localKey).catch(() => null)
      if (id) found.set(localKey, { previewUrl: diaryMediaUrl(id) })
      else if (file) found.set(localKey, { previewUrl: URL.createObjectURL(file) })
      // The browser died before the device had it.
      else found.set(localKey, { status: 'error', errorMessage: t('diary.media.uploadFailed') })
    }
    this.show({ items: this.state.items.map((item) => ({ ...item, ...found.get(item.localKey) })) })
  }
}

/** The new moment of a space. */
export class NewMoment extends UnsentMoment {
  constructor(workspaceId: string) {
    super(workspaceId, shelfOfWriter('moments'), randomUuid())
    if (dropExpired() > 0) toast.info(t('diary.draftExpired'))
    const left = listKept(workspaceId).findLast(({ words }) => !words.postedAt)
    if (left) this.goOn(left)
  }

  /** Another one, when somebody goes on with something else. */
  readonly currentId = (): string => this.id

  readonly dismissNotice = (): void => this.show({ isRestored: false })

  private get isEmpty(): boolean {
    return !this.isWorthKeeping(this.words()) && this.state.items.length === 0
  }

  /** Others that aren't posted yet, or not on the server. */
  listOthers(): KeptWords<KeptMoment>[] {
    return listKept(this.workspaceId).filter(({ id }) => id !== this.id)
  }

  /** What stands there is kept, and stays among the others. */
  goOn(record: KeptWords<KeptMoment>): void {
    if (isOnTheWay(record.id) || !this.shelf.takeOver(record)) return
    this.id = record.id
    this.load(record.words, true)
    this.keep()
  }

  /** Whatever somebody writes for another day stays with that day, among the others. */
  beginOn(day: string): void {
    const today = dateKeyFromToday()
    if ((this.state.time.slice(0, 10) || today) === day) return
    if (!this.isEmpty) this.begin()
    this.change({ time: day === today ? '' : `${day}T${clockOf(new Date())}` })
  }

  private begin(): void {
    this.id = randomUuid()
    this.show(empty)
  }

  /** The moment leaves at once, and comes back only when the server refuses it. */
  async post(): Promise<void> {
    if (!this.isReady || !(await this.leaveFailed())) return
    const { id } = this
    const words = { ...this.words(), postedAt: Date.now() }
    const isKept = this.shelf.keep(id, words)
    const { items } = this.state
    this.begin()
    this.show({ isSending: true })
    const outcome = await sendMoment(id, words)
    this.show({ isSending: false })
    if (outcome === 'sent') for (const { previewUrl } of items) releasePreview(previewUrl)
    else if (outcome === 'waiting' && isKept) toast.info(t('fixed.diary.postWaits'))
    else this.takeBack(id, words)
  }

  private takeBack(id: string, words: KeptMoment): void {
    const record = this.listOthers().find((other) => other.id === id)
    const isFree = this.isEmpty
    if (record && isFree) this.goOn(record)
    else if (isFree) this.load(words, false)
    else if (!record) this.change({ text: `${words.text}\n\n${this.state.text}` })
    if (isFree) this.show({ isRestored: false })
  }

  clear(): void {
    for (const item of this.state.items) this.remove(item, true)
    this.shelf.drop(this.id)
    this.begin()
  }
}

/** The change of an old moment comes back with its card. */
class MomentChange extends UnsentMoment {
  private readonly before: string
  private readonly createdAt: string

  constructor(post: DiaryPost, workspaceId: string) {
    super(workspaceId, shelfOfWriter('moment-changes'), post.id)
    const media = momentMediaList(post).map((item) => ({ ...item, localKey: item.id }))
    const { contentText: text, mood, createdAt } = post
    this.createdAt = createdAt
    this.load({ workspaceId, text, mood, time: toDatetimeLocalValue(createdAt), media }, false)
    this.before = JSON.stringify(this.words())
    const [left] = this.shelf.listLeft(post.id).slice(-1)
    if (left) this.shelf.takeOver(left)
    const kept = this.shelf.read(post.id)
    if (kept) this.load(kept, false)
  }

  protected override words(): KeptMoment {
    return { ...super.words(), createdAt: this.createdAt }
  }

  protected override isWorthKeeping(words: KeptMoment): boolean {
    return JSON.stringify(words) !== this.before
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
      const post = await api.updateDiary(this.id, bodyOf(words))
      if (this.state.text === words.text) return post
      // Somebody has typed on.
      this.show({ isSending: false })
      return this.save()
    } catch (error) {
      console.error('Save diary failed:', error)
      const isAway = isForLater(error)
      toast.error(isAway ? t('fixed.diary.changeWaits') : (error as Error).message || t('diary.saveFailed'))
      this.show({ isSending: false })
      return null
    }
  }

  end(): void {
    this.shelf.drop(this.id)
    for (const { previewUrl } of this.state.items) releasePreview(previewUrl)
  }
}

export type { MomentChange, UnsentMoment }

function keptItem({ localKey, id, type, mimeType = '', failure }: KeptMedia): ComposerMediaItem {
  const status = id ? 'ready' : failure ? 'error' : 'waiting'
  const previewUrl = id ? diaryMediaUrl(id) : ''
  return { localKey, id, type, mimeType, status, previewUrl, ...(failure && { errorMessage: failure }) }
}

function releasePreview(url: string): void {
  if (url.startsWith('blob:')) URL.revokeObjectURL(url)
}

const composers = new Map<string, NewMoment>()

/** One for each account and space. */
export function unsentFor(workspaceId: string): NewMoment {
  const place = workspaceId || 'personal'
  const key = `${getOfflineScope()}:${place}`
  const known = composers.get(key) ?? new NewMoment(place)
  composers.set(key, known)
  return known
}

const changes = new Map<string, MomentChange>()

const changeKey = (id: string) => `${getOfflineScope()}:${id}`

export function changeOf(post: DiaryPost, workspaceId: string): MomentChange {
  const key = changeKey(post.id)
  const known = changes.get(key) ?? new MomentChange(post, workspaceId)
  changes.set(key, known)
  return known
}

/** Here, or in a window that is gone. */
export function isBeingChanged(id: string): boolean {
  return changes.has(changeKey(id)) || ofThisWindow(changedMoments).some((record) => record.id === id)
}

/** The moment is gone: what was written for it can still be posted. */
export function freeChange(id: string): void {
  for (const record of ofThisWindow(changedMoments).filter((one) => one.id === id)) {
    const { createdAt: _, ...words } = record.words
    // Its files went with it.
    if (newMoments.keep(randomUuid(), { ...words, media: [] })) changedMoments.drop(id, record)
  }
  changes.delete(changeKey(id))
}

export function endChange(id: string): void {
  changes.get(changeKey(id))?.end()
  changes.delete(changeKey(id))
}
