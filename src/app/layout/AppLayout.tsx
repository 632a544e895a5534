/*
 * Builds the screen around the current view mode and runs the hooks that have to be active as long
 * as it is mounted. View settings from the store, the rail mode and the layout fallback are
 * resolved into flags for the rail, sidebar and note list. The view mode then selects either a
 * page of its own or the note list with the editor. Error boundaries around the columns, pages and
 * app-wide components keep a failure in one of them from taking down the rest.
 */
import clsx from 'clsx'
import { type CSSProperties, type ReactNode, useEffect } from 'react'
import { t } from '@/i18n'
import { createRetryBackoff } from '@/lib/retryBackoff'
import { whenIdle } from '@/lib/whenIdle'
import { useAreNotebooksLoaded } from '@/notes/useNoteRows'
import { toast } from '@/shell/feedback'
import { PageSubtitleContext } from '@/shell/PageHeader'
import { useRailMode } from '@/shell/railMode'
import { useAppActions, useAppValue } from '@/shell/store'
import { isNoteListFolded, useLayoutFallback } from '@/shell/useLayoutFallback'
import { ErrorBoundary, ErrorFallback, type ErrorFallbackProps } from '@/ui/ErrorBoundary'
import { useLayer } from '@/ui/layers'
import { lazyComponent } from '@/ui/lazyComponent'
import { NamedSection } from '@/ui/NamedSection'
import { useIsPhone } from '@/ui/useIsPhone'
import { NavRail } from '../rail/NavRail'
import { NoteListResizer, SidebarResizer } from './ColumnResizer'
import { CurrentSpaceButton } from './CurrentSpaceButton'
import { MobileViewHeader } from './MobileViewHeader'
import { ModulePage } from './ModulePage'
import { resolvePanelVisibility } from './panels'
import { appWideComponents, columns, getPage, preloaders } from './screens'
import { useAppEventHandlers } from './useAppEventHandlers'
import { useDesktopMenuBridge } from './useDesktopMenuBridge'
import { useEdgeSwipe } from './useEdgeSwipe'
import { useFullscreenEditorInLandscape } from './useFullscreenEditorInLandscape'
import { usePreventPageSaving } from './usePreventPageSaving'
import { usePreventStrayDrops } from './usePreventStrayDrops'
import { useSaveBeforeLeaving } from './useSaveBeforeLeaving'
import { useWindowTitle } from './useWindowTitle'
import { WorkspaceLayoutMenu } from './WorkspaceLayoutMenu'

const PhoneDrawer = lazyComponent(async () => (await import('./PhoneDrawer')).PhoneDrawer, { isOptional: true })

/**
 * A constant element, so the context value changes only when `isPhone` does, and not at each
 * render of the layout.
 */
const currentSpaceButton = <CurrentSpaceButton />

