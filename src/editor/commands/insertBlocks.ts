import type { ChainedCommands, Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { type EditorState, NodeSelection, Selection } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { replaceTypedText, setCaretAfter } from '@/content/schema/typedBlock'
import { t } from '@/i18n'
import type { EditorSession } from '../editorSession'
import { leaveSelectedNode } from '../keyboard/typeAfterSelectedNode'
import { canBecomeCode, canReplaceLeavesWithText, leafToCode } from '../nodes/code/replaceLeavesWithText'
import '../texts'

export function insertDivider({ editor }: EditorSession): void {
  if (!editor) return
  chainAfterSelection(editor)
    .setHorizontalRule()
    .command(({ tr }) => {
      // Otherwise the block below would be selected.
      if (tr.selection instanceof NodeSelection) setCaretAfter(tr, tr.selection.from)
      return true
    })
    .run()
}

/** Starts a command chain that inserts after the selected text or node instead of replacing it. */
function chainAfterSelection(editor: Editor): ChainedCommands {
  leaveSelection(editor.view)
  return editor.chain().focus()
}

function leaveSelection(view: EditorView): void {
  const { tr, selection } = view.state
  if (!selection.empty && !(selection instanceof NodeSelection)) {
    view.dispatch(tr.setSelection(Selection.near(selection.$to, -1)))
  }
  leaveSelectedNode(view)
}

export function insertTableOfSize({ editor }: EditorSession, rows: number, cols: number): void {
  if (editor) chainAfterSelection(editor).insertTable({ rows, cols, withHeaderRow: true }).run()
}

export function insertMermaidFlowchart(session: EditorSession): void {
  insertDiagram(session, ['graph TD', `  A[${t('editor.sample.start')}] --> B[${t('editor.sample.end')}]`])
}

function insertDiagram({ editor }: EditorSession, lines: readonly string[]): void {
  const content = [{ type: 'text', text: lines.join('\n') }]
  if (!editor) return
  chainAfterSelection(editor)
    .insertContent({ type: 'codeBlock', attrs: { language: 'mermaid' }, content })
    .run()
  // The diagram is selected now; typing continues below it.
  leaveSelectedNode(editor.view)
}

export function insertDecisionFlowchart(session: EditorSession): void {
  insertDiagram(session, [
    'graph TD',
    `  A[${t('editor.sample.start')}] --> B{${t('editor.sample.decide')}}`,
    `  B -->|${t('editor.sample.yes')}| C[${t('editor.sample.continue')}]`,
    `  B -->|${t('editor.sample.no')}| D[${t('editor.sample.end')}]`,
  ])
}

export function insertMermaidMindmap(session: EditorSession): void {
  insertDiagram(session, [
    'mindmap',
    `  root((${t('editor.sample.center')}))`,
    `    ${t('editor.sample.topicOne')}`,
    `      ${t('editor.sample.subtopicOne')}`,
    `      ${t('editor.sample.subtopicTwo')}`,
    `    ${t('editor.sample.topicTwo')}`,
  ])
}

/** Selects the new formula, which opens its input box. */
export function insertEmptyMathBlock({ editor }: EditorSession): void {
  if (!editor) return
  const { view } = editor
  // At once: a later focus would close the box again.
  view.focus()
  leaveSelection(view)
  const { tr, selection, schema } = view.state
  const position = replaceTypedText(tr, selection.from, selection.to, schema.node('mathBlock'))
  view.dispatch(tr.setSelection(NodeSelection.create(tr.doc, position)))
}

/** false if the conversion would remove an image, a footnote or a video. */
export function canToggleCodeBlock({ state }: Editor): boolean {
  const range = findTopLevelRange(state)
  return range ? range.blocks.every(canBecomeCode) : canReplaceLeavesWithText(state)
}

/** Several selected blocks become one code block with a line for each, not a code block for each. */
export function toggleCodeBlockMerged({ editor }: EditorSession): void {
  if (!editor || !canToggleCodeBlock(editor)) return
  const range = findTopLevelRange(editor.state)
  if (!range || editor.isActive('codeBlock')) {
    editor.chain().focus().toggleCodeBlock().run()
    return
  }
  const { schema, tr } = editor.state
  const text = range.blocks.flatMap(textLines).join('\n')
  const codeBlock = schema.node('codeBlock', null, text ? schema.text(text) : undefined)
  tr.replaceWith(range.from, range.to, codeBlock)
  const end = Math.min(range.from + codeBlock.nodeSize - 1, tr.doc.content.size)
  editor.view.dispatch(tr.setSelection(Selection.near(tr.doc.resolve(end), -1)).scrollIntoView())
  editor.view.focus()
}

/** The selected top-level blocks; null for text in a single one, or if a list or quote is only partly selected. */
function findTopLevelRange({ doc, selection }: EditorState): { from: number; to: number; blocks: Node[] } | null {
  const { $from, from, to, empty } = selection
  if (empty || ($from.parent.isTextblock && $from.sameParent(selection.$to))) return null
  const $to = doc.resolve(Math.max(from, to - 1))
  const range = $from.blockRange($to)
  // Unselected parts of a list or quote must not be converted.
  const isPartlySelected =
    ($from.depth > 1 && doc.textBetween($from.start(1), from, '', ' ') !== '') ||
    ($to.depth > 1 && doc.textBetween(to, Math.max(to, $to.end(1)), '', ' ') !== '')
  if (!range || range.depth > 0 || isPartlySelected) return null
  return { from: range.start, to: range.end, blocks: doc.children.slice(range.startIndex, range.endIndex) }
}

/** One line for every text block in `block`, including those in lists, quotes and tables. */
function textLines(block: Node): string[] {
  if (block.isTextblock) return [block.textBetween(0, block.content.size, '\n', leafToCode)]
  if (block.isLeaf) return [leafToCode(block)]
  return block.children.flatMap(textLines)
}
