import type { Editor } from '@tiptap/core'
import { closeHistory } from '@tiptap/pm/history'
import type { Mark, Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import { replaceWordAttachment, wordFileLabel } from '@/files/wordNoteService'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { announce } from '@/lib/events'
import { toast } from '@/shell/feedback'
import type { EditorSession } from '../editorSession'
import { isEditorWritable } from '../isEditorWritable'
import '@/files/word/texts'

type StoredWordFile = Awaited<ReturnType<typeof replaceWordAttachment>>

const fileNameText = /^(\s*📎\s*)?.*\.docx\s*(?:\([^()]*\))?\s*$/i

/** Replaces the linked Word document with the edited one. Shows an error to the user before it throws. */
export async function replaceWordFile(session: EditorSession, fileId: string, file: File): Promise<void> {
  const noteId = session.getNote().id
  try {
    if (!noteId) throw new Error(t('word.noNote'))
    const stored = await replaceWordAttachment({ noteId, file })
    const { editor } = session
    const isNoteOpen = isEditorWritable(editor) && session.getNote().id === noteId
    if (!isNoteOpen || !relinkWordFile(editor, fileId, stored)) throw new Error(t('word.linkGone'))
    toast.success(t('word.replaced'))
    announce('sorna:note-updated', { noteId })
  } catch (error) {
    toast.error(messageOf(error, t('word.replaceFailed')))
    throw error
  }
}

/** Updates the links in one undoable step. Returns false if the note no longer links to the file. */
export function relinkWordFile(editor: Editor, fileId: string, file: StoredWordFile): boolean {
  const { doc, schema, tr } = editor.state
  const links = findLinks(doc, `/api/attachments/${fileId}`)
  if (links.length === 0) return false
  if (isWordCard(doc, links)) tr.replaceWith(1, 1 + (doc.firstChild?.content.size ?? 0), schema.text(file.title))
  for (const link of links) relink(tr, link, file)
  editor.view.dispatch(closeHistory(tr))
  return true
}

interface LinkRange {
  from: number
  to: number
  mark: Mark
  text: string
}

/** Merges adjacent text nodes of one link: other marks, such as a bold word, split it. */
function findLinks(document: Node, address: string): LinkRange[] {
  const links: LinkRange[] = []
  document.descendants((node, from) => {
    const mark = node.marks.find(({ type, attrs }) => type.name === 'link' && String(attrs.href).includes(address))
    if (!mark || !node.isText) return
    const last = links.at(-1)
    const text = node.text ?? ''
    if (last?.to === from && last.mark.eq(mark)) Object.assign(last, { to: from + text.length, text: last.text + text })
    else links.push({ from, to: from + text.length, mark, text })
  })
  return links
}

/** true if the note contains only a heading and the link. The heading is then the document's title. */
function isWordCard({ childCount, firstChild, lastChild }: Node, [link]: readonly LinkRange[]): boolean {
  const rest = lastChild?.textContent.replace(link?.text ?? '', '').replace(/[📎\s]/gu, '')
  return childCount === 2 && firstChild?.type.name === 'heading' && rest === ''
}

/** Keeps a link text written by the user; a link text that is the file name is updated. */
function relink(tr: Transaction, { from, to, mark, text }: LinkRange, file: StoredWordFile): void {
  const { schema } = tr.doc.type
  const start = tr.mapping.map(from, 1)
  const end = tr.mapping.map(to, -1)
  const next = mark.type.create({ ...mark.attrs, href: file.url })
  const name = fileNameText.exec(text)
  if (!name) {
    tr.addMark(start, end, next)
    return
  }
  const marks = tr.doc.nodeAt(start)?.marks ?? []
  const linkText = schema.text((name[1] ?? '') + wordFileLabel(file), next.addToSet(marks))
  tr.replaceWith(start, end, linkText)
}
