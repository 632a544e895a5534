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

export const taskDraft = openTyped('task-line', '', (text) => [text])
export const subtaskDrafts = openTyped<readonly SubtaskDraft[]>('task-child-lines', [], (lines) =>
  lines.map(({ text }) => text),
)

/** Opens a store of drafts with an observable value per space. */
function openTyped<T>(name: string, nothing: T, textsOf: (draft: T) => string[]) {
  const hasText = (draft: T) => textsOf(draft).some(Boolean)
  const values = new Map<string, ObservableValue<T>>()

  function shown(space = getCurrentWorkspace() || personalWorkspace): ObservableValue<T> {
    const scope = getOfflineScope()
    const store = openUnsentStore<T>(name, () => scope)
    const known = values.get(`${scope} ${space}`)
    const value = known ?? createObservableValue(store.read(space) ?? nothing)
    if (!known) {
      values.set(`${scope} ${space}`, value)
      value.subscribe(() => {
        if (hasText(value.get())) store.save(space, value.get())
        else store.delete(space)
      })
    }
    // Takes over the draft of a closed window.
    if (!hasText(value.get()) && store.listOrphaned(space).findLast((left) => store.takeOver(left))) {
      value.set(store.read(space) ?? nothing)
    }
    return value
  }

  const { takeOut } = openLeft<T>(
    name,
    ({ id }) => id,
    (draft) =>
      textsOf(draft)
        .filter(Boolean)
        .map((title) => ({ title })),
  )
  return Object.assign(shown, {
    takeOut(space: string, store: (tasks: TaskOfflineOp[]) => void) {
      takeOut(space, store)
      values.get(`${getOfflineScope()} ${space}`)?.set(nothing)
    },
  })
}

/** Drafts of the quick capture dialog. */
export const captureDrafts = openLeft<{ workspaceId?: string; title: string; description: string }>(
  'task-captures',
  ({ content: words }) => words.workspaceId ?? personalWorkspace,
  ({ title, description }) => [{ title: title.trim() || description.trim().slice(0, 80), description }],
)

/** Drafts that can no longer be continued in their space. Excludes those of other open windows. */
function openLeft<T>(name: string, spaceOf: (record: UnsentRecord<T>) => string, fieldsOf: (draft: T) => object[]) {
  const unsentStore = openUnsentStore<T>(name)
  const list = () => unsentStore.list().filter(({ page }) => page === pageId || !isOtherPageOpen(page))
  return {
    /** Passes the drafts of a space to `store`, and then deletes them here. */
    takeOut(space: string, store: (tasks: TaskOfflineOp[]) => void): void {
      const found = list().filter((record) => spaceOf(record) === space)
      store(
        found.flatMap(({ content: draft, page, savedAt: keptAt }) =>
          fieldsOf(draft).map((fields, index) => {
            const id = `${name}:${page}:${keptAt}:${index}`
            return newOp('task.create', `local-task:${randomUuid()}`, { id, data: { ...fields } })
          }),
        ),
      )
      for (const record of found) unsentStore.delete(record.id, record)
    },
  }
}
