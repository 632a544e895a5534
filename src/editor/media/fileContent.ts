/*
 * Uploads a file and turns the result into note content in two separate steps. `uploadAsContent`
 * does the upload and returns a function that still needs a schema, because only after the upload
 * does the caller know where the content goes. For an open editor that function is called with the
 * editor's schema and the result is inserted; `appendToClosedNote` calls it to build JSON blocks
 * for the stored text of a note.
 */
import { Fragment, type Node, type Schema, Slice } from '@tiptap/pm/model'
import { api } from '@/api'
import { appendNodes } from '@/content/appendNodes'
import { escapeHtmlText } from '@/content/escapeHtml'
import { parseInertHtml } from '@/content/richTextHtml'
import { generateBlockId } from '@/content/schema/blockId'
import { videoAttrsFromUpload } from '@/content/schema/video'
import { canShowPicture } from '@/files/canShowPicture'
import { t } from '@/i18n'
import { changeNoteText } from '@/offline'
import { parseOpenSlice } from '../plainText'
import {
  formatAttachmentLinkSize,
  isVideoFile,
  notifyInsertedAsFile,
  uploadEditorImage,
  uploadEditorVideo,
  withPictureType,
} from './uploads'
import '../texts'

type CreateFileContent = (schema: Schema) => Node | Slice | undefined

/** Uploads the file, and returns a function that creates its content. See `uploadFailureText` for rejections. */
export async function uploadAsContent(noteId: string, original: File, source: string): Promise<CreateFileContent> {
  const file = withPictureType(original)
  if (isVideoFile(file)) {
    const attrs = videoAttrsFromUpload(await uploadEditorVideo({ noteId, file, source }))
    return ({ nodes }) => nodes.video?.create(attrs)
  }
  const isPicture = file.type.startsWith('image/')
  if (isPicture && (await canShowPicture(file))) {
    return imageContent(await uploadEditorImage(file, file.name || 'image.png', noteId), file.name)
  }
  // Reached by pictures that can't be shown and by files of other types. The server's category
  // `image` counts only if the local type didn't already say so: a picture that can't be shown
  // stays a link even if the server calls it an image.
  const { url, filename, size, category } = await api.attachments.upload(noteId, file)
  if (category === 'image' && !isPicture) return imageContent(url, filename || file.name)
  if (isPicture) notifyInsertedAsFile(file)
  return attachmentLink(filename || file.name, url, size)
}

/** Screen readers read the file's name. */
function imageContent(src: string, name: string): CreateFileContent {
  return ({ nodes }) => nodes.image?.create({ src, alt: name || null })
}

/** Adds a file to a note that was closed, after the preceding block or at the end. Returns the new block's id. */
export async function appendToClosedNote(
  noteId: string,
  schema: Schema,
  content: CreateFileContent,
  precedingBlockId: string,
): Promise<string> {
  const created = content(schema)
  const fragment = created instanceof Slice ? created.content : Fragment.from(created)
  // Inline content gets a paragraph around it, because the id below belongs to a block after which
  // later files can be placed.
  const blocks = fragment.firstChild?.isInline ? [schema.nodes.paragraph?.create(null, fragment)] : fragment.content
  const blockId = generateBlockId()
  const nodes = blocks.map((block) => ({ ...block?.toJSON(), attrs: { ...block?.attrs, blockId } }))
  await changeNoteText(noteId, (note) => {
    const text = appendNodes(note.content, nodes, precedingBlockId)
    if (text === null) throw new Error(t('tiptap.attachmentInsertPositionLost'))
    return { content: text, contentText: note.contentText, contentFormat: 'tiptap-json' }
  })
  // `insertFiles` passes this id as `precedingBlockId` for the next file, which keeps a batch in
  // order.
  return blockId
}

/**
 * Needs no upload itself, so links to library files use it too. A size of 1536 appears as `1.5 KB`
 * after the name.
 */
export function attachmentLink(filename: string, url: string, size: number): CreateFileContent {
  return (schema) => parseOpenSlice(schema, parseInertHtml(buildAttachmentLinkHtml(filename, url, size)))
}

/** The space after the link lets the user continue typing outside the link. */
function buildAttachmentLinkHtml(filename: string, url: string, size: number): string {
  const name = escapeHtmlText(filename || 'attachment')
  return (
    `<a href="${escapeHtmlText(url)}" download="${name}" data-attachment="1" data-size="${size}" target="_blank" ` +
    `rel="noopener noreferrer">📎 ${name} (${formatAttachmentLinkSize(size)})</a>&nbsp;`
  )
}
