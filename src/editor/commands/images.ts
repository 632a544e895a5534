import { NodeSelection } from '@tiptap/pm/state'
import { downloadAttachment } from '@/files/download'
import { t } from '@/i18n'
import { copyTextToClipboard } from '@/platform/clipboard'
import { toast } from '@/shell/feedback'
import type { EditorSession } from '../editorSession'
import { openImage } from '../media/openImage'
import { downloadEmbeddedImage, imageDownloadName } from './downloads'

/** The attributes of the selected picture; null when something else is selected. */
export function selectedImage({ editor }: EditorSession): { src: string; title?: unknown; alt?: unknown } | null {
  const selection = editor?.state.selection
  if (!(selection instanceof NodeSelection) || selection.node.type.name !== 'image') return null
  const { attrs } = selection.node
  return { ...attrs, src: typeof attrs.src === 'string' ? attrs.src : '' }
}

export function openImageViewer(session: EditorSession): void {
  openImage(selectedImage(session)?.src ?? '')
}

/** A click opens a picture in a note that can't be edited, a double click in one that can. */
export function handleImageClick(event: MouseEvent): boolean {
  if (!(event.target instanceof HTMLImageElement)) return false
  event.preventDefault()
  openImage(event.target.currentSrc || event.target.src)
  return true
}

export async function downloadSelectedImage(session: EditorSession): Promise<void> {
  const image = selectedImage(session)
  if (!image?.src) return
  try {
    if (/^(?:data|blob):/i.test(image.src)) {
      downloadEmbeddedImage(image.src, imageDownloadName(image))
      toast.success(t('tiptap.imageDownloadSuccess'))
    } else {
      await downloadAttachment(image.src, imageDownloadName(image))
    }
  } catch (error) {
    console.error('Download image failed:', error)
    toast.error(t('tiptap.imageDownloadFailed'))
  }
}

export async function copyImageAddress(session: EditorSession): Promise<void> {
  const src = selectedImage(session)?.src.trim()
  if (!src) return
  const isWhole = /^(?:https?|data|blob):/i.test(src)
  const address = isWhole ? src : `${window.location.origin}${src.startsWith('/') ? '' : '/'}${src}`
  if (await copyTextToClipboard(address)) toast.success(t('tiptap.imageAddressCopied'))
  else toast.error(t('tiptap.copySelectionFail'))
}

export function deleteSelectedImage({ editor }: EditorSession): void {
  editor?.chain().focus().deleteSelection().run()
}

/** A share of the text's width; without one the picture takes its own size again. */
export function resizeSelectedImage({ editor }: EditorSession, ratio?: number): void {
  if (!editor) return
  const textWidth = editor.view.dom.clientWidth || 640
  const size = ratio ? { width: Math.round(textWidth * ratio) } : { width: null, height: null }
  editor.chain().focus().updateAttributes('image', size).run()
}
