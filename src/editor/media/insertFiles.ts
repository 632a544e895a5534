/*
 * Uploads files and places them in a note, using anchors so that the user can go on working during
 * the upload. Pasted, dropped and sheet files go through `insertFiles`, which handles one file at
 * a time and puts each into the open editor, or into the stored text if the note is no longer
 * shown. Single files picked with a button and links to library files take the shorter path
 * through `withInsertAnchor` and go only into the open editor. In a batch the end anchor must
 * exist before the first upload starts, and it is released at the end whatever happens.
 */
import type { Node, Schema } from '@tiptap/pm/model'
import { Selection } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { canShowPicture } from '@/files/canShowPicture'
import { chooseLibraryFile } from '@/files/fileDialogs'
import { t } from '@/i18n'
import { pickFile } from '@/platform/pickFile'
import { getReadingTime, toast } from '@/shell/feedback'
import { insertAt, withInsertAnchor } from '../commands/insertMedia'
import type { EditorSession } from '../editorSession'
import { refuseGuestFiles } from '../guestWriting'
import { clampPosition, type InsertAnchor } from '../insertAnchor'
import { isEditorWritable } from '../isEditorWritable'
import { appendToClosedNote, attachmentLink, uploadAsContent } from './fileContent'
import { isVideoFile, type OnFileProgress, takeDroppedFiles, uploadFailureReason, uploadFailureText } from './uploads'
import '../texts'

type FileSource = 'editor' | 'paste' | 'drag-drop'

/** The note that the files were chosen for. They are added to it even if another note is opened meanwhile. */
interface TargetNote {
  noteId: string
  schema: Schema
  /** Where failed files belong between the inserted ones, for a retry. `insertFiles` adds the files that fail. */
  retryAnchors: Map<File, InsertAnchor>
}

interface InsertOptions {
  /** Position to insert at; by default the files replace the selection. */
  position?: number
  onProgress?: OnFileProgress
  targetNote?: TargetNote
}

const minErrorTime = 6000

/** Uploads and inserts files in order while the user can type. Failures are reported and don't stop the others. */
export async function insertFiles(
  session: EditorSession,
  files: readonly File[],
  source: FileSource,
  { position, onProgress, targetNote }: InsertOptions = {},
): Promise<void> {
  const { editor, anchors, notices } = session
  const noteId = targetNote?.noteId ?? session.getNote().id
  const retryAnchors = targetNote?.retryAnchors
  // Without a target the id comes from the session itself, so only a batch with a target can start
  // with its note closed.
  const wasNoteClosed = targetNote !== undefined && (!editor || session.getNote().id !== noteId)
  if (files.length === 0) return
  if (!noteId || !(wasNoteClosed || isEditorWritable(editor))) {
    reportFailure(files, onProgress, t('editor.noWritableNote'))
    return
  }
  if (session.isGuest()) {
    refuseGuestFiles()
    return
  }
  // The selection moves first because the end anchor below is created without a position. Clamping
  // keeps `resolve` from throwing on a position outside the document.
  if (position !== undefined && editor) {
    const { state, view } = editor
    const caret = Selection.near(state.doc.resolve(clampPosition(state.doc, position)))
    view.dispatch(state.tr.setSelection(caret))
  }
  const isPastedPicture = source === 'paste' && files.length === 1 && files[0]?.type.startsWith('image/')
  const [uploadingText, uploadedText, failedText] = isPastedPicture
    ? (['imageUploading', 'imageUploadSuccess', 'imageUploadFailed'] as const)
    : (['attachmentUploading', 'attachmentUploaded', 'attachmentUploadFailed'] as const)
  const endAnchor = wasNoteClosed ? null : anchors.create()
  const failedNames: string[] = []
  let failedSinceInsert: File[] = []

  // Pasted and dropped files are also added to the note they were meant for if another one is open by then.
  const schema = targetNote?.schema ?? editor?.schema
  const isNoteClosed = () => !session.editor || session.getNote().id !== noteId

  function isInOpenNote(anchor: InsertAnchor | null): boolean {
    return !!anchor?.active && anchor.noteId === noteId && session.getNote().id === noteId
  }

  // Gives failed files the place where the next successful file starts. If 1.png is inserted,
  // 2.png fails and 3.png is inserted, the anchor for 2.png is created at the start of 3.png, so a
  // retry lands between the two. Failures at the end of a batch get the end anchor's position in
  // the `finally` block.
  function saveRetryAnchor(insertionStart: number): void {
    const retryAnchor =
      retryAnchors && failedSinceInsert.length > 0 && isInOpenNote(endAnchor) ? anchors.create(insertionStart) : null
    if (retryAnchor) for (const file of failedSinceInsert) retryAnchors?.set(file, retryAnchor)
    failedSinceInsert = []
  }

  let blockId = ''
  notices.show('converting', t(`tiptap.${uploadingText}`))
  for (const file of files) onProgress?.(file, 'waiting')
  try {
    for (const [index, file] of files.entries()) {
      onProgress?.(file, 'uploading')
      const anchor = retryAnchors?.get(file) ?? endAnchor
      // Noted before the upload: if the note is closed meanwhile, the anchor no longer helps, and
      // this id tells which block to append after. Once files go to the stored note, the id of the
      // last appended block is kept instead.
      if (anchor && session.editor && isInOpenNote(anchor)) blockId = blockIdAt(session.editor.state.doc, anchor.from)
      try {
        const createContent = await uploadAsContent(noteId, file, source)
        // Read before inserting, because the retry anchor must lie in front of the new content.
        const insertionStart = anchor?.from ?? 0
        // A batch with a target goes to the stored note as soon as its anchor is unusable, even if
        // the note is still open. Pasted and dropped files go there only if the note is closed;
        // with the note open and the position lost, the batch ends below.
        const belongsElsewhere = targetNote ? !isInOpenNote(anchor) : isNoteClosed()
        if (schema && belongsElsewhere) blockId = await appendToClosedNote(noteId, schema, createContent, blockId)
        else if (!insertAt(session, anchor, session.editor ? createContent(session.editor.schema) : undefined)) {
          // The position was deleted, so the remaining files couldn't be inserted: they aren't uploaded.
          notices.clear()
          reportFailure(files.slice(index), onProgress, t('tiptap.attachmentInsertPositionLost'))
          return
        }
        if (anchor === endAnchor) saveRetryAnchor(insertionStart)
        onProgress?.(file, 'done')
      } catch (error) {
        console.error(`[editor] ${source === 'paste' ? 'Paste' : 'Drop'} attachment upload failed:`, error)
        if (onProgress) onProgress(file, 'failed', uploadFailureReason(error))
        else toast.error(uploadFailureText(error))
        failedNames.push(file.name)
        // A file that already has a retry anchor keeps it when it fails again.
        if (!retryAnchors?.has(file)) failedSinceInsert.push(file)
      }
    }
  } finally {
    if (endAnchor) saveRetryAnchor(endAnchor.from)
    anchors.release(endAnchor)
  }
  if (failedNames.length === 0) {
    // A pasted picture that can't be shown was inserted as a link, so the notice speaks of an
    // attachment.
    const isShown = !isPastedPicture || (await canShowPicture(files[0] as File))
    notices.show('success', t(`tiptap.${isShown ? uploadedText : 'attachmentUploaded'}`))
  } else {
    const message = `${t(`tiptap.${failedText}`)}: ${failedNames.join(', ')}`
    notices.show('error', message, getReadingTime(message, true, minErrorTime))
  }
}

