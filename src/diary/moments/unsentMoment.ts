/*
 * Holds the state of one moment being written and keeps three things in step: the observable form
 * state, the file objects in memory and the draft in the offline store. Added files appear at
 * once, then upload and are stored on the device in parallel; the outcome comes back as an item
 * status, which decides whether the moment can be sent. Changes made through `change` are saved as
 * a draft, while a stored draft is loaded in two steps: first its fields, then the previews of its
 * files. Subclasses get access to the state, the store and the record id.
 */
import { api } from '@/api'
import { classifyFailure } from '@/api/failures'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { createObservableValue } from '@/lib/observableValue'
import { randomUuid } from '@/lib/randomUuid'
import { rejectIfServerOffline, type UnsentStore } from '@/offline'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { diaryMediaUrl, type MediaKind, validateFiles } from './media'
import { uploadFile } from './sending'
import type { MomentDraft, UnsentMedia } from './unsentMomentStore'
import '../texts'

/** An image or video that is being added to a moment. */
export interface ComposerMediaItem {
  localKey: string
  /** `null` until the upload has succeeded. */
  id: string | null
  type: MediaKind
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
  isStorageFull: boolean
}

export const emptyState: UnsentState = {
  text: '',
  mood: '',
  time: '',
  items: [],
  isSending: false,
  isRestored: false,
  isStorageFull: false,
}

/** A moment being written. It exists outside of components, so that uploads continue when the view changes. */
export class UnsentMoment {
  private readonly state = createObservableValue(emptyState)
  readonly get = this.state.get
  readonly subscribe = this.state.subscribe
  /**
   * Changes the state without saving the draft. Use `change` for edits that have to survive a
   * closed window.
   */
  protected readonly setState = this.state.change
  /** The files by key. `isStored`: whether this device could store the file; `undefined` until that is known. */
  private readonly files = new Map<string, { file: File; isStored?: boolean }>()

  constructor(
    readonly workspaceId: string,
    protected readonly store: UnsentStore<MomentDraft>,
    protected id: string,
  ) {}

  /**
   * An edit reaches the subscribers first and the store second, since `saveDraft` builds the draft
   * from the current state.
   */
  change(fields: Partial<Pick<UnsentState, 'text' | 'mood' | 'time' | 'items'>>): void {
    this.setState(fields)
    this.saveDraft()
  }

  /**
   * A `waiting` file doesn't block sending and even suffices without text, but a single
   * `uploading` one blocks it. With blank text, one `error` item gives false; one `error` and one
   * `ready` item give true.
   */
  get canSend(): boolean {
    const { text, items, isSending } = this.get()
    const isUploading = items.some(({ status }) => status === 'uploading')
    return !isSending && !isUploading && (text.trim() !== '' || items.some(({ status }) => status !== 'error'))
  }

  /**
   * Refused files are only reported, and the accepted ones are appended. The kinds already present
   * are passed along, so that validation can take them into account.
   */
  addFiles(files: readonly File[], formKind: 'composer' | 'editor'): void {
    const existingKinds = this.get().items.map(({ type }) => type)
    const { accepted, refused } = validateFiles(files, existingKinds, formKind)
    for (const reason of refused) toast.error(reason)
    const items = accepted.map(({ file, type }): ComposerMediaItem => {
      const localKey = randomUuid()
      // Has to be registered before `upload` starts, which looks the file up by this key.
      this.files.set(localKey, { file })
      const previewUrl = URL.createObjectURL(file)
      return { localKey, id: null, type, status: 'uploading', previewUrl, mimeType: file.type }
    })
    // The draft isn't saved here: `upload` does that as soon as it is known whether the device
    // could store the file.
    this.setState({ items: [...this.get().items, ...items] })
    for (const item of items) void this.upload(item, formKind === 'composer')
  }

  /**
   * An arrow function in a field, so it can be handed over as a callback without losing `this`.
   */
  readonly retryUpload = (item: ComposerMediaItem): void => {
    this.updateItem(item.localKey, { status: 'uploading', errorMessage: undefined })
    void this.upload(item, true)
  }

  /**
   * Does nothing to the items if the key is gone, so an upload that ends after its item was
   * removed doesn't bring it back.
   */
  protected updateItem(localKey: string, fields: Partial<ComposerMediaItem>): void {
    this.change({
      items: this.get().items.map((item) => (item.localKey === localKey ? { ...item, ...fields } : item)),
    })
  }

  /**
   * Uploads and stores one file at the same time. The item ends as `ready`, as `waiting` if it can
   * be sent later, or as `error`.
   */
  private async upload({ localKey, mimeType }: ComposerMediaItem, showsError: boolean): Promise<void> {
    // `id` can be reassigned, so the record is fixed before the first `await`; the file is then
    // read and stored under the same key.
    const { id: recordId } = this
    const localFile = this.files.get(localKey)
    // After a draft was restored, the file isn't in memory and comes from the store.
    const file = localFile?.file ?? (await this.store.readFile(recordId, localKey).catch(() => null))
    // A file is stored once: a retry skips this if it succeeded before, and tries again if it
    // failed. A file without an entry in memory wasn't added in this window, so there is nothing
    // to store.
    const storing =
      localFile && !localFile.isStored ? this.store.saveFile(recordId, localKey, localFile.file) : Promise.resolve(true)
    void storing.then((isStored) => {
      if (localFile) localFile.isStored = isStored
      this.saveDraft()
    })
    try {
      if (!file) throw new Error(t('diary.media.uploadFailed'))
      // The update hangs on the upload itself and not on the race below. If the server counts as
      // offline and the request still succeeds later, the item changes from `waiting` to `ready`.
      const uploading = uploadFile(file, localKey, mimeType, this.workspaceId).then((stored) =>
        this.updateItem(localKey, { ...stored, status: 'ready' }),
      )
      await rejectIfServerOffline(uploading)
    } catch (error) {
      console.error('Diary media upload failed:', error)
      const message = messageOf(error, '')
      // Waiting makes sense only if a later attempt can succeed: the server hasn't rejected the
      // file, and the device has stored it. Otherwise the item fails.
      if (file && classifyFailure(error) !== 'rejected' && (await storing)) {
        this.updateItem(localKey, { status: 'waiting' })
        return
      }
      if (showsError) toast.error(message || t('diary.media.uploadFailed'))
      // The fallback text must not be empty. `draft` leaves out an empty message, and the item
      // would come back as `waiting` instead of `error`.
      this.updateItem(localKey, { status: 'error', errorMessage: message || 'upload failed' })
    }
  }

