import { Fragment, type Node, type Schema, Slice } from '@tiptap/pm/model'
import { type EditorState, Selection, type Transaction } from '@tiptap/pm/state'
import { getSpaceBetween } from '@/ai/text/insertionFormat'
import { setCaretAfter } from '@/content/schema/typedBlock'
import { t } from '@/i18n'
import { copyTextToClipboard } from '@/platform/clipboard'
import { toast } from '@/shell/feedback'
import type { EditorSession } from '../editorSession'
import { clampPosition, insertionEnd } from '../insertAnchor'
import { paragraphsOf } from '../plainText'
import { renumberPassage } from '../renumberFootnotes'
import { rebaseAnswer } from './rebaseAnswer'
import '../texts'

/** Positions the assistant right below the selection, within the window. */
export function getAssistantPosition(
  { top, left }: { top: number; left: number },
  lineHeight: number,
): { top: number; left: number } {
  return {
    top: Math.min(top + lineHeight, window.innerHeight - 500),
    left: Math.min(left, window.innerWidth - 420),
  }
}

export function openAiAssistant({ editor, anchors, aiAssistantState }: EditorSession): void {
  if (!editor) return
  const { doc: document, selection } = editor.state
  const { from, to, $from, $to } = selection
  const anchor = anchors.create(from, to)
  if (!anchor) return
  anchors.release(aiAssistantState.get()?.anchor ?? null)
  aiAssistantState.set({
    promptRange: { document, from, to },
    anchor,
    isCode: !!$from.parent.type.spec.code && $from.sameParent($to),
    position: getAssistantPosition(editor.view.coordsAtPos(from), 28),
  })
}

export function closeAiAssistant({ anchors, aiAssistantState, editor }: EditorSession): void {
  anchors.release(aiAssistantState.get()?.anchor ?? null)
  aiAssistantState.set(null)
  editor?.view.focus()
}

/** Replaces the selection with the answer, or inserts it after; below if another user has changed the text since. */
export function insertAiResult(
  session: EditorSession,
  text: string,
  mode: 'instead' | 'behind',
  parseAnswer: (answer: string, mode: 'instead' | 'behind') => Slice | undefined,
): void {
  const { editor } = session
  const assistantState = session.aiAssistantState.get()
  if (!assistantState || !editor) {
    copyUnplacedText(text)
    return
  }
  const { promptRange, anchor, isCode } = assistantState
  const { schema, state, view } = editor
  function toSlice(answer: string, mode: 'instead' | 'behind'): Slice {
    if (isCode) return new Slice(Fragment.from(schema.text(stripCodeFence(answer))), 0, 0)
    return parseAnswer(answer, mode) ?? plainSlice(schema, answer)
  }
  const content = toSlice(text, mode)
  const isUnchanged = () =>
    promptRange.document.slice(promptRange.from, promptRange.to).eq(state.doc.slice(anchor.from, anchor.to))
  if (mode === 'instead' && anchor.active && !isUnchanged()) {
    const rebased = rebaseAnswer(state, promptRange, content)
    if (rebased) setCaretAfter(rebased, rebased.mapping.map(anchor.to))
    view.dispatch(rebased ?? insertBelow(state, anchor.to, toSlice(text.trim(), 'behind').content))
    if (!rebased) notifyInsertedBelow()
    return
  }
  if (mode === 'behind') anchor.from = anchor.to
  const isMergedWithLine = mode === 'behind' && !isCode && anchor.active
  const blockInsertion = isMergedWithLine && findBlockInsertion(state.doc, anchor.to, content.content)
  if (blockInsertion) view.dispatch(insertBlocks(state, blockInsertion.position, blockInsertion.blocks))
  else if (!session.anchors.insert(anchor, isMergedWithLine ? formatForLine(state.doc, anchor.to, content) : content)) {
    copyUnplacedText(text)
  }
}

/**
 * Where to insert blocks if the position is at the start of a block with text: above it, so that they aren't merged
 * with it. List items are added to the surrounding list. Returns null for other positions, or if the blocks aren't
 * allowed there.
 */
