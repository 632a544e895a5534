import type { Editor } from '@tiptap/core'
import { AllSelection } from '@tiptap/pm/state'
import { useSelectAll } from '@/ui/useSelectAll'

/** Ctrl+A in a read-only note selects its text, which ProseMirror does only in editable ones. */
export function useSelectReadOnlyText(editor: Editor | null, editable: boolean): void {
  useSelectAll(() => (editor && !editable ? editor.view.dom : null), {
    isMain: true,
    select() {
      if (!editor) return
      const { view, state } = editor
      view.dom.focus({ preventScroll: true })
      getSelection()?.selectAllChildren(view.dom)
      // The selection of the page alone would miss a formula or divider at the start or end.
      view.dispatch(state.tr.setSelection(new AllSelection(state.doc)))
    },
  })
}
