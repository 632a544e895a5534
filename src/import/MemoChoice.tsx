/*
 * Shows a list of notes with a button for all or none, and below it the choice of the target
 * notebook. Neither the selection nor the notebook is kept here: both come in as props and changes
 * go out through `onSelect` and `onNotebookChange`, so a change shows only once the parent passes
 * the new value back.
 */
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '@/ui/Button'
import { ImportRows } from './importPanelParts'
import { NotebookChoice } from './NotebookChoice'
import './texts'

export interface Memo {
  /**
   * Must be unique among the memos, because the selection knows them only by this key.
   */
  key: string
  title: string
  folder: string
  date: string
}

interface MemoChoiceProps {
  memos: readonly Memo[]
  /**
   * Should hold only keys of `memos`, as its size is compared with their number.
   */
  selected: ReadonlySet<string>
  onSelect(keys: ReadonlySet<string>): void
  notebookId: string
  onNotebookChange(id: string): void
  /** Label of the option that creates a new notebook. */
  newLabel: string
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
  onNotebookChange,
  newLabel,
  disabled,
  actions,
}: MemoChoiceProps) {
  const { t } = useTranslation()
  // Without the first check an empty list would count as fully selected.
  const areAllSelected = memos.length > 0 && selected.size === memos.length
  const toggle = (key: string) => {
    // A copy, because the set belongs to the parent, and React needs a new object to notice the
    // change.
    const next = new Set(selected)
    // `delete` returns false for a key that wasn't in the set; only then is it added.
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
          onClick={() => onSelect(new Set(areAllSelected ? [] : memos.map(({ key }) => key)))}
        >
          {t(areAllSelected ? 'memoChoice.none' : 'memoChoice.all')}
        </Button>
        <span className="min-w-0 flex-1 text-sm text-tertiary tabular-nums">
          {t('memoChoice.chosen')} {selected.size} / {memos.length}
        </span>
        {actions}
      </div>
      <ImportRows
        label={t('memoChoice.notes')}
        emptyText=""
        disabled={disabled}
        onToggle={({ key }) => toggle(key)}
        items={memos}
        rowOf={({ key, title, folder, date }) => ({
          name: title,
          location: folder,
          detail: date,
          selected: selected.has(key),
        })}
      />
      <NotebookChoice value={notebookId} onChange={onNotebookChange} newLabel={newLabel} disabled={disabled} />
    </div>
  )
}
