import { PanelLeftOpen } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { useAppActions, useAppValue } from '@/shell/store'
import { isNoteListFolded, useLayoutFallback } from '@/shell/useLayoutFallback'
import { IconButton } from '@/ui/IconButton'

/** Shows the collapsed note list again. Not rendered if the window is too narrow for the list. */
export function ExpandListButton({ className }: { className?: string }) {
  const { t } = useTranslation()
  const { toggleNoteListCollapsed } = useAppActions()
  const fallback = useLayoutFallback()
  const isHidden = useAppValue(({ viewMode, noteListCollapsed }) =>
    isNoteListFolded({ viewMode, noteListCollapsed, fallback }),
  )
  if (!isHidden || fallback) return null
  return (
    <IconButton label={t('common.expandList')} onClick={toggleNoteListCollapsed} className={className}>
      <PanelLeftOpen />
    </IconButton>
  )
}
