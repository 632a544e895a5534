/*
 * Turns a selection, or the whole note, into Markdown for a model and turns the model's answer
 * back into an editor slice. Content that Markdown can't carry is swapped for numbered
 * placeholders, and the removed nodes stay in a map on the passage. That passage links both
 * directions: its text goes out, while its placeholder document, node map and cut depths are used
 * again when the answer comes back. The answer is parsed, merged with the passage when it replaces
 * it, and only then gets its nodes back. An answer that fails on this way is reported as
 * `undefined`.
 */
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

interface NoteForAssistant extends AssistSource {
  /** `false` if the selection contains a part of a table, which can't be replaced by text. */
  isReplaceable: boolean
  /** Replaces placeholders with readable names. */
  readable(text: string): string
  /** Converts an answer to rich text, or returns `undefined` if it is inserted as plain text. */
  toSlice(answer: string, mode: 'instead' | 'behind'): Slice | undefined
}

const readable = new Set(['text', 'hardBreak', 'horizontalRule', 'mathInline', 'mathBlock'])

/** Reads the selection, or the whole note without one. Code is treated as plain text, not as Markdown. */
export function readNoteForAssistant(document: Node, from: number, to: number): NoteForAssistant {
  const textBefore = () => readPassage(document, 0, from).text
  const $from = document.resolve(from)
  const isCode = !!$from.parent.type.spec.code && $from.sameParent(document.resolve(to))
  // With only a caret in a code block this branch is skipped: the whole note is then read as
  // Markdown, but `toSlice` still returns `undefined` because of `isCode`.
  if (isCode && from < to) {
    const selectedText = document.textBetween(from, to, '\n')
    const identity = (text: string) => text
    return {
      selectedText,
      fullText: '',
      textBefore,
      isReplaceable: true,
      readable: identity,
      toSlice: () => undefined,
    }
  }
  const selected = from < to ? readPassage(document, from, to) : undefined
  // A selection of nothing but unsupported content reads as "⟦1⟧" and is empty once placeholders
  // are removed. It then counts as no selection, and the whole note becomes the passage.
  const hasSelectedText = selected?.text.replace(placeholderPattern, '').trim()
  const passage = selected && hasSelectedText ? selected : readPassage(document, 0, document.content.size)
  return {
    selectedText: hasSelectedText ? passage.text : '',
    fullText: passage.text,
    textBefore,
    isReplaceable: passage.hasWholeTables,
    // A number the model made up has no entry in the map, so `getNodeLabel` falls back to its
    // default node with an empty type.
    readable: (text) => text.replace(placeholderPattern, (mark) => getNodeLabel(passage.nodesByPlaceholder.get(mark))),
    toSlice(answer, mode) {
      if (isCode) return undefined
      try {
        // `nodeFromJSON` throws on node or mark types that the schema lacks, so the failure has to
        // be caught here for the caller to get `undefined`.
        return readAnswer(document.type.schema, passage, answer, mode)
      } catch (error) {
        console.error('[ai] the answer does not fit into the note:', error)
        return undefined
      }
    },
  }
}

function getNodeLabel({ type, text }: RichTextNode = { type: '' }): string {
  const key = `aiPassage.${type}`
  return text ?? (hasText(key) ? t(key) : '[…]')
}

interface Passage {
  /** The Markdown for the model, with placeholders such as ⟦1⟧ for unsupported content. */
  text: string
  /** The depth at which the first and the last block are cut. */
  openDepths: readonly [start: number, end: number]
  /** `false` if it contains a part of a table. */
  hasWholeTables: boolean
  original: RichTextDocument
  nodesByPlaceholder: ReadonlyMap<string, RichTextNode>
}

