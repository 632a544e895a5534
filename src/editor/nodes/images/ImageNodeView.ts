/*
 * This node view shows an image in a frame that handles rotation, mirroring and resizing, and
 * loads it as late as possible. A placeholder stands in until the view is mounted, which happens
 * near the viewport, on selection, or at once if the runtime asks for it. Loading then uses the
 * address directly or fetches the file with the session token. A load counter makes late results
 * recognisable, and the cleanup functions stored in fields are replaced as the view changes state,
 * so each can be called at any time.
 */
import type { NodeViewRenderer, NodeViewRendererProps } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import type { NodeView } from '@tiptap/pm/view'
import { attachmentIdFromUrl, resolveAttachmentUrl } from '@/api/attachmentAccess'
import { getServerUrl } from '@/api/serverAddress'
import { getEditorRuntimeDecision } from '@/content/runtime'
import { normalizeImageRotation, parseBooleanAttr } from '@/content/schema/image'
import { layOutFrame } from '@/content/sidewaysPictures'
import { t } from '@/i18n'
import { clamp } from '@/lib/clamp'
import { isServerOffline } from '@/lib/serverOffline'
import { editableState } from '../../editableState'
import { isEditorWritable } from '../../isEditorWritable'
import { isHttpUrl } from '../../links'
import { fetchImageAsLocalUrl, isOwnAttachment, readFileName } from './imageSource'
import { findPictureSize, rememberPictureSize } from './pictureSizes'
import { createResizeHandles, type ResizeHandles } from './resizeImage'
import { whenNearViewport } from './whenNearViewport'
import './images.css'
import '@/editor/texts'

/** Node view of images. It doesn't use React: a note may contain hundreds of images. */
export const imageNodeView = (): NodeViewRenderer => (props) => new ImageNodeView(props)

class ImageNodeView implements NodeView {
  readonly dom = document.createElement('span')
  /**
   * It is created at once but gets no address before mounting, so a deferred image causes no
   * request.
   */
  private readonly picture = document.createElement('img')
  /** Placeholder while the image is loading or if it can't be loaded. */
  private statusElement: HTMLElement | null = null
  private node: Node
  /**
   * Address of fetched image data. The view owns it and must revoke it, or the browser keeps the
   * data in memory.
   */
  private objectUrl: string | null = null
  private isMounted = false
  /**
   * Raised by each load and by destroy. A fetch that finds another value afterwards is outdated.
   */
  private loadId = 0
  private deselect = () => {}
  private stopObserving = () => {}

  constructor(private readonly props: NodeViewRendererProps) {
    this.node = props.node
    const { dom, picture } = this
    dom.className = 'resizable-image-wrapper'
    dom.setAttribute('data-drag-handle', '')
    dom.dataset.sornaRotationLayout = 'frame'
    picture.dataset.sornaImageVisual = 'true'
    picture.loading = 'lazy'
    picture.decoding = 'async'
    picture.draggable = false
    picture.addEventListener('load', () => {
      // The size is remembered so that the space can be reserved the next time this source is
      // shown, before it has loaded.
      rememberPictureSize(this.source, picture)
      this.layOut()
    })
    picture.addEventListener('error', () => this.onLoadError())
    // This must come before loading is deferred: the placeholder takes its size from the layout of
    // the frame.
    this.applyAttributes()
    if (getEditorRuntimeDecision().capabilities.eagerHeavyNodes) this.mount()
    else this.deferLoading()
  }

  private get source(): string {
    const { src } = this.node.attrs
    return typeof src === 'string' ? src : ''
  }

  /**
   * Null means natural size. Zero, negative values and strings are treated as if no width were
   * set.
   */
  private get width(): number | null {
    const { width } = this.node.attrs
    return typeof width === 'number' && width > 0 ? width : null
  }

  private applyAttributes(): void {
    const { alt, title, rotation, flipX } = this.node.attrs
    this.picture.alt = alt || readFileName(this.source)
    if (title) this.picture.title = title
    else this.picture.removeAttribute('title')
    this.dom.dataset.imageRotation = String(normalizeImageRotation(rotation))
    this.dom.dataset.imageFlipX = String(parseBooleanAttr(flipX))
    this.layOut()
  }

