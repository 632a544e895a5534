import type { Note } from '@/api/records'
import { withDerivedIds } from '@/content/derivedIds'
import type { RichTextDocument, RichTextNode } from '@/content/formats'
import { wordsOf } from '@/content/joinBlock'
import { joinRichText } from '@/content/joinNotes'
import { richTextToPlainText } from '@/content/noteBlocks'
import { inEditorForm } from '@/content/richTextPatch/editorForm'
import { sameJson } from '@/content/richTextPatch/sameJson'
import { joinTexts } from '@/lib/joinTexts'
import type { NotePayload } from './ancestry'
import type { GrownFrom, JoinedText } from './grownFrom'

export { joinTexts }

const isRichText = (format: string | undefined) => !format || format === 'tiptap-json'

/**
 * The writer's text with what others have changed in the server's. Nothing is joined over a note that is no longer
 * written in.
 */
export function joinOver(mine: NotePayload, server: Note, { base, sent }: GrownFrom): JoinedText | null {
  const isOpen = isRichText(server.contentFormat) && !server.isLocked && !server.isTrashed
  if (!isOpen || !isRichText(mine.contentFormat) || base === undefined) return null
  const documentOf = (text: string) => read(server.id, text)
  const [old, own, other] = [base, mine.content ?? '', server.content].map(documentOf)
  if (!old || !own || !other) return null
  const doc = join(
    old,
    own,
    other,
    sent.flatMap((text) => documentOf(text) ?? []),
  )
  if (!doc) return null
  const isDelivered = sameJson(doc, inEditorForm(other))
  return isDelivered
    ? { content: server.content, contentText: server.contentText, isDelivered }
    : { content: JSON.stringify(doc), contentText: richTextToPlainText(doc), isDelivered }
}

function join(
  base: RichTextDocument,
  own: RichTextDocument,
  other: RichTextDocument,
  sent: readonly RichTextDocument[],
): RichTextDocument | null {
  const joined = joinRichText(base, own, other, sent)
  if (!joined.clashes) return joined.doc
  // Others may have gone on from this very text: another window has taken it over, or an answer got lost.
  for (const earlier of [own, ...sent.toReversed()]) {
    if (!hasGrownFrom(base, earlier, other)) continue
    const further = joinRichText(earlier, own, other, sent)
    if (!further.clashes) return further.doc
  }
  return null
}

/** Does every block hold the words by now that `earlier` has added to it? */
function hasGrownFrom(base: RichTextDocument, earlier: RichTextDocument, text: RichTextDocument): boolean {
  const [before, after, later] = [base, earlier, text].map(readWords) as [Words, Words, Words]
  const gained = (by: Words, id: string) => {
    const words = new Map<string, number>()
    for (const word of by.get(id) ?? []) words.set(word, (words.get(word) ?? 0) + 1)
    for (const word of before.get(id) ?? []) words.set(word, (words.get(word) ?? 0) - 1)
    return words
  }
  let hasAdded = false
  for (const id of after.keys()) {
    const there = gained(later, id)
    for (const [word, count] of gained(after, id)) {
      if (count <= 0) continue
      if ((there.get(word) ?? 0) < count) return false
      hasAdded = true
    }
  }
  return hasAdded
}

type Words = Map<string, string[]>

function readWords(document: RichTextDocument): Words {
  const words: Words = new Map()
  const visit = (node: RichTextNode) => {
    const isText = node.content?.some(({ type }) => type === 'text')
    if (isText) words.set(String(node.attrs?.blockId), wordsOf(node))
    else node.content?.forEach(visit)
  }
  visit(document)
  return words
}

function read(noteId: string, text: string): RichTextDocument | null {
  try {
    const document = JSON.parse(text)
    return document?.type === 'doc' && Array.isArray(document.content) ? withDerivedIds(noteId, document) : null
  } catch {
    return null
  }
}
