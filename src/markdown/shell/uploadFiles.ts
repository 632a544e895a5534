import type { EditorView } from '@codemirror/view'
import { api } from '@/api'
import { isVideoFile, uploadEditorImage, uploadEditorVideo, uploadFailureText } from '@/editor/media/uploads'
import { chooseLibraryFile } from '@/files/fileDialogs'
import { t } from '@/i18n'
import { toast } from '@/shell/feedback'
import { fileLink, imageLine, nameWithoutExtension, videoBlock } from './fileMarkup'
import type { InsertPlace, InsertPlaces } from './insertPlaces'

export type UploadSource = 'editor' | 'paste' | 'drag-drop'

type Markup = (view: EditorView, place: InsertPlace) => string

/**
 * Uploads files side by side and writes each into the note where it was put, in the order given, while the writer goes
 * on elsewhere. A file that fails is told of and leaves the others alone.
 */
export async function uploadFiles(
  view: EditorView,
  places: InsertPlaces,
  noteId: string,
  files: readonly File[],
  source: UploadSource,
  at: InsertPlace = view.state.selection.main,
): Promise<void> {
  const place = places.take(at)
  const uploads = files.map((file) => uploadFile(noteId, file, source))
  for (const upload of uploads) {
    const markup = await upload
    if (!markup) continue
    if (!places.insert(view, place, markup)) toast.error(t('tiptap.attachmentInsertPositionLost'))
  }
  places.release(place)
}

/** A link to a file that is in the library already. */
export async function insertLibraryFile(view: EditorView, places: InsertPlaces): Promise<void> {
  const place = places.take(view.state.selection.main)
  const file = await chooseLibraryFile()
  if (file) {
    const isInserted = places.insert(view, place, () => fileLink(file.url, file.filename, file.size))
    if (isInserted) toast.success(t('tiptap.attachmentLinkInserted'))
    else toast.error(t('tiptap.attachmentInsertPositionLost'))
  }
  places.release(place)
}

/** Never rejects: what failed has been told, and gives nothing. */
function uploadFile(noteId: string, file: File, source: UploadSource): Promise<Markup | null> {
  if (isVideoFile(file)) return uploadVideo(noteId, file, source)
  return file.type.startsWith('image/') ? uploadImage(noteId, file) : uploadAttachment(noteId, file)
}

async function uploadImage(noteId: string, file: File): Promise<Markup | null> {
  const url = await uploadEditorImage(file, file.name, noteId)
  return url === null ? null : (view, place) => imageLine(view, place, url, nameWithoutExtension(file.name))
}

async function uploadVideo(noteId: string, file: File, source: UploadSource): Promise<Markup | null> {
  toast.info(t('tiptap.attachmentUploading'))
  try {
    const { previewUrl, filename } = await uploadEditorVideo({ noteId, file, source })
    toast.success(t('tiptap.attachmentUploaded'))
    return () => videoBlock(previewUrl, filename)
  } catch (error) {
    console.error('Video upload failed:', error)
    toast.error(uploadFailureText(error))
    return null
  }
}

async function uploadAttachment(noteId: string, file: File): Promise<Markup | null> {
  toast.info(t('tiptap.attachmentUploading'))
  try {
    const { url, filename, size, category } = await api.attachments.upload(noteId, file)
    toast.success(t('tiptap.attachmentUploaded'))
    return category === 'image'
      ? (view, place) => imageLine(view, place, url, nameWithoutExtension(file.name))
      : () => fileLink(url, filename, size)
  } catch (error) {
    console.error('Attachment upload failed:', error)
    toast.error(uploadFailureText(error))
    return null
  }
}
