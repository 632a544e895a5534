/*
 * Provides the placeholder for a workspace with notes turned off, and the check for that state.
 */
import { ToggleLeft } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { EmptyState } from '@/ui/EmptyState'
import { useWorkspaceFeatures } from './useWorkspaceFeatures'

export function NotesOff() {
  const { t } = useTranslation()
  return <EmptyState icon={<ToggleLeft />} title={t('workspaceSwitcher.notesOff')} className="flex-1" />
}

export function useAreNotesOff(): boolean {
  // Unknown features give false, so notes count as on until they are explicitly off.
  return useWorkspaceFeatures()?.notes === false
}