  /**
   * Drops the item from the draft, forgets the file and frees its preview. The server's copy is
   * deleted only on request and only for uploaded files; a failure of that is ignored.
   */
  remove({ localKey, id, previewUrl, status }: ComposerMediaItem, deletesOnServer: boolean): void {
    this.change({ items: this.get().items.filter((item) => item.localKey !== localKey) })
    this.files.delete(localKey)
    releasePreview(previewUrl)
    if (deletesOnServer && status === 'ready' && id) api.diaryImages.remove(id).catch(() => {})
  }

  /** Asks whether to continue without failed files. Returns `false` if the user declines. */
  protected async confirmWithoutFailedFiles(): Promise<boolean> {
    const failed = this.get().items.filter(({ status }) => status === 'error')
    if (failed.length === 0) return true
    const question = {
      title: t('diary.leaveFiles', { count: failed.length }),
      description: t('diary.leaveFilesText'),
      confirmText: t('diary.leaveFilesAction'),
    }
    if (!(await showConfirmDialog(question))) return false
    // `false`, because failed files have nothing on the server to delete.
    for (const item of failed) this.remove(item, false)
    // Without the failed files the moment may be empty, and then there is nothing left to continue
    // with.
    return this.canSend
  }

  protected draft(): MomentDraft {
    const { text, mood, time, items } = this.get()
    const media = items.flatMap(({ localKey, id, type, mimeType, errorMessage }): UnsentMedia[] => {
      // Leaves out a file only if it has no server id and the device is known to have failed to
      // store it. While storing is still running, the file is already listed.
      const isAvailable = id !== null || this.files.get(localKey)?.isStored !== false
      return isAvailable ? [{ localKey, id, type, mimeType, ...(errorMessage && { failure: errorMessage }) }] : []
    })
    return { workspaceId: this.workspaceId, text, mood, time, media }
  }

  /**
   * A chosen time alone isn't worth a draft.
   */
  protected shouldStore({ text, mood, media }: MomentDraft): boolean {
    return text.trim() !== '' || mood !== '' || media.length > 0
  }

  /**
   * Clearing the form deletes its record, which also ends the warning about full storage.
   */
  protected saveDraft(): void {
    const draft = this.draft()
    const hasContent = this.shouldStore(draft)
    if (!hasContent) this.store.delete(this.id)
    const isStorageFull = hasContent && !this.store.save(this.id, draft)
    // Compared first, so that subscribers aren't notified on each saved edit without a change.
    if (isStorageFull !== this.get().isStorageFull) this.setState({ isStorageFull })
  }

  /**
   * Shows the fields at once and fills in the previews later. Nothing is saved here, as the
   * content has just come from the store.
   */
  protected loadRecord({ text, mood, time, media }: MomentDraft, isRestored: boolean): void {
    this.setState({ text, mood, time, items: media.map(toMediaItem), isRestored })
    void this.loadPreviews(media)
  }

  /** Renews the signed addresses of images, which expire before a draft does. */
  private async loadPreviews(media: readonly UnsentMedia[]): Promise<void> {
    const ids = media.flatMap(({ id }) => id ?? [])
    // Comes before the media URLs are built below. A failure is tolerated, so the draft still
    // opens.
    if (ids.length > 0) await api.diaryImages.refreshAddresses(ids).catch(() => {})
    const previews = new Map<string, Partial<ComposerMediaItem>>()
    for (const { localKey, id } of media) {
      const file = id ? null : await this.store.readFile(this.id, localKey).catch(() => null)
      if (id) previews.set(localKey, { previewUrl: diaryMediaUrl(id) })
      else if (file) previews.set(localKey, { previewUrl: URL.createObjectURL(file) })
      // The browser was closed before the file was stored.
      else previews.set(localKey, { status: 'error', errorMessage: t('diary.media.uploadFailed') })
    }
    // Merges into the items as they are now, because the user may have added or removed some
    // during the awaits.
    this.setState({ items: this.get().items.map((item) => ({ ...item, ...previews.get(item.localKey) })) })
  }
}

/**
 * Restored uploads have server addresses or no preview yet; only object URLs hold memory that has
 * to be released.
 */
export function releasePreview(url: string): void {
  if (url.startsWith('blob:')) URL.revokeObjectURL(url)
}

function toMediaItem({ localKey, id, type, mimeType = '', failure }: UnsentMedia): ComposerMediaItem {
  // An id wins over a failure. A file whose upload was cut off by closing the window has neither,
  // and so becomes `waiting`.
  const status = id ? 'ready' : failure ? 'error' : 'waiting'
  const previewUrl = id ? diaryMediaUrl(id) : ''
  return { localKey, id, type, mimeType, status, previewUrl, ...(failure && { errorMessage: failure }) }
}
