/*
 * Builds the settings view from one table, `settingsTabs`. Each render filters the table by the
 * user's role and by what the device and server offer, and the result feeds both the tab list and
 * the panels, so the two can't disagree. Every panel sits in an error boundary of its own, which
 * leaves the header and the tab list outside of it. The view closes through its button or through
 * the event `sorna:close-settings`; both call `onClose`.
 */
import {
  Building2,
  CloudOff,
  Database,
  Download,
  FolderSync,
  Info,
  Keyboard,
  KeyRound,
  Palette,
  Settings,
  Shield,
  Sparkles,
  ToggleRight,
  Users,
  X,
} from 'lucide-react'
import { type ComponentType, type ReactNode, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { AiSettingsTab } from '@/ai/settings/AiSettingsTab'
import { DataManagerPanel } from '@/data/DataManagerPanel'
import type { TextKey } from '@/i18n'
import { APP_VERSION } from '@/lib/appVersion'
import { on } from '@/lib/events'
import { getDesktopFolderSync } from '@/platform/desktopBridge'
import { detectShortcutSurface, type ShortcutSurface } from '@/shell/shortcuts'
import { useSiteConfig } from '@/shell/site'
import { IconButton } from '@/ui/IconButton'
import { TabPanel, Tabs } from '@/ui/Tabs'
import { AppearancePanel } from './AppearancePanel'
import { AboutPanel } from './about/AboutPanel'
import { UserManagementTab } from './admin/UserManagementTab'
import { WorkspaceManagementTab } from './admin/WorkspaceManagementTab'
import { DownloadClientsPanel } from './downloads/DownloadClientsPanel'
import { FolderSyncSettings } from './folderSync/FolderSyncSettings'
import { OfflineSyncSettingsPanel } from './offlineSync/OfflineSyncSettingsPanel'
import { SettingsPanelErrorBoundary } from './SettingsPanelErrorBoundary'
import { SwitchesPanel } from './SwitchesPanel'
import { SecuritySettingsPage } from './security/SecuritySettingsPage'
import { ShortcutSettingsPanel } from './shortcuts/ShortcutSettingsPanel'
import { AccessTokensPage } from './tokens/AccessTokensPage'
import { useCurrentUser } from './useCurrentUser'
import { useLatestRelease } from './useLatestRelease'
import './texts'

/**
 * A new id also needs an entry in `settingsTabs`. The compiler doesn't check this, and choosing an
 * id without an entry would show "appearance".
 */
export type SettingsTabId =
  | 'appearance'
  | 'switches'
  | 'shortcuts'
  | 'ai'
  | 'security'
  | 'tokens'
  | 'users'
  | 'workspaces'
  | 'data'
  | 'offlineSync'
  | 'folderSync'
  | 'download'
  | 'about'

/**
 * Gathered anew on each render and passed to `isAvailable`, so the table itself can stay constant
 * outside the component.
 */
interface TabConditions {
  surface: ShortcutSurface
  /** The desktop shell supports folder sync. */
  hasFolderSync: boolean
  /** The server knows where releases are published. */
  hasReleases: boolean
}

interface SettingsTab {
  id: SettingsTabId
  labelKey: TextKey
  icon: ReactNode
  /**
   * All panels get the same two props, whether they use them or not. `currentUserId` is '' as long
   * as there is no user.
   */
  Panel: ComponentType<{ isAdmin: boolean; currentUserId: string }>
  /**
   * Hides the tab from everyone else, and from administrators too until their user has loaded.
   */
  isForAdmins?: true
  /** Default: always shown. */
  isAvailable?(conditions: TabConditions): boolean
}

/** In display order. */
const settingsTabs: readonly SettingsTab[] = [
  { id: 'appearance', labelKey: 'settings.appearance', icon: <Palette />, Panel: AppearancePanel },
  { id: 'switches', labelKey: 'settings.switches', icon: <ToggleRight />, Panel: SwitchesPanel },
  {
    id: 'shortcuts',
    labelKey: 'settings.shortcutsTab',
    icon: <Keyboard />,
    Panel: ShortcutSettingsPanel,
    // The tab stays in the table on Android, but gets neither a button nor a panel there.
    isAvailable: ({ surface }) => surface !== 'android',
  },
  { id: 'ai', labelKey: 'settings.ai', icon: <Sparkles />, Panel: AiSettingsTab },
  { id: 'security', labelKey: 'settings.security', icon: <Shield />, Panel: SecuritySettingsPage },
  { id: 'tokens', labelKey: 'settings.tokens', icon: <KeyRound />, Panel: AccessTokensPage },
  { id: 'users', labelKey: 'settings.users', icon: <Users />, Panel: UserManagementTab, isForAdmins: true },
  {
    id: 'workspaces',
    labelKey: 'settings.workspaces',
    icon: <Building2 />,
    Panel: WorkspaceManagementTab,
    isForAdmins: true,
  },
  { id: 'data', labelKey: 'settings.dataManagement', icon: <Database />, Panel: DataManagerPanel },
  {
    id: 'offlineSync',
    labelKey: 'settings.offlineSyncTab',
    icon: <CloudOff />,
    Panel: OfflineSyncSettingsPanel,
  },
  {
    id: 'folderSync',
    labelKey: 'folderSync.title',
    icon: <FolderSync />,
    Panel: FolderSyncSettings,
    isAvailable: ({ hasFolderSync }) => hasFolderSync,
  },
  {
    id: 'download',
    labelKey: 'settings.download',
    icon: <Download />,
    Panel: DownloadClientsPanel,
    isAvailable: ({ hasReleases }) => hasReleases,
  },
  { id: 'about', labelKey: 'about.title', icon: <Info />, Panel: AboutPanel },
]

export function SettingsContent({ onClose, defaultTab }: { onClose(): void; defaultTab: SettingsTabId }) {
  const { t } = useTranslation()
  const { siteConfig } = useSiteConfig()
  // Only the first `defaultTab` counts; a later change of the prop doesn't switch tabs. The state
  // may name a tab that isn't available, and is not corrected then. For example, with "users" an
  // administrator sees "appearance" until the user has loaded, and then "users" without another
  // click.
  const [tab, setTab] = useState(defaultTab)
  const user = useCurrentUser()
  // false without a user, so the admin tabs join the list later instead of vanishing from it.
  const isAdmin = user?.role === 'admin'
  // `useLatestRelease` is a hook, so this object must be built on every render, before any early
  // return.
  const conditions = {
    surface: detectShortcutSurface(),
    hasFolderSync: getDesktopFolderSync() !== null,
    hasReleases: useLatestRelease().hasReleases,
  }
  // A tab without `isAvailable` yields undefined, which counts as true. Of the 13 tabs, a user who
  // isn't an administrator sees 8 on Android without folder sync and releases: "shortcuts",
  // "users", "workspaces", "folderSync" and "download" drop out.
  const availableTabs = settingsTabs.filter(
    ({ isForAdmins, isAvailable }) => (isAdmin || !isForAdmins) && (isAvailable?.(conditions) ?? true),
  )

  // What `on` returns becomes the cleanup of the effect. If the caller passes a new `onClose` on
  // each render, the effect subscribes again each time; a stable function avoids this.
  useEffect(() => on('sorna:close-settings', onClose), [onClose])
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <header className="flex h-12 shrink-0 items-center gap-2 border-line border-b pr-3 pl-4 text-md">
        <Settings className="size-4 text-tertiary" />
        <span className="font-semibold">{t('settings.title')}</span>
        <span className="ml-auto truncate text-quaternary text-xs">
          {siteConfig.title} v{APP_VERSION}
        </span>
        <IconButton label={t('common.close')} title="" onClick={onClose}>
          <X />
        </IconButton>
      </header>
      <Tabs<SettingsTabId>
        value={availableTabs.some(({ id }) => id === tab) ? tab : 'appearance'}
        onValueChange={setTab}
        orientation="vertical"
        label={t('settings.title')}
        tabs={availableTabs.map(({ id, labelKey, icon }) => ({ value: id, label: t(labelKey), icon }))}
        className="flex-1"
      >
        {availableTabs.map(({ id, Panel }) => (
          <TabPanel key={id} value={id} className="overflow-y-auto overscroll-contain px-5 py-5 md:px-7">
            <SettingsPanelErrorBoundary>
              <Panel isAdmin={isAdmin} currentUserId={user?.id ?? ''} />
            </SettingsPanelErrorBoundary>
          </TabPanel>
        ))}
      </Tabs>
    </div>
  )
}