function findBlockInsertion(
  document: Node,
  position: number,
  blocks: Fragment,
): { position: number; blocks: Fragment } | null {
  const $position = document.resolve(clampPosition(document, position))
  const { parent, parentOffset, depth } = $position
  const textBetween = (from: number, to: number) => parent.textBetween(from, to, '', '\ufffc').trim()
  if (!parent.isTextblock || textBetween(0, parentOffset) || !textBetween(parentOffset, parent.content.size))
    return null
  for (let level = depth - 1; level >= 0; level -= 1) {
    const [node, index] = [$position.node(level), $position.index(level)]
    const { firstChild: onlyBlock } = blocks
    const insertableBlocks = blocks.childCount === 1 && onlyBlock?.type === node.type ? onlyBlock.content : blocks
    if (node.canReplace(index, index, insertableBlocks))
      return { position: $position.posAtIndex(index, level), blocks: insertableBlocks }
    if (index > 0 || node.type.spec.isolating) return null
  }
  return null
}

/** Merges the answer's first and last paragraph with the line, separated by spaces; other blocks are inserted below. */
function formatForLine(document: Node, position: number, { content, openStart, openEnd }: Slice): Slice {
  const $position = document.resolve(clampPosition(document, position))
  const { parent, parentOffset } = $position
  const [before, after] = [parent.textBetween(0, parentOffset), parent.textBetween(parentOffset, parent.content.size)]
  const block = content.firstChild
  if (before.trim() && block && block.type.name !== 'paragraph') {
    const hasTextAfter = after.trim() !== ''
    // Empty items at both ends are merged with the current one, so that the answer's own items stay separate.
    const emptyItem = $position.node(-2)?.type === block.type && block.firstChild?.type.createAndFill()
    if (!emptyItem) return new Slice(content, 0, hasTextAfter ? 0 : openEnd)
    const isSingleBlock = content.childCount === 1
    const items = [emptyItem, ...block.children, ...(hasTextAfter && isSingleBlock ? [emptyItem] : [])]
    const openAfter = hasTextAfter && !isSingleBlock ? 0 : openEnd
    return new Slice(content.replaceChild(0, block.copy(Fragment.from(items))), 3, openAfter)
  }
  const blocks = [...content.content]
  const space = Fragment.from(document.type.schema.text(' '))
  const [first, last] = [blocks[0], blocks.at(-1)]
  if (openEnd > 0 && last?.isTextblock && getSpaceBetween(last.textContent, after)) {
    blocks[blocks.length - 1] = last.copy(last.content.append(space))
  }
  if (openStart > 0 && first?.isTextblock && getSpaceBetween(before, first.textContent)) {
    const inlineContent = (blocks[0] ?? first).content
    blocks[0] = first.copy(space.append(inlineContent))
  }
  return new Slice(Fragment.from(blocks), openStart, openEnd)
}

function insertBelow(state: EditorState, position: number, content: Fragment): Transaction {
  const { doc, schema } = state
  const $end = doc.resolve(position)
  const { parent } = $end
  const start = parent.isTextblock ? $end.after() : position
  const blocks = content.firstChild?.isInline
    ? schema.node('codeBlock', { language: parent.attrs.language }, content)
    : content
  return insertBlocks(state, start, Fragment.from(blocks))
}

function insertBlocks({ doc, tr }: EditorState, position: number, blocks: Fragment): Transaction {
  const range = { from: position, to: position }
  tr.replaceRange(position, position, renumberPassage(new Slice(blocks, 0, 0), doc, range))
  return tr.setSelection(Selection.near(tr.doc.resolve(insertionEnd(tr, position)), -1)).scrollIntoView()
}

/** Tells the user that the answer is below the text, because another user has changed that text. */
export function notifyInsertedBelow(): void {
  toast.info(t('aiPlace.below'))
}

/** Removes the code fence that models put around code, even for text inside a code block. */
const stripCodeFence = (text: string) => /^\s*```[^\n]*\n([\s\S]*?)\n?```\s*$/.exec(text)?.[1] ?? text

function plainSlice(schema: Schema, text: string): Slice {
  // Blank lines separate paragraphs, and don't become empty ones.
  return Slice.maxOpen(Fragment.from(paragraphsOf(schema, text.replace(/\n\s*\n/g, '\n'))))
}

/** Copies an answer that can't be inserted to the clipboard, so that it isn't lost. */
export function copyUnplacedText(text: string): void {
  void copyTextToClipboard(text).then((isCopied) => {
    if (isCopied) toast.warning(t('aiPlace.copied'))
    else toast.error(t('aiPlace.lost'))
  })
}
