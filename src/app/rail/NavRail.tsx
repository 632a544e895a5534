/*
 * Renders the navigation rail, with one component for both the desktop column and the phone
 * drawer. The view entries come from groupRailItems, fed with the workspace's features, and a
 * click writes the new view to the app store. Settings are opened with an event instead, and the
 * accounts sheet with local state. When the desktop sidebar is collapsed, the rail also takes on
 * an entry for all notes, the layout menu and, if there are other spaces, the workspace switcher.
 */
import clsx from 'clsx'
import { LogOut, NotebookText, PanelLeftClose, PanelLeftOpen, Settings, Tag, Tags, Users, X } from 'lucide-react'
import { Fragment, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { AccountSwitcherSheet } from '@/auth/AccountSwitcherSheet'
import { isAccountHistoryAvailable } from '@/auth/hasAccountHistory'
import { announce } from '@/lib/events'
import { isDesktopApp } from '@/platform/desktopBridge'
import { useRailMode } from '@/shell/railMode'
import { useAppActions, useAppValue, type ViewMode } from '@/shell/store'
import { lazyComponent } from '@/ui/lazyComponent'
import { useAreNotesOff } from '@/workspace/NotesOff'
import { useWorkspaceFeatures } from '@/workspace/useWorkspaceFeatures'
import { WorkspaceSwitcher } from '@/workspace/WorkspaceSwitcher'
import { useCurrentSpace } from '@/workspace/workspaces'
import { SpacesEntry } from '../layout/screens'
import { WorkspaceLayoutMenu } from '../layout/WorkspaceLayoutMenu'
import { RailButton } from './RailButton'
import { groupRailItems } from './railItems'
import { signOut } from './signOut'

/**
 * Loaded with a dynamic import, and rendered only in the desktop app.
 */
const SwitchToLocal = lazyComponent(async () => (await import('./SwitchToLocal')).SwitchToLocal, { isOptional: true })

/** The navigation rail: the leftmost column, on phones in the drawer. */
export function NavRail({ variant }: { variant: 'desktop' | 'mobile' }) {
  const { t } = useTranslation()
  const isMobile = variant === 'mobile'
  // False in the drawer even if the store says collapsed, so the drawer doesn't show the extra
  // entries. The hook comes first in the expression, so it runs in both variants.
  const isSidebarCollapsed = useAppValue(({ sidebarCollapsed }) => sidebarCollapsed) && !isMobile
  const [railMode] = useRailMode()
  const isLabelShown = railMode === 'label'
  const viewMode = useAppValue(({ viewMode }) => viewMode)
  const { setViewMode, setSelectedNotebook, setMobileSidebar } = useAppActions()
  // A divider goes before each group but the first, and the group of its first item is the React
  // key.
  const groups = groupRailItems(useWorkspaceFeatures())
  // Disables just the entries marked isNotesFeature, which then show the reason; the other views
  // can still be opened.
  const areNotesOff = useAreNotesOff()
  const { hasOtherSpaces } = useCurrentSpace()

  // Resets the notebook too, so one chosen earlier doesn't stay selected in the new view. In the
  // drawer, a choice also closes it.
  const open = (mode: ViewMode) => {
    setViewMode(mode)
    setSelectedNotebook(null)
    if (isMobile) setMobileSidebar(false)
  }
  // The two variants are split by width: md:hidden for the drawer, max-md:hidden for the column.
  // Only one of them is visible at a time, even if both are mounted.
  return (
    <nav
      aria-label={t('sidebar.navigation')}
      data-mobile-drawer-rail={isMobile ? railMode : undefined}
      className={clsx(
        'nav-rail vibrancy-sidebar flex shrink-0 flex-col items-center border-line border-r bg-sidebar pb-2',
        'overflow-y-auto overflow-x-hidden [scrollbar-width:none]',
        'pt-[calc(var(--safe-area-top)+4px)]',
        isLabelShown ? 'w-16' : 'w-12',
        isMobile ? 'md:hidden' : 'max-md:hidden',
      )}
    >
      {isMobile ? <MobileHead /> : <DesktopHead isSidebarCollapsed={isSidebarCollapsed} />}
      <Divider />
      <div className="flex min-h-24 w-full flex-1 flex-col items-center gap-0.5 overflow-y-auto overflow-x-hidden py-px [scrollbar-width:none]">
        {groups.map((items, index) => (
          <Fragment key={items[0]?.group}>
            {index > 0 && <Divider />}
            {items.map(({ mode, labelKey, icon, isNotesFeature }) => (
              <RailButton
                key={mode}
                icon={icon}
                name={t(labelKey)}
                isLabelShown={isLabelShown}
                isCurrent={mode === viewMode}
                disabledReason={isNotesFeature && areNotesOff ? t('workspaceSwitcher.notesOff') : undefined}
                onClick={() => open(mode)}
                className={clsx(mode === 'trash' && mode !== viewMode && '[&_svg]:opacity-70')}
              />
            ))}
          </Fragment>
        ))}
        <SpacesEntry isLabelShown={isLabelShown} closeDrawer={isMobile ? () => setMobileSidebar(false) : undefined} />
        {isSidebarCollapsed && (
          <>
            <Divider />
            <RailButton
              icon={NotebookText}
              name={t('sidebar.allNotes')}
              isLabelShown={isLabelShown}
              isCurrent={viewMode === 'all'}
              onClick={() => open('all')}
            />
          </>
        )}
      </div>
      <Divider />
      {isSidebarCollapsed && (
        <>
          <WorkspaceLayoutMenu isOnRail />
          {hasOtherSpaces && <WorkspaceSwitcher isOnRail />}
        </>
      )}
      <RailButton
        icon={Settings}
        name={t('sidebar.settings')}
        isLabelShown={isLabelShown}
        onClick={() => announce('sorna:open-settings')}
      />
      {isAccountHistoryAvailable() && <AccountsButton isLabelShown={isLabelShown} />}
      {isDesktopApp() && <SwitchToLocal isLabelShown={isLabelShown} />}
      {/* Signing out needs no confirmation. The gap prevents accidental clicks. */}
      <Divider isApart />
      <RailButton
        icon={LogOut}
        name={t('sidebar.logout')}
        isLabelShown={isLabelShown}
        onClick={signOut}
        className="hover:bg-danger-muted hover:text-danger"
      />
    </nav>
  )
}

/**
 * Keeps the sheet's open state to itself, so opening it doesn't render the whole rail again. The
 * full title serves as the accessible name, the short one as the text under the icon.
 */
function AccountsButton({ isLabelShown }: { isLabelShown: boolean }) {
  const { t } = useTranslation()
  const [isOpen, setOpen] = useState(false)
  return (
    <>
      <RailButton
        icon={Users}
        name={t('auth.loginHistory.title')}
        label={t('auth.loginHistory.shortTitle')}
        isLabelShown={isLabelShown}
        onClick={() => setOpen(true)}
      />
      <AccountSwitcherSheet open={isOpen} onClose={() => setOpen(false)} />
    </>
  )
}

/**
 * Icon and name tell what a click will do, not the present state: a collapsed sidebar gets the
 * text for expanding. No isLabelShown is passed, so this stays a bare icon in label mode too.
 */
function DesktopHead({ isSidebarCollapsed }: { isSidebarCollapsed: boolean }) {
  const { t } = useTranslation()
  const { toggleSidebar } = useAppActions()
  return (
    <RailButton
      icon={isSidebarCollapsed ? PanelLeftOpen : PanelLeftClose}
      name={t(isSidebarCollapsed ? 'common.expand' : 'common.collapse')}
      onClick={toggleSidebar}
    />
  )
}

function MobileHead() {
  const { t } = useTranslation()
  const [railMode, setRailMode] = useRailMode()
  const { setMobileSidebar } = useAppActions()
  // The mode that a click switches to. In label mode it is icon, so the button shows Tag and the
  // text for switching to icons.
  const next = railMode === 'label' ? 'icon' : 'label'
  return (
    <>
      <RailButton icon={X} name={t('common.close')} data-mobile-drawer-close onClick={() => setMobileSidebar(false)} />
      <RailButton
        icon={next === 'icon' ? Tag : Tags}
        name={t(`sidebar.railMode.switchTo.${next}`)}
        onClick={() => setRailMode(next)}
      />
    </>
  )
}

/**
 * With isApart the margin is my-4 instead of my-1.5, so 16px instead of 6px above and below at
 * Tailwind's default scale.
 */
function Divider({ isApart: hasWideGap = false }) {
  return <hr className={clsx('w-6 shrink-0 border-line', hasWideGap ? 'my-4' : 'my-1.5')} />
}