/** The screen of a signed-in user: rail, sidebar, and the main area that the view mode chooses. */
export function AppLayout() {
  const isPhone = useIsPhone()
  const [railMode] = useRailMode()
  const fallback = useLayoutFallback()
  // Here `noteListCollapsed` isn't the stored setting but the effective one, which also takes the
  // view mode and the fallback into account.
  const view = useAppValue(({ viewMode, editorFullscreen, sidebarCollapsed, noteListCollapsed }) => ({
    viewMode,
    editorFullscreen,
    sidebarCollapsed,
    noteListCollapsed: isNoteListFolded({ viewMode, noteListCollapsed, fallback }),
  }))
  // A collapsed sidebar makes the rail count as visible even if its mode is `hidden`, so that the
  // user isn't left without both.
  const panels = resolvePanelVisibility({ ...view, railVisible: railMode !== 'hidden' || view.sidebarCollapsed })

  const { setEditorFullscreen } = useAppActions()
  // While the editor is fullscreen it is registered as a layer, and closing that layer leaves
  // fullscreen.
  useLayer(view.editorFullscreen, () => setEditorFullscreen(false), 'page')
  useAppEventHandlers()
  useSaveBeforeLeaving()
  usePreventStrayDrops()
  usePreventPageSaving()
  useFullscreenEditorInLandscape()
  useDesktopMenuBridge(isPhone)
  useWindowTitle()
  usePreloading()

  const { Sidebar } = columns
  // View modes without a page, for which this is empty, show the list and the editor instead.
  const Page = getPage(view.viewMode)
  // The `key` on `ModulePage` mounts it anew for each view mode, so no local state passes from one
  // page to the next. The boundary around it stays mounted, and needs `resetKey` to get over the
  // failure of an earlier page.
  return (
    <div className="app-layout flex h-(--page-height) w-full overflow-hidden bg-bg">
      {isPhone && <DrawerWithSwipe />}
      {!isPhone && panels.isRailShown && (
        <NamedSection id="NavRail">
          <ErrorBoundary>
            <NavRail variant="desktop" />
          </ErrorBoundary>
        </NamedSection>
      )}
      {!isPhone && panels.isSidebarShown && (
        <>
          <SidebarColumn>
            <NamedSection id="Sidebar">
              <ErrorBoundary>
                <Sidebar variant="desktop" headerEnd={<WorkspaceLayoutMenu />} />
              </ErrorBoundary>
            </NamedSection>
          </SidebarColumn>
          <SidebarResizer />
        </>
      )}
      <PageSubtitleContext value={isPhone ? currentSpaceButton : null}>
        <MainArea>
          {Page ? (
            <div className="flex min-w-0 flex-1 flex-col md:pt-(--safe-area-top)">
              <ErrorBoundary resetKey={view.viewMode} Failed={PageFailed}>
                <ModulePage key={view.viewMode} mode={view.viewMode} Page={Page} />
              </ErrorBoundary>
            </div>
          ) : (
            <ListAndEditor isNoteListShown={panels.isNoteListShown} isSearching={view.viewMode === 'search'} />
          )}
        </MainArea>
      </PageSubtitleContext>
      {appWideComponents.map((Component, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes
        <ErrorBoundary key={index} Failed={ComponentFailed}>
          <Component />
        </ErrorBoundary>
      ))}
    </div>
  )
}

/** Includes a header for phones, since that of the failed page isn't rendered. */
function PageFailed(failure: ErrorFallbackProps) {
  // `MobileViewHeader` is placed outside the fallback, so it stays usable for leaving the page.
  return (
    <>
      <MobileViewHeader />
      <ErrorFallback {...failure} />
    </>
  )
}

/** A dialog or indicator that failed shows only a message, and renders again at the next click or key. */
function ComponentFailed({ onRetry }: ErrorFallbackProps) {
  // If the component fails again after a retry, this is mounted again, so the message is repeated
  // and the next input is awaited.
  useEffect(() => {
    toast.error(t('app.partFailed.text'))
    const controller = new AbortController()
    for (const type of ['pointerdown', 'keydown']) {
      // Capturing on the window gets the event before handlers further down can stop it. `once`
      // covers only its own event type; the listener for the other type is removed by the cleanup.
      window.addEventListener(type, onRetry, { capture: true, once: true, signal: controller.signal })
    }
    return () => controller.abort()
  }, [onRetry])
  return null
}

/** Can't get the focus while the drawer covers it on phones. */
function MainArea({ children }: { children: ReactNode }) {
  const isPhone = useIsPhone()
  const isDrawerOpen = useAppValue(({ mobileSidebarOpen }) => mobileSidebarOpen)
  // Both conditions are needed: the drawer's flag may still be set when the window becomes wider
  // than a phone, and the main area would then be unusable with no drawer to close.
  return (
    <main inert={isPhone && isDrawerOpen} className="main-area relative flex min-w-0 flex-1">
      {children}
    </main>
  )
}

/**
 * On phones the editor lies over the list, and `mobileView` decides which of them is in use; on
 * wider screens they are side by side. The search covers both without unmounting the editor, and
 * makes them inert so that the focus can't move beneath it.
 */
