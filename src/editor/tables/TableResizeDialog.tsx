/*
 * Asks for the new number of rows and columns of a table. The fields keep exactly what was typed,
 * clampTableCount turns it into an allowed number when a field loses the focus and again on
 * submit, and the result goes to onConfirm. The table itself is not touched here.
 */
import { useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { clamp } from '@/lib/clamp'
import { Dialog } from '@/ui/Dialog'
import { DialogActions } from '@/ui/DialogActions'
import type { TableSize } from './tableSize'
import '../texts'

const maxSize: TableSize = { rows: 50, cols: 20 }

/** Limits rows or columns to `maximum`, or to the current number if the table is already larger. */
export function clampTableCount(text: string, maximum: number, initial: number): number {
  // Empty text, zero and anything that isn't a number become 1, and "2.7" becomes 2. With a
  // maximum of 50, "80" gives 50 for a table of 10 rows but 60 for one that already has 60.
  return clamp(Math.trunc(Number(text)) || 1, 1, Math.max(maximum, initial))
}

interface TableResizeDialogProps {
  initialRows: number
  initialCols: number
  onCancel(): void
  onConfirm(rows: number, cols: number): void
}

/** Mount only while the dialog is open. */
export function TableResizeDialog({ initialRows, initialCols, onCancel, onConfirm }: TableResizeDialogProps) {
  const { t } = useTranslation()
  const initialSize: TableSize = { rows: initialRows, cols: initialCols }
  // Text instead of numbers, so that a field can be empty for a moment while the user types a new
  // value.
  const [texts, setTexts] = useState({ rows: String(initialRows), cols: String(initialCols) })
  const first = useRef<HTMLInputElement>(null)
  const read = (name: keyof TableSize) => clampTableCount(texts[name], maxSize[name], initialSize[name])
  // The confirm button lies in the footer, outside the form, and submits it through the id
  // `table-size`. Both places must use the same id.
  return (
    <Dialog
      open
      onOpenChange={onCancel}
      title={t('tiptap.resizeTableTitle')}
      size="sm"
      initialFocus={first}
      footer={
        <DialogActions onCancel={onCancel} type="submit" form="table-size">
          {t('common.confirm')}
        </DialogActions>
      }
    >
      <form
        id="table-size"
        noValidate
        onSubmit={(event) => {
          // Otherwise the browser would submit the form itself and load a new page.
          event.preventDefault()
          // Enter submits while the field still has the focus, before onBlur has corrected it, so
          // the texts are limited here as well.
          onConfirm(read('rows'), read('cols'))
        }}
        className="grid grid-cols-2 gap-3"
      >
        {(['rows', 'cols'] as const).map((name) => (
          <label key={name} className="ui-caption flex flex-col gap-1.5">
            {t(`tiptap.${name}`)}
            <input
              ref={name === 'rows' ? first : undefined}
              type="number"
              inputMode="numeric"
              min={1}
              max={Math.max(maxSize[name], initialSize[name])}
              value={texts[name]}
              onChange={({ currentTarget: { value } }) => setTexts((before) => ({ ...before, [name]: value }))}
              onBlur={() => setTexts((before) => ({ ...before, [name]: String(read(name)) }))}
              className="ui-field font-normal tabular-nums"
            />
          </label>
        ))}
        <button type="submit" hidden />
      </form>
    </Dialog>
  )
}
