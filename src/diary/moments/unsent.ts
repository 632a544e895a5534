/*
 * Holds the state of a moment while it is being written, uploads its files and stores a draft on
 * the device. Fields and files change an observable state, and `change` also saves the draft. Each
 * file is uploaded and stored at the same time; if the upload fails without being rejected, a
 * stored file waits to be sent with the moment. When a draft is loaded, its text appears at once
 * and the previews follow.
 */
import { api } from '@/api'
import { classifyFailure } from '@/api/failures'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { createObservableValue } from '@/lib/observableValue'
import { randomUuid } from '@/lib/randomUuid'
import { rejectIfServerOffline, type UnsentStore } from '@/offline'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { diaryMediaUrl, type MediaKind, sortOutFiles } from './media'
import { uploadFile } from './sending'
import type { UnsentMedia, UnsentMomentRecord } from './unsentMoments'
import '../texts'

/** An image or video that is being added to a moment. */
export interface ComposerMediaItem {
  /**
   * Identifies the file in memory, on the device and during the upload. It stays the same when the
   * server's `id` arrives.
   */
  localKey: string
  /** `null` until the upload has succeeded. */
  id: string | null
  type: MediaKind
  /**
   * A `blob:` address for a local file, or a server address. It is empty for a restored file that
   * wasn't uploaded, until the file has been read from the device.
   */
  previewUrl: string
  mimeType: string
  /** `waiting`: the server is unavailable, and the file is sent together with the moment. */
  status: 'uploading' | 'ready' | 'waiting' | 'error'
  errorMessage?: string
}

export interface UnsentState {
  text: string
  mood: string
  /** A local date and time, or `''` for the time of posting. */
  time: string
  items: ComposerMediaItem[]
  isSending: boolean
  isRestored: boolean
  /** The draft couldn't be stored on this device. */
  isUnkept: boolean
}

export const emptyState: UnsentState = {
  text: '',
  mood: '',
  time: '',
  items: [],
  isSending: false,
  isRestored: false,
  isUnkept: false,
}

/** A moment being written. It lives outside of components, so that uploads and the draft continue when the view changes. */
export class UnsentMoment {
  private readonly state = createObservableValue(emptyState)
  readonly get = this.state.get
  readonly subscribe = this.state.subscribe
  /**
   * Changes the state without storing the draft, unlike `change`.
   */
  protected readonly show = this.state.change
  /** The files by key. `isKept` means that a file is stored on this device. */
  private readonly files = new Map<string, { file: File; isKept?: boolean }>()

  constructor(
    readonly workspaceId: string,
    protected readonly shelf: UnsentStore<UnsentMomentRecord>,
    /** The key under which the text is stored. */
    protected id: string,
  ) {}

  change(fields: Partial<Pick<UnsentState, 'text' | 'mood' | 'time' | 'items'>>): void {
    this.show(fields)
    this.saveDraft()
  }

  /**
   * Failed files don't block sending, but they don't count as content either. Without text, one
   * failed and one waiting file are enough, while a failed file alone is not.
   */
  get isReady(): boolean {
    const { text, items, isSending } = this.get()
    const isUploading = items.some(({ status }) => status === 'uploading')
    return !isSending && !isUploading && (text.trim() !== '' || items.some(({ status }) => status !== 'error'))
  }

  add(files: readonly File[], place: 'composer' | 'editor'): void {
    const held = this.get().items.map(({ type }) => type)
    const { accepted, refused } = sortOutFiles(files, held, place)
    for (const reason of refused) toast.error(reason)
    const items = accepted.map(({ file, type }): ComposerMediaItem => {
      const localKey = randomUuid()
      this.files.set(localKey, { file })
      const previewUrl = URL.createObjectURL(file)
      return { localKey, id: null, type, status: 'uploading', previewUrl, mimeType: file.type }
    })
    // The items must be listed before the uploads start, because results are assigned by key. The
    // draft is saved by `upload`, once it is known whether the file could be stored.
    this.show({ items: [...this.get().items, ...items] })
    for (const item of items) void this.upload(item, place === 'composer')
  }

  readonly tryAgain = (item: ComposerMediaItem): void => {
    this.changeItem(item.localKey, { status: 'uploading', errorMessage: undefined })
    void this.upload(item, true)
  }

  /**
   * An unknown key changes nothing, so an upload that ends after its file was removed doesn't
   * bring the item back.
   */
  protected changeItem(localKey: string, fields: Partial<ComposerMediaItem>): void {
    this.change({
      items: this.get().items.map((item) => (item.localKey === localKey ? { ...item, ...fields } : item)),
    })
  }