  /**
   * Lays out the picture from the node's attributes. Resizing passes a temporary width, which
   * changes the display but not the document.
   */
  private layOut(width = this.width): void {
    // Until the picture has its own dimensions, a remembered size takes their place, so that the
    // text below doesn't jump when it loads.
    const expectedSize = this.picture.naturalWidth > 0 ? null : findPictureSize(this.source)
    const { naturalWidth, naturalHeight } = expectedSize ?? this.picture
    const { rotation, flipX } = this.node.attrs
    if (width) this.picture.setAttribute('width', String(Math.round(width)))
    else this.picture.removeAttribute('width')
    layOutFrame(this.dom, this.picture, { width, naturalWidth, naturalHeight, rotation, flipX }, '0.75rem')
    const { style } = this.picture
    style.aspectRatio = expectedSize ? `${naturalWidth} / ${naturalHeight}` : ''
    // A remembered size of 800 by 600 without a set width reserves 800px at a ratio of 800 / 600.
    // A width that the frame layout has set is kept.
    if (expectedSize && !style.width) style.width = `${naturalWidth}px`
  }

  // ---- loading ----

  private deferLoading(): void {
    this.dom.dataset.heavyNodeState = 'deferred'
    // These limits apply if no size is known. Without a width, the placeholder is 320 by 179; a
    // width of 1000 gives 640 by 358, and one of 100 gives 120 by 96.
    const width = clamp(this.width || 320, 120, 640)
    const height = clamp(Math.round(width * 0.56), 96, 360)
    const text = t('image.near')
    const statusElement = this.showStatus('image-node-deferred', text)
    statusElement.ariaLabel = text
    Object.assign(statusElement.style, this.getPlaceholderSize() ?? { width: `${width}px`, height: `${height}px` })
    this.stopObserving = whenNearViewport(this.dom, () => this.mount())
  }

  private getPlaceholderSize(): Partial<CSSStyleDeclaration> | null {
    // Rotated images have a frame with a fixed aspect ratio.
    if (this.dom.style.aspectRatio) return { width: '100%', height: '100%' }
    const size = findPictureSize(this.source)
    if (!size) return null
    const { naturalWidth, naturalHeight } = size
    return { width: `${this.width ?? naturalWidth}px`, aspectRatio: `${naturalWidth} / ${naturalHeight}` }
  }

  private mount(): void {
    // The viewport observer and a selection may both ask for this, but the picture must be
    // inserted and loaded just once.
    if (this.isMounted) return
    this.isMounted = true
    this.stopObserving()
    this.dom.dataset.heavyNodeState = 'mounted'
    this.dom.prepend(this.picture)
    this.load()
  }

  /**
   * Starts from a clean state, whatever was shown before: outdated fetches are invalidated, and
   * the status, the old object URL and any observer or retry are dropped.
   */
  private load(): void {
    this.loadId += 1
    this.showStatus(null)
    this.revokeObjectUrl()
    this.stopObserving()
    const resolved = resolveAttachmentUrl(this.source)
    // Local data needs no token, nor does a signed address such as "/a?sig=b" if no server address
    // is set.
    const needsNoToken = /^(?:blob|data):/i.test(resolved) || (!getServerUrl() && /[?&]sig=/.test(resolved))
    if (needsNoToken || !isOwnAttachment(resolved)) {
      if (resolved) this.picture.src = resolved
      else this.picture.removeAttribute('src')
      return
    }
    this.picture.removeAttribute('src')
    // The fetch waits until the image is near the viewport, even if the view was mounted early.
    // The observer is stopped first, so the fetch starts once.
    this.stopObserving = whenNearViewport(this.dom, () => {
      this.stopObserving()
      void this.loadWithToken()
    })
  }

  /** Loads the image with the session token, if its signed address has expired or isn't known yet. */
  private async loadWithToken(): Promise<void> {
    // Both values are read before waiting, because the node may get another source in the
    // meantime.
    const { loadId, source } = this
    const resolved = resolveAttachmentUrl(source)
    try {
      const address = await fetchImageAsLocalUrl(resolved)
      if (loadId !== this.loadId) {
        // The view has moved on and will never store this address, so it has to be released here.
        URL.revokeObjectURL(address)
        return
      }
      this.objectUrl = address
      this.picture.src = address
    } catch (error) {
      console.error('[ResizableImageView] blob fetch failed:', { originalSrc: source, resolvedSrc: resolved, error })
      // A failure of an outdated load must not cover the picture that replaced it.
      if (loadId === this.loadId) this.showFailure()
    }
  }

  private onLoadError(): void {
    // The note may have been closed meanwhile.
    if (!this.isMounted) return
    const { source } = this
    const resolved = resolveAttachmentUrl(source)
    // A failed direct address of an own attachment gets a second attempt with the token. If an
    // object URL is already set, the fetched data itself couldn't be displayed, and another fetch
    // would repeat that endlessly.
    if (!this.objectUrl && isOwnAttachment(resolved)) {
      void this.loadWithToken()
      return
    }
    console.error('[ResizableImageView] img load failed:', { originalSrc: source, resolvedSrc: resolved })
    this.showFailure()
  }