function readPassage(document: Node, from: number, to: number): Passage {
  const [$from, $to] = [document.resolve(from), document.resolve(to)]
  const { paragraph } = document.type.schema.nodes
  // Text within a single cell isn't treated as a table.
  let depth = $from.sharedDepth(to)
  // Climbs from the deepest common ancestor to one that can begin with a paragraph, so that the
  // cut content forms valid blocks. A selection inside one top-level paragraph ends at depth 0,
  // with the paragraph as a partly cut child.
  while (depth > 0 && !(paragraph && $from.node(depth).type.contentMatch.matchType(paragraph))) depth -= 1
  const start = $from.start(depth)
  const { content = [] } = $from
    .node(depth)
    .cut(from - start, to - start)
    .toJSON() as RichTextNode
  // The text of the whole note is passed, not just that of the passage, so that no placeholder
  // equals something written elsewhere in the note.
  const { original, nodesByPlaceholder } = insertPlaceholders({ type: 'doc', content }, document.textContent)
  const hasWholeTables = [$from, $to].every((end) => {
    // Looks only below the common ancestor. A table is found there if an end of the selection lies
    // inside it while the passage reaches beyond a cell; a table completely between both ends is
    // on neither path.
    for (let level = depth + 1; level <= end.depth; level += 1) if (end.node(level).type.name === 'table') return false
    return true
  })
  return {
    text: hasWholeTables ? toMarkdown(original) : document.textBetween(from, to, '\n', ' '),
    openDepths: [$from.depth - depth, $to.depth - depth],
    hasWholeTables,
    original,
    nodesByPlaceholder,
  }
}

function toMarkdown(document: RichTextDocument): string {
  const markdown = tiptapJsonToMarkdown(freezeLinkTitles(stripNonMarkdown(document)))
  // Models reduce several spaces to one, which must not count as a change.
  return stripBlockMarkerTokens(markdown.replace(/\u00a0+ /g, ' ')).trim()
}

function insertPlaceholders(
  document: RichTextDocument,
  text: string,
): { original: RichTextDocument; nodesByPlaceholder: Map<string, RichTextNode> } {
  const nodesByPlaceholder: Map<string, RichTextNode> = new Map()
  let count = 0

  function toPlaceholder(node: RichTextNode): RichTextNode {
    let placeholder: string
    // `count` keeps rising over skipped numbers: if the note already contains "⟦1⟧", the first
    // placeholder is "⟦2⟧".
    do placeholder = `⟦${++count}⟧`
    while (text.includes(placeholder))
    nodesByPlaceholder.set(placeholder, node)
    return { type: 'text', text: placeholder }
  }

  function walk(node: RichTextNode): RichTextNode {
    const holdsText = nodeKindOf(node.type)?.holds === 'text'
    const content = node.content?.map((child) => {
      if (isReadable(child)) return walk(child)
      // Text can't stand directly among blocks, so a placeholder for a block gets a paragraph of
      // its own. `restore` removes that paragraph again.
      return holdsText ? toPlaceholder(child) : { type: 'paragraph', content: [toPlaceholder(child)] }
    })
    return content ? { ...node, content } : node
  }

  return { original: walk(document) as RichTextDocument, nodesByPlaceholder }
}

function isReadable(node: RichTextNode): boolean {
  // A text linked to an attachment is replaced as a whole, which keeps its address out of the
  // Markdown and its mark unchanged.
  if (node.marks?.some(({ type, attrs }) => type === 'link' && isAttachmentUrl(attrs?.href))) return false
  // Merged cells, or a table that `toMarkdown` writes as HTML, make the whole table a placeholder.
  if (node.type === 'table') return hasNoSpans(node) && !/^\s*</.test(toMarkdown({ type: 'doc', content: [node] }))
  return readable.has(node.type) || (nodeKindOf(node.type)?.holds ?? 'nothing') !== 'nothing'
}

function hasNoSpans({ content = [] }: RichTextNode): boolean {
  // A row without `content` yields `undefined`, so its table also counts as not readable.
  return content.every(({ content }) =>
    content?.every(({ attrs }) => (attrs?.colspan ?? 1) === 1 && (attrs?.rowspan ?? 1) === 1),
  )
}

const isAttachmentUrl = (href: unknown) => typeof href === 'string' && href.includes('/api/attachments/')

