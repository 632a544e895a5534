import { Upload } from 'lucide-react'
import { type DragEvent, type ReactNode, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useAppValue } from '@/shell/store'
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
  const name = useAppValue((state) => findDefaultNotebook(state)?.name)
  /** Number of nested elements under the pointer: each one sends its own dragenter and dragleave. */
  const depth = useRef(0)
  const [isOver, setOver] = useState(false)
  const updateDrag = (event: DragEvent, change: (depth: number) => number) => {
    if (disabled || !hasFiles(event)) return
    event.preventDefault()
    event.dataTransfer.dropEffect = 'copy'
    depth.current = change(depth.current)
    setOver(depth.current > 0)
  }

  /** Takes an array, because the browser empties `dataTransfer.files` when the event ends. */
  const importFiles = async (files: readonly File[]) => {
    await (await loadImports())?.importDroppedFiles(context, files)
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: without a mouse, the menu of new notes imports files
    <div
      onDragEnter={(event) => updateDrag(event, (last) => last + 1)}
      onDragOver={(event) => updateDrag(event, (last) => Math.max(1, last))}
      onDragLeave={(event) => updateDrag(event, (last) => Math.max(0, last - 1))}
      onDrop={(event) => {
        updateDrag(event, () => 0)
        if (!disabled && hasFiles(event)) void importFiles([...event.dataTransfer.files])
      }}
      className="relative flex min-h-0 flex-1 flex-col"
    >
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

const hasFiles = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes('Files')
