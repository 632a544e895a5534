import { Table } from '@tiptap/extension-table'
import { columnResizing } from '@tiptap/pm/tables'

/**
 * Tables with resizable columns. Tiptap enables resizing only if the editor is editable when it is created, but notes
 * are read-only until their drafts have been checked.
 */
export const table = Table.extend({
  addProseMirrorPlugins() {
    const { handleWidth, cellMinWidth, lastColumnResizable } = this.options
    const sizes = { handleWidth, cellMinWidth, defaultCellMinWidth: cellMinWidth, lastColumnResizable }
    return [columnResizing({ ...sizes, View: null }), ...(this.parent?.() ?? [])]
  },
}).configure({
  handleWidth: 5,
  cellMinWidth: 60,
  lastColumnResizable: true,
  allowTableNodeSelection: true,
  HTMLAttributes: { class: 'tiptap-table' },
})