/** `instead` replaces the passage, changing only what the model has changed; `behind` inserts the answer after it. */
function readAnswer(schema: Schema, passage: Passage, answer: string, mode: 'instead' | 'behind'): Slice {
  const parsed = readMarkdown(answer, schema)
  const isReplacement = mode === 'instead'
  // The passage takes the same way through Markdown as the answer. What this conversion changes is
  // thus the same on both sides and isn't mistaken for an edit of the model.
  const merged = isReplacement ? mergeAnswer(passage.original, readMarkdown(passage.text, schema), parsed) : parsed
  const withAutoTitles = restoreAutoTitles(merged, passage.original)
  const content = restorePlaceholders(withAutoTitles.content ?? [], passage.nodesByPlaceholder, isReplacement)
  const fragment = Fragment.from(content.map((node) => schema.nodeFromJSON(node)))
  const { openStart, openEnd } = Slice.maxOpen(fragment, false)
  const [start, end] = isReplacement ? passage.openDepths : [openStart, openEnd]
  // A slice can't be open deeper than its content. A cut inside a top-level paragraph allows depth
  // 1, so an answer starting with a list is opened by 1 and not down to its text, while one
  // starting with a horizontal rule stays at 0.
  return new Slice(fragment, Math.min(openStart, start), Math.min(openEnd, end))
}

function readMarkdown(markdown: string, schema: Schema): RichTextDocument {
  return htmlToRichText(sanitizeEditorHtml(markdownToHtml(markdown, 'document')), schema)
}

/** Replaces placeholders by their content. Content omitted by the model is added at the end. */
function restorePlaceholders(
  blocks: readonly RichTextNode[],
  nodesByPlaceholder: Passage['nodesByPlaceholder'],
  restoresOmitted: boolean,
): RichTextNode[] {
  // Works on a copy, because the passage's map must stay complete for further calls and for
  // telling known placeholders from unknown ones.
  const unusedNodes = new Map(nodesByPlaceholder)

  // Hands out each node once. If the model repeats a placeholder, the second one finds nothing and
  // disappears instead of duplicating the content.
  function takeNode(placeholder: string): RichTextNode | undefined {
    const node = unusedNodes.get(placeholder)
    unusedNodes.delete(placeholder)
    return node
  }

  function isInline({ type }: RichTextNode): boolean {
    return type === 'text' || nodeKindOf(type)?.isInline === true || type === 'image'
  }

  function restore(node: RichTextNode): RichTextNode[] {
    const blocksAfter: RichTextNode[] = []
    const content = (node.content ?? []).flatMap((child) => {
      const placeholders = child.text?.match(placeholderPattern)
      if (!placeholders) return [child]
      // The capturing group keeps the placeholders in the result: "a ⟦1⟧ b" becomes "a ", "⟦1⟧"
      // and " b". Empty parts are dropped, as ProseMirror allows no empty text nodes.
      return (child.text ?? '').split(/(⟦\d+⟧)/).flatMap((text): RichTextNode[] => {
        if (!text) return []
        if (!nodesByPlaceholder.has(text)) return [{ ...child, text }]
        const node = takeNode(text)
        if (node && !isInline(node)) blocksAfter.push(node)
        return node && isInline(node) ? [node] : []
      })
    })
    const hasContent = content.some(({ type, text }) => type !== 'text' || text?.trim())
    // A paragraph that held only a block's placeholder is replaced by the block. With other text
    // around it, the text stays together and the block follows. A paragraph that was empty anyway
    // is kept.
    return hasContent || blocksAfter.length === 0 ? [{ ...node, content }, ...blocksAfter] : blocksAfter
  }

  function walk(node: RichTextNode): RichTextNode[] {
    // Placeholders in a code block stay as text, since it can't hold other nodes. Their nodes
    // remain unused and are added at the end of a replacement.
    if (node.type === 'codeBlock' || !node.content) return [node]
    return nodeKindOf(node.type)?.holds === 'text' ? restore(node) : [{ ...node, content: node.content.flatMap(walk) }]
  }

  const content = blocks.flatMap(walk)
  // An answer placed behind the passage leaves the original content in the note, so adding omitted
  // nodes would duplicate them.
  if (!restoresOmitted) return content
  const omittedNodes = [...unusedNodes.values()]
  const inlineNodes = omittedNodes.filter(isInline)
  return [
    ...content,
    ...omittedNodes.filter((node) => !isInline(node)),
    ...(inlineNodes.length > 0 ? [{ type: 'paragraph', content: inlineNodes }] : []),
  ]
}
