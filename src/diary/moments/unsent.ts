import { api } from '@/api'
import { ApiError } from '@/api/request'
import type { DiaryPost, DiaryPostBody, MomentMedia } from '@/api/routes/diary'
import { t } from '@/i18n'
import { randomUuid } from '@/lib/randomUuid'
import { getOfflineScope } from '@/offline'
import { toast } from '@/shell/feedback'
import { diaryMediaUrl, type MediaKind, momentMediaList, sortOutFiles } from './media'
import { datetimeLocalToIso, toDatetimeLocalValue } from './momentTime'

/** A picture or video on its way into a moment. */
export interface ComposerMediaItem {
  localKey: string
  /** null until the upload has succeeded. */
  id: string | null
  type: MediaKind
  previewUrl: string
  mimeType: string
  status: 'uploading' | 'ready' | 'error'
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

interface DiaryDraft {
  version: 1
  workspaceId: string
  text: string
  mood: string
  media: MomentMedia[]
  updatedAt: number
  /** Posting it has failed: it waits as long as it takes. */
  isFailed?: boolean
  clientKey?: string
}

const draftLifetime = 20 * 60 * 60_000
const draftDelay = 300

const empty: UnsentState = {
  ...{ text: '', mood: '', time: '', items: [] },
  ...{ isSending: false, isRestored: false, isUnkept: false },
}

/**
 * What somebody is writing, outside any component: uploads and the draft go on while they look at something else. One
 * for each account and space, and one for each moment that is being changed.
 */
export class UnsentMoment {
  private state: UnsentState
  private readonly listeners = new Set<() => void>()
  private timer: ReturnType<typeof setTimeout> | undefined
  private isFailed = false
  /** The same for a repeated attempt at the same content. */
  private sent: { key: string; content: string } | undefined

  constructor(
    readonly workspaceId: string,
    /** Where the draft is kept; a change of an old moment has none. */
    private readonly key: string | null,
    initial: Partial<UnsentState> = {},
  ) {
    this.state = { ...empty, ...initial }
    if (!key) return
    this.restore(key)
    window.addEventListener('pagehide', () => this.keep())
  }

  readonly get = (): UnsentState => this.state

