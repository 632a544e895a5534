/*
 * Reads the format of selected text into a plain object and writes such an object to another
 * selection. Capturing and applying both start with `findRefusal`, then walk the selection twice:
 * for text segments, which carry the marks, and for paragraphs and headings, which carry the block
 * format. Capturing takes the marks from a single text node. Applying gathers its changes in one
 * transaction, which is dispatched once at the end.
 */
import type { Editor } from '@tiptap/core'
import type { Attrs, Mark, Node } from '@tiptap/pm/model'
import { NodeSelection, type Selection, type Transaction } from '@tiptap/pm/state'
import { CellSelection } from '@tiptap/pm/tables'
import { isValidFontSize } from '@/content/schema/textStyle'
import { isEditorWritable } from '../isEditorWritable'
import { isValidLineHeight } from '../keyboard/lineHeight'
import { normalizeCssColor } from './cssColor'

/* Copies the format of a text to another text. Formats that the source doesn't have are removed from the target. */

interface BlockFormat {
  nodeType: 'heading' | 'paragraph'
  headingLevel?: number
  /**
   * null here and in `lineHeight` is written to the target as well, which resets its value.
   */
  textAlign: string | null
  lineHeight: string | null
}

type Refusal = 'readonly' | 'unsupported-selection' | 'empty-selection' | 'no-text'

/** `degraded`: the block format (such as heading level) couldn't be copied completely. */
type FormatPainterResult<T = unknown> = { ok: false; reason: Refusal } | ({ ok: true; degraded: boolean } & T)

const toggledMarks = ['bold', 'italic', 'underline', 'strike'] as const

export interface CapturedTextFormat {
  marks: Record<(typeof toggledMarks)[number], boolean> & {
    /**
     * In these three fields, null takes the target's own value away when painting.
     */
    fontSize: string | null
    color: string | null
    highlight: string | null
  }
  /** null if the source spans several blocks. */
  block: BlockFormat | null
}

export function captureTextFormat(editor: Editor): FormatPainterResult<{ format: CapturedTextFormat }> {
  const reason = findRefusal(editor)
  if (reason) return { ok: false, reason }
  const { doc, selection } = editor.state
  const segments = collectTextSegments(doc, selection)
  // `findRefusal` has made sure that there is at least one segment, so the cast holds. Leading
  // blanks are passed over: for a plain space followed by a bold `ab`, the bold text is the
  // source. Only if everything is blank does the first segment count.
  const source = (segments.find(({ node }) => node.text?.trim()) ?? segments[0])?.node as Node
  const findMark = (name: string) => source.marks.find(({ type }) => type.name === name)
  const { fontSize, color } = findMark('textStyle')?.attrs ?? {}
  const blocks = collectTextBlocks(doc, selection)
  // There may also be no such block, for example for text in a code block. Then `block` is null,
  // too, and the result is degraded.
  const [singleBlock] = blocks.length === 1 ? blocks : []
  // The names on the left must be in the order of `toggledMarks`.
  const [bold, italic, underline, strike] = toggledMarks.map((name) => findMark(name) !== undefined)
  const format = {
    marks: {
      ...({ bold, italic, underline, strike } as Record<(typeof toggledMarks)[number], boolean>),
      fontSize: isValidFontSize(fontSize) ? fontSize : null,
      color: normalizeCssColor(color),
      highlight: normalizeCssColor(findMark('highlight')?.attrs.color),
    },
    block: singleBlock ? blockFormat(singleBlock.node) : null,
  }
  return { ok: true, format, degraded: !singleBlock }
}

export function applyTextFormat(editor: Editor, format: CapturedTextFormat): FormatPainterResult {
  const reason = findRefusal(editor)
  if (reason) return { ok: false, reason }
  const { doc, selection, tr } = editor.state
  // The positions come from the document before the transaction. They stay valid to the end
  // because changing marks, attributes or the type of a block moves no content.
  for (const segment of collectTextSegments(doc, selection)) paintText(tr, segment, format.marks)
  const blocks = collectTextBlocks(doc, selection)
  const isSingle = blocks.length === 1
  // With several target blocks, each gets the alignment and line height but keeps its type: a
  // heading painted onto two paragraphs leaves two paragraphs and reports `degraded`.
  let isDegraded = !isSingle
  if (format.block) {
    for (const { node, position } of blocks) {
      if (!paintBlock(tr, node, position, format.block, isSingle)) isDegraded = true
    }
  }
  // The meta keeps the painter's transaction listener from taking this for an edit by the user. If
  // nothing had to change, nothing is dispatched, and the result is still ok.
  if (tr.docChanged) editor.view.dispatch(tr.setMeta('formatPainter', true).scrollIntoView())
  return { ok: true, degraded: isDegraded }
}

function findRefusal(editor: Editor): Refusal | null {
  const { doc, selection } = editor.state
  // Holds for capturing, too: a read-only editor can't serve as the source.
  if (!isEditorWritable(editor)) return 'readonly'
  if (selection instanceof NodeSelection || selection instanceof CellSelection) return 'unsupported-selection'
  if (selection.empty) return 'empty-selection'
  return collectTextSegments(doc, selection).length > 0 ? null : 'no-text'
}

