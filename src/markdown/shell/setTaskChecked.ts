import { ChangeSet, MapMode } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'
import { textChanges } from '@/lib/textChanges'

interface TaskChange {
  /** The text shown in the preview, which may be outdated. */
  previewText: string
  index: number
  checked: boolean
}

/** Checks or unchecks a task by its index in the preview. Does nothing if the task was deleted. */
export async function setTaskChecked(view: EditorView, { previewText, index, checked }: TaskChange): Promise<void> {
  const { findMarkdownTasks } = await import('../preview/tasks')
  const task = findMarkdownTasks(previewText)[index]
  if (!task || view.state.readOnly) return
  // Lines are compared including their line breaks, so the last one needs one, too.
  const [before, now] = [`${previewText}\n`, `${view.state.doc}\n`]
  const changes = ChangeSet.of(textChanges(before, now), before.length)
  const checkPos = changes.mapPos(task.checkPos, 1, MapMode.TrackAfter)
  if (checkPos !== null) view.dispatch({ changes: { from: checkPos, to: checkPos + 1, insert: checked ? 'x' : ' ' } })
}
