/*
 * Uploads files, or picks one from the library, and writes its Markdown into the note. An upload
 * results in a function that creates the markup, because the line breaks it needs are only known
 * at the moment of insertion. While the editor is connected, the text goes through the insert
 * anchors, which follow edits made during the upload. After that, the stored note is changed
 * instead, and the place is found by the text that preceded it. Anchors have to be released after
 * use, except those for retries, which stay in the caller's map.
 */
import { EditorState } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'
import { api } from '@/api'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import {
  isVideoFile,
  notifyInsertedAsFile,
  type OnFileProgress,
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
import { placeInTable } from '../commands/tables'
import { fileLink, imageLine, nameWithoutExtension, videoBlock } from './fileMarkup'
import type { InsertAnchor, InsertAnchors } from './insertAnchors'
import '@/editor/texts'

type UploadSource = 'editor' | 'paste' | 'drag-drop'

interface UploadOptions {
  /** Where to insert the files. By default, they replace the selection. */
  anchor?: InsertAnchor
  /**
   * Unless the note is read-only, all files start as `waiting`. Each then becomes `uploading` and
   * ends as `done` or `failed`, or goes straight to `failed` if an earlier file lost its place.
   */
  onProgress?: OnFileProgress
  /** Where to insert files that failed before. Files that fail now are added, for the next attempt. */
  retryAnchors?: Map<File, InsertAnchor>
}

/**
 * Number of characters before the insertion point that are searched for when the beginning of a
 * closed note has changed.
 */
const tailLength = 100

/**
 * Uploads files one after the other and inserts each when it is ready, even if the note was closed. Parallel uploads
 * could time out on slow connections. A failed file is reported and doesn't affect the others.
 */
export async function uploadFiles(
  view: EditorView,
  anchors: InsertAnchors,
  noteId: string,
  files: readonly File[],
  source: UploadSource,
  { anchor = view.state.selection.main, onProgress = showProgressToasts, retryAnchors }: UploadOptions = {},
): Promise<void> {
  if (view.state.readOnly) {
    for (const file of files) onProgress(file, 'failed', t('editor.noWritableNote'))
    return
  }
  // `insert` only accepts anchors created by the same `anchors`. It moves them behind the new
  // text, so the files keep their order.
  const endAnchor = anchors.create(anchor)
  // Shared by failures in a row, until a file is inserted at `endAnchor`. If a and b fail, c
  // succeeds and d fails, then a and b share a place before c, and d gets one behind it.
  let retryAnchor: InsertAnchor | undefined
  // Set once a file was added to the closed note. It then includes that file, so the next one goes
  // behind it.
  let textBefore: string | undefined
  for (const file of files) onProgress(file, 'waiting')
  for (const [index, file] of files.entries()) {
    onProgress(file, 'uploading')
    try {
      const toMarkup = await uploadAsMarkup(noteId, file, source)
      const fileAnchor = retryAnchors?.get(file) ?? endAnchor
      const isBlock = isVideoFile(file)
      // The last state of a closed editor still provides the text before the anchor.
      if (!view.dom.isConnected) {
        const previousText = textBefore ?? view.state.sliceDoc(0, fileAnchor.from)
        textBefore = await addToClosedNote(noteId, previousText, toMarkup, isBlock)
      } else {
        // The anchor is changed in place, because `insert` recognizes it by identity and would
        // refuse a copy.
        Object.assign(fileAnchor, placeInTable(view.state.doc, fileAnchor, isBlock))
        if (!anchors.insert(view, fileAnchor, toMarkup)) {
          // The loop ends here, so the files that weren't uploaded yet are reported as well.
          for (const other of files.slice(index)) onProgress(other, 'failed', t('tiptap.attachmentInsertPositionLost'))
          break
        }
      }
      if (fileAnchor === endAnchor) retryAnchor = undefined
      onProgress(file, 'done')
    } catch (error) {
      console.error('Attachment upload failed:', error)
      onProgress(file, 'failed', uploadFailureReason(error))
      // A file that fails again keeps the anchor of its first failure.
      if (!retryAnchors || retryAnchors.has(file)) continue
      // An empty range, so a later retry doesn't replace any text.
      retryAnchor ??= anchors.create({ from: endAnchor.from, to: endAnchor.from })
      retryAnchors.set(file, retryAnchor)
    }
  }
  anchors.release(endAnchor)
}

type ToMarkup = (view: Pick<EditorView, 'state'>, anchor: InsertAnchor) => string

/** Adds a file to a closed note, after `textBefore` or at the end. Returns the text up to the file's end. */
async function addToClosedNote(
  noteId: string,
  textBefore: string,
  toMarkup: ToMarkup,
  isBlock: boolean,
): Promise<string> {
  let textUpToFile = ''
  await changeNoteText(noteId, (note) => {
    // Editor positions count a line break as one character, so the stored text has to do the same
    // before it is compared and cut.
    const text = normalizeLineEndings(note.content)
    const state = EditorState.create({ doc: text })
    const end = findTextEnd(text, textBefore)
    const anchor = placeInTable(state.doc, { from: end, to: end }, isBlock)
    textUpToFile = text.slice(0, anchor.from) + toMarkup({ state }, anchor)
    const content = textUpToFile + text.slice(anchor.to)
    return {
      content,
      contentText: markdownToPlainText(content, t('links.defaultLabel')),
      contentFormat: 'markdown',
    }
  })
  return textUpToFile
}

/** Finds the end of the preceding text, which may have been changed or moved since. */
function findTextEnd(text: string, textBefore: string): number {
  // If `Beds` came before the file and the note is now `# New\nBeds\nEnd`, the tail is found at 6
  // and the result is 10. If the tail is gone, the file goes to the end of the note.
  if (text.startsWith(textBefore)) return textBefore.length
  const tail = textBefore.slice(-tailLength)
  const found = text.lastIndexOf(tail)
  return found === -1 ? text.length : found + tail.length
}

const progressToasts = new WeakMap<File, number>()

/** Shows toasts for uploads. Finished images need none, because they are visible in the text. */
const showProgressToasts: OnFileProgress = (file, state, error = '') => {
  toast.dismiss(progressToasts.get(file) ?? 0)
  // Failures come first, so that images report them, too. `waiting` shows nothing.
  if (state === 'failed') toast.error(error)
  else if (withPictureType(file).type.startsWith('image/')) return
  else if (state === 'uploading') progressToasts.set(file, toast.info(t('tiptap.attachmentUploading'), 0))
  else if (state === 'done') toast.success(t('tiptap.attachmentUploaded'))
}

/**
 * Inserts a link to a file chosen in the dialog. The selection is tracked meanwhile, as the text
 * can change while the dialog is open. Without a choice, the text stays as it is.
 */
export async function insertLibraryFile(view: EditorView, anchors: InsertAnchors): Promise<void> {
  const anchor = anchors.create(view.state.selection.main)
  const file = await chooseLibraryFile()
  if (file) {
    Object.assign(anchor, placeInTable(view.state.doc, anchor, false))
    const isInserted = anchors.insert(view, anchor, () => fileLink(file.url, file.filename, file.size))
    if (isInserted) toast.success(t('tiptap.attachmentLinkInserted'))
    else toast.error(t('tiptap.attachmentInsertPositionLost'))
  }
  anchors.release(anchor)
}

/**
 * Tries the most specific form first: a player for videos, an image for pictures that can be
 * shown, and otherwise an attachment.
 */
async function uploadAsMarkup(noteId: string, original: File, source: UploadSource): Promise<ToMarkup> {
  const file = withPictureType(original)
  const imageMarkup =
    (url: string): ToMarkup =>
    (view, anchor) =>
      imageLine(view, anchor, url, nameWithoutExtension(file.name))
  if (isVideoFile(file)) {
    const { previewUrl, filename } = await uploadEditorVideo({ noteId, file, source })
    return () => videoBlock(previewUrl, filename)
  }
  const isPicture = file.type.startsWith('image/')
  if (isPicture && (await canShowPicture(file))) return imageMarkup(await uploadEditorImage(file, file.name, noteId))
  const { url, filename, size, category } = await api.attachments.upload(noteId, file)
  // The server can recognize an image whose type wasn't known here. A picture that can't be shown
  // becomes a link instead.
  if (category === 'image' && !isPicture) return imageMarkup(url)
  if (isPicture) notifyInsertedAsFile(file)
  return () => fileLink(url, filename, size)
}
