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

interface CaretHome {
  id: string
  offset: number
}

/** The caret while its block is removed. Any user action replaces this selection, which ends the waiting. */
class WaitingCaret extends GapCursor {
  constructor(
    $place: ResolvedPos,
    readonly home: CaretHome,
  ) {
    super($place)
  }

  override map(document: Node, mapping: Mappable): Selection {
    return waitAt(document, mapping.map(this.head, -1), this.home)
  }

  /** Lets undo restore this selection. */
  override getBookmark(): SelectionBookmark {
    return bookmark(this.head, this.home)
  }
}

function bookmark(position: number, home: CaretHome): SelectionBookmark {
  return {
    map: (mapping) => bookmark(mapping.map(position, -1), home),
    resolve: (document) => waitAt(document, position, home),
  }
}

function waitAt(document: Node, position: number, home: CaretHome): Selection {
  const $place = document.resolve(position)
  // Text can't be typed between the rows and cells of a table.
  if (/^(?:table|row)$/.test($place.parent.type.spec.tableRole)) return waitAt(document, $place.after(), home)
  const { firstChild, childCount } = document
  const isEmpty = childCount === 1 && firstChild?.isTextblock && firstChild.childCount === 0
  return isEmpty || !findNewBlock($place) ? Selection.near($place) : new WaitingCaret($place, home)
}

/** The node types needed to insert text at this position, such as list item and paragraph in a list. */
function findNewBlock($place: ResolvedPos): readonly NodeType[] | null {
  const { text } = $place.doc.type.schema.nodes
  if (!text || $place.parent.inlineContent) return null
  return $place.parent.contentMatchAt($place.index()).findWrapping(text)
}

/** The caret's position in its block, also while the block is removed. */
export function findCaretHome(selection: Selection): CaretHome | null {
  if (selection instanceof WaitingCaret) return selection.home
  const { $head, empty } = selection
  const id: string | null = $head.parent.attrs.blockId ?? null
  return id && empty ? { id, offset: $head.parentOffset } : null
}

const isInBlock = ({ $head }: Selection, { id }: CaretHome) => $head.parent.attrs.blockId === id

/** Call for remote changes: keeps caret or selection even if the change removes their blocks. */
export function holdSelection(before: Selection, transaction: Transaction): void {
  if (before.empty || !(before instanceof TextSelection)) {
    holdCaret(before, transaction)
    return
  }
  const { $anchor, $head } = transaction.selection
  const anchor = holdEnd(before.$anchor, $anchor, transaction)
  const head = holdEnd(before.$head, $head, transaction)
  if (anchor instanceof WaitingCaret && head instanceof WaitingCaret) return
  transaction.setSelection(TextSelection.between(anchor.$head, head.$head))
}

function holdEnd($before: ResolvedPos, $now: ResolvedPos, transaction: Transaction): Selection {
  holdCaret(new TextSelection($before), transaction.setSelection(Selection.near($now)))
  return transaction.selection
}

function holdCaret(before: Selection, transaction: Transaction): void {
  const home = findCaretHome(before)
  if (!home || before instanceof WaitingCaret) return
  const parted = findCaretAfterSplitOrJoin(before, transaction)
  if (parted) transaction.setSelection(parted)
  if (parted || isInBlock(transaction.selection, home)) return
  const { $head } = before
  const { doc, mapping } = transaction
  const [from, to] = [mapping.map($head.before(), -1), mapping.map($head.after(), 1)]
  const successor = findWords(doc, from, to, $head)
  transaction.setSelection(successor ?? waitAt(doc, from, home))
}

/** Finds a block by its text: changes made through the API may have no block ids. */
function findWords(document: Node, from: number, to: number, { parent, parentOffset }: ResolvedPos): Selection | null {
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
        handleTextInput: (view, _from, _to, text) => beginBlock(view, text),
        handleKeyDown(view, { key }) {
          if (key === 'Enter') return beginBlock(view)
          return (key === 'Backspace' || key === 'Delete') && view.state.selection instanceof WaitingCaret
        },
        handleDOMEvents: {
          compositionstart(view) {
            beginBlock(view)
            return false
          },
          paste(view) {
            beginBlock(view)
            return false
          },
          // Phones and dictation send no key events.
          beforeinput(view, event) {
            const [kind] = /^(?:insert|delete)/.exec(event.inputType) ?? []
            if (!kind || event.isComposing || !(view.state.selection instanceof WaitingCaret)) return false
            if (kind === 'insert') beginBlock(view, insertedText(event) ?? '')
            event.preventDefault()
            return true
          },
        },
      },
    }),
  ],
})

function beginBlock(view: EditorView, text = ''): boolean {
  const { selection, tr } = view.state
  if (!view.editable || !(selection instanceof WaitingCaret)) return false
  const around = findNewBlock(selection.$head) ?? []
  const block = around.reduceRight((content, type) => Fragment.from(type.createAndFill(null, content)), Fragment.empty)
  tr.insert(selection.head, block)
  tr.setSelection(Selection.near(tr.doc.resolve(selection.head + 1)))
  view.dispatch((text ? tr.insertText(text) : tr).scrollIntoView())
  return true
}
