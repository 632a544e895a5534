/*
 * Shows the project filter of the task list as a small chip and as a dialog in which a project is
 * picked or created. Projects and selection arrive as props, so both parts hold no copy of them;
 * the dialog's own state is the typed name and the busy flag. Picking a row reports its id and
 * then closes. Creating a project takes another path: createProject selects the new project
 * itself, so onSelect isn't called.
 */
import clsx from 'clsx'
import { Folder, Layers, Plus } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TaskProject } from '@/api/routes/tasks'
import { isComposing } from '@/lib/isComposing'
import { Dialog } from '@/ui/Dialog'
import { IconButton } from '@/ui/IconButton'
import { Input } from '@/ui/Input'
import { useMayWriteInSpace } from '@/workspace/workspaces'
import { type TaskProjects, useNewProject } from './useTaskProjects'
import '../texts'

interface ProjectChipProps {
  selectedProjectId: string | null
  projects: readonly TaskProject[]
  onPress(): void
}

export function ProjectChip({ selectedProjectId, projects, onPress }: ProjectChipProps) {
  const { t } = useTranslation()
  // Undefined if nothing is selected, but also if the id isn't in the list, for example before the
  // projects have loaded. The chip then falls back to its neutral look and the general label.
  const selected = projects.find(({ id }) => id === selectedProjectId)
  return (
    <button
      type="button"
      onClick={onPress}
      className={clsx(
        'flex h-8 max-w-40 shrink-0 items-center gap-1.5 rounded-full border px-3 text-sm',
        selected ? 'border-transparent bg-active text-accent-strong' : 'border-line text-secondary',
      )}
    >
      <Folder style={{ color: selected?.color }} className="size-3.5 shrink-0" />
      <span className="truncate">{selected?.name ?? t('tasks.projects')}</span>
    </button>
  )
}

interface ProjectPickerSheetProps extends Pick<TaskProjects, 'projects' | 'selectedProjectId' | 'createProject'> {
  onSelect(id: string | null): void
  onClose(): void
}

export function ProjectPickerSheet({
  projects,
  selectedProjectId,
  createProject,
  onSelect,
  onClose,
}: ProjectPickerSheetProps) {
  const { t } = useTranslation()
  const [name, setName] = useState('')
  const mayWrite = useMayWriteInSpace()
  const { isBusy, create } = useNewProject({ createProject })
  // A null id stands for all tasks.
  const choose = (id: string | null) => {
    onSelect(id)
    onClose()
  }

  /** Creates a project. After a failure the name stays in the field. */
  const add = async () => {
    // False after a blank name, a failure or a second call while one is running. The dialog then
    // stays open.
    if (await create(name)) onClose()
  }

  // The row for all tasks is highlighted only for null, so an id that is not in the list
  // highlights no row.
  const rowClass = (isSelected: boolean) =>
    clsx('ui-row h-10 w-full gap-3 px-2', isSelected && 'bg-active text-accent-strong')
  // The name field becomes read-only during a request instead of disabled, because a disabled
  // field can't keep the focus. Enter is ignored while isComposing reports true, so that
  // confirming an input method's suggestion doesn't create a project.
  return (
    <Dialog open onOpenChange={onClose} size="sm" title={t('tasks.projects')}>
      <button type="button" onClick={() => choose(null)} className={rowClass(selectedProjectId === null)}>
        <Layers className="size-4 text-faint" />
        {t('tasks.allTasks')}
      </button>
      {projects.map((project) => (
        <button
          key={project.id}
          type="button"
          onClick={() => choose(project.id)}
          className={rowClass(project.id === selectedProjectId)}
        >
          <Folder style={{ color: project.color }} className="size-4 shrink-0" />
          <span className="min-w-0 flex-1 truncate text-left">{project.name}</span>
          <span className="text-sm text-tertiary tabular-nums">
            {project.completedCount ?? 0}/{project.taskCount ?? 0}
          </span>
        </button>
      ))}
      {mayWrite && (
        <div className="mt-2 flex items-center gap-2">
          <Input
            value={name}
            readOnly={isBusy}
            placeholder={t('tasks.newProject')}
            aria-label={t('tasks.newProject')}
            onChange={(event) => setName(event.target.value)}
            onKeyDown={(event) => event.key === 'Enter' && !isComposing(event.nativeEvent) && void add()}
          />
          <IconButton label={t('tasks.newProject')} size="md" disabled={isBusy} onClick={add}>
            <Plus />
          </IconButton>
        </div>
      )}
    </Dialog>
  )
}
