import { type RefObject, useLayoutEffect, useState } from 'react'
import { mergeOrphanedTexts } from '@/lib/mergeOrphanedTexts'
import { parseQuickCapture, quickAddViewDefaults, toTaskCreatePatch } from '../capture/parser'
import { subtaskDrafts } from '../offline/taskDrafts'
import { useTaskDraft } from './useTaskDraft'
import type { TaskList } from './useTaskList'
import type { TaskView } from './useTaskView'

/** Creates tasks in the current list from the page's input fields. */
export function useNewTasks(
  list: TaskList,
  { filter, keepListed, toServerId }: TaskView,
  selectedProjectId: string | null,
  titleField: RefObject<HTMLInputElement | null>,
) {
  const [draft, setDraft] = useTaskDraft()
  const [subtaskDraftStore] = useState(() => subtaskDrafts())
  const { tasks, state } = list

  // The draft of a subtask becomes a top-level draft if its parent is deleted. No key is lost before the focus moves.
  useLayoutEffect(() => {
    const drafts = subtaskDraftStore.get()
    if (drafts.length === 0 || state !== 'ready') return
    const ids = new Set(tasks.map(({ id }) => id))
    const updatedDrafts = drafts.map((line) => ({ ...line, parentId: toServerId(line.parentId) }))
    const kept = updatedDrafts.filter(({ parentId }) => ids.has(parentId))
    if (kept.length < drafts.length || kept.some(({ parentId }, index) => parentId !== drafts[index]?.parentId)) {
      subtaskDraftStore.set(kept)
    }
    const texts = updatedDrafts.flatMap(({ parentId, text }) => (ids.has(parentId) || !text.trim() ? [] : text))
    if (texts.length === 0) return
    setDraft((before) => [before, ...texts].filter(Boolean).reduce((one, other) => mergeOrphanedTexts(one, other, ' ')))
    if (document.activeElement === document.body) titleField.current?.focus()
  }, [tasks, state, toServerId, subtaskDraftStore, setDraft, titleField])

  const addDraft = async (pictureIds: readonly string[]): Promise<boolean> => {
    const text = draft.trim()
    if (!text) return false
    // Cleared at once, so that pressing Enter twice creates one task and the user can continue typing.
    setDraft('')
    const parsed = parseQuickCapture(text)
    const isCreated = await list.create(
      {
        title: parsed.cleanTitle || text,
        ...(selectedProjectId && { projectId: selectedProjectId }),
        ...quickAddViewDefaults(filter),
        ...toTaskCreatePatch(parsed),
      },
      {
        reminders: parsed.reminderOffsets,
        pictures: [...new Set([...pictureIds, ...findPictureIds(text)])],
        onShown: keepListed,
      },
    )
    if (!isCreated) setDraft((before) => [text, before].filter(Boolean).join(' '))
    return isCreated
  }

  const addChild = async (title: string, parentId: string): Promise<boolean> => {
    const parsed = parseQuickCapture(title)
    const projectId = list.tasks.find(({ id }) => id === parentId)?.projectId ?? selectedProjectId
    return list.create(
      { title: parsed.cleanTitle || title, parentId, ...(projectId && { projectId }), ...toTaskCreatePatch(parsed) },
      { reminders: parsed.reminderOffsets, onShown: keepListed },
    )
  }

  return { draft, setDraft, addDraft, addChild }
}

/** Ids of the images in the text. A restored draft only contains the text. */
const findPictureIds = (text: string) =>
  [...text.matchAll(/\/api\/task-attachments\/([\w-]+)/g)].flatMap(([, id]) => id ?? [])
