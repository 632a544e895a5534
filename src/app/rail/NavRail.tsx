import clsx from 'clsx'
import { LogOut, PanelLeftClose, PanelLeftOpen, Settings, Tag, Tags, Users, X } from 'lucide-react'
import { Fragment, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { AccountSwitcherSheet } from '@/auth/AccountSwitcherSheet'
import { isAccountHistoryAvailable } from '@/auth/accountHistory'
import { announce } from '@/lib/events'
import { isDesktopApp } from '@/platform/desktopBridge'
import { useRailMode } from '@/shell/railMode'
import { useAppActions, useAppValue, type ViewMode } from '@/shell/store'
import { onFirstUse } from '@/ui/onFirstUse'
import { useWorkspaceFeatures } from '@/workspace/useWorkspaceFeatures'
import { isOnOffer, railPlaces } from '../layout/screens'
import { WorkspaceLayoutMenu } from '../layout/WorkspaceLayoutMenu'
import { RailButton } from './RailButton'
import { groupRailItems } from './railItems'
import { signOut } from './signOut'

const SwitchToLocal = onFirstUse(async () => (await import('./SwitchToLocal')).SwitchToLocal, { isExtra: true })

/** The narrow column at the far left, and beside the sidebar in the phone's drawer. */
export function NavRail({ variant = 'desktop' }: { variant?: 'desktop' | 'mobile' }) {
  const { t } = useTranslation()
  const isMobile = variant === 'mobile'
  const [railMode] = useRailMode()
  const showLabel = railMode === 'label'
  const viewMode = useAppValue((state) => state.viewMode)
  const { setViewMode, setSelectedNotebook, setMobileSidebar } = useAppActions()
  const groups = groupRailItems(useWorkspaceFeatures(), isOnOffer)
  const { Spaces } = railPlaces

  const open = (mode: ViewMode) => {
    setViewMode(mode)
    setSelectedNotebook(null)
    if (isMobile) setMobileSidebar(false)
  }

  return (
    <nav
      aria-label={t('sidebar.navigation')}
      data-mobile-drawer-rail={isMobile ? railMode : undefined}
      className={clsx(
        'nav-rail vibrancy-sidebar flex shrink-0 flex-col items-center border-line border-r bg-sidebar pb-2',
        'pt-[calc(var(--safe-area-top)+4px)]',
        showLabel ? 'w-16' : 'w-12',
        isMobile ? 'md:hidden' : 'max-md:hidden',
      )}
    >
      {isMobile ? <MobileHead /> : <DesktopHead />}
      <Divider />
      <div className="flex min-h-0 w-full flex-1 flex-col items-center gap-0.5 overflow-y-auto overflow-x-hidden py-px [scrollbar-width:none]">
        {groups.map((items, index) => (
          <Fragment key={items[0]?.group}>
            {index > 0 && <Divider />}
            {items.map(({ mode, labelKey, icon }) => (
              <RailButton
                key={mode}
                icon={icon}
                name={t(labelKey)}
                showLabel={showLabel}
                isCurrent={mode === viewMode}
                className={clsx(mode === 'trash' && mode !== viewMode && '[&_svg]:opacity-70')}
                onClick={() => open(mode)}
              />
            ))}
          </Fragment>
        ))}
        {Spaces && <Spaces showLabel={showLabel} closeDrawer={isMobile ? () => setMobileSidebar(false) : undefined} />}
      </div>
      <Divider />
      <RailButton
        icon={Settings}
        name={t('sidebar.settings')}
        showLabel={showLabel}
        onClick={() => announce('sorna:open-settings')}
      />
      {isAccountHistoryAvailable() && <Accounts showLabel={showLabel} />}
      {isDesktopApp() && <SwitchToLocal showLabel={showLabel} />}
      <RailButton
        icon={LogOut}
        name={t('sidebar.logout')}
        showLabel={showLabel}
        className="hover:bg-danger-muted hover:text-danger"
        onClick={signOut}
      />
    </nav>
  )
}

function Accounts({ showLabel }: { showLabel: boolean }) {
  const { t } = useTranslation()
  const [isOpen, setIsOpen] = useState(false)
  return (
    <>
      <RailButton
        icon={Users}
        name={t('auth.loginHistory.title')}
        label={t('auth.loginHistory.shortTitle')}
        showLabel={showLabel}
        onClick={() => setIsOpen(true)}
      />
      <AccountSwitcherSheet open={isOpen} onClose={() => setIsOpen(false)} />
    </>
  )
}

function DesktopHead() {
  const { t } = useTranslation()
  const isCollapsed = useAppValue((state) => state.sidebarCollapsed)
  const { toggleSidebar } = useAppActions()
  return (
    <>
      <RailButton
        icon={isCollapsed ? PanelLeftOpen : PanelLeftClose}
        name={t(isCollapsed ? 'common.expand' : 'common.collapse')}
        onClick={toggleSidebar}
      />
      {isCollapsed && <WorkspaceLayoutMenu isOnRail />}
    </>
  )
}

function MobileHead() {
  const { t } = useTranslation()
  const [railMode, setRailMode] = useRailMode()
  const { setMobileSidebar } = useAppActions()
  const next = railMode === 'label' ? 'icon' : 'label'
  return (
    <>
      <RailButton
        icon={X}
        name={t('common.close')}
        data-mobile-drawer-close=""
        onClick={() => setMobileSidebar(false)}
      />
      <RailButton
        icon={next === 'icon' ? Tag : Tags}
        name={t(`sidebar.railMode.switchTo.${next}`)}
        onClick={() => setRailMode(next)}
      />
    </>
  )
}

function Divider() {
  return <hr className="my-1.5 w-6 shrink-0 border-line" />
}
