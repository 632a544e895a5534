import type { Node, Schema } from '@tiptap/pm/model'
import { Selection } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { canShowPicture } from '@/files/canShowPicture'
import { chooseLibraryFile } from '@/files/fileDialogs'
import { t } from '@/i18n'
import { pickFile } from '@/platform/pickFile'
import { readingTime, toast } from '@/shell/feedback'
import { insertAt, withInsertAnchor } from '../commands/insertMedia'
import type { EditorSession } from '../editorSession'
import { refuseGuestFiles } from '../guestWriting'
import { clampPosition, type InsertAnchor } from '../insertAnchor'
import { isEditorWritable } from '../isEditorWritable'
import { appendToClosedNote, attachmentLink, uploadAsContent } from './fileContent'
import { type FollowFile, isVideoFile, uploadFailureReason, uploadFailureText } from './uploads'
import '../texts'

type FileSource = 'editor' | 'paste' | 'drag-drop'

/** The note that the files were chosen for. They are added to it even if another note is opened meanwhile. */
interface FilesHome {
  noteId: string
  schema: Schema
  /** Where failed files belong between the inserted ones, for a retry. `insertFiles` adds the files that fail. */
  gaps: Map<File, InsertAnchor>
}

interface Insertion {
  /** Position to insert at; by default the files replace the selection. */
  position?: number
  follow?: FollowFile
  home?: FilesHome
}

const longEnoughToReadNames = 6000

/**
 * Uploads files one after the other and inserts them in order, while the user can continue typing. A failed file is
 * reported and doesn't stop the others.
 */
export async function insertFiles(
  session: EditorSession,
  files: readonly File[],
  source: FileSource,
  { position, follow, home }: Insertion = {},
): Promise<void> {
  const { editor, anchors, notices } = session
  const noteId = home?.noteId ?? session.getNote().id
  const gaps = home?.gaps
  const isLeft = home !== undefined && (!editor || session.getNote().id !== noteId)
  if (files.length === 0) return
  if (!noteId || !(isLeft || isEditorWritable(editor))) {
    tellAll(files, follow, t('editor.noWritableNote'))
    return
  }
  if (session.isGuest()) {
    refuseGuestFiles()
    return
  }
  if (position !== undefined && editor) {
    const { state, view } = editor
    const caret = Selection.near(state.doc.resolve(clampPosition(state.doc, position)))
    view.dispatch(state.tr.setSelection(caret))
  }
  const isPicture = source === 'paste' && files.length === 1 && files[0]?.type.startsWith('image/')
  const [uploading, uploaded, refused] = isPicture
    ? (['imageUploading', 'imageUploadSuccess', 'imageUploadFailed'] as const)
    : (['attachmentUploading', 'attachmentUploaded', 'attachmentUploadFailed'] as const)
  const end = isLeft ? null : anchors.create()
  const failed: string[] = []
  let skipped: File[] = []

  // Pasted and dropped files are also added to the note they were meant for if another one is open by then.
  const schema = home?.schema ?? editor?.schema
  const isNoteLeft = () => !session.editor || session.getNote().id !== noteId

  function isHere(anchor: InsertAnchor | null): boolean {
    return !!anchor?.active && anchor.noteId === noteId && session.getNote().id === noteId
  }

  function keepGap(place: number): void {
    const gap = gaps && skipped.length > 0 && isHere(end) ? anchors.create(place) : null
    if (gap) for (const file of skipped) gaps?.set(file, gap)
    skipped = []
  }

  let blockId = ''
  notices.show('converting', t(`tiptap.${uploading}`))
  for (const file of files) follow?.(file, 'waiting')
  try {
    for (const [index, file] of files.entries()) {
      follow?.(file, 'uploading')
      const anchor = gaps?.get(file) ?? end
      if (anchor && session.editor && isHere(anchor)) blockId = blockIdAt(session.editor.state.doc, anchor.from)
      try {
        const content = await uploadAsContent(noteId, file, source)
        const place = anchor?.from ?? 0
        const belongsElsewhere = home ? !isHere(anchor) : isNoteLeft()
        if (schema && belongsElsewhere) blockId = await appendToClosedNote(noteId, schema, content, blockId)
        else if (!insertAt(session, anchor, session.editor ? content(session.editor.schema) : undefined)) {
          // The position was deleted, so the remaining files couldn't be inserted: they aren't uploaded.
          notices.clear()
          tellAll(files.slice(index), follow, t('tiptap.attachmentInsertPositionLost'))
          return
        }
        if (anchor === end) keepGap(place)
        follow?.(file, 'done')
      } catch (error) {
        console.error(`[editor] ${source === 'paste' ? 'Paste' : 'Drop'} attachment upload failed:`, error)
        if (follow) follow(file, 'failed', uploadFailureReason(error))
        else toast.error(uploadFailureText(error))
        failed.push(file.name)
        if (!gaps?.has(file)) skipped.push(file)
      }
    }
  } finally {
    if (end) keepGap(end.from)
    anchors.release(end)
  }
  if (failed.length === 0) {
    const isShown = !isPicture || (await canShowPicture(files[0] as File))
    notices.show('success', t(`tiptap.${isShown ? uploaded : 'attachmentUploaded'}`))
  } else {
    const message = `${t(`tiptap.${refused}`)}: ${failed.join(', ')}`
    notices.show('error', message, readingTime(message, true, longEnoughToReadNames))
  }
}

function blockIdAt(document: Node, position: number): string {
  const place = document.resolve(clampPosition(document, position))
  for (let depth = place.depth; depth > 0; depth -= 1) {
    const { blockId } = place.node(depth).attrs
    if (blockId) return blockId
  }
  return place.nodeBefore?.attrs.blockId ?? ''
}

function tellAll(files: readonly File[], follow: FollowFile | undefined, error: string): void {
  for (const file of files) follow?.(file, 'failed', error)
}

/**
 * Handles dropped files. Returns false for other content and for text moved within the note: ProseMirror handles it.
 */
export function handleDrop(session: EditorSession, view: EditorView, event: DragEvent, moved: boolean): boolean {
  const files = Array.from(event.dataTransfer?.files ?? [])
  if (moved || files.length === 0) return false
  event.preventDefault()
  const position = view.posAtCoords({ left: event.clientX, top: event.clientY })?.pos
  void insertFiles(session, files, 'drag-drop', { position })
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
    if (kind === 'video' && !isVideoFile(file)) {
      toast.error(t('tiptap.videoFileInvalid'))
      return
    }
    toast.info(t(`tiptap.${kind}Uploading`))
    try {
      const content = await uploadAsContent(anchor.noteId, file, 'editor')
      if (insertAt(session, anchor, session.editor ? content(session.editor.schema) : undefined)) {
        toast.success(t(`tiptap.${kind}Uploaded`))
      }
    } catch (error) {
      console.error(kind === 'video' ? 'Video upload failed:' : 'Attachment upload failed:', error)
      toast.error(uploadFailureText(error, `${kind}UploadFailed`))
    }
  })
}
