/*
 * Shows a select for the notebook that receives the imported notes, with the creation of a new one
 * as first option. The existing notebooks come from the app's store, while the choice itself
 * belongs to the parent, which gets it through `onChange`.
 */
import { useTranslation } from 'react-i18next'
import { useAppValue } from '@/shell/store'
import { IconText } from '@/ui/IconText'
import { Select } from '@/ui/Select'
import './texts'

interface NotebookChoiceProps {
  /** '' creates a new notebook. */
  value: string
  /**
   * Also gets '' when the user picks the option for a new notebook, so callers must not treat that
   * as no choice.
   */
  onChange(notebookId: string): void
  /** Label of the option that creates a new notebook. */
  newLabel: string
  disabled?: boolean
}

export function NotebookChoice({ value, onChange, newLabel, disabled }: NotebookChoiceProps) {
  const { t } = useTranslation()
  const notebooks = useAppValue(({ notebooks }) => notebooks)
  return (
    <div className="flex flex-wrap items-center gap-x-3 gap-y-1">
      <span className="text-secondary">{t('importNotebook.label')}</span>
      <Select
        aria-label={t('importNotebook.label')}
        value={value}
        disabled={disabled}
        options={[
          { value: '', label: newLabel },
          ...notebooks.map(({ id, icon, name }) => ({
            value: id,
            label: <IconText text={icon ? `${icon} ${name}` : name} />,
          })),
        ]}
        onValueChange={onChange}
        className="max-w-80"
      />
    </div>
  )
}
