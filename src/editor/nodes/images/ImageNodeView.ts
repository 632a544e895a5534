import type { NodeViewRenderer, NodeViewRendererProps } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import type { NodeView } from '@tiptap/pm/view'
import { attachmentIdFromUrl, resolveAttachmentUrl } from '@/api/attachmentAccess'
import { getServerUrl } from '@/api/serverAddress'
import { getEditorRuntimeDecision } from '@/content/runtime'
import { normalizeImageRotation, parseBooleanAttr } from '@/content/schema/image'
import { layOutFrame } from '@/content/turnedPictures'
import { t } from '@/i18n'
import { clamp } from '@/lib/clamp'
import { editableState } from '../../editableState'
import { isEditorWritable } from '../../isEditorWritable'
import { isHttpUrl } from '../../links'
import { fetchImageAsLocalUrl, isOwnAttachment } from './imageSource'
import { knownPictureSize, rememberPictureSize } from './pictureSizes'
import { createResizeHandles, type ResizeHandles } from './resizeImage'
import { whenNear } from './whenNear'
import './images.css'
import '@/editor/texts'

/** Node view of images. It doesn't use React: a note may contain hundreds of images. */
export const imageNodeView = (): NodeViewRenderer => (props) => new ImageNodeView(props)

class ImageNodeView implements NodeView {
  readonly dom = document.createElement('span')
  private readonly picture = document.createElement('img')
  /** Placeholder while the image is loading or if it can't be loaded. */
  private note: HTMLElement | null = null
  private node: Node
  private objectUrl: string | null = null
  private isMounted = false
  private loading = 0
  private deselect = () => {}
  private stopWaiting = () => {}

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
      rememberPictureSize(this.source, picture)
      this.layOut()
    })
    picture.addEventListener('error', () => this.pictureFailed())
    this.draw()
    if (getEditorRuntimeDecision().capabilities.eagerHeavyNodes) this.mount()
    else this.wait()
  }

  private get source(): string {
    const { src } = this.node.attrs
    return typeof src === 'string' ? src : ''
  }

  private get width(): number | null {
    const { width } = this.node.attrs
    return typeof width === 'number' && width > 0 ? width : null
  }

  private draw(): void {
    const { alt, title, rotation, flipX } = this.node.attrs
    this.picture.alt = alt ?? ''
    if (title) this.picture.title = title
    else this.picture.removeAttribute('title')
    this.dom.dataset.imageRotation = String(normalizeImageRotation(rotation))
    this.dom.dataset.imageFlipX = String(parseBooleanAttr(flipX))
    this.layOut()
  }

  private layOut(width = this.width): void {
    const expected = this.picture.naturalWidth > 0 ? null : knownPictureSize(this.source)
    const { naturalWidth, naturalHeight } = expected ?? this.picture
    const { rotation, flipX } = this.node.attrs
    if (width) this.picture.setAttribute('width', String(Math.round(width)))
    else this.picture.removeAttribute('width')
    layOutFrame(this.dom, this.picture, { width, naturalWidth, naturalHeight, rotation, flipX }, '0.75rem')
    const { style } = this.picture
    style.aspectRatio = expected ? `${naturalWidth} / ${naturalHeight}` : ''
    if (expected && !style.width) style.width = `${naturalWidth}px`
  }

  // ---- loading ----

  private wait(): void {
    this.dom.dataset.heavyNodeState = 'deferred'
    const width = clamp(this.width || 320, 120, 640)
    const height = clamp(Math.round(width * 0.56), 96, 360)
    const text = t('image.near')
    const note = this.showNote('image-node-deferred', text)
    note.ariaLabel = text
    Object.assign(note.style, this.expectedRoom() ?? { width: `${width}px`, height: `${height}px` })
    this.dom.style.containIntrinsicSize = `auto ${height}px`
    this.stopWaiting = whenNear(this.dom, () => this.mount())
  }

  private expectedRoom(): Partial<CSSStyleDeclaration> | null {
    // Rotated images have a frame with a fixed aspect ratio.
    if (this.dom.style.aspectRatio) return { width: '100%', height: '100%' }
    const size = knownPictureSize(this.source)
    if (!size) return null
    const { naturalWidth, naturalHeight } = size
    return { width: `${this.width ?? naturalWidth}px`, aspectRatio: `${naturalWidth} / ${naturalHeight}` }
  }

  private mount(): void {
    if (this.isMounted) return
    this.isMounted = true
    this.stopWaiting()
    this.dom.dataset.heavyNodeState = 'mounted'
    this.dom.prepend(this.picture)
    this.load()
  }

  private load(): void {
    this.loading += 1
    this.showNote(null)
    this.dropObjectUrl()
    this.stopWaiting()
    const resolved = resolveAttachmentUrl(this.source)
    const isPlain = /^(?:blob|data):/i.test(resolved) || (!getServerUrl() && /[?&]sig=/.test(resolved))
    if (isPlain || !isOwnAttachment(resolved)) {
      if (resolved) this.picture.src = resolved
      else this.picture.removeAttribute('src')
      return
    }
    this.picture.removeAttribute('src')
    this.stopWaiting = whenNear(this.dom, () => {
      this.stopWaiting()
      void this.loadWithToken()
    })
  }

  /** Loads the image with the session token, if its signed address has expired or isn't known yet. */
  private async loadWithToken(): Promise<void> {
    const { loading, source } = this
    const resolved = resolveAttachmentUrl(source)
    try {
      const address = await fetchImageAsLocalUrl(resolved)
      if (loading !== this.loading) {
        URL.revokeObjectURL(address)
        return
      }
      this.objectUrl = address
      this.picture.src = address
    } catch (error) {
      console.error('[ResizableImageView] blob fetch failed:', { originalSrc: source, resolvedSrc: resolved, error })
      if (loading === this.loading) this.showFailure()
    }
  }

  private pictureFailed(): void {
    const { source } = this
    const resolved = resolveAttachmentUrl(source)
    if (!this.objectUrl && isOwnAttachment(resolved)) {
      void this.loadWithToken()
      return
    }
    console.error('[ResizableImageView] img load failed:', { originalSrc: source, resolvedSrc: resolved })
    this.showFailure()
  }

  private showFailure(): void {
    const note = this.showNote('image-node-failed', t('image.loadFailed'))
    const { alt, title } = this.node.attrs
    // Addresses of our own files mean nothing to users; a web address may contain a typing error.
    const isOnWeb = isHttpUrl(this.source) && attachmentIdFromUrl(this.source) === null
    const name = alt || title || (isOnWeb && this.source)
    if (!name) return
    const line = document.createElement('small')
    line.textContent = name.slice(0, 80)
    note.append(document.createElement('br'), line)
  }

  private showNote(className: string, text: string): HTMLElement
  private showNote(className: null): void
  private showNote(className: string | null, text = ''): HTMLElement | undefined {
    this.note?.remove()
    this.note = null
    if (!className) return
    const note = document.createElement('span')
    note.className = className
    note.textContent = text
    this.note = note
    this.dom.append(note)
    return note
  }

  private dropObjectUrl(): void {
    if (this.objectUrl) URL.revokeObjectURL(this.objectUrl)
    this.objectUrl = null
  }

  // ---- NodeView interface ----

  update(node: Node): boolean {
    if (node.type !== this.node.type) return false
    const hasNewSource = node.attrs.src !== this.node.attrs.src
    this.node = node
    this.draw()
    if (hasNewSource && this.isMounted) this.load()
    return true
  }

  selectNode(): void {
    this.deselect()
    this.mount()
    const { dom, props } = this
    dom.classList.add('ProseMirror-selectednode')
    // `content-visibility` clips the image to its box, but the resize handles are outside of it.
    dom.style.contentVisibility = 'visible'
    let handles: ResizeHandles | null = null
    const offerHandles = () => {
      handles?.dom.remove()
      handles?.destroy()
      handles = isEditorWritable(props.editor) ? this.createHandles() : null
      if (handles) dom.append(handles.dom)
    }
    offerHandles()
    const stop = editableState(props.editor).subscribe(offerHandles)
    this.deselect = () => {
      stop()
      dom.classList.remove('ProseMirror-selectednode')
      dom.style.contentVisibility = ''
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
      show: (width) => this.layOut(width),
      finish: (width) => {
        const position = this.props.getPos()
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

  /** The resize handles process their own events. */
  stopEvent({ target }: Event): boolean {
    return target instanceof Element && target.closest('.image-resize-handles') !== null
  }

  ignoreMutation(): boolean {
    return true
  }

  destroy(): void {
    this.loading += 1
    this.deselect()
    this.stopWaiting()
    this.dropObjectUrl()
  }
}