  private showFailure(): void {
    this.stopObserving()
    // Tries again once the server is reachable. The load calls stopObserving, which also ends this
    // subscription.
    this.stopObserving = isServerOffline.subscribe(() => isServerOffline.get() || this.load())
    const statusElement = this.showStatus('image-node-failed', t('image.loadFailed'))
    const { alt, title } = this.node.attrs
    // Addresses of our own files mean nothing to users; a web address may contain a typing error.
    const isWebAddress = isHttpUrl(this.source) && attachmentIdFromUrl(this.source) === null
    const name = alt || title || (isWebAddress && this.source)
    if (!name) return
    const line = document.createElement('small')
    line.textContent = name.slice(0, 80)
    statusElement.append(document.createElement('br'), line)
  }

  private showStatus(className: string, text: string): HTMLElement
  private showStatus(className: null): void
  /**
   * Shows at most one status: the previous one is removed first, and null leaves none.
   */
  private showStatus(className: string | null, text = ''): HTMLElement | undefined {
    this.statusElement?.remove()
    this.statusElement = null
    if (!className) return
    const statusElement = document.createElement('span')
    statusElement.className = className
    statusElement.textContent = text
    this.statusElement = statusElement
    this.dom.append(statusElement)
    return statusElement
  }

  private revokeObjectUrl(): void {
    if (this.objectUrl) URL.revokeObjectURL(this.objectUrl)
    // Clearing the field also allows a fetch with the token again if the next address fails.
    this.objectUrl = null
  }

  // ---- NodeView interface ----

  update(node: Node): boolean {
    // ProseMirror then discards this view and creates one for the other type.
    if (node.type !== this.node.type) return false
    // The sources must be compared before the node is replaced. A view that isn't mounted yet
    // needs no load here, since mounting will read the new source.
    const hasNewSource = node.attrs.src !== this.node.attrs.src
    this.node = node
    this.applyAttributes()
    if (hasNewSource && this.isMounted) this.load()
    return true
  }

  selectNode(): void {
    // Removes the handles and subscription of an earlier selection, which would otherwise remain
    // next to the new ones.
    this.deselect()
    this.mount()
    const { dom, props } = this
    dom.classList.add('ProseMirror-selectednode')
    let handles: ResizeHandles | null = null
    // Runs at selection and whenever the editable state changes, so handles appear or vanish while
    // the image stays selected.
    const updateHandles = () => {
      handles?.dom.remove()
      handles?.destroy()
      handles = isEditorWritable(props.editor) ? this.createHandles() : null
      if (handles) dom.append(handles.dom)
    }
    updateHandles()
    const unsubscribe = editableState(props.editor).subscribe(updateHandles)
    // The cleanup resets itself to an empty function, so deselecting and then destroying the view
    // doesn't run it twice.
    this.deselect = () => {
      unsubscribe()
      dom.classList.remove('ProseMirror-selectednode')
      handles?.dom.remove()
      handles?.destroy()
      this.deselect = () => {}
    }
  }

  deselectNode(): void {
    this.deselect()
  }

  private createHandles() {
    return createResizeHandles({
      startWidth: () => this.picture.offsetWidth || this.width || 300,
      previewWidth: (width) => this.layOut(width),
      finish: (width) => {
        const position = this.props.getPos()
        // A cancelled resize, a removed node or an editor that became read-only restores the
        // layout with the stored width.
        if (width === null || position === undefined || !isEditorWritable(this.props.editor)) {
          this.layOut()
          return
        }
        // An imported height would no longer match the aspect ratio.
        const { tr } = this.props.editor.state
        tr.setNodeAttribute(position, 'width', width).setNodeAttribute(position, 'height', null)
        this.props.editor.view.dispatch(tr)
      },
    })
  }

  stopEvent({ target }: Event): boolean {
    // Presses on the handles belong to the resizing; ProseMirror would take them as a click or
    // drag of the image.
    return target instanceof Element && target.closest('.image-resize-handles') !== null
  }

  ignoreMutation(): boolean {
    // The view changes its own elements while loading and resizing. ProseMirror must not read
    // these changes as edits.
    return true
  }

  destroy(): void {
    this.isMounted = false
    // A fetch that is still running then revokes its result instead of storing it in a view that
    // is gone.
    this.loadId += 1
    this.deselect()
    this.stopObserving()
    this.revokeObjectUrl()
  }
}
