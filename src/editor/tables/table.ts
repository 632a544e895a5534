import { Table } from '@tiptap/extension-table'
import type { ResolvedPos } from '@tiptap/pm/model'
import { type EditorState, Plugin, Selection, TextSelection } from '@tiptap/pm/state'
import {
  cellAround,
  columnResizing,
  columnResizingPluginKey,
  findTable,
  fixTables,
  nextCell,
  tableEditingKey,
} from '@tiptap/pm/tables'
import type { EditorView } from '@tiptap/pm/view'
import { setCaretAtPointer } from '../nodes/rowResize'

export const table = Table.extend({
  addKeyboardShortcuts() {
    return {
      ...this.parent?.(),
      'Shift-ArrowUp': ({ editor }) => selectAtTableEdge(editor.view, 'up'),
      'Shift-ArrowDown': ({ editor }) => selectAtTableEdge(editor.view, 'down'),
      'Shift-ArrowLeft': ({ editor }) => selectAtTableEdge(editor.view, 'left'),
      'Shift-ArrowRight': ({ editor }) => selectAtTableEdge(editor.view, 'right'),
    }
  },
  addProseMirrorPlugins() {
    const { handleWidth, cellMinWidth, lastColumnResizable } = this.options
    const sizes = { handleWidth, cellMinWidth, defaultCellMinWidth: cellMinWidth, lastColumnResizable }
    const plugins = (this.parent?.() ?? []).map((plugin) =>
      plugin.spec.key === tableEditingKey ? keepTextSelections(plugin) : plugin,
    )
    // Tiptap's columns resize only if an editor is created editable; notes are read-only until drafts are checked.
    return [resizeByMouse(columnResizing({ ...sizes, View: null })), ...plugins]
  },
}).configure({
  handleWidth: 5,
  cellMinWidth: 60,
  lastColumnResizable: true,
  allowTableNodeSelection: true,
  HTMLAttributes: { class: 'tiptap-table' },
})

/** Selections that begin outside of a table extend into it by whole rows, those that begin in a cell stay in its table. */
function selectAtTableEdge(view: EditorView, key: 'up' | 'down' | 'left' | 'right'): boolean {
  const { doc, selection, tr } = view.state
  const { $anchor, $head } = selection
  const direction = key === 'down' || key === 'right' ? 1 : -1
  const row = findRowOutside($anchor, $head)
  if (!(selection instanceof TextSelection) || !(row || view.endOfTextblock(key))) return false
  const { start, end } = row ?? { start: $head.before(), end: $head.after() }
  const $next = Selection.findFrom(doc.resolve(direction > 0 ? end : start), direction, true)?.$head
  const nextRow = $next && findRowOutside($anchor, $next)
  let $edge = $next ?? $head
  if (nextRow) {
    const isForward = nextRow.start > $anchor.pos
    $edge = Selection.near(doc.resolve(isForward ? nextRow.end : nextRow.start), isForward ? -1 : 1).$head
  } else if (!row) {
    const $cell = cellAround($head)
    const isLeaving = $cell && !nextCell($cell, key === 'left' || key === 'right' ? 'horiz' : 'vert', direction)
    if (!isLeaving || ($next && cellAround($next)?.pos === $cell.pos)) return false
    $edge = doc.resolve(direction > 0 ? $head.end() : $head.start())
  }
  view.dispatch(tr.setSelection(TextSelection.between($anchor, $edge)).scrollIntoView())
  return true
}

/** The table row around `$position`, if `$anchor` isn't in the same table. */
function findRowOutside($anchor: ResolvedPos, $position: ResolvedPos): { start: number; end: number } | null {
  const table = findTable($position)
  if (!table || table.pos === findTable($anchor)?.pos) return null
  return { start: $position.before(table.depth + 1), end: $position.after(table.depth + 1) }
}

/** The library would reduce a selection between a table and the text around it to the text of one cell. */
function keepTextSelections({ spec }: Plugin): Plugin {
  return new Plugin({
    ...spec,
    appendTransaction(transactions, before, after) {
      if (isAcrossTableEdge(after)) return fixTables(after, before)
      return spec.appendTransaction?.call(this, transactions, before, after)
    },
  })
}

const isAcrossTableEdge = ({ selection: { $anchor, $head } }: EditorState) =>
  findTable($anchor)?.pos !== findTable($head)?.pos

/** The library would also resize a column after a tap or a click on its edge: browsers send mouse events for taps, too. */
function resizeByMouse({ spec }: Plugin): Plugin {
  const { mousemove, ...handlers } = spec.props?.handleDOMEvents ?? {}
  return new Plugin({
    ...spec,
    props: {
      ...spec.props,
      handleDOMEvents: {
        ...handlers,
        pointermove(view, event) {
          if (event.pointerType === 'mouse') mousemove?.call(this, view, event)
        },
        mouseup(view, event) {
          const { dragging } = columnResizingPluginKey.getState(view.state) ?? {}
          if (!dragging || dragging.startX !== event.clientX) return
          view.dispatch(view.state.tr.setMeta(columnResizingPluginKey, { setDragging: null }))
          setCaretAtPointer(view, event)
        },
      },
    },
  })
}