/**
 * `from` and `to` delimit the selected part of the text `node`; `block` is its direct parent,
 * which decides on the marks allowed.
 */
interface TextSegment {
  from: number
  to: number
  node: Node
  block: Node
}

function collectTextSegments(document: Node, { from, to }: Selection): TextSegment[] {
  const segments: TextSegment[] = []
  document.nodesBetween(from, to, (node, position, block) => {
    if (!node.isText || !block) return
    // Cuts the text node to the selection: a node of five letters at position 1 and a selection
    // from 3 to 10 give 3 to 6.
    const segment = { from: Math.max(from, position), to: Math.min(to, position + node.nodeSize), node, block }
    if (segment.from < segment.to) segments.push(segment)
  })
  return segments
}

/**
 * A block counts as soon as the selection reaches into it, even if none of its text is selected.
 */
function collectTextBlocks(document: Node, { from, to }: Selection): { node: Node; position: number }[] {
  const blocks: { node: Node; position: number }[] = []
  document.nodesBetween(from, to, (node, position) => {
    if (node.type.name === 'paragraph' || node.type.name === 'heading') blocks.push({ node, position })
  })
  return blocks
}

/**
 * Unknown values become null and a level outside 1 to 6 becomes 1, so `paintBlock` can write the
 * result without checking it again.
 */
function blockFormat({ type, attrs }: Node): BlockFormat {
  const { textAlign, lineHeight, level } = attrs
  const commonFormat = {
    textAlign: ['left', 'center', 'right', 'justify'].includes(textAlign) ? textAlign : null,
    lineHeight: isValidLineHeight(lineHeight) ? lineHeight : null,
  }
  return type.name === 'heading'
    ? { nodeType: 'heading', headingLevel: level >= 1 && level <= 6 ? level : 1, ...commonFormat }
    : { nodeType: 'paragraph', ...commonFormat }
}

function paintText(tr: Transaction, { from, to, node, block }: TextSegment, marks: CapturedTextFormat['marks']): void {
  const { schema } = block.type

  // The old mark is removed first, so null clears it. Removing works in any block, while adding
  // depends on what the block allows.
  function replace(name: string, attributes: Attrs | null): void {
    const type = schema.marks[name]
    if (!type) return
    tr.removeMark(from, to, type)
    if (attributes && block.type.allowsMarkType(type)) tr.addMark(from, to, type.create(attributes))
  }

  for (const name of toggledMarks) replace(name, marks[name] ? {} : null)
  replace('highlight', marks.highlight ? { color: marks.highlight } : null)

  // Other attributes of the target's text style are kept.
  const style: Mark | undefined = node.marks.find(({ type }) => type.name === 'textStyle')
  const { fontSize, color } = marks
  // `fontSize` and `color` come last and override the target's values even with null, which the
  // filter then drops. A target with size 20px and color red, painted with no size and color blue,
  // ends up with blue only. If no attribute is left, the whole mark goes.
  const styleAttributes = Object.entries({ ...style?.attrs, fontSize, color }).filter(
    ([, value]) => value != null && value !== '',
  )
  replace('textStyle', styleAttributes.length > 0 ? Object.fromEntries(styleAttributes) : null)
}

/** Applies the block format. Returns false if the block's type couldn't be changed. */
function paintBlock(
  tr: Transaction,
  block: Node,
  position: number,
  { nodeType, headingLevel = 1, textAlign, lineHeight }: BlockFormat,
  changesType: boolean,
): boolean {
  const newType = block.type.schema.nodes[nodeType]
  const $block = tr.doc.resolve(position)
  // A new type must accept the block's content, and the parent must accept that type in the
  // block's place.
  const isTypeAllowed =
    newType === block.type ||
    (newType?.validContent(block.content) && $block.parent.canReplaceWith($block.index(), $block.index() + 1, newType))
  const type = changesType && isTypeAllowed && newType ? newType : block.type
  const attributes: Record<string, unknown> = { ...block.attrs, textAlign, lineHeight }
  if (changesType && isTypeAllowed && nodeType === 'heading') attributes.level = headingLevel
  // Drops what the resulting type doesn't declare, such as `level` when a heading becomes a
  // paragraph. Other attributes of the block are kept.
  const supportedAttributes = Object.entries(attributes).filter(([name]) => name in (type.spec.attrs ?? {}))
  if (type === block.type) {
    for (const [name, value] of supportedAttributes) {
      if (value !== block.attrs[name]) tr.setNodeAttribute(position, name, value)
    }
  } else tr.setNodeMarkup(position, type, Object.fromEntries(supportedAttributes), block.marks)
  // With several blocks no change of type is attempted, so it can't fail here; `applyTextFormat`
  // reports that case itself.
  return !changesType || !!isTypeAllowed
}
