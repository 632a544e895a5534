/*
 * Shows a button with the number of open tabs, whose menu lists them in the order of the bar.
 * Choosing an entry closes the menu and opens that tab, whereas an entry's close button leaves the
 * menu state alone, so several tabs can be closed in a row. Only the open state is local; the tabs
 * and the active id come from the parent, and changes go through the shared actions.
 */
import { Check, List, Pin, X } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { NoteTab } from '@/shell/store'
import { IconButton } from '@/ui/IconButton'
import { Popover } from '@/ui/Popover'
import { ScrollArea } from '@/ui/ScrollArea'
import { TabIcon } from './TabIcon'
import type { NoteTabs } from './useNoteTabs'
import '../texts'

interface TabSwitcherProps {
  tabs: readonly NoteTab[]
  /**
   * Undefined if no note is active. It may also name a note that isn't among the tabs.
   */
  activeId: string | undefined
  actions: NoteTabs
}

/** A menu with all open tabs, for when the tab bar is too narrow. */
export function TabSwitcher({ tabs, activeId, actions }: TabSwitcherProps) {
  const { t } = useTranslation()
  const [isOpen, setOpen] = useState(false)
  const heading = t('editorTabs.openedTabCount', { count: tabs.length })
  // The entry that gets the focus when the menu opens. If the active note has no tab, the first
  // tab takes its place, and an empty list gives undefined.
  const first = tabs.some(({ id }) => id === activeId) ? activeId : tabs[0]?.id
  return (
    <Popover
      open={isOpen}
      onOpenChange={setOpen}
      align="end"
      label={heading}
      trigger={
        <button
          type="button"
          title={heading}
          aria-label={t('editorTabs.allOpenedTabs')}
          className="flex shrink-0 items-center gap-1 border-line border-l px-2.5 text-tertiary text-xs -outline-offset-2 hover:bg-hover hover:text-primary"
        >
          <List className="size-3.5" />
          {tabs.length}
        </button>
      }
      className="w-72 p-[5px]!"
    >
      <h2 className="ui-caption px-2.5 py-1.5">{heading}</h2>
      <ScrollArea className="max-h-[min(60dvh,420px)]">
        <ul>
          {tabs.map((tab) => {
            const label = tab.title || t('editorTabs.noTitle')
            // Only the active entry shows a check mark, but the others keep an empty slot of the
            // same size, so that the titles line up.
            const isActive = tab.id === activeId
            return (
              <li key={tab.id} className="flex items-center">
                <button
                  type="button"
                  title={label}
                  aria-current={isActive ? 'page' : undefined}
                  // biome-ignore lint/a11y/noAutofocus: the list opens on a press, with the open note as its first choice
                  autoFocus={tab.id === first}
                  onClick={() => {
                    // Closes the menu first, as the chosen note is about to take over the editor.
                    setOpen(false)
                    actions.open(tab)
                  }}
                  className="ui-menu-item flex-1"
                >
                  <span className="size-3.5 shrink-0">
                    {isActive && <Check className="size-3.5 text-accent-strong" />}
                  </span>
                  {tab.pinned ? <Pin className="size-3.5 text-faint" /> : <TabIcon tab={tab} />}
                  <span className="min-w-0 flex-1 truncate">{label}</span>
                </button>
                <IconButton
                  label={t('app.labelled', { label: t('editorTabs.close'), value: label })}
                  onClick={() => actions.close(tab.id)}
                >
                  <X className="size-3.5" />
                </IconButton>
              </li>
            )
          })}
        </ul>
      </ScrollArea>
    </Popover>
  )
}
