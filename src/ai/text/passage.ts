import { Fragment, type Node, type Schema, Slice } from '@tiptap/pm/model'
import { freezeLinkTitles, restoreAutoTitles } from '@/content/autoTitleLinks'
import { stripBlockMarkerTokens } from '@/content/blockMarkers'
import { tiptapJsonToMarkdown } from '@/content/contentFormat'
import type { RichTextDocument, RichTextNode } from '@/content/formats'
import { markdownToHtml } from '@/content/markdownToHtml'
import { nodeKindOf } from '@/content/nodeKinds'
import { htmlToRichText } from '@/content/richTextHtml'
import { sanitizeEditorHtml } from '@/content/sanitize'
import { hasText, t } from '@/i18n'
import type { AssistSource } from './assistContext'
import { mergeAnswer, placeholderPattern, stripNonMarkdown } from './mergeAnswer'
import '../texts'

interface ReadNote extends AssistSource {
  /** `false` if the selection contains a part of a table, which can't be replaced by text. */
  isReplaceable: boolean
  /** Replaces placeholders with readable names. */
  readable(text: string): string
  /** Converts an answer to rich text, or returns `undefined` if it is inserted as plain text. */
  contentOf(answer: string, place: 'instead' | 'behind'): Slice | undefined
}

const readable = new Set(['text', 'hardBreak', 'horizontalRule', 'mathInline', 'mathBlock'])

/** Reads the selection, or the whole note without one. Code is treated as plain text, not as Markdown. */
export function readNoteForAssistant(document: Node, from: number, to: number): ReadNote {
  const textBefore = () => takePassage(document, 0, from).text
  const $from = document.resolve(from)
  const isCode = !!$from.parent.type.spec.code && $from.sameParent(document.resolve(to))
  if (isCode && from < to) {
    const selectedText = document.textBetween(from, to, '\n')
    const asItStands = (text: string) => text
    return {
      selectedText,
      fullText: '',
      textBefore,
      isReplaceable: true,
      readable: asItStands,
      contentOf: () => undefined,
    }
  }
  const selected = from < to ? takePassage(document, from, to) : undefined
  const hasWords = selected?.text.replace(placeholderPattern, '').trim()
  const passage = selected && hasWords ? selected : takePassage(document, 0, document.content.size)
  return {
    selectedText: hasWords ? passage.text : '',
    fullText: passage.text,
    textBefore,
    isReplaceable: passage.isWhole,
    readable: (text) => text.replace(placeholderPattern, (mark) => nameOf(passage.kept.get(mark))),
    contentOf(answer, place) {
      if (isCode) return undefined
      try {
        return readAnswer(document.type.schema, passage, answer, place)
      } catch (error) {
        console.error('[ai] the answer does not fit into the note:', error)
        return undefined
      }
    },
  }
}

function nameOf({ type, text }: RichTextNode = { type: '' }): string {
  const key = `aiPassage.${type}`
  return text ?? (hasText(key) ? t(key) : '[…]')
}

interface Passage {
  /** The Markdown for the model, with placeholders such as ⟦1⟧ for unsupported content. */
  text: string
  /** The depth at which the first and the last block are cut. */
  open: readonly [start: number, end: number]
  /** `false` if it contains a part of a table. */
  isWhole: boolean
  original: RichTextDocument
  kept: ReadonlyMap<string, RichTextNode>
}

function takePassage(document: Node, from: number, to: number): Passage {
  const [$from, $to] = [document.resolve(from), document.resolve(to)]
  const { paragraph } = document.type.schema.nodes
  // Text within a single cell isn't treated as a table.
  let depth = $from.sharedDepth(to)
  while (depth > 0 && !(paragraph && $from.node(depth).type.contentMatch.matchType(paragraph))) depth -= 1
  const start = $from.start(depth)
  const { content = [] } = $from
    .node(depth)
    .cut(from - start, to - start)
    .toJSON() as RichTextNode
  const { original, kept } = withMarks({ type: 'doc', content }, document.textContent)
  const isWhole = [$from, $to].every((end) => {
    for (let at = depth + 1; at <= end.depth; at += 1) if (end.node(at).type.name === 'table') return false
    return true
  })
  return {
    text: isWhole ? markdownOf(original) : document.textBetween(from, to, '\n', ' '),
    open: [$from.depth - depth, $to.depth - depth],
    isWhole,
    original,
    kept,
  }
}

function markdownOf(document: RichTextDocument): string {
  const markdown = tiptapJsonToMarkdown(freezeLinkTitles(stripNonMarkdown(document)))
  // Models reduce several spaces to one, which must not count as a change.
  return stripBlockMarkerTokens(markdown.replace(/\u00a0+ /g, ' ')).trim()
}

