import { useInlineTexts } from '@/i18n/inlineTexts'
import { useAppValue } from '@/shell/store'
import { IconText } from '@/ui/IconText'
import { Select } from '@/ui/Select'

const texts = { label: ['导入到笔记本：', 'Import to notebook:'] } as const

interface NotebookChoiceProps {
  /** Empty: a notebook of the import's own. */
  value: string
  onChange(notebookId: string): void
  /** What the empty choice is called. */
  automatic: string
  disabled?: boolean
}

export function NotebookChoice({ value, onChange, automatic, disabled }: NotebookChoiceProps) {
  const { text } = useInlineTexts(texts)
  const notebooks = useAppValue((state) => state.notebooks)
  return (
    <div className="flex flex-wrap items-center gap-x-3 gap-y-1">
      <span className="text-secondary">{text('label')}</span>
      <Select
        aria-label={text('label')}
        value={value}
        disabled={disabled}
        onValueChange={onChange}
        options={[
          { value: '', label: automatic },
          ...notebooks.map(({ id, icon, name }) => ({
            value: id,
            label: <IconText text={icon ? `${icon} ${name}` : name} />,
          })),
        ]}
        className="max-w-80"
      />
    </div>
  )
}
