import type { Note } from '@/api/records'
import type { RichTextDocument } from '@/content/formats'
import { joinRichText } from '@/content/joinNotes'
import { richTextToPlainText } from '@/content/noteBlocks'
import { inEditorForm } from '@/content/richTextPatch/editorForm'
import { sameJson } from '@/content/richTextPatch/sameJson'
import type { NotePayload } from './ancestry'
import type { GrownFrom, JoinedText } from './grownFrom'

const isRichText = (format: string | undefined) => !format || format === 'tiptap-json'

/**
 * The writer's text with what others have changed in the server's. Nothing is joined over a note that is no longer
 * written in.
 */
export function joinOver(mine: NotePayload, server: Note, { base, sent }: GrownFrom): JoinedText | null {
  const isOpen = isRichText(server.contentFormat) && !server.isLocked && !server.isTrashed
  if (!isOpen || !isRichText(mine.contentFormat) || base === undefined) return null
  const documents = [base, mine.content ?? '', server.content].map((text) => read(server.id, text))
  const [old, own, other] = documents
  if (!old || !own || !other) return null
  const { doc, clashes } = joinRichText(
    old,
    own,
    other,
    sent.flatMap((text) => read(server.id, text) ?? []),
  )
  if (clashes) return null
  const isDelivered = sameJson(doc, inEditorForm(other))
  return isDelivered
    ? { content: server.content, contentText: server.contentText, isDelivered }
    : { content: JSON.stringify(doc), contentText: richTextToPlainText(doc), isDelivered }
}

function read(_noteId: string, text: string): RichTextDocument | null {
  try {
    const document = JSON.parse(text)
    return document?.type === 'doc' && Array.isArray(document.content) ? document : null
  } catch {
    return null
  }
}
