import { Extension } from '@tiptap/core'
import { GapCursor } from '@tiptap/pm/gapcursor'
import { Fragment, type Node, type NodeType, type ResolvedPos } from '@tiptap/pm/model'
import { Plugin, Selection, type SelectionBookmark, TextSelection, type Transaction } from '@tiptap/pm/state'
import type { Mappable } from '@tiptap/pm/transform'
import type { EditorView } from '@tiptap/pm/view'
import { insertedText } from './keyboard/typeAfterSelectedNode'
import { findCaretAfterSplitOrJoin } from './splitOrJoinParagraph'

/*
 * Another user may remove the paragraph that contains the caret, usually to paste it elsewhere. The caret then stays
 * between the adjacent blocks, and returns to the paragraph when that is inserted again. Text typed in the meantime
 * starts a new paragraph.
 */

interface BlockOffset {
  id: string
  offset: number
}

/** The caret while its block is removed. Any user action replaces this selection, which ends the waiting. */
class WaitingCaret extends GapCursor {
  constructor(
    $pos: ResolvedPos,
    readonly blockOffset: BlockOffset,
  ) {
    super($pos)
  }

  override map(document: Node, mapping: Mappable): Selection {
    return selectGap(document, mapping.map(this.head, -1), this.blockOffset)
  }

  /** Lets undo restore this selection. */
  override getBookmark(): SelectionBookmark {
    return bookmark(this.head, this.blockOffset)
  }
}

function bookmark(position: number, blockOffset: BlockOffset): SelectionBookmark {
  return {
    map: (mapping) => bookmark(mapping.map(position, -1), blockOffset),
    resolve: (document) => selectGap(document, position, blockOffset),
  }
}

function selectGap(document: Node, position: number, blockOffset: BlockOffset): Selection {
  const $pos = document.resolve(position)
  // Text can't be typed between the rows and cells of a table.
  if (/^(?:table|row)$/.test($pos.parent.type.spec.tableRole)) return selectGap(document, $pos.after(), blockOffset)
  const { firstChild, childCount } = document
  const isEmpty = childCount === 1 && firstChild?.isTextblock && firstChild.childCount === 0
  return isEmpty || !findWrappers($pos) ? Selection.near($pos) : new WaitingCaret($pos, blockOffset)
}

/** The node types needed to insert text at this position, such as list item and paragraph in a list. */
function findWrappers($pos: ResolvedPos): readonly NodeType[] | null {
  const { text } = $pos.doc.type.schema.nodes
  if (!text || $pos.parent.inlineContent) return null
  return $pos.parent.contentMatchAt($pos.index()).findWrapping(text)
}

/** The caret's position in its block, also while the block is removed. */
export function getBlockOffset(selection: Selection): BlockOffset | null {
  if (selection instanceof WaitingCaret) return selection.blockOffset
  const { $head, empty } = selection
  const id: string | null = $head.parent.attrs.blockId ?? null
  return id && empty ? { id, offset: $head.parentOffset } : null
}

const isInBlock = ({ $head }: Selection, { id }: BlockOffset) => $head.parent.attrs.blockId === id

/** Call for remote changes: keeps caret or selection even if the change removes their blocks. */
export function preserveSelection(before: Selection, transaction: Transaction): void {
  if (before.empty || !(before instanceof TextSelection)) {
    preserveCaret(before, transaction)
    return
  }
  const { $anchor, $head } = transaction.selection
  const anchor = preserveEnd(before.$anchor, $anchor, transaction)
  const head = preserveEnd(before.$head, $head, transaction)
  if (anchor instanceof WaitingCaret && head instanceof WaitingCaret) return
  transaction.setSelection(TextSelection.between(anchor.$head, head.$head))
}

function preserveEnd($before: ResolvedPos, $mapped: ResolvedPos, transaction: Transaction): Selection {
  preserveCaret(new TextSelection($before), transaction.setSelection(Selection.near($mapped)))
  return transaction.selection
}

function preserveCaret(before: Selection, transaction: Transaction): void {
  const blockOffset = getBlockOffset(before)
  if (!blockOffset || before instanceof WaitingCaret) return
  const afterSplitOrJoin = findCaretAfterSplitOrJoin(before, transaction)
  if (afterSplitOrJoin) transaction.setSelection(afterSplitOrJoin)
  if (afterSplitOrJoin || isInBlock(transaction.selection, blockOffset)) return
  const { $head } = before
  const { doc, mapping } = transaction
  const [from, to] = [mapping.map($head.before(), -1), mapping.map($head.after(), 1)]
  const successor = findByText(doc, from, to, $head)
  transaction.setSelection(successor ?? selectGap(doc, from, blockOffset))
}

/** Finds a block by its text: changes made through the API may have no block ids. */
function findByText(document: Node, from: number, to: number, { parent, parentOffset }: ResolvedPos): Selection | null {
  const text = parent.textBetween(0, parentOffset) || parent.textContent
  let found: Selection | null = null
  document.nodesBetween(from, to, (node, position) => {
    if (found || !text || position < from || !node.isTextblock || !node.textContent.startsWith(text)) return
    found = Selection.near(document.resolve(position + 1 + Math.min(parentOffset, node.content.size)))
  })
  return found
}

export const removedBlockCaret = Extension.create({
  name: 'sornaTakenBlock',
  // Runs before all other key handlers and input rules, which would change the adjacent blocks.
  priority: 2100,

  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        handleTextInput: (view, _from, _to, text) => insertBlockAtCaret(view, text),
        handleKeyDown(view, { key }) {
          if (key === 'Enter') return insertBlockAtCaret(view)
          return (key === 'Backspace' || key === 'Delete') && view.state.selection instanceof WaitingCaret
        },
        handleDOMEvents: {
          compositionstart(view) {
            insertBlockAtCaret(view)
            return false
          },
          paste(view) {
            insertBlockAtCaret(view)
            return false
          },
          // Phones and dictation send no key events.
          beforeinput(view, event) {
            const [kind] = /^(?:insert|delete)/.exec(event.inputType) ?? []
            if (!kind || event.isComposing || !(view.state.selection instanceof WaitingCaret)) return false
            if (kind === 'insert') insertBlockAtCaret(view, insertedText(event) ?? '')
            event.preventDefault()
            return true
          },
        },
      },
    }),
  ],
})

function insertBlockAtCaret(view: EditorView, text = ''): boolean {
  const { selection, tr } = view.state
  if (!view.editable || !(selection instanceof WaitingCaret)) return false
  const types = findWrappers(selection.$head) ?? []
  const block = types.reduceRight((content, type) => Fragment.from(type.createAndFill(null, content)), Fragment.empty)
  tr.insert(selection.head, block)
  tr.setSelection(Selection.near(tr.doc.resolve(selection.head + 1)))
  view.dispatch((text ? tr.insertText(text) : tr).scrollIntoView())
  return true
}
