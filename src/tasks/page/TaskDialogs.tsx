/*
 * Shows at most one dialog of the task page, chosen by the dialog value, and renders nothing for
 * null. The parent owns that value: each dialog reports through callbacks and stays open until the
 * parent changes it.
 */
import { ProjectPickerSheet } from '../projects/ProjectPickerSheet'
import type { TaskProjects } from '../projects/useTaskProjects'
import { TaskTemplatesDialog } from '../templates/TaskTemplatesDialog'
import { planningScreens } from './planningScreens'

export type TaskDialog = 'templates' | 'reminders' | 'projects'

interface TaskDialogsProps {
  dialog: TaskDialog | null
  projects: TaskProjects
  onClose(): void
  onProject(projectId: string | null): void
  onTemplateApplied(): void
  onRemindersSeen(): void
  onReminderChanged(taskId: string): void
  onOpenTask(id: string): void
}

const { ReminderCenter } = planningScreens

export function TaskDialogs({
  dialog,
  projects,
  onClose,
  onProject,
  onTemplateApplied,
  onRemindersSeen,
  onReminderChanged,
  onOpenTask,
}: TaskDialogsProps) {
  if (dialog === 'templates') {
    return (
      <TaskTemplatesDialog
        projects={projects.projects}
        onClose={onClose}
        onApplied={() => {
          // Closes first, so whatever onTemplateApplied sets in the parent comes after the close
          // and isn't overwritten by it.
          onClose()
          onTemplateApplied()
        }}
      />
    )
  }
  if (dialog === 'projects') {
    return <ProjectPickerSheet {...projects} onSelect={onProject} onClose={onClose} />
  }
  if (dialog !== 'reminders') return null
  return (
    <ReminderCenter
      open
      onClose={() => {
        // Reminders are reported as seen when the center closes, not when it opens.
        onClose()
        onRemindersSeen()
      }}
      onSelectTask={onOpenTask}
      onChanged={onReminderChanged}
    />
  )
}
