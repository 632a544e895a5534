/*
 * Lets the user choose between two columns, three columns and the editor alone. The layout is not
 * stored here as one value: the first two follow from `noteListCollapsed`, and focus is the
 * editor's full screen. The menu therefore derives the current mode from the store, and a choice
 * changes one of those two switches. If the third column is chosen but has no room, a text below
 * the choices gives the reason.
 */
import clsx from 'clsx'
import { Columns2, Columns3, type LucideIcon, RectangleHorizontal } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import type { TextKey } from '@/i18n'
import { detectPlatformSurface } from '@/platform/surface'
import { useAppActions, useAppValue } from '@/shell/store'
import { useLayoutFallback } from '@/shell/useLayoutFallback'
import { hasWorkspaceLayouts, type WorkspaceLayoutMode, workspaceLayouts } from '@/shell/workspaceLayout'
import { IconButton } from '@/ui/IconButton'
import { Menu, MenuLabel, MenuRadioGroup, MenuRadioItem } from '@/ui/Menu'
import { getPage } from './screens'

/**
 * `columns` counts the editor too and sets how many bars `ColumnStrip` draws in the menu.
 */
const layoutInfo: Record<WorkspaceLayoutMode, { icon: LucideIcon; name: TextKey; hint: TextKey; columns: number }> = {
  standard: {
    icon: Columns2,
    name: 'workspaceLayout.standard',
    hint: 'workspaceLayout.standardDescription',
    columns: 2,
  },
  'three-column': {
    icon: Columns3,
    name: 'workspaceLayout.threeColumn',
    hint: 'workspaceLayout.threeColumnDescription',
    columns: 3,
  },
  focus: {
    icon: RectangleHorizontal,
    name: 'workspaceLayout.focus',
    hint: 'workspaceLayout.focusDescription',
    columns: 1,
  },
}

/**
 * The fallback reason 'focus' has no entry here, so it must be ruled out before a lookup.
 */
const fallbackTexts = {
  viewport: 'workspaceLayout.narrowFallback',
  'right-split': 'workspaceLayout.splitFallback',
} as const

/** The menu for the column layout. In the sidebar's header, or on the rail if the sidebar is collapsed. */
export function WorkspaceLayoutMenu({ isOnRail = false }: { isOnRail?: boolean }) {
  const { t } = useTranslation()
  const { setEditorFullscreen, toggleNoteListCollapsed } = useAppActions()
  // Focus is never the current mode here, so the menu marks one of the other two.
  const view = useAppValue(({ viewMode, noteListCollapsed, activeNote }) => ({
    hasColumns: !getPage(viewMode),
    mode: noteListCollapsed ? ('standard' as const) : ('three-column' as const),
    hasNote: activeNote !== null,
  }))
  const fallback = useLayoutFallback()
  // Views with a page of their own have no columns to arrange. The check comes after the hooks,
  // which must run in the same order on each render.
  if (!view.hasColumns || !hasWorkspaceLayouts()) return null

  // The store offers only a toggle, so the choice must differ from the current mode. With the list
  // folded, 'three-column' unfolds it, but without the comparison 'standard' would unfold it as
  // well.
  const selectLayout = (mode: WorkspaceLayoutMode) => {
    if (mode === 'focus') setEditorFullscreen(true)
    else if (mode !== view.mode) toggleNoteListCollapsed()
  }

  const surface = detectPlatformSurface()
  const { icon: Icon } = layoutInfo[view.mode]
  // Only three columns can lack room, as the list is already folded in 'standard'.
  const fallbackText = view.mode === 'three-column' && fallback && fallback !== 'focus' && fallbackTexts[fallback]
  return (
    <Menu
      align={isOnRail ? 'start' : 'end'}
      side={isOnRail ? 'right' : 'bottom'}
      trigger={
        <IconButton
          label={t('workspaceLayout.title')}
          side={isOnRail ? 'right' : 'bottom'}
          data-testid="note-workspace-layout-trigger"
          data-note-workspace-surface={surface}
          className={isOnRail ? 'size-9 [&_svg]:size-[18px]' : '-my-1'}
        >
          <Icon />
        </IconButton>
      }
      className="w-76"
    >
      <div data-testid="note-workspace-layout-menu" data-note-workspace-surface={surface}>
        <MenuLabel>{t('workspaceLayout.title')}</MenuLabel>
        <MenuRadioGroup value={view.mode} onValueChange={(mode) => selectLayout(mode as WorkspaceLayoutMode)}>
          {workspaceLayouts.map((mode) => (
            <MenuRadioItem
              key={mode}
              value={mode}
              disabled={mode === 'focus' && !view.hasNote}
              icon={<ColumnStrip count={layoutInfo[mode].columns} />}
            >
              <span className="block font-medium text-primary">{t(layoutInfo[mode].name)}</span>
              <span className="block whitespace-normal text-tertiary text-xs">{t(layoutInfo[mode].hint)}</span>
            </MenuRadioItem>
          ))}
        </MenuRadioGroup>
        {fallbackText && (
          <p role="note" className="mx-2 mt-1 mb-1.5 border-line border-t pt-2 text-tertiary text-xs">
            {t(fallbackText)}
          </p>
        )}
      </div>
    </Menu>
  )
}

/** A small picture of the columns, with the editor highlighted. */
function ColumnStrip({ count }: { count: number }) {
  return (
    <span aria-hidden className="flex h-6 w-9 shrink-0 gap-0.5">
      {Array.from({ length: count }, (_, index) => {
        // The editor is the last column: with a count of 3, bars 0 and 1 are narrow and bar 2
        // fills the rest. With a count of 1 it stands alone.
        const isEditor = index === count - 1
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: columns never move
          <i key={index} className={clsx('rounded-[2px]', isEditor ? 'flex-1 bg-accent/40' : 'w-1.5 bg-line-strong')} />
        )
      })}
    </span>
  )
}
