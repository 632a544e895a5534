/*
 * Decides from the rail item and the workspace's features whether a module's page or a notice is
 * visible. A page that was shown once stays mounted in a hidden `Activity`.
 */
import { ToggleLeft } from 'lucide-react'
import { Activity, type ComponentType, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import type { ViewMode } from '@/shell/store'
import { EmptyState } from '@/ui/EmptyState'
import { useWorkspaceFeatures } from '@/workspace/useWorkspaceFeatures'
import { RAIL_ITEMS } from '../rail/railItems'
import { MobileViewHeader } from './MobileViewHeader'

/** The page of a module. If the module is switched off meanwhile, a message covers the page, which keeps its input. */
export function ModulePage({ mode, Page }: { mode: ViewMode; Page: ComponentType }) {
  const { t } = useTranslation()
  const { feature, isNotesFeature } = RAIL_ITEMS.find((item) => item.mode === mode) ?? {}
  const features = useWorkspaceFeatures()
  const areNotesDisabled = features?.notes === false && isNotesFeature
  // Only an explicit false switches a page off. While the features are unknown, or if the mode has
  // no rail item, it counts as on.
  const isDisabled = areNotesDisabled || (feature !== undefined && features?.[feature] === false)
  const wasShown = useRef(false)
  // Stays true once set: a module that is off from the start isn't mounted until it is switched
  // on, and one switched off later is kept.
  wasShown.current ||= !isDisabled
  return (
    <>
      {isDisabled && (
        <>
          <MobileViewHeader />
          <EmptyState
            icon={<ToggleLeft />}
            title={t(areNotesDisabled ? 'workspaceSwitcher.notesOff' : 'workspaceSwitcher.moduleOff')}
            className="flex-1"
          />
        </>
      )}
      {wasShown.current && (
        <Activity mode={isDisabled ? 'hidden' : 'visible'}>
          <Page />
        </Activity>
      )}
    </>
  )
}
