import { getCurrentWorkspace, personalWorkspace } from '@/api/session'
import { createObservableValue, type ObservableValue } from '@/lib/observableValue'
import { randomUuid } from '@/lib/randomUuid'
import { getOfflineScope, isOtherPageOpen, openUnsentStore, pageId, type UnsentRecord } from '@/offline'
import { newOp } from './changes'
import type { TaskOfflineOp } from './windowRecords'

/* Drafts of new tasks and subtasks, stored per space. They are restored after navigation and after a crash. */

export interface SubtaskDraft {
  /** The id of the input field, which stays the same when the parent task gets its server id. */
  id: string
  text: string
  parentId: string
}

export const taskDraft = openDraftStore('task-line', '', (text) => [text])
export const subtaskDrafts = openDraftStore<readonly SubtaskDraft[]>('task-child-lines', [], (lines) =>
  lines.map(({ text }) => text),
)

function openDraftStore<T>(name: string, emptyDraft: T, textsOf: (draft: T) => string[]) {
  const hasText = (draft: T) => textsOf(draft).some(Boolean)
  const values = new Map<string, ObservableValue<T>>()

  function getDraft(space = getCurrentWorkspace() || personalWorkspace): ObservableValue<T> {
    const scope = getOfflineScope()
    const store = openUnsentStore<T>(name, () => scope)
    const existing = values.get(`${scope} ${space}`)
    const value = existing ?? createObservableValue(store.read(space) ?? emptyDraft)
    if (!existing) {
      values.set(`${scope} ${space}`, value)
      value.subscribe(() => {
        if (hasText(value.get())) store.save(space, value.get())
        else store.delete(space)
      })
    }
    // Takes over the draft of a closed window.
    if (!hasText(value.get()) && store.listOrphaned(space).findLast((record) => store.takeOver(record))) {
      value.set(store.read(space) ?? emptyDraft)
    }
    return value
  }

  const { drain } = createDrain<T>(
    name,
    ({ id }) => id,
    (draft) =>
      textsOf(draft)
        .filter(Boolean)
        .map((title) => ({ title })),
  )
  return Object.assign(getDraft, {
    drain(space: string, enqueue: (tasks: TaskOfflineOp[]) => void) {
      drain(space, enqueue)
      values.get(`${getOfflineScope()} ${space}`)?.set(emptyDraft)
    },
  })
}

export const captureDrafts = createDrain<{ workspaceId?: string; title: string; description: string }>(
  'task-captures',
  ({ content: draft }) => draft.workspaceId ?? personalWorkspace,
  ({ title, description }) => [{ title: title.trim() || description.trim().slice(0, 80), description }],
)

/** Moves drafts out of a space that was closed to their author, except those of other open windows. */
function createDrain<T>(name: string, spaceOf: (record: UnsentRecord<T>) => string, fieldsOf: (draft: T) => object[]) {
  const unsentStore = openUnsentStore<T>(name)
  const list = () => unsentStore.list().filter(({ page }) => page === pageId || !isOtherPageOpen(page))
  return {
    /** Passes the drafts of a space to `enqueue`, and then deletes them here. */
    drain(space: string, enqueue: (tasks: TaskOfflineOp[]) => void): void {
      const records = list().filter((record) => spaceOf(record) === space)
      enqueue(
        records.flatMap(({ content: draft, page, savedAt: keptAt }) =>
          fieldsOf(draft).map((fields, index) => {
            const id = `${name}:${page}:${keptAt}:${index}`
            return newOp('task.create', `local-task:${randomUuid()}`, { id, data: { ...fields } })
          }),
        ),
      )
      for (const record of records) unsentStore.delete(record.id, record)
    },
  }
}
