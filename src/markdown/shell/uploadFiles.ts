import { EditorState } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'
import { api } from '@/api'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import {
  type FollowFile,
  isVideoFile,
  notifyPictureNotShown,
  uploadEditorImage,
  uploadEditorVideo,
  uploadFailureReason,
  withPictureType,
} from '@/editor/media/uploads'
import { canShowPicture } from '@/files/canShowPicture'
import { chooseLibraryFile } from '@/files/fileDialogs'
import { t } from '@/i18n'
import { normalizeLineEndings } from '@/lib/normalizeLineEndings'
import { changeNoteText } from '@/offline'
import { toast } from '@/shell/feedback'
import { fileLink, imageLine, nameWithoutExtension, videoBlock } from './fileMarkup'
import type { InsertPlace, InsertPlaces } from './insertPlaces'
import '@/editor/texts'

type UploadSource = 'editor' | 'paste' | 'drag-drop'

interface Upload {
  /** Where to insert the files. By default, they replace the selection. */
  at?: InsertPlace
  follow?: FollowFile
  /** Where to insert files that failed before. Files that fail now are added, for the next attempt. */
  gaps?: Map<File, InsertPlace>
}

const enoughToFind = 100

/**
 * Uploads files one after the other and inserts each when it is ready, even if the note was closed. Parallel uploads
 * could time out on slow connections. A failed file is reported and doesn't affect the others.
 */
export async function uploadFiles(
  view: EditorView,
  places: InsertPlaces,
  noteId: string,
  files: readonly File[],
  source: UploadSource,
  { at = view.state.selection.main, follow = followByToasts, gaps }: Upload = {},
): Promise<void> {
  if (view.state.readOnly) {
    for (const file of files) follow(file, 'failed', t('editor.noWritableNote'))
    return
  }
  const end = places.take(at)
  let gap: InsertPlace | undefined
  let before: string | undefined
  for (const file of files) follow(file, 'waiting')
  for (const [index, file] of files.entries()) {
    follow(file, 'uploading')
    try {
      const markup = await uploadAsMarkup(noteId, file, source)
      const place = gaps?.get(file) ?? end
      if (!view.dom.isConnected) {
        before = await addToLeftNote(noteId, before ?? view.state.sliceDoc(0, place.from), markup)
      } else if (!places.insert(view, place, markup)) {
        for (const lost of files.slice(index)) follow(lost, 'failed', t('tiptap.attachmentInsertPositionLost'))
        break
      }
      if (place === end) gap = undefined
      follow(file, 'done')
    } catch (error) {
      console.error('Attachment upload failed:', error)
      follow(file, 'failed', uploadFailureReason(error))
      if (!gaps || gaps.has(file)) continue
      gap ??= places.take({ from: end.from, to: end.from })
      gaps.set(file, gap)
    }
  }
  places.release(end)
}

type Markup = (view: Pick<EditorView, 'state'>, place: InsertPlace) => string

/** Adds a file to a closed note, after the text `before` or at the end. Returns the text up to the file's end. */
async function addToLeftNote(noteId: string, before: string, markup: Markup): Promise<string> {
  let added = ''
  await changeNoteText(noteId, (note) => {
    const text = normalizeLineEndings(note.content)
    const at = findEnd(text, before)
    added = text.slice(0, at) + markup({ state: EditorState.create({ doc: text }) }, { from: at, to: at })
    const content = added + text.slice(at)
    return {
      content,
      contentText: markdownToPlainText(content, t('links.defaultLabel')),
      contentFormat: 'markdown',
    }
  })
  return added
}

/** Finds the end of the preceding text, which may have been changed or moved since. */
function findEnd(text: string, before: string): number {
  if (text.startsWith(before)) return before.length
  const last = before.slice(-enoughToFind)
  const found = text.lastIndexOf(last)
  return found === -1 ? text.length : found + last.length
}

const announced = new WeakMap<File, number>()

/** Shows toasts for uploads. Finished images need none, because they are visible in the text. */
const followByToasts: FollowFile = (file, state, error = '') => {
  toast.dismiss(announced.get(file) ?? 0)
  if (state === 'failed') toast.error(error)
  else if (withPictureType(file).type.startsWith('image/')) return
  else if (state === 'uploading') announced.set(file, toast.info(t('tiptap.attachmentUploading'), 0))
  else if (state === 'done') toast.success(t('tiptap.attachmentUploaded'))
}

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

async function uploadAsMarkup(noteId: string, given: File, source: UploadSource): Promise<Markup> {
  const file = withPictureType(given)
  const picture =
    (url: string): Markup =>
    (view, place) =>
      imageLine(view, place, url, nameWithoutExtension(file.name))
  if (isVideoFile(file)) {
    const { previewUrl, filename } = await uploadEditorVideo({ noteId, file, source })
    return () => videoBlock(previewUrl, filename)
  }
  const isPicture = file.type.startsWith('image/')
  if (isPicture && (await canShowPicture(file))) return picture(await uploadEditorImage(file, file.name, noteId))
  const { url, filename, size, category } = await api.attachments.upload(noteId, file)
  if (category === 'image' && !isPicture) return picture(url)
  if (isPicture) notifyPictureNotShown(file)
  return () => fileLink(url, filename, size)
}
