import { Table } from '@tiptap/extension-table'
import { columnResizing } from '@tiptap/pm/tables'

/**
 * Columns can be drawn wider. By itself the framework allows that only where the note may be written as the editor is
 * made, and notes open for reading until their drafts have been looked at.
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
  HTMLAttributes: { class: 'tiptap-table' },
})
