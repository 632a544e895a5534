import { ChangeSet, MapMode } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'
import { textChanges } from '@/lib/textChanges'

interface Tick {
  /** The text that the preview was drawn from: others may have written since. */
  shown: string
  index: number
  checked: boolean
}

/** Ticks a task by its number in a preview, or clears it. Nothing happens when it is there no more. */
export async function tickTask(view: EditorView, { shown, index, checked }: Tick): Promise<void> {
  const { findMarkdownTasks } = await import('../preview/tasks')
  const task = findMarkdownTasks(shown)[index]
  if (!task || view.state.readOnly) return
  // The last line is like any other, whatever came behind it.
  const [before, now] = [`${shown}\n`, `${view.state.doc}\n`]
  const changes = ChangeSet.of(textChanges(before, now), before.length)
  const mark = changes.mapPos(task.mark, 1, MapMode.TrackAfter)
  if (mark !== null) view.dispatch({ changes: { from: mark, to: mark + 1, insert: checked ? 'x' : ' ' } })
}