function withMarks(
  document: RichTextDocument,
  text: string,
): { original: RichTextDocument; kept: Map<string, RichTextNode> } {
  const kept: Map<string, RichTextNode> = new Map()
  let count = 0

  function keep(node: RichTextNode): RichTextNode {
    let mark: string
    do mark = `⟦${++count}⟧`
    while (text.includes(mark))
    kept.set(mark, node)
    return { type: 'text', text: mark }
  }

  function walk(node: RichTextNode): RichTextNode {
    const isLine = nodeKindOf(node.type)?.holds === 'text'
    const content = node.content?.map((child) => {
      if (isReadable(child)) return walk(child)
      return isLine ? keep(child) : { type: 'paragraph', content: [keep(child)] }
    })
    return content ? { ...node, content } : node
  }

  return { original: walk(document) as RichTextDocument, kept }
}

function isReadable(node: RichTextNode): boolean {
  if (node.marks?.some(({ type, attrs }) => type === 'link' && isFile(attrs?.href))) return false
  if (node.type === 'table') return isEven(node) && !/^\s*</.test(markdownOf({ type: 'doc', content: [node] }))
  return readable.has(node.type) || (nodeKindOf(node.type)?.holds ?? 'nothing') !== 'nothing'
}

/** Whether a table has no merged cells. */
function isEven({ content = [] }: RichTextNode): boolean {
  return content.every(({ content }) =>
    content?.every(({ attrs }) => (attrs?.colspan ?? 1) === 1 && (attrs?.rowspan ?? 1) === 1),
  )
}

const isFile = (href: unknown) => typeof href === 'string' && href.includes('/api/attachments/')

/**
 * Converts the answer to content that replaces the original (`instead`) or is inserted after it (`behind`). A replacement only
 * changes what the model has changed.
 */
function readAnswer(schema: Schema, passage: Passage, answer: string, place: 'instead' | 'behind'): Slice {
  const read = readMarkdown(answer, schema)
  const isInstead = place === 'instead'
  const answered = isInstead ? mergeAnswer(passage.original, readMarkdown(passage.text, schema), read) : read
  const joined = restoreAutoTitles(answered, passage.original)
  const content = putBack(joined.content ?? [], passage.kept, isInstead)
  const fragment = Fragment.from(content.map((node) => schema.nodeFromJSON(node)))
  const { openStart, openEnd } = Slice.maxOpen(fragment, false)
  const [start, end] = isInstead ? passage.open : [openStart, openEnd]
  return new Slice(fragment, Math.min(openStart, start), Math.min(openEnd, end))
}

function readMarkdown(markdown: string, schema: Schema): RichTextDocument {
  return htmlToRichText(sanitizeEditorHtml(markdownToHtml(markdown, 'document')), schema)
}

/** Replaces placeholders by their content. Content omitted by the model is added at the end. */
function putBack(blocks: readonly RichTextNode[], kept: Passage['kept'], keepsAll: boolean): RichTextNode[] {
  const waiting = new Map(kept)

  function take(mark: string): RichTextNode | undefined {
    const node = waiting.get(mark)
    waiting.delete(mark)
    return node
  }

  function isInline({ type }: RichTextNode): boolean {
    return type === 'text' || nodeKindOf(type)?.isInline === true || type === 'image'
  }

  function line(node: RichTextNode): RichTextNode[] {
    const behind: RichTextNode[] = []
    const content = (node.content ?? []).flatMap((child) => {
      const marks = child.text?.match(placeholderPattern)
      if (!marks) return [child]
      return (child.text ?? '').split(/(⟦\d+⟧)/).flatMap((text): RichTextNode[] => {
        if (!text) return []
        if (!kept.has(text)) return [{ ...child, text }]
        const node = take(text)
        if (node && !isInline(node)) behind.push(node)
        return node && isInline(node) ? [node] : []
      })
    })
    const isLeft = content.some(({ type, text }) => type !== 'text' || text?.trim())
    return isLeft || behind.length === 0 ? [{ ...node, content }, ...behind] : behind
  }

  function walk(node: RichTextNode): RichTextNode[] {
    if (node.type === 'codeBlock' || !node.content) return [node]
    return nodeKindOf(node.type)?.holds === 'text' ? line(node) : [{ ...node, content: node.content.flatMap(walk) }]
  }

  const content = blocks.flatMap(walk)
  if (!keepsAll) return content
  const left = [...waiting.values()]
  const things = left.filter(isInline)
  return [
    ...content,
    ...left.filter((node) => !isInline(node)),
    ...(things.length > 0 ? [{ type: 'paragraph', content: things }] : []),
  ]
}
