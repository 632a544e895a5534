import { PanelLeftOpen } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { isListOnlyViewMode, useAppActions, useAppValue } from '@/shell/store'
import { IconButton } from '@/ui/IconButton'

/** Brings back the note list after it was folded away. */
export function ExpandListButton({ className }: { className?: string }) {
  const { t } = useTranslation()
  const { toggleNoteListCollapsed } = useAppActions()
  const isFolded = useAppValue(
    (state) => state.noteListCollapsed && !state.editorFullscreen && !isListOnlyViewMode(state.viewMode),
  )
  if (!isFolded) return null
  return (
    <IconButton label={t('common.expandList')} className={className} onClick={toggleNoteListCollapsed}>
      <PanelLeftOpen />
    </IconButton>
  )
}
