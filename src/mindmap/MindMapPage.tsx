/*
 * Brings together the list of maps, the open map and the dialogs for creating or importing one.
 * `MindMapPage` holds what outlives a single map: the list filter, the dialogs and the fullscreen
 * state. `useOpenMap` supplies the open map with its editor and canvas view, and `MindMapView`
 * shares these with the header, outline, search bar and canvas. New maps go through `create`,
 * which stores the map, adds it to the list and opens it. Requests from elsewhere arrive as events
 * or as an id left in the session storage.
 */
import './mindmap.css'
import clsx from 'clsx'
import { FileText, Image, Network, Plus, Shapes, Star, X } from 'lucide-react'
import { useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import { getCurrentWorkspace } from '@/api/session'
import { messageOf } from '@/lib/errors'
import { announce, on } from '@/lib/events'
import { toast } from '@/shell/feedback'
import { PageHeader } from '@/shell/PageHeader'
import { useContextMenu } from '@/shell/store'
import { Button } from '@/ui/Button'
import { ContextMenu } from '@/ui/ContextMenu'
import { EmptyState } from '@/ui/EmptyState'
import { IconButton } from '@/ui/IconButton'
import { useLayer } from '@/ui/layers'
import { SearchField } from '@/ui/SearchField'
import { Spinner } from '@/ui/Spinner'
import { useIsPhone } from '@/ui/useIsPhone'
import { MindMapCanvas } from './canvas/MindMapCanvas'
import { type MindMapDocument, nodeStyleOf, parseMindMapData } from './document'
import { useEditor } from './editor/createEditor'
import * as ops from './editor/operations'
import { downloadMindMap, type MindMapFormat } from './export/downloads'
import { parseMarkdownMindmap } from './import/markdown'
import { useMindMapKeys } from './keys'
import { MindMapListPanel } from './list/MindMapListPanel'
import { useMindMapList } from './list/useMindMapList'
import { type ListedMap, readMap } from './localCopies'
import { MindMapHeader } from './MindMapHeader'
import { MindMapOutline } from './MindMapOutline'
import { NodeSearchBar } from './NodeSearchBar'
import type { SaveState } from './saving'
import { TemplateChooser } from './TemplateChooser'
import { TextDialog } from './TextDialog'
import { createTemplateDocument, getTemplateTitle, type MindMapTemplate } from './templates'
import { type OpenMap, useOpenMap } from './useOpenMap'
import './texts'

/**
 * Session storage entry holding the id of a map that is waiting to be opened.
 */
const pendingKey = 'pendingOpenMindMapId'

/**
 * Hints for the footer only; the keys themselves are handled by `useMindMapKeys`, so the two must
 * be kept in step. The second element completes a text key, as in `mindMap.undo`.
 */
const shortcuts = [
  ['Tab', 'shortcutAdd'],
  ['F2', 'shortcutEdit'],
  ['Del', 'shortcutDelete'],
  ['Space', 'shortcutCollapse'],
  ['Ctrl+Z', 'undo'],
  ['Ctrl+Y', 'redo'],
] as const

export function MindMapPage() {
  const { t, i18n } = useTranslation()
  const list = useMindMapList()
  const { open, openMindMap, close, saveState } = useOpenMap(list)
  const isPhone = useIsPhone()
  const [isListOpen, setListOpen] = useState(!isPhone)
  const [query, setQuery] = useState('')
  const [isStarredOnly, setStarredOnly] = useState(false)
  const [dialog, setDialog] = useState<'templates' | 'import' | null>(null)
  // Kept here and not in the view because it also hides the list, and so that it lasts when
  // another map is opened.
  const [isFullscreen, setFullscreen] = useState(false)
  const { menu, menuRef, openMenuAt, closeMenu } = useContextMenu()
  // Looked up in the current list at each render, so the menu goes away if its map leaves the
  // list.
  const menuMap = list.maps?.find(({ id }) => id === menu.targetId)

  // Depends only on the width, because the on-screen keyboard of phones changes the height.
  useEffect(() => setListOpen(!isPhone), [isPhone])
  // The list is a layer only when it covers an open map on a phone. Without an open map it is the
  // page itself, with nothing beneath it to go back to.
  useLayer(isPhone && isListOpen && open !== null, () => setListOpen(false))
  useLayer(isFullscreen, () => setFullscreen(false), 'page')
  useRequestedMap(openMindMap, list.load)
  // The open map belongs to the workspace that was left, so it doesn't stay on screen.
  useEffect(() => on('sorna:workspace-changed', close), [close])

  const showMap = async (id: string) => {
    if (isPhone) setListOpen(false)
    await openMindMap(id)
  }

  // Shared by templates and imports. A null document leaves `data` out of the request altogether.
  // Failures aren't caught here: each caller reports them in its own way.
  const create = async (title: string, document: MindMapDocument | null) => {
    const workspaceId = getCurrentWorkspace()
    const map = await api.createMindMap({ title, ...(document && { data: JSON.stringify(document) }) })
    // If the user has changed the space, they find the map when they return.
    if (getCurrentWorkspace() !== workspaceId) return
    // The map has to be in the list for the list to mark it as the open one.
    list.addToList(map)
    await showMap(map.id)
  }

  // The chooser closes before the request starts, so an error has no dialog to appear in and is
  // shown as a toast.
  const createFromTemplate = async (template: MindMapTemplate) => {
    setDialog(null)
    try {
      // The prefix test covers regional variants: 'zh' and 'zh-CN' both pass true, 'en' passes
      // false.
      await create(getTemplateTitle(template), createTemplateDocument(template, i18n.language.startsWith('zh')))
    } catch (error) {
      toast.error(messageOf(error, t('mindMap.createFailed')))
      // The request may have succeeded although its answer was lost.
      void list.load()
    }
  }

  // An error from `create` passes on to the dialog that called this. The line that closes the
  // dialog is then not reached, so the user's text stays available for another attempt.
  const importOutline = async (text: string) => {
    const { document, omittedLines } = parseMarkdownMindmap(text)
    // The title is the first 50 characters of the root text, or the untitled text if the root is
    // empty. A root of 60 characters is shortened only in the title; the document keeps it whole.
    await create(document.root.text.slice(0, 50) || t('mindMap.untitled'), document)
    setDialog(null)
    // Lines the parser left out don't stop the import. With three of them the map is still
    // created, and the warning gives the count 3.
    if (omittedLines === 0) toast.success(t('mindMap.importSuccess'))
    else toast.warning(t('mindMap.importedInPart', { count: omittedLines }), 8000)
  }

  // Used by the context menu for maps in the list and by the header for the open one. The document
  // is supplied by a callback, so `downloadMindMap` decides when it is read.
  const download = (format: MindMapFormat, { id, title }: Pick<ListedMap, 'id' | 'title'>) => {
    closeMenu()
    return downloadMindMap(format, title, async () => {
      // The open map may have changes that the server doesn't have yet.
      if (open?.map.id === id) {
        // Committing comes first, so the exported document includes an edit that is still in
        // progress.
        open.editor.commit()
        return open.editor.getState().document
      }
      // A map that isn't open has no editor here, so its stored data is read and parsed.
      return parseMindMapData((await readMap(id)).data)
    })
  }

  // Fullscreen hides the list in each case. Otherwise a phone without an open map shows it even
  // when `isListOpen` is false, because the page would be blank. With a map open, `isListOpen`
  // alone decides.
  const isListShown = !isFullscreen && (isListOpen || (isPhone && !open))
  return (
    <div className={clsx('mindmap flex min-h-0 min-w-0 flex-1 bg-bg', isFullscreen && 'fixed inset-0 z-40')}>
      {isPhone && isListShown && open && (
        <div aria-hidden onClick={() => setListOpen(false)} className="absolute inset-0 z-[4] bg-backdrop" />
      )}
      {isListShown && (
        <aside
          className={clsx(
            'flex shrink-0 flex-col border-line border-r bg-surface',
            !isPhone && 'w-65',
            isPhone && (open ? 'absolute inset-y-0 left-0 z-[5] w-70 animate-fade-in' : 'w-full'),
          )}
        >
          <PageHeader
            isColumn
            title={t('mindMap.title')}
            detail={
              list.maps && <span className="text-sm">{t('mindMap.totalCount', { count: list.maps.length })}</span>
            }
          >
            {list.mayWrite && (
              <IconButton label={t('mindMap.create')} onClick={() => setDialog('templates')}>
                <Plus />
              </IconButton>
            )}
            {isPhone && open && (
              <IconButton label={t('mindMap.closeList')} onClick={() => setListOpen(false)}>
                <X />
              </IconButton>
            )}
          </PageHeader>
          <div className="relative flex items-center gap-0.5 px-2 pb-2">
            <SearchField label={t('mindMap.searchMaps')} value={query} onChange={setQuery} className="flex-1" />
            <IconButton
              label={t('mindMap.starred')}
              pressed={isStarredOnly}
              onClick={() => setStarredOnly(!isStarredOnly)}
              className={clsx(isStarredOnly && 'text-star! [&_svg]:fill-current')}
            >
              <Star />
            </IconButton>
          </div>
          <div className="min-h-0 flex-1 overflow-y-auto overscroll-contain">
            {list.maps || list.hasFailed ? (
              <MindMapListPanel
                list={list}
                query={query}
                isStarredOnly={isStarredOnly}
                openId={open?.map.id ?? null}
                onOpen={showMap}
                onClose={close}
                onCreate={() => setDialog('templates')}
                onMenu={(map, x, y) => openMenuAt(x, y, map.id, 'mindmap')}
              />
            ) : (
              <div className="grid h-24 place-items-center">
                <Spinner label={t('common.loading')} className="size-4 text-tertiary" />
              </div>
            )}
          </div>
        </aside>
      )}
      {open ? (
        <MindMapView
          key={open.openingId}
          open={open}
          saveState={saveState}
          isPhone={isPhone}
          isFullscreen={isFullscreen}
          onFullscreen={() => setFullscreen(!isFullscreen)}
          onOpenList={() => setListOpen(true)}
          onExport={() => void download('md', open.map)}
          onImport={list.mayWrite ? () => setDialog('import') : undefined}
        />
      ) : (
        !isPhone && (
          <EmptyState
            icon={<Network />}
            title={t(list.mayWrite ? 'mindMap.selectOrCreate' : 'mindMap.select')}
            action={list.mayWrite && <Button onClick={() => setDialog('templates')}>{t('mindMap.create')}</Button>}
            className="flex-1"
          />
        )
      )}
      {dialog === 'templates' && <TemplateChooser onChoose={createFromTemplate} onClose={() => setDialog(null)} />}
      {dialog === 'import' && (
        <TextDialog
          draftKey="mindmap-outlines"
          title={t('mindMap.enterMarkdown')}
          label={t('mindMap.outlineField')}
          placeholder={'# …\n## …\n- …'}
          rows={12}
          action={t('mindMap.importAction')}
          errorText={t('mindMap.importFailed')}
          onSend={importOutline}
          onClose={() => setDialog(null)}
          className="font-mono"
        />
      )}
      {menuMap && (
        <ContextMenu
          {...menu}
          open={menu.isOpen}
          menuRef={menuRef}
          items={[
            { id: 'png', label: t('mindMap.downloadPNG'), icon: <Image /> },
            { id: 'svg', label: t('mindMap.downloadSVG'), icon: <Shapes /> },
            { id: 'separator', label: '', separator: true },
            { id: 'xmind', label: t('mindMap.downloadXmind'), icon: <FileText /> },
          ]}
          onAction={(format) => void download(format as MindMapFormat, menuMap)}
        />
      )}
    </div>
  )
}

/** Opens maps requested by other parts of the application, before or after this page is rendered. */
function useRequestedMap(openMindMap: (id: string) => Promise<void>, load: () => Promise<unknown>): void {
  // Handles a request left before this page was mounted, then listens for later ones. The value
  // returned by `on` serves as the effect's cleanup, so the effect doesn't pile up listeners when
  // it runs again.
  useEffect(() => {
    const pending = sessionStorage.getItem(pendingKey)
    if (pending) {
      // Removed before opening, so the next run of this effect doesn't open the same map again.
      sessionStorage.removeItem(pendingKey)
      void openMindMap(pending)
    }
    return on('sorna:open-mindmap', async (request) => {
      if (!request?.id) return
      // Stored before the waiting begins: if the page is unmounted while the list loads, the id is
      // still there at the next mount.
      sessionStorage.setItem(pendingKey, request.id)
      // The list is reloaded first because the requested map may be newer than the list. If
      // loading throws, the map isn't opened.
      await load()
      await openMindMap(request.id)
    })
  }, [openMindMap, load])
}

interface MindMapViewProps {
  open: OpenMap
  saveState: SaveState
  isPhone: boolean
  isFullscreen: boolean
  onFullscreen(): void
  onOpenList(): void
  onExport(): void
  /** Omitted without the right to write. */
  onImport: (() => void) | undefined
}

/**
 * Shows one opened map. The page uses `openingId` as the key, so a new opening mounts a new view:
 * outline and search start closed and the root is selected again.
 */
function MindMapView({
  open,
  saveState,
  isPhone,
  isFullscreen,
  onFullscreen,
  onOpenList,
  onExport,
  onImport,
}: MindMapViewProps) {
  const { t } = useTranslation()
  const { map, editor, view } = open
  const [isOutlineOpen, setOutlineOpen] = useState(false)
  // The screen size sets only the starting value; a later change of width leaves the user's choice
  // alone.
  const [isMinimapShown, setMinimapShown] = useState(!isPhone)
  const [isSearchOpen, setSearchOpen] = useState(false)
  const container = useRef<HTMLDivElement>(null)
  // Shared by the key handling and the canvas. As a ref it can change without rendering the view
  // again.
  const isSpaceHeld = useRef(false)
  // Does nothing until the canvas, which receives this ref, puts its own function here. The header
  // calls `fit.current` at the time of the click, so it uses the latest one.
  const fit = useRef<(persists: boolean) => void>(() => {})
  // The header shows this text only if it isn't empty and differs from the saved root text. A map
  // titled 'Plan (copy)' with the root 'Plan' keeps its title until the root becomes, say, 'Plan
  // B'.
  const rootText = useEditor(editor, (state) => state.document.root.text)
  // Changing the root renames the map. Copies and imports may have a different title until then.
  const savedRootText = useMemo(() => parseMindMapData(map.data)?.root.text, [map.data])
  const nodeStyle = useEditor(editor, (state) => nodeStyleOf(state.document))
  // False while a node's text is being edited, so the layer that clears the selection isn't active
  // during typing.
  const hasSelection = useEditor(editor, (state) => state.selection.length > 0 && !state.editingId)
  const isRelating = useEditor(editor, (state) => state.relation !== null)

  // The query and its matches live in the editor, so hiding the bar isn't enough: the search has
  // to be ended there too. Each way of closing the bar goes through this function.
  const closeSearch = () => {
    setSearchOpen(false)
    editor.run(ops.endSearch)
  }

  // `select` without an id clears the selection.
  useLayer(hasSelection, () => editor.run(ops.select()), 'page')
  useLayer(isRelating, () => editor.run(() => ({ relation: null })), 'page')
  useLayer(isSearchOpen, closeSearch)
  // Selects the root for the shortcuts. Not on phones, where the back button would first clear the selection.
  const selectRoot = useEffectEvent(() => {
    // As an effect event this reads the current `isPhone` and `editor` without making them
    // dependencies. A change of width therefore doesn't reset the selection to the root.
    if (!isPhone) editor.run(({ document }) => ({ selection: [document.root.id] }))
  })
  // Runs once for each mounted view, before the browser paints, so the map doesn't first appear
  // without its selection.
  useLayoutEffect(() => selectRoot(), [])
  useMindMapKeys({ editor, area: container, isSpaceHeld, openSearch: () => setSearchOpen(true) })
  useEffect(() => {
    // Publishes the node style outside React: as a data attribute on the root element of the page,
    // and as an event that also names the open map. Both are repeated when the map or the style
    // changes.
    document.documentElement.dataset.sornaMindmapNodeStyle = nodeStyle
    announce('sorna:mindmap-appearance-state', { activeId: map.id, nodeStyle })
  }, [map.id, nodeStyle])

  // Has one entry for each name the header can pass to `onToggle`. Fullscreen is handed up to the
  // page; the other three change state in this view.
  const toggles = {
    fullscreen: onFullscreen,
    outline: () => setOutlineOpen(!isOutlineOpen),
    minimap: () => setMinimapShown(!isMinimapShown),
    search: () => (isSearchOpen ? closeSearch() : setSearchOpen(true)),
  }
  return (
    <div ref={container} className="flex min-h-0 min-w-0 flex-1 flex-col">
      <MindMapHeader
        editor={editor}
        view={view}
        saveState={saveState}
        isFullscreen={isFullscreen}
        isOutlineOpen={isOutlineOpen}
        isMinimapShown={isMinimapShown}
        isSearchOpen={isSearchOpen}
        title={rootText && rootText !== savedRootText ? rootText : map.title}
        onOpenList={onOpenList}
        onFit={() => fit.current(true)}
        onToggle={(name) => toggles[name]()}
        onExportMarkdown={onExport}
        onImportMarkdown={onImport}
      />
      {isSearchOpen && <NodeSearchBar editor={editor} onClose={closeSearch} />}
      <div className="relative flex min-h-0 flex-1">
        {isOutlineOpen && <MindMapOutline editor={editor} />}
        <MindMapCanvas
          editor={editor}
          view={view}
          isMinimapShown={isMinimapShown}
          isSpaceHeld={isSpaceHeld}
          fit={fit}
        />
      </div>
      <footer className="flex h-[30px] shrink-0 gap-3.5 overflow-hidden whitespace-nowrap border-line border-t px-5 text-2xs text-quaternary leading-[29px] max-md:hidden">
        {/* Shortcuts that don't fit wrap to a second line, which is hidden. */}
        <span className="flex min-w-0 flex-1 flex-wrap gap-x-3.5">
          {editor.canWrite &&
            shortcuts.map(([key, label]) => (
              <span key={key}>
                <kbd className="mr-1 rounded-[4px] border border-line px-1.5 py-px text-tertiary">{key}</kbd>
                {t(`mindMap.${label}`)}
              </span>
            ))}
        </span>
        <span>{t('mindMap.dragToMove')}</span>
      </footer>
    </div>
  )
}
