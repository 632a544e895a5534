import { type RefObject, useEffect, useState } from 'react'
import { mergeOrphanedTexts } from '@/lib/mergeOrphanedTexts'
import { parseQuickCapture, quickAddViewDefaults, toTaskCreatePatch } from '../capture/parser'
import { subtaskDrafts } from '../offline/taskDrafts'
import { useTaskDraft } from './useTaskDraft'
import type { TaskList } from './useTaskList'
import type { TaskView } from './useTaskView'

/** Creates tasks in the current list from the page's input fields. */
export function useNewTasks(
  list: TaskList,
  { filter, touch, idOf }: TaskView,
  selectedProjectId: string | null,
  field: RefObject<HTMLInputElement | null>,
) {
  const [typed, setTyped] = useTaskDraft()
  const [children] = useState(() => subtaskDrafts())
  const { tasks, state } = list

  // The draft of a subtask becomes a top-level draft if its parent is deleted.
  useEffect(() => {
    const lines = children.get()
    if (lines.length === 0 || state !== 'ready') return
    const ids = new Set(tasks.map(({ id }) => id))
    const now = lines.map((line) => ({ ...line, parentId: idOf(line.parentId) }))
    const left = now.filter(({ parentId }) => ids.has(parentId))
    if (left.length < lines.length || left.some(({ parentId }, index) => parentId !== lines[index]?.parentId)) {
      children.set(left)
    }
    const words = now.flatMap(({ parentId, text }) => (ids.has(parentId) || !text.trim() ? [] : text))
    if (words.length === 0) return
    setTyped((before) => [before, ...words].filter(Boolean).reduce((one, other) => mergeOrphanedTexts(one, other, ' ')))
    if (document.activeElement === document.body) field.current?.focus()
  }, [tasks, state, idOf, children, setTyped, field])

  const addTyped = async (pictureIds: readonly string[]): Promise<boolean> => {
    const text = typed.trim()
    if (!text) return false
    // Cleared at once, so that pressing Enter twice creates one task and the user can continue typing.
    setTyped('')
    const parse = parseQuickCapture(text)
    const isMade = await list.create(
      {
        title: parse.cleanTitle || text,
        ...(selectedProjectId && { projectId: selectedProjectId }),
        ...quickAddViewDefaults(filter),
        ...toTaskCreatePatch(parse),
      },
      {
        reminders: parse.reminderOffsets,
        pictures: [...new Set([...pictureIds, ...picturesIn(text)])],
        onShown: touch,
      },
    )
    if (!isMade) setTyped((before) => [text, before].filter(Boolean).join(' '))
    return isMade
  }

  const addChild = async (title: string, parentId: string): Promise<boolean> => {
    const parse = parseQuickCapture(title)
    const projectId = list.tasks.find(({ id }) => id === parentId)?.projectId ?? selectedProjectId
    return list.create(
      { title: parse.cleanTitle || title, parentId, ...(projectId && { projectId }), ...toTaskCreatePatch(parse) },
      { reminders: parse.reminderOffsets, onShown: touch },
    )
  }

  return { typed, setTyped, addTyped, addChild }
}

/** Ids of the images in the text. A restored draft only contains the text. */
const picturesIn = (text: string) =>
  [...text.matchAll(/\/api\/task-attachments\/([\w-]+)/g)].flatMap(([, id]) => id ?? [])
