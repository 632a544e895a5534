/*
 * Lays out the sidebar: title, workspace switcher, content tree and tags, or a notice instead of
 * the last two when notes are off. It also loads notebooks and tags into the app store, from which
 * TagList reads, and reloads them when the workspace or the tree changes. Which tree appears
 * depends on the variant and on a view mode kept separately for desktop and mobile. A key press or
 * an app event leads to a focus request that is announced as another event, so the sidebar needs
 * no reference to the tree inside it.
 */
import { PanelLeftDashed } from 'lucide-react'
import { Activity, type ReactNode, type RefObject, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { Tag } from '@/api/records'
import { announce, on } from '@/lib/events'
import { isComposing } from '@/lib/isComposing'
import { nextRailMode, useRailMode } from '@/shell/railMode'
import { matchesFixedKey } from '@/shell/shortcuts'
import { useSiteConfig } from '@/shell/site'
import { useAppActions, useAppSnapshot, useAppValue } from '@/shell/store'
import { IconButton } from '@/ui/IconButton'
import { lazyComponent } from '@/ui/lazyComponent'
import { NotesOff, useAreNotesOff } from '@/workspace/NotesOff'
import { WorkspaceSwitcher } from '@/workspace/WorkspaceSwitcher'
import { coalesceLoads } from './coalesceLoads'
import { DesktopKnowledgeTreeHost } from './DesktopKnowledgeTreeHost'
import { TagList } from './TagList'
import { useDesktopTreeViewMode, useMobileTreeViewMode } from './treePrefs'
import type { TreeVariant } from './useTreeNodes'

interface SidebarProps {
  /** "mobile": in the phone's drawer. */
  variant?: 'desktop' | 'mobile'
  /** The last button of the header. */
  headerEnd?: ReactNode
}

/** Preloaded on phones, where it is the default tree. */
export const NavigatorKnowledgeTree = lazyComponent(
  async () => (await import('./navigator/NavigatorKnowledgeTree')).NavigatorKnowledgeTree,
)

/** The column between rail and note list, with the site's title, the content tree and the tags. */
export function Sidebar({ variant = 'mobile', headerEnd }: SidebarProps) {
  const { t } = useTranslation()
  const { siteConfig } = useSiteConfig()
  const root = useRef<HTMLElement>(null)
  const areNotesOff = useAreNotesOff()
  // Runs whether or not notes are off, since a hook may not depend on that condition.
  const areTagsLoaded = useNotebooksAndTags()
  useTreeShortcut(root)
  return (
    <aside
      ref={root}
      aria-label={t('tree.heading')}
      data-unified-sidebar
      data-sidebar-variant={variant}
      // On a low or enlarged page, the tree keeps its least height, and all of this scrolls.
      className="vibrancy-sidebar flex min-h-0 min-w-0 flex-1 flex-col overflow-y-auto overflow-x-hidden bg-sidebar"
    >
      <header className="flex shrink-0 items-center pt-[calc(var(--safe-area-top,0px)+12px)] pr-2 pb-3 pl-4">
        <span className="min-w-0 flex-1 truncate font-semibold text-md tracking-tight">
          {siteConfig.title || 'sorna-note'}
        </span>
        {variant === 'desktop' && <RailModeButton />}
        {headerEnd}
      </header>
      <WorkspaceSwitcher />
      {areNotesOff ? (
        <NotesOff />
      ) : (
        <>
          {variant === 'desktop' && <h2 className="ui-caption shrink-0 px-4 pb-1.5">{t('tree.heading')}</h2>}
          <ContentTree variant={variant} />
          <TagList variant={variant} areLoaded={areTagsLoaded} />
        </>
      )}
    </aside>
  )
}

/** Outline or navigator, by the setting of this device. On phones, the navigator keeps its state while it is hidden. */
function ContentTree({ variant }: { variant: TreeVariant }) {
  // Both modes are read before the branch on the variant, because hooks have to run in the same
  // order in every render.
  const desktopMode = useDesktopTreeViewMode()
  const isOutline = useMobileTreeViewMode() === 'tree'
  // Turns true once the navigator has been shown and then stays so while this component is
  // mounted. Until then the navigator isn't mounted at all.
  const hasNavigated = useRef(false)
  if (variant === 'desktop') {
    return desktopMode === 'quick' ? <NavigatorKnowledgeTree variant="desktop" /> : <DesktopKnowledgeTreeHost />
  }
  // Starting with the outline gives false and no navigator. Switching to the navigator gives true,
  // and switching back leaves it true, so the navigator remains mounted inside a hidden Activity.
  // A ref suffices, as the value is used in this same render.
  hasNavigated.current ||= !isOutline
  return (
    <>
      {hasNavigated.current && (
        <Activity mode={isOutline ? 'hidden' : 'visible'}>
          <NavigatorKnowledgeTree />
        </Activity>
      )}
      {isOutline && <DesktopKnowledgeTreeHost variant="mobile" />}
    </>
  )
}

function RailModeButton() {
  const { t } = useTranslation()
  const [mode, setMode] = useRailMode()
  // The button is labelled with the mode it leads to, not with the present one.
  const next = nextRailMode(mode)
  return (
    <IconButton label={t(`sidebar.railMode.switchTo.${next}`)} onClick={() => setMode(next)} className="-my-1">
      <PanelLeftDashed />
    </IconButton>
  )
}

/** Keeps the store's notebooks and tags up to date. Returns false until the tags have loaded. */
function useNotebooksAndTags(): boolean {
  const { refreshNotebooks, setTags } = useAppActions()
  const getState = useAppSnapshot()
  // Tags already in the store count as loaded, so a newly mounted sidebar need not wait for its
  // own request.
  const hasTags = useAppValue((state) => state.tags.length > 0)
  const [hasLoaded, setLoaded] = useState(false)
  useEffect(() => {
    // After each wait, isCurrent is asked before anything is stored, so that a superseded load
    // doesn't overwrite the result of a newer one.
    const loads = coalesceLoads(async (isCurrent) => {
      try {
        const show = (tags: Tag[]) => isCurrent() && setTags(tags)
        // Only with an empty store is getTags given a callback, whose tags are shown as soon as
        // they arrive instead of after the notebooks too. The empty rejection handler only
        // prevents an unhandled rejection from that separate promise.
        const isFirst = getState().tags.length === 0
        const request = api.getTags(undefined, isFirst ? (response) => void response.then(show, () => {}) : undefined)
        // Both requests run at the same time. If either fails, the lines below are skipped and the
        // catch block logs it, so the tags in the store stay as they are.
        const [tags] = await Promise.all([request, refreshNotebooks()])
        if (!isCurrent()) return
        setTags(tags)
        setLoaded(true)
      } catch (error) {
        console.error('[Sidebar] failed to refresh unified sidebar data:', error)
      }
    })
    // Mounting and a change of workspace use restart, while changes within the tree use load.
    const restart = () => void loads.restart()
    restart()
    const unsubscribers = [
      on('sorna:workspace-changed', restart),
      on('sorna:knowledge-tree-changed', (change) => {
        // Sent with every save of a title, which neither list contains.
        if (change?.reason !== 'note-title-updated') void loads.load()
      }),
    ]
    return () => {
      for (const stop of unsubscribers) stop()
    }
  }, [refreshNotebooks, setTags, getState])

  // The second part matters for a space without tags: hasTags stays false there, and only a
  // finished load lets the list say that there are none.
  return hasTags || hasLoaded
}

/** Ctrl/Cmd+Shift+K focuses the tree, if this sidebar is visible. */
function useTreeShortcut(root: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const focusTree = () => {
      // An element that is not displayed has no client rects, so a sidebar mounted but hidden
      // ignores the request. The announcement waits for the next animation frame and thus comes
      // after the current event has been handled.
      if (root.current?.getClientRects().length) requestAnimationFrame(() => announce('sorna:focus-knowledge-tree'))
    }
    const focusByKey = (event: KeyboardEvent) => {
      // Keys pressed while an input method is composing text belong to that text and must not move
      // the focus.
      if (isComposing(event) || !matchesFixedKey('tree', event)) return
      event.preventDefault()
      focusTree()
    }
    window.addEventListener('keydown', focusByKey)
    // Other code can ask for the same focus by event, with the same check for visibility.
    const stop = on('sorna:open-knowledge-tree', focusTree)
    return () => {
      window.removeEventListener('keydown', focusByKey)
      stop()
    }
  }, [root])
}
