/*
 * Draws the tab bar and handles the ways to act on a tab: click, middle button, context menu, drag
 * and keyboard. The strip reads its tabs from the store, and its hooks for the menu, dragging and
 * the close key pass their work to one shared actions object. Starting a drag closes the menu, and
 * a click that comes with a drag is ignored. Dragging only moves a marker; the order of the tabs
 * changes on the drop.
 */
import clsx from 'clsx'
import { Pin, X } from 'lucide-react'
import { type DragEvent, useCallback, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TextIn } from '@/i18n'
import { getShortcutKey } from '@/lib/shortcutKey'
import { detectShortcutSurface, formatKeyCombo } from '@/shell/shortcuts'
import { type NoteTab, useAppSnapshot, useAppValue, useContextMenu } from '@/shell/store'
import { ContextMenu, type ContextMenuItem } from '@/ui/ContextMenu'
import { IconButton } from '@/ui/IconButton'
import { NewTabButton } from './NewTabButton'
import { TabIcon } from './TabIcon'
import { TabSwitcher } from './TabSwitcher'
import type { CopyKind, DropTarget } from './tabList'
import { type NoteTabs, useNoteTabs } from './useNoteTabs'
import '../texts'

/**
 * Each id serves as menu entry id, as text key under editorTabs and as the argument of the copy
 * action, so the three have to keep the same spelling.
 */
const copyIds: readonly CopyKind[] = ['copyWikiLink', 'copyMarkdownLink', 'copyTitle', 'copyNoteId', 'copyReadablePath']

/** The open notes above the editor, on wide screens. */
export function NoteTabsBar() {
  const tabs = useAppValue(({ openNoteTabs }) => openNoteTabs)
  // Without tabs the strip isn't mounted, so its key listener and its menu are gone as well.
  return tabs.length > 0 ? <TabStrip tabs={tabs} /> : null
}

function TabStrip({ tabs }: { tabs: readonly NoteTab[] }) {
  const { t } = useTranslation()
  const activeId = useAppValue((state) => state.activeNote?.id)
  const isLoading = useAppValue(({ noteLoading }) => noteLoading)
  const actions = useNoteTabs()
  const menu = useTabMenu(tabs, actions)
  const drag = useTabDrag(actions, menu.close)
  useCloseKey(actions.close)

  // Holds the element of the active tab only, since the other tabs get no ref.
  const active = useRef<HTMLDivElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another tab became the active one
  useEffect(() => {
    // With "nearest", a tab that is already fully in view doesn't move. The second optional call
    // covers environments without scrollIntoView.
    active.current?.scrollIntoView?.({ block: 'nearest', inline: 'nearest' })
  }, [activeId])
  return (
    <nav
      aria-label={t('editorTabs.openedTabs')}
      className="flex h-[34px] shrink-0 items-stretch border-line border-b bg-surface max-md:hidden"
    >
      <div className="flex min-w-0 flex-1 items-stretch overflow-x-auto overflow-y-hidden [scrollbar-width:none]">
        {tabs.map((tab) => {
          const isActive = tab.id === activeId
          const label = tab.title || t('editorTabs.noTitle')
          return (
            // biome-ignore lint/a11y/noStaticElementInteractions: dragging and the middle button are short cuts; the buttons inside and the menu do the same
            <div
              key={tab.id}
              ref={isActive ? active : undefined}
              data-note-tab={tab.id}
              className={clsx(
                'ui-host relative flex min-w-[108px] max-w-[180px] shrink-0 items-center border-line border-r',
                isActive ? 'bg-bg text-primary' : 'text-tertiary hover:bg-hover hover:text-primary',
                drag.draggedId === tab.id && 'opacity-45',
              )}
              onAuxClick={(event) => event.button === 1 && event.preventDefault()}
              onMouseDown={(event) => {
                // Button 1 is the middle one. The tab closes on the press, and preventDefault
                // keeps the browser from starting its automatic scrolling.
                if (event.button !== 1) return
                event.preventDefault()
                actions.close(tab.id)
              }}
              onContextMenu={(event) => menu.open(event, tab.id)}
              {...drag.getDragHandlers(tab.id)}
            >
              <button
                type="button"
                aria-current={isActive ? 'page' : undefined}
                title={label}
                onClick={() => !drag.isClickIgnored() && actions.open(tab)}
                className="flex h-full min-w-0 flex-1 items-center gap-1.5 pl-2.5 text-left text-sm -outline-offset-2"
              >
                {tab.pinned && <Pin className="size-3 text-faint" />}
                <TabIcon tab={tab} />
                <span className="min-w-0 flex-1 truncate">{label}</span>
                {isActive && isLoading ? (
                  <span aria-hidden className="size-1.5 shrink-0 animate-pulse rounded-full bg-accent" />
                ) : (
                  tab.contentFormat === 'markdown' && <span className="shrink-0 text-2xs text-quaternary">MD</span>
                )}
              </button>
              <IconButton
                label={t('editorTabs.close')}
                onClick={() => actions.close(tab.id)}
                className={clsx('mr-1 ml-0.5 size-5!', !isActive && 'ui-tools')}
              >
                <X className="size-3" />
              </IconButton>
              {isActive && <span aria-hidden className="absolute inset-x-0 bottom-0 h-0.5 bg-accent" />}
              {drag.dropTarget?.tabId === tab.id && (
                <span
                  aria-hidden
                  className={clsx(
                    'absolute inset-y-1 w-0.5 bg-accent',
                    drag.dropTarget.edge === 'before' ? 'left-0' : 'right-0',
                  )}
                />
              )}
            </div>
          )
        })}
        <NewTabButton actions={actions} />
      </div>
      <TabSwitcher tabs={tabs} activeId={activeId} actions={actions} />
      {menu.view}
    </nav>
  )
}

