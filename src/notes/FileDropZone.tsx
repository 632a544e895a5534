/*
 * Wraps its children in a drop target and shows a hint over them while files are dragged there.
 * Dropped files go to the import code, which is requested at the time of the drop.
 */
import { Upload } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { useAppValue } from '@/shell/store'
import { useFileDrop } from '@/ui/useFileDrop'
import { useNoteContext } from './commands'
import { importableExtensions } from './importableExtensions'
import { findDefaultNotebook } from './lockedNotebooks'
import { loadImports } from './useCreateNoteInNotebook'

interface FileDropZoneProps {
  /** The user can't create notes here, so dropped files are ignored. */
  disabled: boolean
  children: ReactNode
}

/** Imports files dropped on its children as notes. */
export function FileDropZone({ disabled, children }: FileDropZoneProps) {
  const { t } = useTranslation()
  const context = useNoteContext()
  // Serves only the hint. Without a default notebook, the hint uses a general word.
  const name = useAppValue((state) => findDefaultNotebook(state)?.name)
  // If `loadImports` yields nothing, the drop ends without an import.
  const { isOver, handlers } = useFileDrop(
    async (files) => (await loadImports())?.importDroppedFiles(context, files),
    disabled,
  )
  // The hint ignores the pointer, so it doesn't become the target of the drag events itself when
  // it appears under the cursor.
  return (
    <div {...handlers} className="relative flex min-h-0 flex-1 flex-col">
      {children}
      {isOver && (
        <div className="pointer-events-none absolute inset-2 z-10 flex flex-col items-center justify-center gap-1 rounded-card border-2 border-accent border-dashed bg-elevated-solid/90 p-4 text-center">
          <Upload className="mb-1 size-6 text-accent-strong" />
          <p className="font-medium">{t('noteList.dropToImportTitle')}</p>
          <p className="text-sm text-tertiary">
            {t('noteList.dropToImportHint', {
              name: name ?? t('noteList.notebook'),
              kinds: importableExtensions.join(' / '),
            })}
          </p>
        </div>
      )}
    </div>
  )
}
