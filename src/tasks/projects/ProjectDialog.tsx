/*
 * Lets the user rename a project and pick its colour. The dialog edits its own copy of both fields
 * and hands them to `onSave` together with the values it started from. It doesn't close itself
 * after saving: the parent decides that from the result. `ColorSwatches` holds no state, so it can
 * also serve other forms that keep the chosen colour.
 */
import clsx from 'clsx'
import { Check } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TaskProject } from '@/api/routes/tasks'
import { isComposing } from '@/lib/isComposing'
import { Dialog } from '@/ui/Dialog'
import { DialogActions } from '@/ui/DialogActions'
import { Input } from '@/ui/Input'
import { contrastingTextClass } from '../labels/contrastingTextClass'
import { projectColors } from './useTaskProjects'
import '../texts'

type ProjectFields = Pick<TaskProject, 'name' | 'color'>

/**
 * `original` lets the receiver tell what the user changed from what was there when the dialog
 * opened.
 */
interface ProjectDialogProps {
  project: TaskProject
  onClose(): void
  onSave(fields: ProjectFields, original: ProjectFields): Promise<void>
}

export function ProjectDialog({ project, onClose, onSave }: ProjectDialogProps) {
  const { t } = useTranslation()
  // State without a setter keeps the values of the first render, even if `project` is updated
  // while the dialog is open. To edit another project, the dialog must be mounted anew, for
  // example through a different `key`. A project without a colour starts with the first of the
  // palette, in `original` as well.
  const [original] = useState<ProjectFields>({ name: project.name, color: project.color || projectColors[0] })
  const [name, setName] = useState(original.name)
  const [color, setColor] = useState(original.color)
  // Checks the name itself because Enter in the field gets here without passing the disabled
  // button. Surrounding spaces are removed, so a name of spaces counts as empty and isn't saved.
  const save = () => name.trim() && onSave({ name: name.trim(), color }, original)
  return (
    <Dialog
      open
      onOpenChange={onClose}
      size="sm"
      title={t('tasks.projectName')}
      footer={
        <DialogActions onCancel={onClose} disabled={!name.trim()} onClick={save}>
          {t('tasks.save')}
        </DialogActions>
      }
    >
      <Input
        value={name}
        aria-label={t('tasks.projectName')}
        onChange={(event) => setName(event.target.value)}
        onKeyDown={(event) => void (event.key === 'Enter' && !isComposing(event.nativeEvent) && save())}
      />
      <p className="ui-caption mt-4 mb-2">{t('tasks.projectColor')}</p>
      <ColorSwatches label={t('tasks.projectColor')} value={color} onChange={setColor} />
    </Dialog>
  )
}

interface ColorSwatchesProps {
  label: string
  value: string
  onChange(color: string): void
}

/**
 * Colours are compared as exact strings, so a value outside the palette, or in a different
 * notation, leaves all discs unchecked.
 */
export function ColorSwatches({ label, value, onChange }: ColorSwatchesProps) {
  return (
    <div role="radiogroup" aria-label={label} className="flex flex-wrap gap-2">
      {projectColors.map((color) => (
        // biome-ignore lint/a11y/useSemanticElements: a disc of colour
        <button
          key={color}
          type="button"
          role="radio"
          aria-checked={value === color}
          aria-label={color}
          // Keeps the focus in the name's field.
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => onChange(color)}
          style={{ backgroundColor: color }}
          className={clsx(
            'grid size-6 place-items-center rounded-full',
            value === color && 'outline-2 outline-accent outline-offset-2',
          )}
        >
          {value === color && <Check className={clsx('size-3.5 stroke-3', contrastingTextClass(color))} />}
        </button>
      ))}
    </div>
  )
}
