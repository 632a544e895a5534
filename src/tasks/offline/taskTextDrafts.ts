import type { TaskChange } from '@/api/routes/tasks'
import { getCurrentWorkspace, personalWorkspace } from '@/api/session'
import { createObservableValue } from '@/lib/observableValue'
import { openUnsentStore, pageId, type UnsentRecord } from '@/offline'
import type { TaskOfflineOp } from './windowRecords'

/** A text of a task that is still being typed. */
export interface TaskTextDraft {
  taskId: string
  /** What the task is called. */
  name?: string
  workspace: string
  field: 'title' | 'description'
  text: string
  /** The text that it was made of, the field that it was typed in, and when (`TaskMergeMetadata`). */
  base: string
  writer: string
  step: string
}

/** One of this page that goes on elsewhere: its field shows what the server has. */
export const transferredTextDraft = createObservableValue<Pick<TaskTextDraft, 'taskId' | 'field'> | null>(null)

export function saveTaskTextDraft(typed: Omit<TaskTextDraft, 'workspace'>): void {
  shelf().keep(keyOf(typed), { ...typed, workspace: getCurrentWorkspace() || personalWorkspace })
}

const shelf = (owner?: string) =>
  openUnsentStore<TaskTextDraft>('task-texts', owner === undefined ? undefined : () => owner)

const keyOf = ({ taskId, field }: Pick<TaskTextDraft, 'taskId' | 'field'>) => `${taskId} ${field}`

/** The text with what the server is told beside it. */
export const toTaskChange = ({
  field,
  text,
  writer,
  step,
}: Pick<TaskTextDraft, 'field' | 'text' | 'writer' | 'step'>) =>
  ({ [field]: text, [`${field}Step`]: step, writer }) as TaskChange

export const readTaskTextDraft = (typed: Pick<TaskTextDraft, 'taskId' | 'field'>) => shelf().read(keyOf(typed))

export function dropTaskTextDraft(typed: Pick<TaskTextDraft, 'taskId' | 'field'>): void {
  shelf().drop(keyOf(typed))
}

/**
 * What was being typed in a window that has gone: each text is a change that waits, once `keep` has it. `closedSpace`: nobody
 * goes on typing there, in this window either.
 */
export function takeOrphanedTexts(
  owner: string,
  keep: (workspace: string, taskId: string, change: Pick<TaskOfflineOp, 'data' | 'base' | 'name'>) => void,
  closedSpace?: string,
): void {
  const isOver = ({ page, words }: UnsentRecord<TaskTextDraft>) => page === pageId && words.workspace === closedSpace
  for (const left of [...shelf(owner).listLeft(), ...shelf(owner).list().filter(isOver)]) {
    const { taskId, name, workspace, field, text, base } = left.words
    if (text !== base && (field !== 'title' || text.trim())) {
      keep(workspace, taskId, { name, data: { ...toTaskChange(left.words) }, base: { [field]: base } })
    }
    shelf(owner).drop(left.id, left)
    if (isOver(left)) transferredTextDraft.set({ taskId, field })
  }
}