function ListAndEditor({ isNoteListShown, isSearching }: { isNoteListShown: boolean; isSearching: boolean }) {
  const isPhone = useIsPhone()
  const mobileView = useAppValue(({ mobileView }) => mobileView)
  const { NoteList, EditorPane, SearchCenter } = columns
  // Phones keep the list mounted at all times. On wider screens a list that isn't shown is
  // unmounted if `mobileView` is `editor`, but if it is `list`, it stays mounted and is only
  // hidden by `md:hidden`.
  return (
    <>
      {(isPhone || mobileView === 'list' || isNoteListShown) && (
        <>
          <NoteListColumn
            inert={isSearching || (isPhone && mobileView !== 'list')}
            // Behind an open note, the list keeps its scroll position, which `hidden` would reset.
            className={clsx(
              mobileView !== 'list' && 'max-md:[content-visibility:hidden]',
              !isNoteListShown && 'md:hidden',
            )}
          >
            <NamedSection id="NoteList">
              <ErrorBoundary>
                <NoteList />
              </ErrorBoundary>
            </NamedSection>
          </NoteListColumn>
          {isNoteListShown && (
            <div className="contents max-md:hidden">
              <NoteListResizer />
            </div>
          )}
        </>
      )}
      <section
        inert={isSearching}
        className={clsx(
          'flex min-w-0 flex-1 flex-col bg-bg max-md:absolute max-md:inset-0 max-md:z-20 md:pt-(--safe-area-top)',
          mobileView !== 'editor' && 'max-md:hidden',
        )}
      >
        <NamedSection id="EditorPane">
          <ErrorBoundary>
            <EditorPane />
          </ErrorBoundary>
        </NamedSection>
      </section>
      {isSearching && (
        <div className="absolute inset-0 z-30 flex flex-col bg-bg">
          <ErrorBoundary>
            <SearchCenter />
          </ErrorBoundary>
        </div>
      )}
    </>
  )
}

/* Components of their own read the widths, so that the layout doesn't render while an edge is dragged. */

function SidebarColumn({ children }: { children: ReactNode }) {
  const width = useAppValue(({ sidebarWidth }) => sidebarWidth)
  return (
    <div style={{ width }} className="flex shrink-0 select-none flex-col">
      {children}
    </div>
  )
}

function NoteListColumn({ children, ...rest }: { children: ReactNode; className?: string; inert?: boolean }) {
  const width = useAppValue(({ noteListWidth }) => noteListWidth)
  // The width is passed as a CSS variable because an inline `width` would also override the full
  // width on phones. `className` is set after the spread, so the caller's classes are merged and
  // don't replace these.
  return (
    <section
      {...rest}
      style={{ '--note-list-width': `${width}px` } as CSSProperties}
      className={clsx(
        'flex min-w-0 shrink-0 select-none flex-col max-md:w-full md:w-(--note-list-width)',
        rest.className,
      )}
    >
      {children}
    </section>
  )
}

/**
 * Rendered only on phones, so the swipe gesture exists only there. Reading the drawer's state here
 * spares the whole layout a render when the drawer opens or closes.
 */
function DrawerWithSwipe() {
  const isMobileSidebarOpen = useAppValue(({ mobileSidebarOpen }) => mobileSidebarOpen)
  const { setMobileSidebar } = useAppActions()
  useEdgeSwipe({
    mobileSidebarOpen: isMobileSidebarOpen,
    onSwipeRight: () => setMobileSidebar(true),
    onSwipeLeft: () => {},
  })
  return <PhoneDrawer />
}

/** Loads other screens in advance, after the first lists, since the server may be unavailable when they are needed. */
function usePreloading(): void {
  const areNotebooksLoaded = useAreNotebooksLoaded()
  useEffect(() => {
    // Until the notebooks are there, preloading would compete with the requests for the first
    // lists.
    if (!areNotebooksLoaded) return
    const retries = createRetryBackoff()
    const load = async () => {
      let hasLoadedAll = true
      // Loads one after the other to keep the load low. A failure is noted but doesn't stop the
      // loop: if the second of three fails, the third is still loaded, and the retry then calls
      // all three again.
      for (const preload of preloaders) {
        await preload().catch(() => {
          hasLoadedAll = false
        })
      }
      if (!hasLoadedAll) retries.tryLater(load)
    }
    const stop = whenIdle(load, 10_000, 2000)
    // Both are needed: `stop` cancels a first run that hasn't started yet, and `end` the retries
    // after it.
    return () => {
      stop()
      retries.end()
    }
  }, [areNotebooksLoaded])
}