/**
 * One menu serves all tabs. It remembers only the id of its tab and looks the tab up again on each
 * render, so entries such as "unpin" match its current state.
 */
function useTabMenu(tabs: readonly NoteTab[], actions: NoteTabs) {
  const { t } = useTranslation()
  const { menu, menuRef, openMenu, closeMenu } = useContextMenu()
  const hasSplit = useAppValue((state) => state.editorSplit !== null)
  const tab = tabs.find(({ id }) => id === menu.targetId)
  // The tab can disappear while its menu is open, for example through the close key. The view
  // hides the menu in the same render, and the effect then clears the menu state.
  const isDeleted = menu.isOpen && !tab
  useEffect(() => {
    if (isDeleted) closeMenu()
  }, [isDeleted, closeMenu])

  // Browsers reserve this shortcut for their own tabs.
  const closeKeys = detectShortcutSurface() === 'desktop' ? formatKeyCombo(['Mod', 'W']) : undefined
  const entry = (id: TextIn<'editorTabs'>): ContextMenuItem => ({ id, label: t(`editorTabs.${id}`) })
  const createSeparator = (id: string): ContextMenuItem => ({ id, label: '', separator: true })
  // The entries that close splits exist only while there is a split. The pin entry changes its id
  // with the state of the tab, and onAction treats both ids alike.
  const items = [
    { ...entry('close'), ...(closeKeys && { shortcut: closeKeys }) },
    ...(['closeOtherTabs', 'closeTabsToRight', 'closeTabsToLeft', 'closeAllTabs'] as const).map(entry),
    createSeparator('split'),
    entry('splitRight'),
    entry('splitDown'),
    ...(hasSplit ? [entry('closeSplit'), entry('closeAllSplits')] : []),
    createSeparator('copy'),
    ...copyIds.map(entry),
    createSeparator('pin'),
    entry(tab?.pinned ? 'unpinTab' : 'pinTab'),
  ]

  // Ids without a branch of their own end in togglePinned, which is how "pinTab" and "unpinTab"
  // get there. A new entry therefore needs its own branch, or it would pin the tab.
  const onAction = (id: string) => {
    closeMenu()
    if (!tab) return
    // Comparing with the list narrows the plain string to a CopyKind, or gives undefined for the
    // other entries.
    const copy = copyIds.find((kind) => kind === id)
    if (copy) void actions.copy(copy, tab)
    else if (id === 'close') actions.close(tab.id)
    else if (id === 'closeOtherTabs') actions.closeOthers(tab)
    else if (id === 'closeTabsToRight') actions.closeToRight(tab)
    else if (id === 'closeTabsToLeft') actions.closeToLeft(tab)
    else if (id === 'closeAllTabs') actions.closeAll()
    else if (id === 'splitRight') actions.split(tab, 'right')
    else if (id === 'splitDown') actions.split(tab, 'down')
    else if (id === 'closeSplit') actions.closeSplit()
    else if (id === 'closeAllSplits') actions.closeAllSplits()
    else actions.togglePinned(tab)
  }

  const view = <ContextMenu {...menu} open={menu.isOpen && !!tab} menuRef={menuRef} items={items} onAction={onAction} />
  return { open: openMenu, close: closeMenu, view }
}

