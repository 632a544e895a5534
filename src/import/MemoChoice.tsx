import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '@/ui/Button'
import { NotebookChoice } from './NotebookChoice'
import { ImportRows } from './parts'
import './texts'

export interface Memo {
  key: string
  title: string
  folder: string
  date: string
}

interface MemoChoiceProps {
  memos: readonly Memo[]
  selected: ReadonlySet<string>
  onSelect(keys: ReadonlySet<string>): void
  notebookId: string
  onNotebook(id: string): void
  /** Label of the option that creates a new notebook. */
  automatic: string
  disabled: boolean
  /** Buttons at the end of the first line. */
  actions: ReactNode
}

/** Lets the user select notes and their target notebook. */
export function MemoChoice({
  memos,
  selected,
  onSelect,
  notebookId,
  onNotebook,
  automatic,
  disabled,
  actions,
}: MemoChoiceProps) {
  const { t } = useTranslation()
  const isAll = memos.length > 0 && selected.size === memos.length
  const toggle = (key: string) => {
    const next = new Set(selected)
    if (!next.delete(key)) next.add(key)
    onSelect(next)
  }
  return (
    <div className="flex flex-col gap-3">
      <div className="flex items-center gap-2">
        <Button
          size="sm"
          variant="outline"
          disabled={disabled}
          onClick={() => onSelect(new Set(isAll ? [] : memos.map(({ key }) => key)))}
        >
          {t(isAll ? 'memoChoice.none' : 'memoChoice.all')}
        </Button>
        <span className="min-w-0 flex-1 text-sm text-tertiary tabular-nums">
          {t('memoChoice.chosen')} {selected.size} / {memos.length}
        </span>
        {actions}
      </div>
      <ImportRows
        label={t('memoChoice.notes')}
        empty=""
        disabled={disabled}
        onToggle={({ key }) => toggle(key)}
        items={memos}
        rowOf={({ key, title, folder, date }) => ({
          name: title,
          place: folder,
          size: date,
          selected: selected.has(key),
        })}
      />
      <NotebookChoice value={notebookId} onChange={onNotebook} automatic={automatic} disabled={disabled} />
    </div>
  )
}
