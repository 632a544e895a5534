/*
 * Actions for the image selected in the editor: view, replace, edit, download, copy its address
 * and delete. They start from `selectedImage`, which returns null unless an image node is
 * selected. Replacing and editing take longer than one step, so they first create an anchor and
 * later change the picture through it rather than through the current selection. Editing is split
 * in two: `openImageEditor` stores the picture and its anchor in `session.pictureEdit`, and
 * `saveEditedImage` later receives such an edit together with the finished picture.
 */
import { NodeSelection } from '@tiptap/pm/state'
import { normalizeImageRotation, parseBooleanAttr } from '@/content/schema/image'
import { canShowPicture } from '@/files/canShowPicture'
import { downloadAttachment } from '@/files/download'
import { t } from '@/i18n'
import { copyTextToClipboard } from '@/platform/clipboard'
import { pickFile } from '@/platform/pickFile'
import { toast } from '@/shell/feedback'
import type { EditorSession, PictureEdit } from '../editorSession'
import { isSvgImageSource, toEditedImageFile } from '../pictureEditor/editedFile'
import { downloadEmbeddedImage, imageDownloadName } from './downloads'
import { createPictureAnchor, replaceMedia, replacePicture } from './replacePicture'
import '../texts'

type ImageAttributes = { src: string } & Partial<Record<'title' | 'alt' | 'width' | 'rotation' | 'flipX', unknown>>

export function selectedImage({ editor }: EditorSession): ImageAttributes | null {
  const selection = editor?.state.selection
  if (!(selection instanceof NodeSelection) || selection.node.type.name !== 'image') return null
  const { attrs } = selection.node
  // A `src` that is not a string becomes empty, so the callers' check for a missing `src` also
  // covers broken attributes.
  return { ...attrs, src: typeof attrs.src === 'string' ? attrs.src : '' }
}

export function openImageViewer(session: EditorSession): void {
  const { editor } = session
  if (!editor || !selectedImage(session)) return
  const element = editor.view.nodeDOM(editor.state.selection.from)
  // The node's element is a wrapper around the picture, so the `img` has to be looked up inside
  // it.
  const picture = element instanceof HTMLElement && element.querySelector('img')
  if (picture) showPicture(session, picture)
}

function showPicture({ openPicture }: EditorSession, picture: HTMLImageElement): void {
  const { imageRotation, imageFlipX } = picture.closest<HTMLElement>('.resizable-image-wrapper')?.dataset ?? {}
  const src = picture.currentSrc || picture.src
  // Dataset values are strings or missing. A missing rotation gives NaN, which becomes 0, and only
  // the exact text `true` counts as flipped.
  if (src) openPicture.set({ src, rotation: Number(imageRotation) || 0, flipX: imageFlipX === 'true' })
}

/** Opens the clicked image. Called on click in read-only notes, and on double click in editable ones. */
export function handleImageClick(session: EditorSession, event: MouseEvent): boolean {
  if (!(event.target instanceof HTMLImageElement)) return false
  event.preventDefault()
  showPicture(session, event.target)
  return true
}

export async function replaceSelectedImage(session: EditorSession): Promise<void> {
  const src = selectedImage(session)?.src
  // The anchor must exist before the file picker opens, because the user can move the selection or
  // edit the note during the waits below.
  const anchor = src ? createPictureAnchor(session) : null
  if (!src || !anchor) return
  try {
    const file = await pickFile('image/*')
    if (!file) return
    if (!file.type.startsWith('image/')) {
      toast.error(t('tiptap.imageFileInvalid'))
      return
    }
    if (!(await canShowPicture(file))) {
      toast.error(t('tiptap.pictureNotShown', { name: file.name }))
      return
    }
    const url = await toast.during(t('tiptap.imageReplacing'), uploadPicture(session, file))
    // The old `src` goes along with the anchor, and a false result means that the picture to be
    // replaced was no longer found.
    if (replacePicture(session, anchor, src, url)) toast.success(t('tiptap.imageReplaceSuccess'))
    else toast.error(t('tiptap.imageReplaceTargetChanged'))
  } catch (error) {
    console.error('Replace image failed:', error)
    toast.error(t('tiptap.imageReplaceFailed'))
  } finally {
    // Runs after success, an error, a cancelled picker and a rejected file alike, so the anchor
    // never outlives this call.
    session.anchors.release(anchor)
  }
}

