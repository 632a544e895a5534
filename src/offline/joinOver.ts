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

/**
 * Others may have gone on from this very text, since another window has taken it over, or an answer got lost. Then one
 * side's block holds all that the other's says, and counts for both.
 */
function join(
  base: RichTextDocument,
  own: RichTextDocument,
  other: RichTextDocument,
  sent: readonly RichTextDocument[],
): RichTextDocument | null {
  const joined = joinRichText(base, own, other, sent)
  if (!joined.clashes) return joined.doc
  const [old, mine, theirs] = [base, own, other].map(readLines) as [Lines, Lines, Lines]
  const fuller = new Map<string, RichTextNode>()
  for (const [id, line] of mine) {
    const twin = theirs.get(id)
    if (!twin) continue
    const before = old.get(id)
    const later = laterOf(before ? wordsOf(before) : [], wordsOf(line), wordsOf(twin))
    if (later) fuller.set(id, later === 'own' ? line : twin)
  }
  const further = joinRichText(base, withLines(own, fuller), withLines(other, fuller), sent)
  return further.clashes ? null : further.doc
}

type Words = readonly string[]
type Lines = ReadonlyMap<string, RichTextNode>

/** Has one of two texts gone on from the other? */
function laterOf(base: Words, own: Words, other: Words): 'own' | 'other' | null {
  if (goesOn(base, own) && goesOn(own, other)) return 'other'
  return goesOn(base, other) && goesOn(other, own) ? 'own' : null
}

/** All words of the first text stand in the second, in their order. The last one may still have been typed. */
function goesOn(text: Words, later: Words): boolean {
  let at = 0
  return text.every((word, index) => {
    const isLast = index === text.length - 1
    while (at < later.length && later[at] !== word && !(isLast && later[at]?.startsWith(word))) at += 1
    at += 1
    return at <= later.length
  })
}

const isLine = ({ content }: RichTextNode) => content?.some(({ type }) => type === 'text') === true

function readLines(document: RichTextDocument): Lines {
  const lines = new Map<string, RichTextNode>()
  const visit = (node: RichTextNode) => {
    if (isLine(node)) lines.set(String(node.attrs?.blockId), node)
    else node.content?.forEach(visit)
  }
  visit(document)
  return lines
}

function withLines<Written extends RichTextNode>(node: Written, lines: Lines): Written {
  const line = isLine(node) ? lines.get(String(node.attrs?.blockId)) : undefined
  if (line) return { ...node, content: line.content }
  return node.content ? { ...node, content: node.content.map((child) => withLines(child, lines)) } : node
}

const titleWords = (title: string) => title.split(/\s+/)

/** Both have given the note another name. */
export function joinTitles(base: string, own: string, other: string): string {
  const later = laterOf(titleWords(base), titleWords(own), titleWords(other))
  if (later) return later === 'own' ? own : other
  return joinTexts(base, own, other)
}

function read(noteId: string, text: string): RichTextDocument | null {
  try {
    const document = JSON.parse(text)
    return document?.type === 'doc' && Array.isArray(document.content) ? withDerivedIds(noteId, document) : null
  } catch {
    return null
  }
}
