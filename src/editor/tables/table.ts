import { Table } from '@tiptap/extension-table'
import { columnResizing } from '@tiptap/pm/tables'

/** Tiptap's columns resize only if an editor is created editable; notes are read-only until drafts are checked. */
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