  private async upload({ localKey, mimeType }: ComposerMediaItem, tells: boolean): Promise<void> {
    // Read before the first `await`, so that reading and storing use the same key even if `id`
    // changes meanwhile.
    const { id: place } = this
    const known = this.files.get(localKey)
    // After a restart the file is no longer in memory and is read from the device.
    const file = known?.file ?? (await this.shelf.readFile(place, localKey).catch(() => null))
    const keeping = known && !known.isKept ? this.shelf.saveFile(place, localKey, known.file) : Promise.resolve(true)
    void keeping.then((isKept) => {
      if (known) known.isKept = isKept
      this.saveDraft()
    })
    try {
      if (!file) throw new Error(t('diary.media.uploadFailed'))
      // The item is updated by the upload itself, so a late success still makes it `ready` even if
      // the wrapper below has already failed.
      const arrived = uploadFile(file, localKey, mimeType, this.workspaceId).then((stored) =>
        this.changeItem(localKey, { ...stored, status: 'ready' }),
      )
      await rejectIfServerOffline(arrived)
    } catch (error) {
      console.error('Diary media upload failed:', error)
      const message = messageOf(error, '')
      // Waiting is possible only if the file is stored on the device and the server didn't reject
      // it. Otherwise sending it again later would be pointless or impossible.
      if (file && classifyFailure(error) !== 'rejected' && (await keeping)) {
        this.changeItem(localKey, { status: 'waiting' })
        return
      }
      if (tells) toast.error(message || t('diary.media.uploadFailed'))
      // The message must not be empty: the draft stores a failure only with a text, and without it
      // the file would return as `waiting`.
      this.changeItem(localKey, { status: 'error', errorMessage: message || 'upload failed' })
    }
  }

  /** Removes a file from the moment. `deletes` also deletes it on the server. */
  remove({ localKey, id, previewUrl, status }: ComposerMediaItem, deletes: boolean): void {
    this.change({ items: this.get().items.filter((item) => item.localKey !== localKey) })
    this.files.delete(localKey)
    releasePreview(previewUrl)
    // Only finished uploads exist under an id on the server. A failed deletion is ignored, since
    // the file has already left the moment.
    if (deletes && status === 'ready' && id) api.diaryImages.remove(id).catch(() => {})
  }

  /** Asks whether to continue without failed files. Returns `false` if the user declines. */
  protected async leaveFailed(): Promise<boolean> {
    const failed = this.get().items.filter(({ status }) => status === 'error')
    if (failed.length === 0) return true
    const question = {
      title: t('diary.leaveFiles', { count: failed.length }),
      description: t('diary.leaveFilesText'),
      confirmText: t('diary.leaveFilesAction'),
    }
    if (!(await showConfirmDialog(question))) return false
    for (const item of failed) this.remove(item, false)
    // If the failed files were the only content, nothing is left to send, and the result is
    // `false` although the user agreed.
    return this.isReady
  }

  protected draft(): UnsentMomentRecord {
    const { text, mood, time, items } = this.get()
    const media = items.flatMap(({ localKey, id, type, mimeType, errorMessage }): UnsentMedia[] => {
      // Only a file whose storing has failed is left out. While storing is still running, `isKept`
      // is undefined and the file is included, as are restored files, which have no entry in the
      // map.
      const isHere = id !== null || this.files.get(localKey)?.isKept !== false
      return isHere ? [{ localKey, id, type, mimeType, ...(errorMessage && { failure: errorMessage }) }] : []
    })
    return { workspaceId: this.workspaceId, text, mood, time, media }
  }

  /**
   * A chosen time alone isn't kept, because it is no content.
   */
  protected isWorthKeeping({ text, mood, media }: UnsentMomentRecord): boolean {
    return text.trim() !== '' || mood !== '' || media.length > 0
  }

  protected saveDraft(): void {
    const draft = this.draft()
    const isWorth = this.isWorthKeeping(draft)
    if (!isWorth) this.shelf.delete(this.id)
    const isUnkept = isWorth && !this.shelf.save(this.id, draft)
    // Uses `show`, which doesn't save again, and only when the value differs, so that saving while
    // typing causes no extra updates.
    if (isUnkept !== this.get().isUnkept) this.show({ isUnkept })
  }

  protected load({ text, mood, time, media }: UnsentMomentRecord, isRestored: boolean): void {
    this.show({ text, mood, time, items: media.map(keptItem), isRestored })
    void this.showFiles(media)
  }

  /** Renews the signed addresses of images, which expire before a draft does. */
  private async showFiles(media: readonly UnsentMedia[]): Promise<void> {
    const ids = media.flatMap(({ id }) => id ?? [])
    // Comes before the addresses are built below. If it fails, the previews are still set.
    if (ids.length > 0) await api.diaryImages.refreshAddresses(ids).catch(() => {})
    const found = new Map<string, Partial<ComposerMediaItem>>()
    for (const { localKey, id } of media) {
      const file = id ? null : await this.shelf.readFile(this.id, localKey).catch(() => null)
      if (id) found.set(localKey, { previewUrl: diaryMediaUrl(id) })
      else if (file) found.set(localKey, { previewUrl: URL.createObjectURL(file) })
      // The browser was closed before the file was stored.
      else found.set(localKey, { status: 'error', errorMessage: t('diary.media.uploadFailed') })
    }
    // Merges into the items as they are now, so files added or removed during the waiting aren't
    // lost or revived.
    this.show({ items: this.get().items.map((item) => ({ ...item, ...found.get(item.localKey) })) })
  }
}

/**
 * Only `blob:` addresses hold a file in memory until they are released; server addresses need
 * nothing.
 */
export function releasePreview(url: string): void {
  if (url.startsWith('blob:')) URL.revokeObjectURL(url)
}

/**
 * An `id` counts first, then a failure. An upload that was interrupted has neither and returns as
 * `waiting`.
 */
function keptItem({ localKey, id, type, mimeType = '', failure }: UnsentMedia): ComposerMediaItem {
  const status = id ? 'ready' : failure ? 'error' : 'waiting'
  const previewUrl = id ? diaryMediaUrl(id) : ''
  return { localKey, id, type, mimeType, status, previewUrl, ...(failure && { errorMessage: failure }) }
}
