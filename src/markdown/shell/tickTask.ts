import type { EditorView } from '@codemirror/view'

/** Ticks a task by its number in the text, or clears it. False: it is there no more, or the text takes no changes. */
export async function tickTask(view: EditorView, index: number, checked: boolean): Promise<boolean> {
  const { findMarkdownTasks } = await import('../preview/tasks')
  if (view.state.readOnly) return false
  const task = findMarkdownTasks(view.state.doc.toString())[index]
  if (!task) return false
  view.dispatch({ changes: { from: task.mark, to: task.mark + 1, insert: checked ? 'x' : ' ' } })
  return true
}
