/*
 * Shows the projects of a space with their progress and lets users with write access add, edit and
 * delete them. The data and the requests belong to `store`; the list itself just remembers whether
 * the field for a new project is open and which project is being edited. Selection belongs to the
 * parent, which answers `isActive` and receives `onSelect`. The field and the dialog close after
 * success, so a failed request doesn't lose the input.
 */
import clsx from 'clsx'
import { Folder, MoreHorizontal, Pencil, Plus, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TaskProject } from '@/api/routes/tasks'
import { isComposing } from '@/lib/isComposing'
import { showConfirmDialog } from '@/shell/feedback'
import { IconButton } from '@/ui/IconButton'
import { Input } from '@/ui/Input'
import { useFieldLayer } from '@/ui/layers'
import { Menu, MenuItem } from '@/ui/Menu'
import { useReturnFocusFromField } from '@/ui/returnFocus'
import { useMayWriteInSpace } from '@/workspace/workspaces'
import { ProjectDialog } from './ProjectDialog'
import { type TaskProjects, useNewProject } from './useTaskProjects'
import '../texts'

interface ProjectListProps {
  store: TaskProjects
  /**
   * Called twice per row during rendering, so it should be quick and free of side effects.
   */
  isActive(project: TaskProject): boolean
  onSelect(id: string): void
}

export function ProjectList({ store, isActive, onSelect }: ProjectListProps) {
  const { t } = useTranslation()
  // Without write access the add button and the row menus are left out, while selecting a project
  // still works.
  const mayWrite = useMayWriteInSpace()
  const [isAdding, setAdding] = useState(false)
  // Holds the project as it was when the menu item was chosen, not a live entry of the store. Null
  // means that the dialog is closed. The project's id is also the dialog's `key`, so its fields
  // start afresh for a different project.
  const [editedProject, setEditedProject] = useState<TaskProject | null>(null)

  // Waits for the answer to the confirmation first; declining ends here without a request.
  const remove = async (project: TaskProject) => {
    const isConfirmed = await showConfirmDialog({
      title: t('tasks.deleteProject'),
      description: t('tasks.deleteProjectConfirm'),
      confirmText: t('common.delete'),
      danger: true,
    })
    if (isConfirmed) await store.deleteProject(project.id)
  }
  return (
    <section aria-label={t('tasks.projects')}>
      <div className="flex items-center pr-1 pl-2">
        <h3 className="ui-caption flex-1">{t('tasks.projects')}</h3>
        {mayWrite && (
          <IconButton label={t('tasks.newProject')} onClick={() => setAdding(true)}>
            <Plus />
          </IconButton>
        )}
      </div>
      {isAdding && <NewProjectField store={store} onClose={() => setAdding(false)} />}
      {store.projects.map((project) => (
        <div key={project.id} className="ui-host relative">
          <button
            type="button"
            aria-current={isActive(project) ? 'page' : undefined}
            onClick={() => onSelect(project.id)}
            className={clsx(
              'ui-row w-full gap-2.5 px-2 pointer-coarse:pr-10',
              isActive(project) && 'bg-active text-accent-strong',
            )}
          >
            <Folder style={{ color: project.color }} className="size-[15px] shrink-0" />
            <span className="min-w-0 flex-1 truncate text-left">{project.name}</span>
            <span className="text-sm text-tertiary tabular-nums with-tools:invisible">
              {project.completedCount ?? 0}/{project.taskCount ?? 0}
            </span>
          </button>
          {project.taskCount > 0 && (
            <span className="pointer-events-none absolute inset-x-2 bottom-0 ml-6 h-0.5 overflow-hidden rounded-full bg-line">
              <span style={{ width: `${project.progress ?? 0}%` }} className="block h-full bg-field" />
            </span>
          )}
          {mayWrite && (
            <Menu
              align="end"
              trigger={
                <IconButton label={t('common.more')} className="ui-tools absolute top-0.5 right-1 pointer-coarse:top-0">
                  <MoreHorizontal />
                </IconButton>
              }
            >
              <MenuItem icon={<Pencil />} onSelect={() => setEditedProject(project)}>
                {t('tasks.projectName')}
              </MenuItem>
              <MenuItem icon={<Trash2 />} danger onSelect={() => void remove(project)}>
                {t('tasks.deleteProject')}
              </MenuItem>
            </Menu>
          )}
        </div>
      ))}
      {editedProject && (
        <ProjectDialog
          key={editedProject.id}
          project={editedProject}
          onClose={() => setEditedProject(null)}
          onSave={async (fields, original) => {
            // A falsy result keeps the dialog open with what the user typed, so that they can try
            // again. Clearing the state unmounts the dialog.
            if (await store.updateProject(editedProject.id, fields, original)) setEditedProject(null)
          }}
        />
      )}
    </section>
  )
}

/**
 * The field is mounted just while adding, so each opening starts with an empty name, and closing
 * it discards what was typed.
 */
function NewProjectField({ store, onClose }: { store: TaskProjects; onClose(): void }) {
  const { t } = useTranslation()
  const [name, setName] = useState('')
  // While `isBusy` is set the field is read-only, which keeps the text as it was submitted until
  // the result is known.
  const { isBusy, create } = useNewProject(store)
  useReturnFocusFromField()
  return (
    <Input
      {...useFieldLayer(true, onClose)}
      autoFocus
      value={name}
      readOnly={isBusy}
      placeholder={t('tasks.projectName')}
      aria-label={t('tasks.projectName')}
      onChange={(event) => setName(event.target.value)}
      onKeyDown={async (event) => {
        // The order of the checks matters: `create` runs just for an Enter that doesn't belong to
        // an input method, where the key confirms a Chinese candidate, say. The name is passed on
        // as typed, without trimming. If `create` gives a falsy result, the field stays open with
        // its text.
        if (event.key === 'Enter' && !isComposing(event.nativeEvent) && (await create(name))) onClose()
      }}
      className="my-1"
    />
  )
}
