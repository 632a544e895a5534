/*
 * Makes files in pasted HTML usable in the note that received them. The files found in the HTML go
 * through a transfer, which yields a map to their new addresses, and a walk over the document
 * rewrites the images, videos and links that match it. The same walk serves a note still open in
 * the editor, through a transaction, and a note left during the upload, through its stored JSON.
 * The paste must come first, because the walk looks for the old addresses in the text.
 */
import type { Node } from '@tiptap/pm/model'
import { Transform } from '@tiptap/pm/transform'
import { api } from '@/api'
import { attachmentIdFromUrl } from '@/api/attachmentAccess'
import type { RichTextDocument } from '@/content/formats'
import { toInlineAttachmentUrl } from '@/content/videoLines'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { changeNoteText } from '@/offline'
import { type FileTransfer, findCopiedFiles, transferCopiedFiles } from '../copiedFiles'
import type { EditorSession } from '../editorSession'
import '../texts'

const noticeDuration = 8000

/** Call after a paste: uploads copies of files that the user can't read, and updates their addresses in the text. */
export async function copyPastedFiles(session: EditorSession, html: string): Promise<void> {
  const files = session.isGuest() ? [] : findCopiedFiles(html)
  if (files.length === 0 || !session.editor) return
  const { notices } = session
  // Taken before the wait, because the editor can be gone by the time the stored note has to be
  // parsed.
  const { schema } = session.editor
  // The user may open another note during the uploads, so this id decides afterwards which note
  // gets the change.
  const noteId = session.getNote().id
  let hasUploads = false
  const { transferred, missing } = await transferCopiedFiles(
    files,
    (file) => api.attachments.upload(noteId, file),
    () => {
      if (!hasUploads) notices.show('converting', t('tiptap.attachmentUploading'))
      hasUploads = true
    },
  )
  const { editor } = session
  if (editor && session.getNote().id === noteId) {
    // Kept out of the history, so that undo doesn't stop at a step that only brings back old
    // addresses.
    const change = editor.state.tr.setMeta('addToHistory', false)
    updateFileAddresses(change, transferred)
    if (change.docChanged) editor.view.dispatch(change)
  } else if (hasUploads) {
    try {
      await changeNoteText(noteId, (note) => {
        const change = new Transform(schema.nodeFromJSON(JSON.parse(note.content) as RichTextDocument))
        updateFileAddresses(change, transferred)
        if (!change.docChanged) return null
        const content = JSON.stringify(change.doc.toJSON())
        // The plain text stays valid, because only attributes and link marks change.
        return { content, contentText: note.contentText, contentFormat: 'tiptap-json' }
      })
    } catch (error) {
      console.error('[paste] files not shown in the note that was left:', error)
      notices.show('error', messageOf(error, t('tiptap.attachmentInsertPositionLost')))
      return
    }
  }
  if (missing > 0) notices.show('error', t('tiptap.copiedFilesMissing', { count: missing }), noticeDuration)
  else if (hasUploads) notices.show('success', t('tiptap.attachmentUploaded'))
}

function updateFileAddresses(change: Transform, files: ReadonlyMap<string, FileTransfer>): void {
  // The walk runs over the document as it was at the start. Its positions stay right while steps
  // are added, because no step changes the size of a node.
  change.doc.descendants((node, position) => {
    for (const [name, value] of Object.entries(getNewAttributes(node, files))) {
      // Equal values add no step, so `docChanged` stays false if nothing differs.
      if (node.attrs[name] !== value) change.setNodeAttribute(position, name, value)
    }
    for (const mark of node.marks) {
      const file = mark.type.name === 'link' && findTransfer(files, mark.attrs.href)
      if (!file) continue
      const [from, to] = [position, position + node.nodeSize]
      change.removeMark(from, to, mark).addMark(from, to, mark.type.create({ ...mark.attrs, href: file.url }))
    }
  })
}

function getNewAttributes({ type, attrs }: Node, files: ReadonlyMap<string, FileTransfer>): Record<string, unknown> {
  const file = /^(?:image|video)$/.test(type.name) && findTransfer(files, attrs.src)
  if (!file) return {}
  const { url, newAttachment, isRendered, width } = file
  if (type.name === 'image') return { src: url, ...(isRendered && { rotation: 0, flipX: false, width, height: null }) }
  const { id: attachmentId, filename, mimeType, size } = newAttachment ?? {}
  return {
    src: toInlineAttachmentUrl(url),
    originalUrl: url,
    ...(newAttachment && { attachmentId, filename, mimeType, size }),
  }
}

/** Finds the file's new address. If the user can read the original, only signed addresses change: they expire. */
function findTransfer(files: ReadonlyMap<string, FileTransfer>, address: unknown): FileTransfer | undefined {
  // The key is the attachment's id if the address contains one, otherwise the address itself.
  const file = typeof address === 'string' ? files.get(attachmentIdFromUrl(address) ?? address) : undefined
  return file?.newAttachment || /[?&]sig=/.test(String(address)) ? file : undefined
}
