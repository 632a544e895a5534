/*
 * Lets the user choose one notebook from a tree, either as a plain picker or to move notes. Both
 * forms hand their texts and notebooks to the same inner dialog, which builds the tree and holds
 * the selected id. Clicking a row only selects it; the id reaches the caller when the confirm
 * button is clicked. Confirming calls nothing but the caller's callback, so closing is up to
 * whoever controls `open`.
 */
import { type ReactNode, useEffect, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { Notebook } from '@/api/records'
import { Dialog } from '@/ui/Dialog'
import { DialogActions } from '@/ui/DialogActions'
import { buildNotebookTree } from '../notebookPaths'
import { NotebookPickerRow } from './NotebookPickerRow'
import '../texts'

interface NotebookDialogProps {
  open: boolean
  title: string
  description: ReactNode
  confirmText: string
  notebooks: readonly Notebook[]
  currentNotebookId?: string
  onPick(notebookId: string): void
  onClose(): void
}

interface NotebookPickerDialogProps extends Pick<NotebookDialogProps, 'open' | 'notebooks' | 'onPick' | 'onClose'> {}

export function NotebookPickerDialog(props: NotebookPickerDialogProps) {
  const { t } = useTranslation()
  return (
    <NotebookDialog
      {...props}
      title={t('common.selectNotebook')}
      description={t('common.selectNotebookHint')}
      confirmText={t('common.confirm')}
    />
  )
}

function NotebookDialog({ open, onPick, onClose, ...currentProps }: NotebookDialogProps) {
  const { t } = useTranslation()
  /** The last props while open, so that the dialog keeps its content while it fades out. */
  const lastOpenProps = useRef(currentProps)
  // Assigned during rendering and not in an effect, so that the render in which `open` turns false
  // already reads the previous title and notebooks.
  if (open) lastOpenProps.current = currentProps
  const props = lastOpenProps.current
  const [selectedId, setSelectedId] = useState<string | null>(null)
  const tree = useMemo(() => buildNotebookTree(props.notebooks), [props.notebooks])
  const list = useRef<HTMLUListElement>(null)
  // When the component stays mounted between two openings, the last selection would still be
  // there. It is cleared on opening and not on closing, so the row stays marked while the dialog
  // fades out.
  useEffect(() => {
    if (open) setSelectedId(null)
  }, [open])
  return (
    <Dialog
      open={open}
      onOpenChange={onClose}
      size="sm"
      // On the close button, a space typed for the title of the new note would close the dialog.
      initialFocus={{
        // A getter, because the list does not exist yet when this object is created. Disabled rows
        // are skipped: if the first notebook is the current one, the next row gets the focus. The
        // result is `null` when no row can be chosen.
        get current() {
          return list.current?.querySelector<HTMLElement>('button:enabled') ?? null
        },
      }}
      title={props.title}
      description={props.description}
      footer={
        <DialogActions onCancel={onClose} disabled={!selectedId} onClick={() => selectedId && onPick(selectedId)}>
          {props.confirmText}
        </DialogActions>
      }
    >
      {tree.length === 0 && <p className="py-6 text-center text-tertiary">{t('noteList.noNotebooks')}</p>}
      <ul ref={list} className="-mx-2">
        {tree.map((notebook) => (
          <NotebookPickerRow
            key={notebook.id}
            notebook={notebook}
            depth={0}
            selectedId={selectedId}
            currentNotebookId={props.currentNotebookId}
            onSelect={setSelectedId}
          />
        ))}
      </ul>
    </Dialog>
  )
}

interface MoveNotesDialogProps {
  open: boolean
  noteTitle: string
  count?: number
  currentNotebookId: string
  notebooks: readonly Notebook[]
  /** Only notebooks of this workspace are offered; `null` is the personal one. Without it, all are offered. */
  sourceWorkspaceId?: string | null
  onMove(notebookId: string): void
  onClose(): void
}

export function MoveNotesDialog({
  noteTitle,
  count = 1,
  notebooks,
  sourceWorkspaceId,
  onMove,
  ...rest
}: MoveNotesDialogProps) {
  const { t } = useTranslation()
  const offered = useMemo(() => {
    if (sourceWorkspaceId === undefined) return notebooks
    // Missing, empty and `null` workspace ids count as equal, so a notebook without a workspace
    // matches a source of `null`.
    return notebooks.filter(({ workspaceId }) => (workspaceId || null) === (sourceWorkspaceId || null))
  }, [notebooks, sourceWorkspaceId])

  // A single note is described by its own title, or by a substitute if that is empty. With a count
  // of 3, the title and the description both receive the number instead.
  const isBulk = count > 1
  return (
    <NotebookDialog
      {...rest}
      notebooks={offered}
      title={isBulk ? t('noteList.moveNotesTitle', { count }) : t('noteList.moveNote')}
      description={isBulk ? t('noteList.selectedCount', { count }) : noteTitle || t('common.untitledNote')}
      confirmText={t('noteList.moveButton')}
      onPick={onMove}
    />
  )
}
