/*
 * Keeps the text typed into a task's title or description in a store of unsent records, one record
 * per task and field. Saving, reading and dropping build the same key from both, so a later save
 * for the same field addresses the same record. `takeOrphanedTexts` is the way out for drafts
 * whose page is gone: it turns them into queued changes, together with their merge base, and then
 * deletes the records.
 */
import type { TaskChange } from '@/api/routes/tasks'
import { getCurrentWorkspace, personalWorkspace } from '@/api/session'
import { createObservableValue } from '@/lib/observableValue'
import { openUnsentStore, pageId, type UnsentRecord } from '@/offline'
import type { TaskOfflineOp } from './windowRecords'

export interface TaskTextDraft {
  taskId: string
  name?: string
  workspace: string
  field: 'title' | 'description'
  text: string
  /** Merge base, id of the input field and write stamp (`TaskMergeMetadata`). */
  base: string
  writer: string
  step: string
}

/** A draft of this page that was moved elsewhere: its field shows the server's text again. */
export const transferredTextDraft = createObservableValue<Pick<TaskTextDraft, 'taskId' | 'field'> | null>(null)

export function saveTaskTextDraft(draft: Omit<TaskTextDraft, 'workspace'>): void {
  // The workspace is stamped when the draft is saved, so a later transfer queues the text for the
  // space it was written in. `||` also replaces an empty id.
  store().save(keyOf(draft), { ...draft, workspace: getCurrentWorkspace() || personalWorkspace })
}

const store = (owner?: string) =>
  openUnsentStore<TaskTextDraft>('task-texts', owner === undefined ? undefined : () => owner)

const keyOf = ({ taskId, field }: Pick<TaskTextDraft, 'taskId' | 'field'>) => `${taskId} ${field}`

/**
 * The field name becomes the key: 'title' with text 'Milk' and step 's1' gives `{ title: 'Milk',
 * titleStep: 's1', writer }`. The cast is needed because TypeScript can't derive the exact keys.
 */
export const toTaskChange = ({
  field,
  text,
  writer,
  step,
}: Pick<TaskTextDraft, 'field' | 'text' | 'writer' | 'step'>) =>
  ({ [field]: text, [`${field}Step`]: step, writer }) as TaskChange

export const readTaskTextDraft = (draft: Pick<TaskTextDraft, 'taskId' | 'field'>) => store().read(keyOf(draft))

export function dropTaskTextDraft(draft: Pick<TaskTextDraft, 'taskId' | 'field'>): void {
  store().delete(keyOf(draft))
}

/** Passes drafts of closed windows to `queueChange`. From an inaccessible `closedSpace`, also those of this window. */
export function takeOrphanedTexts(
  owner: string,
  queueChange: (workspace: string, taskId: string, change: Pick<TaskOfflineOp, 'data' | 'base' | 'name'>) => void,
  closedSpace?: string,
): void {
  // Without `closedSpace` nothing matches, because a draft's workspace is a string and never
  // undefined.
  const isOfClosedSpace = ({ page, content: draft }: UnsentRecord<TaskTextDraft>) =>
    page === pageId && draft.workspace === closedSpace
  // Both lists are collected before the first deletion, so deleting inside the loop doesn't affect
  // which records are visited.
  for (const record of [...store(owner).listOrphaned(), ...store(owner).list().filter(isOfClosedSpace)]) {
    const { taskId, name, workspace, field, text, base } = record.content
    // An unchanged text needs no change, and a blank title isn't sent. An emptied description is:
    // '' with the base 'Notes' is queued.
    if (text !== base && (field !== 'title' || text.trim())) {
      queueChange(workspace, taskId, { name, data: { ...toTaskChange(record.content) }, base: { [field]: base } })
    }
    // Comes after `queueChange`, so that the draft is still stored if queueing throws.
    store(owner).delete(record.id, record)
    if (isOfClosedSpace(record)) transferredTextDraft.set({ taskId, field })
  }
}
