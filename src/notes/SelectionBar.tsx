/*
 * Toolbar for a selection of notes: it shows their number and passes each button press on to the
 * parent, which owns the selection.
 */
import { FolderInput, Trash2, X } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { IconButton } from '@/ui/IconButton'

interface SelectionBarProps {
  /**
   * Used for the visible text and the toolbar's accessible name. The bar doesn't hide itself at 0,
   * so the parent decides when to render it.
   */
  count: number
  /**
   * Further buttons, placed between moving and trashing.
   */
  tools: ReactNode
  /** Omitted when the selected notes can't be moved. */
  onMove?(): void
  /**
   * Without this callback there is no trash button.
   */
  onTrash?(): void
  onClear(): void
}

export function SelectionBar({ count, tools, onMove, onTrash, onClear }: SelectionBarProps) {
  const { t } = useTranslation()
  return (
    <div
      role="toolbar"
      aria-label={t('noteList.selectedCount', { count })}
      className="relative -top-0.5 mx-2 flex h-full items-center gap-0.5 rounded-button bg-accent-muted pr-1 pl-2 pointer-coarse:[&_button]:h-full!"
    >
      <span className="min-w-0 flex-1 truncate font-medium text-accent-strong text-sm">
        {t('noteList.selectedCount', { count })}
      </span>
      {onMove && (
        <IconButton label={t('noteList.moveSelected')} onClick={onMove}>
          <FolderInput />
        </IconButton>
      )}
      {tools}
      {onTrash && (
        <IconButton label={t('noteList.trashSelected')} danger onClick={onTrash}>
          <Trash2 />
        </IconButton>
      )}
      <IconButton label={t('noteList.clearSelection')} onClick={onClear}>
        <X />
      </IconButton>
    </div>
  )
}