/**
 * Holds the state of one drag for the whole strip. The handlers recognize the dragged tab by this
 * state and not by the transfer data, which browsers don't let them read before the drop. Drags
 * that began elsewhere leave draggedId null and are ignored.
 */
function useTabDrag(actions: NoteTabs, closeMenu: () => void) {
  const [draggedId, setDraggedId] = useState<string | null>(null)
  const [dropTarget, setDropTarget] = useState<DropTarget | null>(null)
  // A ref, because a change needs no render and the click handler has to see the current value,
  // not that of the last render.
  const ignoresClick = useRef(false)

  const finishDrag = () => {
    setDraggedId(null)
    setDropTarget(null)
    // Waits for a later task, so that a click fired right after the drag still finds the flag set.
    setTimeout(() => {
      ignoresClick.current = false
    })
  }

  const findDropTarget = (event: DragEvent, tabId: string): DropTarget => {
    const { left, width } = event.currentTarget.getBoundingClientRect()
    // A tab at 300 with a width of 120 has its middle at 360: a pointer at 350 gives "before", and
    // one at 360 gives "after".
    return { tabId, edge: event.clientX < left + width / 2 ? 'before' : 'after' }
  }

  const updateDropTarget = (event: DragEvent, tabId: string) => {
    // A browser accepts a drop only where preventDefault was called. Returning early means that
    // foreign drags and the dragged tab itself get no drop target here.
    if (!draggedId || draggedId === tabId) return
    event.preventDefault()
    event.dataTransfer.dropEffect = 'move'
    const next = findDropTarget(event, tabId)
    // These events keep firing while the pointer rests. Returning the same object avoids a render
    // as long as the tab and the edge stay the same.
    setDropTarget((before) => (before?.tabId === tabId && before.edge === next.edge ? before : next))
  }

  return {
    draggedId,
    dropTarget,
    isClickIgnored: () => ignoresClick.current,
    getDragHandlers: (tabId: string) => ({
      draggable: true,
      onDragStart: (event: DragEvent) => {
        closeMenu()
        setDraggedId(tabId)
        setDropTarget(null)
        ignoresClick.current = true
        event.dataTransfer.setData('application/x-sorna-tab', tabId)
        event.dataTransfer.setData('text/plain', tabId)
        event.dataTransfer.effectAllowed = 'move'
      },
      onDragEnter: (event: DragEvent) => updateDropTarget(event, tabId),
      onDragOver: (event: DragEvent) => updateDropTarget(event, tabId),
      onDrop: (event: DragEvent) => {
        if (!draggedId) return
        event.preventDefault()
        // The edge is computed again from the position of the drop, so it doesn't depend on the
        // marker of an earlier event. A drop on the dragged tab itself only ends the drag.
        if (draggedId !== tabId) actions.move(draggedId, findDropTarget(event, tabId))
        // The dragend event may call this a second time, which sets the same values again.
        finishDrag()
      },
      onDragEnd: finishDrag,
    }),
  }
}

/** Closes the active tab with Ctrl+W or Cmd+W, if the page receives these keys. */
function useCloseKey(close: (id: string) => void): void {
  // The state is read when a key is pressed, so the listener needn't be registered again each time
  // the tabs change.
  const getState = useAppSnapshot()
  const onKeyDown = useCallback(
    (event: KeyboardEvent) => {
      if (!(event.ctrlKey || event.metaKey) || getShortcutKey(event) !== 'w') return
      const { activeNote, openNoteTabs } = getState()
      // These checks come before preventDefault. In a text field, or with nothing to close, the
      // keys keep their usual effect.
      if (!activeNote || openNoteTabs.length === 0 || isTextInputTarget(event.target)) return
      event.preventDefault()
      close(activeNote.id)
    },
    [getState, close],
  )

  useEffect(() => {
    window.addEventListener('keydown', onKeyDown)
    return () => window.removeEventListener('keydown', onKeyDown)
  }, [onKeyDown])
}

/**
 * Searches the ancestors too, so an element inside an editable area counts as text input. A target
 * that isn't an element, such as the window, doesn't.
 */
function isTextInputTarget(target: EventTarget | null): boolean {
  return (
    target instanceof Element &&
    target.closest('input, textarea, [contenteditable=""], [contenteditable="true"]') !== null
  )
}