  readonly subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener)
    return () => this.listeners.delete(listener)
  }

  change(patch: Partial<UnsentState>): void {
    this.state = { ...this.state, ...patch }
    for (const listener of this.listeners) listener()
    const isContent = 'text' in patch || 'mood' in patch || 'items' in patch
    if (!this.key || !isContent) return
    // Not anew with each key: somebody may write for a minute without a rest.
    this.timer ??= setTimeout(() => this.keep(), draftDelay)
  }

  get isReady(): boolean {
    const { text, items, isSending } = this.state
    const isUploading = items.some(({ status }) => status === 'uploading')
    return !isSending && !isUploading && (text.trim() !== '' || readyMedia(items).length > 0)
  }

  add(files: readonly File[], place: 'composer' | 'editor'): void {
    const held = this.state.items.map(({ type }) => type)
    const { accepted, refused } = sortOutFiles(files, held, place)
    for (const reason of refused) toast.error(reason)
    const items = accepted.map(
      ({ file, type }): ComposerMediaItem => ({
        ...{ localKey: randomUuid(), id: null, type, status: 'uploading' },
        ...{ previewUrl: URL.createObjectURL(file), mimeType: file.type },
      }),
    )
    this.change({ items: [...this.state.items, ...items] })
    items.forEach((item, index) => void this.upload(item, accepted[index]?.file as File, place === 'composer'))
  }

  private async upload({ localKey }: ComposerMediaItem, file: File, tells: boolean): Promise<void> {
    const patch = (fields: Partial<ComposerMediaItem>) =>
      this.change({
        items: this.state.items.map((item) => (item.localKey === localKey ? { ...item, ...fields } : item)),
      })
    try {
      const { id, type, mimeType = file.type } = await api.diaryImages.upload(file, this.workspaceId)
      patch({ id, type, mimeType, status: 'ready' })
    } catch (error) {
      console.error('Diary media upload failed:', error)
      const message = (error instanceof Error && error.message) || ''
      if (tells) toast.error(message || t('diary.media.uploadFailed'))
      patch({ status: 'error', errorMessage: message || 'upload failed' })
    }
  }

  /** `deletes`: nothing else shows the file. */
  remove({ localKey, id, status, previewUrl }: ComposerMediaItem, deletes: boolean): void {
    this.change({ items: this.state.items.filter((item) => item.localKey !== localKey) })
    releasePreview(previewUrl)
    if (deletes && status === 'ready' && id) api.diaryImages.remove(id).catch(() => {})
  }

  body(): DiaryPostBody {
    const { text, mood, time, items } = this.state
    const media = readyMedia(items).map(({ id, type }) => ({ id, type }))
    const createdAt = datetimeLocalToIso(time)
    return {
      ...{ contentText: text.trim(), mood, media },
      images: media.filter(({ type }) => type === 'image').map(({ id }) => id),
      ...(createdAt && { createdAt }),
    }
  }

  /** True once the moment is on the server. What was typed meanwhile stays. */
  async post(): Promise<boolean> {
    if (!this.isReady) return false
    const { text, mood, time, items } = this.state
    const body = this.body()
    const content = JSON.stringify(body)
    if (this.sent?.content !== content) this.sent = { key: randomUuid(), content }
    this.change({ isSending: true })
    try {
      await api.postDiary({ ...body, clientKey: this.sent.key }, this.workspaceId)
    } catch (error) {
      console.error('Post failed:', error)
      // Only the server's own words say more than that nothing arrived.
      toast.error(error instanceof ApiError ? error.message : t('fixed.diary.postFailed'))
      this.isFailed = true
      this.change({ isSending: false })
      this.keep()
      return false
    }
    this.sent = undefined
    this.isFailed = false
    const now = this.state
    const sentKeys = new Set(items.filter(({ status }) => status === 'ready').map(({ localKey }) => localKey))
    for (const { localKey, previewUrl } of items) if (sentKeys.has(localKey)) releasePreview(previewUrl)
    this.change({
      text: now.text.startsWith(text) ? now.text.slice(text.length).trimStart() : now.text,
      mood: now.mood === mood ? '' : now.mood,
      time: now.time === time ? '' : now.time,
      items: now.items.filter(({ localKey, status }) => !sentKeys.has(localKey) && status !== 'error'),
      ...{ isSending: false, isRestored: false },
    })
    this.keep()
    return true
  }

  clear(): void {
    for (const item of this.state.items) this.remove(item, true)
    this.isFailed = false
    this.change({ text: '', mood: '', items: [], isRestored: false })
    this.keep()
  }

  private keep(): void {
    clearTimeout(this.timer)
    this.timer = undefined
    if (!this.key) return
    const { text, mood, items } = this.state
    const media = readyMedia(items)
    let isUnkept = false
    try {
      if (!text.trim() && !mood && media.length === 0) localStorage.removeItem(this.key)
      else {
        const draft: DiaryDraft = {
          ...{ version: 1, workspaceId: this.workspaceId, text: text.trim(), mood, media, updatedAt: Date.now() },
          ...(this.isFailed && { isFailed: true, clientKey: this.sent?.key }),
        }
        localStorage.setItem(this.key, JSON.stringify(draft))
      }
    } catch {
      isUnkept = true
    }
    if (isUnkept !== this.state.isUnkept) this.change({ isUnkept })
  }

  private restore(key: string): void {
    let draft: DiaryDraft | null = null
    try {
      draft = JSON.parse(localStorage.getItem(key) ?? 'null')
    } catch {
      return
    }
    if (draft?.version !== 1) return
    if (!draft.isFailed && Date.now() - draft.updatedAt > draftLifetime) {
      localStorage.removeItem(key)
      toast.info(t('diary.draftExpired'))
      return
    }
    const media = draft.media ?? []
    this.isFailed = draft.isFailed === true
    this.state = { ...this.state, text: draft.text ?? '', mood: draft.mood ?? '', items: media.map(storedItem) }
    this.state = { ...this.state, isRestored: this.state.text !== '' || this.state.mood !== '' || media.length > 0 }
    if (draft.clientKey) this.sent = { key: draft.clientKey, content: JSON.stringify(this.body()) }
    if (media.length > 0) void this.signAgain(media.map(({ id }) => id))
  }

  /** Addresses of pictures hold for a day or two; drafts wait longer. */
  private async signAgain(ids: string[]): Promise<void> {
    await api.diaryImages.refreshAddresses(ids).catch(() => {})
    this.change({
      items: this.state.items.map((item) =>
        item.id && ids.includes(item.id) ? { ...item, previewUrl: diaryMediaUrl(item.id) } : item,
      ),
    })
  }
}

const storedItem = ({ id, type, mimeType = '' }: MomentMedia): ComposerMediaItem => ({
  ...{ localKey: id, id, type, mimeType, status: 'ready', previewUrl: diaryMediaUrl(id) },
})

function readyMedia(items: readonly ComposerMediaItem[]): MomentMedia[] {
  return items.flatMap(({ id, type, mimeType, status }) => (id && status === 'ready' ? [{ id, type, mimeType }] : []))
}

function releasePreview(url: string): void {
  if (url.startsWith('blob:')) URL.revokeObjectURL(url)
}

const composers = new Map<string, UnsentMoment>()

export function unsentFor(workspaceId: string): UnsentMoment {
  const key = `sorna:diary:draft:${getOfflineScope()}:${workspaceId || 'personal'}`
  const known = composers.get(key) ?? new UnsentMoment(workspaceId, key)
  composers.set(key, known)
  return known
}

const changes = new Map<string, UnsentMoment>()

/** The change of an old moment comes back with its card. */
export function changeOf(post: DiaryPost, workspaceId: string): UnsentMoment {
  const known =
    changes.get(post.id) ??
    new UnsentMoment(workspaceId, null, {
      ...{ text: post.contentText, mood: post.mood, time: toDatetimeLocalValue(post.createdAt) },
      items: momentMediaList(post).map(storedItem),
    })
  changes.set(post.id, known)
  return known
}

export const isBeingChanged = (id: string) => changes.has(id)

export function endChange(id: string): void {
  for (const { previewUrl } of changes.get(id)?.get().items ?? []) releasePreview(previewUrl)
  changes.delete(id)
}
