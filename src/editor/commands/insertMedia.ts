/*
 * Inserts images and videos whose file or address is only known after a dialog or an upload. Each
 * command runs inside `withInsertAnchor`, which marks the position first and releases it at the
 * end, and places its content through `insertAt`. An image file is uploaded; if that fails, it is
 * embedded in the text as a data address, provided the note has room for it. The address commands
 * check the input before they build a node.
 */
import type { Node, Slice } from '@tiptap/pm/model'
import { profileContent } from '@/content/runtime/contentProfile'
import { EDITOR_RUNTIME_THRESHOLDS } from '@/content/runtime/decideEditorRuntime'
import { resolveVideoEmbed } from '@/content/schema/resolveVideoEmbed'
import { canShowPicture } from '@/files/canShowPicture'
import { t } from '@/i18n'
import { readAsDataUrl } from '@/lib/readAsDataUrl'
import { pickFile } from '@/platform/pickFile'
import { showPromptDialog, toast } from '@/shell/feedback'
import { serializeDocument } from '../documentText'
import type { EditorSession } from '../editorSession'
import type { InsertAnchor } from '../insertAnchor'
import { isHttpUrl, parseLinkInput } from '../links'
import { attachmentLink } from '../media/fileContent'
import { isRequestTooLarge, notifyInsertedAsFile, uploadFailureText } from '../media/uploads'
import '../texts'

/** Runs an asynchronous insertion and keeps its position up to date until it is finished. */
export async function withInsertAnchor(
  session: EditorSession,
  run: (anchor: InsertAnchor) => Promise<void>,
): Promise<void> {
  const anchor = session.anchors.create()
  if (!anchor) return
  try {
    await run(anchor)
  } finally {
    // Released even if `run` throws, so callers must not use the anchor after their callback has
    // settled.
    session.anchors.release(anchor)
  }
}

/** Inserts content at the anchor, and shows an error if the position no longer exists. */
export function insertAt(
  session: EditorSession,
  anchor: InsertAnchor | null,
  content: Node | Slice | undefined,
): boolean {
  // Missing content takes the same path as a lost position: the error is shown and the result is
  // false, so callers show their success message only after a real insertion.
  if (content && session.anchors.insert(anchor, content)) return true
  toast.error(t('tiptap.attachmentInsertPositionLost'))
  return false
}

export function insertImageFromFile(session: EditorSession): Promise<void> {
  return withInsertAnchor(session, async (anchor) => {
    const file = await pickFile('image/*')
    if (!file) return
    try {
      const { url, filename, size } = await toast.during(t('tiptap.imageUploading'), session.uploadFile(file))
      // The upload has already succeeded here. A file that can't be shown as a picture is
      // therefore kept and inserted as an attachment link.
      if (!(await canShowPicture(file))) {
        const { editor } = session
        if (insertAt(session, anchor, editor ? attachmentLink(filename, url, size)(editor.schema) : undefined)) {
          notifyInsertedAsFile(file)
        }
      } else if (insertNode(session, anchor, 'image', { src: url, alt: filename }))
        toast.success(t('tiptap.imageUploadSuccess'))
    } catch (error) {
      console.error('Attachment upload failed, falling back to base64:', error)
      // A large image embedded in the text would make the whole note too large to save.
      const src = isRequestTooLarge(error) ? '' : await readAsDataUrl(file).catch(() => '')
      // An empty `src` stands for a request that was too large or a file that could not be read.
      // The comparison is strict: with 50,000 characters left, an address of 49,999 fits and one
      // of 50,000 does not.
      const canEmbed = src !== '' && src.length < getRemainingCharacters(session)
      if (!canEmbed) toast.error(uploadFailureText(error, 'imageUploadFailed'))
      else if (insertNode(session, anchor, 'image', { src, alt: file.name })) toast.info(t('tiptap.imageWithinText'))
    }
  })
}

function insertNode(
  session: EditorSession,
  anchor: InsertAnchor,
  type: string,
  attrs: Record<string, unknown>,
): boolean {
  // Without an editor or a matching node type this passes undefined, which `insertAt` reports as a
  // failed insertion.
  return insertAt(session, anchor, session.editor?.schema.nodes[type]?.create(attrs))
}

/** Characters left for an embedded image: it counts as text, and notes above the limit open read-only. */
export function getRemainingCharacters({ editor }: EditorSession): number {
  // With 0 characters left no image can be embedded, as a non-empty address is never shorter than
  // that.
  if (!editor) return 0
  const { characters } = EDITOR_RUNTIME_THRESHOLDS.richText.emergency
  // 1,000 characters are reserved for the image's attributes and for typing until the next save.
  return characters - profileContent(serializeDocument(editor.state.doc)).writtenCharacters - 1000
}

export function insertImageFromUrl(session: EditorSession): Promise<void> {
  return withInsertAnchor(session, async (anchor) => {
    const address = await askForAddress(t('tiptap.insertImageUrl'), t('tiptap.imageUrlPlaceholder'))
    // null means the dialog was cancelled, which ends the command without a message, unlike an
    // invalid address.
    if (address === null) return
    const { href: src } = parseLinkInput(address)
    if (isHttpUrl(src)) insertNode(session, anchor, 'image', { src })
    else toast.error(t('tiptap.invalidImageUrl'))
  })
}

function askForAddress(title: string, placeholder: string): Promise<string | null> {
  return showPromptDialog({
    title,
    placeholder,
    confirmText: t('common.confirm'),
    allowEmpty: false,
  })
}

export function insertVideoLink(session: EditorSession): Promise<void> {
  return withInsertAnchor(session, async (anchor) => {
    const address = await askForAddress(t('tiptap.insertVideoLink'), t('editor.videoPlaceholder'))
    if (address === null) return
    const { href: originalUrl } = parseLinkInput(address)
    const embed = resolveVideoEmbed(originalUrl)
    if (!embed) {
      toast.error(t('tiptap.videoUrlInvalid'))
      return
    }
    // The node keeps the address that was entered next to the derived embed address, so the
    // original link is not lost.
    const { embedUrl: src, platform, kind } = embed
    insertNode(session, anchor, 'video', { src, platform, kind, originalUrl })
  })
}