async function uploadPicture(session: EditorSession, file: File): Promise<string> {
  const { url, category } = await session.uploadFile(file)
  // `replaceSelectedImage` catches this and shows its failure message; `saveEditedImage` lets it
  // through to its own caller.
  if (category !== 'image') throw new Error('uploaded file is not an image')
  return url
}

export function openImageEditor(session: EditorSession): void {
  const image = selectedImage(session)
  if (!image?.src) return
  if (isSvgImageSource(image.src)) {
    toast.info(t('tiptap.imageEditSvgUnsupported'))
    return
  }
  const anchor = createPictureAnchor(session)
  if (!anchor) return
  const rotation = normalizeImageRotation(image.rotation)
  // A missing, zero or non-numeric width becomes null, which `getVisibleWidth` passes through
  // unchanged.
  const width = getVisibleWidth(session, Number(image.width) || null, rotation)
  const attributes = { rotation, flipX: parseBooleanAttr(image.flipX), width }
  // The anchor is handed over with the edit and not released here, since `saveEditedImage` still
  // needs it to find the picture.
  session.pictureEdit.set({ src: image.src, filename: imageDownloadName(image), anchor, ...attributes })
}

/** The visible width of an image: its height if it is rotated by 90° or 270°. */
function getVisibleWidth({ editor }: EditorSession, width: number | null, rotation: number): number | null {
  const element = editor?.view.nodeDOM(editor.state.selection.from)
  const picture = element instanceof HTMLElement && element.querySelector('img')
  // Without a quarter turn the stored width is already the visible one. It is also kept while the
  // picture has not loaded, as a natural width of 0 would make the division below useless.
  if (!width || rotation % 180 === 0 || !picture || !picture.naturalWidth) return width
  // A picture of 800 by 600 pixels shown at width 400 is 300 high, so after a turn by 90° it looks
  // 300 wide.
  return Math.round((width * picture.naturalHeight) / picture.naturalWidth)
}

/**
 * Uploads the edited image and replaces the old one. The rotation is part of the new file, so the node's rotation is
 * reset. Throws if the upload fails; the dialog then stays open.
 */
export async function saveEditedImage(session: EditorSession, edit: PictureEdit, picture: Blob): Promise<void> {
  const file = toEditedImageFile(picture, edit.filename)
  const url = await toast.during(t('tiptap.imageEditUploading'), uploadPicture(session, file))
  const { width } = edit
  // After a quarter turn the new file has its sides swapped, so the visible width replaces the old
  // one and the stored height is cleared. For 0° and 180° the spread adds nothing, and neither
  // size is part of the update.
  const attributes = { src: url, rotation: 0, flipX: false, ...(edit.rotation % 180 !== 0 && { width, height: null }) }
  const isReplaced = replaceMedia(session, edit.anchor, { type: 'image', src: edit.src }, attributes)
  if (isReplaced) toast.success(t('tiptap.imageEditSaveSuccess'))
  else toast.error(t('tiptap.imageReplaceTargetChanged'))
}

export async function downloadSelectedImage(session: EditorSession): Promise<void> {
  const image = selectedImage(session)
  if (!image?.src) return
  try {
    // Embedded pictures are saved in the browser; other addresses go through the attachment
    // download, which gets no success message here.
    if (/^(?:data|blob):/i.test(image.src)) {
      await downloadEmbeddedImage(image.src, imageDownloadName(image))
      toast.success(t('tiptap.imageDownloadSuccess'))
    } else await downloadAttachment(image.src, imageDownloadName(image))
  } catch (error) {
    console.error('Download image failed:', error)
    toast.error(t('tiptap.imageDownloadFailed'))
  }
}

export async function copyImageAddress(session: EditorSession): Promise<void> {
  const src = selectedImage(session)?.src.trim()
  if (!src) return
  const isAbsolute = /^(?:https?|data|blob):/i.test(src)
  // A relative address is useless outside the app, so the origin is put in front: `img/a.png`
  // gains a slash, `/img/a.png` does not.
  const address = isAbsolute ? src : `${location.origin}${src.startsWith('/') ? '' : '/'}${src}`
  if (await copyTextToClipboard(address)) toast.success(t('tiptap.imageAddressCopied'))
  else toast.error(t('tiptap.copySelectionFail'))
}

export function deleteSelectedImage({ editor }: EditorSession): void {
  editor?.chain().focus().deleteSelection().run()
}
