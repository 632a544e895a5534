import { type RefObject, useEffect, useState } from 'react'
import { joinLeft } from '@/lib/joinLeft'
import { parseQuickCapture, quickAddViewDefaults, toTaskCreatePatch } from '../capture/parser'
import { typedChild } from '../offline/typedLines'
import type { TaskList } from './useTaskList'
import type { TaskView } from './useTaskView'
import { useTypedLine } from './useTypedLine'

/** What is typed into the page's fields becomes tasks of the list that is shown. */
export function useNewTasks(
  list: TaskList,
  { filter, touch, idOf }: TaskView,
  selectedProjectId: string | null,
  field: RefObject<HTMLInputElement | null>,
) {
  const [typed, setTyped] = useTypedLine()
  const [child] = useState(() => typedChild())
  const { tasks, state } = list

  // A subtask that is being typed goes on by itself when its task goes.
  useEffect(() => {
    const { text, parentId } = child.get()
    if (!parentId || state !== 'ready') return
    const id = idOf(parentId)
    if (tasks.some((task) => task.id === id)) {
      if (id !== parentId) child.change({ parentId: id })
      return
    }
    child.set({ text: '', parentId: null })
    if (!text.trim()) return
    setTyped((before) => (before ? joinLeft(before, text, ' ') : text))
    if (document.activeElement === document.body) field.current?.focus()
  }, [tasks, state, idOf, child, setTyped, field])

  const addTyped = async (pictureIds: readonly string[]): Promise<boolean> => {
    const text = typed.trim()
    if (!text) return false
    // Out at once: a second Enter makes no second task, and typing goes on meanwhile.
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

/** Of an earlier visit, only the text is there. */
const picturesIn = (text: string) =>
  [...text.matchAll(/\/api\/task-attachments\/([\w-]+)/g)].flatMap(([, id]) => id ?? [])