/**
 * Looks for an id from the innermost node around the position outwards. Between top-level blocks
 * the loop doesn't run, and the node just before the position supplies the id.
 */
function blockIdAt(document: Node, position: number): string {
  const resolved = document.resolve(clampPosition(document, position))
  for (let depth = resolved.depth; depth > 0; depth -= 1) {
    const { blockId } = resolved.node(depth).attrs
    if (blockId) return blockId
  }
  return resolved.nodeBefore?.attrs.blockId ?? ''
}

function reportFailure(files: readonly File[], onProgress: OnFileProgress | undefined, error: string): void {
  for (const file of files) onProgress?.(file, 'failed', error)
}

/** Returns false for text, also text moved within the note: ProseMirror handles it. */
export function handleDrop(session: EditorSession, view: EditorView, event: DragEvent, moved: boolean): boolean {
  if (moved || !event.dataTransfer?.files.length) return false
  event.preventDefault()
  const position = view.posAtCoords({ left: event.clientX, top: event.clientY })?.pos
  // Taken during the event, since browsers empty `dataTransfer` once it is over.
  const files = takeDroppedFiles(event)
  view.focus()
  if (files.length > 0) void insertFiles(session, files, 'drag-drop', { position })
  // Also true for a drop of folders alone, which has already been answered with a warning.
  return true
}

export const insertVideoFromFile = (session: EditorSession) => insertChosenFile(session, 'video')

export function insertLibraryFile(session: EditorSession): Promise<void> {
  return withInsertAnchor(session, async (anchor) => {
    const file = await chooseLibraryFile()
    if (!file || !session.editor) return
    const link = attachmentLink(file.filename, file.url, file.size)(session.editor.schema)
    if (insertAt(session, anchor, link)) toast.success(t('tiptap.attachmentLinkInserted'))
  })
}

export const insertFileAttachment = (session: EditorSession) => insertChosenFile(session, 'attachment')

function insertChosenFile(session: EditorSession, kind: 'video' | 'attachment'): Promise<void> {
  return withInsertAnchor(session, async (anchor) => {
    const file = await pickFile(kind === 'video' ? 'video/*' : '')
    if (!file) return
    // The picker's filter is only a hint; users can still choose other files.
    if (kind === 'video' && !isVideoFile(file)) {
      toast.error(t('tiptap.videoFileInvalid'))
      return
    }
    toast.info(t(`tiptap.${kind}Uploading`))
    try {
      // The file is uploaded to the note that the anchor belongs to, whichever note is open by
      // now.
      const createContent = await uploadAsContent(anchor.noteId, file, 'editor')
      if (insertAt(session, anchor, session.editor ? createContent(session.editor.schema) : undefined)) {
        toast.success(t(`tiptap.${kind}Uploaded`))
      }
    } catch (error) {
      console.error(kind === 'video' ? 'Video upload failed:' : 'Attachment upload failed:', error)
      toast.error(uploadFailureText(error, `${kind}UploadFailed`))
    }
  })
}
