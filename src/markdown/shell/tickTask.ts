import { ChangeSet, MapMode } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'
import { textChanges } from '@/lib/textChanges'

interface Tick {
  /** The text shown in the preview, which may be outdated. */
  shown: string
  index: number
  checked: boolean
}

/** Checks or unchecks a task by its index in the preview. Does nothing if the task was deleted. */
export async function tickTask(view: EditorView, { shown, index, checked }: Tick): Promise<void> {
  const { findMarkdownTasks } = await import('../preview/tasks')
  const task = findMarkdownTasks(shown)[index]
  if (!task || view.state.readOnly) return
  // The added line breaks make the last line comparable with others.
  const [before, now] = [`${shown}\n`, `${view.state.doc}\n`]
  const changes = ChangeSet.of(textChanges(before, now), before.length)
  const mark = changes.mapPos(task.mark, 1, MapMode.TrackAfter)
  if (mark !== null) view.dispatch({ changes: { from: mark, to: mark + 1, insert: checked ? 'x' : ' ' } })
}
