/*
 * Shows settings that are applied as soon as a control changes, without a save button. Preferences
 * go through `setPref`, while the tree settings use their own hooks and setters. The menu bar row
 * and the web interface row load their state after mounting, from the desktop shell and the
 * server. When changed, these two show the new value at once, block the switch during the request,
 * then take over the reported value or return to the old one with an error toast.
 */
import { type ReactNode, useEffect, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import { useUserPreferences } from '@/auth/UserPreferencesProvider'
import { getDesktopAppInfo, hasDesktopFeatures, setDesktopHideMenuBar } from '@/platform/desktopBridge'
import { showConfirmDialog, toast } from '@/shell/feedback'
import {
  setDesktopTreeViewMode,
  setMobileTreeCompact,
  setMobileTreeViewMode,
  useDesktopTreeViewMode,
  useMobileTreeCompact,
  useMobileTreeViewMode,
} from '@/tree/treePrefs'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import { Spinner } from '@/ui/Spinner'
import { Switch } from '@/ui/Switch'
import { SettingsRow, SettingsSection } from './SettingsRow'
import '@/editor/texts'
import './texts'

/**
 * `useChecked` is a hook and must follow React's rules for hooks, so each entry is rendered by a
 * `TreeSwitchRow` of its own instead of being read in a loop.
 */
interface TreeSwitch {
  marker: string
  /**
   * A new label also needs a text under the same key plus `Desc`, because the row builds its hint
   * key that way.
   */
  label:
    | 'settings.mobileKnowledgeTreeMode'
    | 'settings.mobileKnowledgeTreeCompact'
    | 'settings.desktopKnowledgeTreeMode'
  useChecked(): boolean
  save(checked: boolean): void
}

/**
 * Sets the order of the choices. Each value also needs a text under `markdown.view.`.
 */
const markdownViews = ['source', 'preview', 'split'] as const

/**
 * Each entry holds a preference key, its label and its hint. The preference must be a boolean,
 * since it is passed straight to the switch.
 */
const preferenceSwitches = [
  ['noteTitleAsAppTitle', 'settings.prefNoteTitleAsAppTitle', 'settings.prefNoteTitleAsAppTitleHint'],
  ['outlineDefaultOpen', 'settings.prefOutlineDefaultOpen', 'settings.prefOutlineDefaultOpenHint'],
  ['lockOnOpen', 'settings.prefLockOnOpen', 'settings.prefLockOnOpenHint'],
  ['enableNoteTabs', 'settings.enableNoteTabs', 'settings.enableNoteTabsDesc'],
] as const

/** Tree settings that are stored on this device, not in the account. */
const treeSwitches: readonly TreeSwitch[] = [
  {
    marker: 'mobile-knowledge-tree',
    label: 'settings.mobileKnowledgeTreeMode',
    useChecked: () => useMobileTreeViewMode() === 'tree',
    save: (checked) => setMobileTreeViewMode(checked ? 'tree' : 'navigator'),
  },
  {
    marker: 'mobile-knowledge-tree-compact',
    label: 'settings.mobileKnowledgeTreeCompact',
    useChecked: useMobileTreeCompact,
    save: setMobileTreeCompact,
  },
  {
    marker: 'desktop-knowledge-tree',
    label: 'settings.desktopKnowledgeTreeMode',
    // On means 'quick' here and off means 'tree', whereas in the mobile entry above 'tree' is the
    // on state.
    useChecked: () => useDesktopTreeViewMode() === 'quick',
    save: (checked) => setDesktopTreeViewMode(checked ? 'quick' : 'tree'),
  },
]

/**
 * `WebInterfaceRow` is mounted just for admins, so for other users this panel doesn't request the
 * site settings.
 */
export function SwitchesPanel({ isAdmin }: { isAdmin: boolean }) {
  const { t } = useTranslation()
  const { prefs, setPref } = useUserPreferences()
  return (
    <SettingsSection title={t('settings.switchesTitle')} description={t('settings.switchesDesc')}>
      <SettingsRow label={t('settings.markdownDefaultViewMode')} hint={t('settings.markdownDefaultViewModeDesc')}>
        <SegmentedChoice
          label={t('settings.markdownDefaultViewMode')}
          value={prefs.markdownDefaultViewMode}
          options={markdownViews.map((value) => ({ value, label: t(`markdown.view.${value}`) }))}
          onChange={(value) => setPref('markdownDefaultViewMode', value)}
        />
      </SettingsRow>
      {preferenceSwitches.map(([key, label, hint]) => (
        <SwitchRow
          key={key}
          label={t(label)}
          hint={t(hint)}
          checked={prefs[key]}
          onChange={(checked) => setPref(key, checked)}
        />
      ))}
      {treeSwitches.map((treeSwitch) => (
        <TreeSwitchRow key={treeSwitch.marker} {...treeSwitch} />
      ))}
      {hasDesktopFeatures('setHideMenuBar') && <MenuBarRow />}
      {isAdmin && <WebInterfaceRow />}
    </SettingsSection>
  )
}

interface SwitchRowProps {
  label: string
  hint: ReactNode
  checked: boolean
  /** The current value hasn't loaded yet. */
  disabled?: boolean
  /**
   * A change is being saved: a spinner appears and the switch is blocked, so a second change can't
   * overtake the first.
   */
  busy?: boolean
  onChange(checked: boolean): void
  marker?: string
}

function SwitchRow({ label, hint, checked, disabled = false, busy = false, onChange, marker }: SwitchRowProps) {
  const id = useId()
  return (
    <SettingsRow label={label} hint={hint} controlId={id} marker={marker}>
      {busy && <Spinner className="size-4 text-tertiary" />}
      <Switch id={id} checked={checked} disabled={disabled || busy} onCheckedChange={onChange} />
    </SettingsRow>
  )
}

function TreeSwitchRow({ marker, label, useChecked, save }: TreeSwitch) {
  const { t } = useTranslation()
  return <SwitchRow label={t(label)} hint={t(`${label}Desc`)} checked={useChecked()} marker={marker} onChange={save} />
}

/** Hidden on macOS, where windows have no menu bar. */
function MenuBarRow() {
  const { t } = useTranslation()
  // Shown until the shell answers, and kept if the request fails or brings no info.
  const [isHidden, setHidden] = useState(true)
  const [platform, setPlatform] = useState<string>()
  const [isBusy, setBusy] = useState(false)
  useEffect(() => {
    let isCurrent = true
    getDesktopAppInfo().then(
      (info) => {
        if (!isCurrent || !info) return
        setHidden(!!info.hideMenuBar)
        setPlatform(info.platform)
      },
      () => {}, // the switch still works
    )
    return () => {
      isCurrent = false
    }
  }, [])

  // Has to come after the hooks, which must run in the same order on each render. Until the
  // platform is known, the row is visible.
  if (platform === 'darwin') return null

  const saveHidden = async (next: boolean) => {
    setHidden(next)
    setBusy(true)
    try {
      // A reported boolean wins over `ok`: if `next` is true and the reply is `ok: false,
      // hideMenuBar: false`, the switch goes back to off without an error. A refusal without a
      // value throws into the `catch` below, and `ok` without a value keeps `next`.
      const { ok, hideMenuBar } = await setDesktopHideMenuBar(next)
      if (typeof hideMenuBar === 'boolean') setHidden(hideMenuBar)
      else if (!ok) throw new Error('refused')
    } catch (error) {
      console.error('[settings] menu bar not changed:', error)
      setHidden(!next)
      toast.error(t('settings.notChanged'))
    }
    setBusy(false)
  }
  return (
    <SwitchRow
      label={t('settings.hideMenuBar')}
      hint={t('settings.hideMenuBarHint')}
      checked={isHidden}
      busy={isBusy}
      onChange={saveHidden}
    />
  )
}

function WebInterfaceRow() {
  const { t } = useTranslation()
  // Null means not loaded, which keeps the switch disabled. A failed load leaves it null, so
  // nobody can change a state that isn't known.
  const [isDisabled, setDisabled] = useState<boolean | null>(null)
  const [isBusy, setBusy] = useState(false)
  useEffect(() => {
    let isCurrent = true
    api.getSiteSettings().then(
      (settings) => isCurrent && setDisabled(settings.web_ui_enabled === 'false'),
      () => isCurrent && toast.error(t('settings.webStateUnknown')),
    )
    // Ignores an answer that arrives after unmounting, or after a new `t` has started another
    // load.
    return () => {
      isCurrent = false
    }
  }, [t])

  // Asks before turning the web interface off, and a refusal returns before any state changes.
  // Turning it on again needs no confirmation.
  const saveDisabled = async (disable: boolean) => {
    if (disable && !(await confirmDisabling())) return
    setDisabled(disable)
    setBusy(true)
    try {
      // The switch is the inverse of the stored setting: turning it on sends `web_ui_enabled:
      // false`. The reply carries a string, so it is compared with 'false', and any other value
      // shows the switch as off.
      const { web_ui_enabled } = await api.updateSiteSettings({ web_ui_enabled: !disable }, 'one value')
      setDisabled(web_ui_enabled === 'false')
    } catch (error) {
      console.error('[settings] web pages not changed:', error)
      setDisabled(!disable)
      toast.error(t('settings.notChanged'))
    }
    setBusy(false)
  }

  const confirmDisabling = () =>
    showConfirmDialog({
      title: t('settings.disableWebAsk'),
      description: t('settings.disableWebWarning'),
      confirmText: t('settings.disableWebConfirm'),
      danger: true,
    })
  return (
    <SwitchRow
      label={t('settings.disableWeb')}
      hint={t('settings.disableWebHint')}
      checked={!!isDisabled}
      disabled={isDisabled === null}
      busy={isBusy}
      onChange={saveDisabled}
    />
  )
}
