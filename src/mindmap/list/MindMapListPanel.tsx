/*
 * Renders the maps as a tree of folders that can be searched, filtered, renamed and rearranged by
 * dragging. Maps and folders come from `list`, which also carries out the changes, while this
 * component only holds what is expanded, renamed, created or dragged. On each render the filtered
 * maps are assigned to their folders, `isShown` decides which folders remain, and `renderFolder`
 * draws them recursively. A drag starts in a row, is remembered here and ends in the handlers of a
 * folder or of the section for maps without one.
 */
import clsx from 'clsx'
import { ChevronRight, CloudOff, Folder, FolderOpen, FolderPlus, Network, Pencil, Search, Trash2 } from 'lucide-react'
import { type DragEvent, type KeyboardEvent, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { MindMapFolder } from '@/api/records'
import { isComposing } from '@/lib/isComposing'
import { showConfirmDialog } from '@/shell/feedback'
import { useContextMenu } from '@/shell/store'
import { Button } from '@/ui/Button'
import { ContextMenu } from '@/ui/ContextMenu'
import { EmptyState } from '@/ui/EmptyState'
import { IconButton } from '@/ui/IconButton'
import { Input } from '@/ui/Input'
import { useFieldLayer } from '@/ui/layers'
import type { ListedMap } from '../localCopies'
import { MindMapListItem } from './MindMapListItem'
import type { MindMapList } from './useMindMapList'
import '../texts'

interface MindMapListPanelProps {
  list: MindMapList
  query: string
  isStarredOnly: boolean
  openId: string | null
  onOpen(id: string): void
  onClose(): void
  onCreate(): void
  onMenu(map: ListedMap, x: number, y: number): void
}

/**
 * Stands for "no folder" as a drop target, because `null` already means that there is no target.
 * `onDrop` turns it back into `null`.
 */
const uncategorized = '__uncategorized__'

/** The list of maps: folders first, then maps without a folder. */
export function MindMapListPanel({
  list,
  query,
  isStarredOnly,
  openId,
  onOpen,
  onClose,
  onCreate,
  onMenu,
}: MindMapListPanelProps) {
  const { t } = useTranslation()
  const { maps = [], folders, mayWrite } = list
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set())
  const [isCreatingFolder, setCreatingFolder] = useState(false)
  const [renamedId, setRenamedId] = useState<string | null>(null)
  // While a map is dragged, the section without a folder is shown even if it is empty, so that the
  // map can be dropped there.
  const [draggedId, setDraggedId] = useState<string | null>(null)
  const [dropTargetId, setDropTargetId] = useState<string | null>(null)
  const { menu, menuRef, openMenu, closeMenu } = useContextMenu()

  const searchText = query.trim().toLowerCase()
  const ids = new Set(folders.map(({ id }) => id))
  const visible = maps.filter(
    ({ title, starred }) => (!searchText || title.toLowerCase().includes(searchText)) && (!isStarredOnly || starred),
  )
  // A map whose folder isn't in the list counts as having none. Otherwise it would appear nowhere.
  const mapsIn = (folderId: string | null) =>
    visible.filter((map) => (map.folderId && ids.has(map.folderId) ? map.folderId : null) === folderId)

  // Likewise, a folder whose parent isn't in the list moves to the top level.
  const foldersIn = (parentId: string | null) =>
    folders.filter((folder) => (folder.parentId && ids.has(folder.parentId) ? folder.parentId : null) === parentId)

  // During a search, a folder stays if its name matches, if it contains a matching map, or if this
  // is true of a folder below it. So a match deep in the tree keeps all folders above it visible.
  // The filter for starred maps alone hides no folders.
  const isShown = ({ id, name }: MindMapFolder): boolean =>
    !searchText || name.toLowerCase().includes(searchText) || mapsIn(id).length > 0 || foldersIn(id).some(isShown)

  const removeFolder = async (id: string) => {
    const question = { title: t('mindMap.confirmDeleteFolder'), confirmText: t('mindMap.deleteFolder'), danger: true }
    if (await showConfirmDialog(question)) await list.removeFolder(id)
  }

  const getDropHandlers = (id: string) => ({
    onDragOver: (event: DragEvent) => {
      // Only maps dragged from this list are accepted. The browser allows a drop only if the
      // default action of this event is prevented, so anything else, such as a file, is left
      // alone.
      if (!draggedId) return
      event.preventDefault()
      event.stopPropagation()
      event.dataTransfer.dropEffect = 'move'
      setDropTargetId(id)
    },
    // Clears only its own mark. If another target has been marked in the meantime, that one stays.
    onDragLeave: () => setDropTargetId((before) => (before === id ? null : before)),
    onDrop: (event: DragEvent) => {
      event.preventDefault()
      event.stopPropagation()
      // The target is either a folder id or the placeholder, which moves the map out of its
      // folder.
      if (draggedId) void list.move(draggedId, id === uncategorized ? null : id)
      setDraggedId(null)
      setDropTargetId(null)
    },
  })

  const getDropTargetClass = (id: string) => dropTargetId === id && 'ring-2 ring-success ring-inset'

  const renderMap = (map: ListedMap, indent: number) => (
    <MindMapListItem
      key={map.id}
      item={map}
      indent={indent}
      active={map.id === openId}
      onSelect={() => onOpen(map.id)}
      onDelete={async () => {
        const question = {
          title: t('notes.deleteForGoodTitle', { title: map.title || t('mindMap.untitled') }),
          description: t('mindMap.deletedForGood'),
          confirmText: t('notes.deleteForGoodConfirm'),
          danger: true,
        }
        if (!(await showConfirmDialog(question))) return
        // The open map is closed only after it has been removed. If removing it fails, it stays
        // open.
        if ((await list.remove(map.id)) && map.id === openId) onClose()
      }}
      onToggleStar={() => void list.toggleStar(map.id)}
      onMenu={(x, y) => onMenu(map, x, y)}
      onDragStart={() => setDraggedId(map.id)}
      onDragEnd={() => {
        setDraggedId(null)
        setDropTargetId(null)
      }}
    />
  )

  const renderFolder = ({ id, name }: MindMapFolder, depth: number) => {
    const folderMaps = mapsIn(id)
    // A search opens folders that contain matches without changing `expanded`, so they return to
    // their previous state afterwards. A folder of which only the name matches isn't opened.
    const isOpen = expanded.has(id) || (searchText !== '' && (folderMaps.length > 0 || foldersIn(id).some(isShown)))
    const Icon = isOpen ? FolderOpen : Folder
    return (
      <li key={id}>
        {/* biome-ignore lint/a11y/noStaticElementInteractions: a drop target; the buttons inside handle the keyboard */}
        <div
          {...getDropHandlers(id)}
          onContextMenu={(event) => mayWrite && openMenu(event, id, 'mindmap-folder')}
          className={clsx(
            'ui-host mx-2 flex h-7 items-center rounded-button pr-1.5 hover:bg-hover pointer-coarse:h-9',
            getDropTargetClass(id),
          )}
        >
          {renamedId === id ? (
            <FolderNameField
              name={name}
              indent={depth * 16 + 8}
              onEnd={(next) => {
                setRenamedId(null)
                // An empty text means cancelled or untouched. `name` is the current name, so
                // typing a name that somebody else has just given the folder saves nothing.
                if (next && next !== name) void list.renameFolder(id, next)
              }}
            />
          ) : (
            <button
              type="button"
              aria-expanded={isOpen}
              onClick={() => {
                onClose()
                // Creates a new set each time, because React skips the update if it gets the same
                // object again.
                setExpanded((before) =>
                  before.has(id) ? new Set([...before].filter((one) => one !== id)) : new Set(before).add(id),
                )
              }}
              style={{ paddingLeft: depth * 16 + 8 }}
              className="flex h-full min-w-0 flex-1 items-center gap-1.5 text-left text-secondary"
            >
              <ChevronRight className={clsx('size-3 text-faint transition-transform', isOpen && 'rotate-90')} />
              <Icon aria-hidden className={clsx('size-3.5', isOpen ? 'text-star' : 'text-faint')} />
              <span className="min-w-0 flex-1 truncate">{name}</span>
              <span className="text-2xs text-quaternary tabular-nums">{folderMaps.length}</span>
            </button>
          )}
          {mayWrite && (
            <span className="ui-tools sr-only with-tools:not-sr-only pointer-coarse:not-sr-only">
              <IconButton danger label={t('mindMap.deleteFolder')} onClick={() => void removeFolder(id)}>
                <Trash2 />
              </IconButton>
            </span>
          )}
        </div>
        {isOpen && (
          <ul>
            {foldersIn(id)
              .filter(isShown)
              .map((child) => renderFolder(child, depth + 1))}
            {folderMaps.map((map) => renderMap(map, (depth + 1) * 16))}
          </ul>
        )}
      </li>
    )
  }

  // The error replaces the list only if there are no maps to show. If loading fails later, the
  // maps already loaded stay visible.
  if (list.hasFailed && !list.maps) {
    const retryButton = <Button onClick={list.load}>{t('mindMap.retry')}</Button>
    return <EmptyState failed icon={<CloudOff />} title={t('mindMap.listFailed')} action={retryButton} />
  }
  const topFolders = foldersIn(null).filter(isShown)
  const uncategorizedMaps = mapsIn(null)
  if (topFolders.length === 0 && uncategorizedMaps.length === 0 && visible.length === 0) {
    // An empty result of a search or filter doesn't mean that there are no maps, so creating the
    // first one isn't offered here.
    if (searchText || isStarredOnly) return <EmptyState icon={<Search />} title={t('mindMap.noResults')} />
    const createButton = mayWrite && <Button onClick={onCreate}>{t('mindMap.createFirst')}</Button>
    return <EmptyState icon={<Network />} title={t('mindMap.empty')} action={createButton} />
  }
  // Looked up on each render. If the folder disappears while its menu is open, the menu disappears
  // with it.
  const folder = folders.find(({ id }) => id === menu.targetId)
  return (
    <>
      {mayWrite && (
        <button
          type="button"
          onClick={() => setCreatingFolder(true)}
          className="mx-2 flex h-7 w-[calc(100%-16px)] items-center gap-2 rounded-button px-2 text-tertiary hover:bg-hover pointer-coarse:h-9"
        >
          <FolderPlus className="size-3.5 text-faint" />
          {t('mindMap.newFolder')}
        </button>
      )}
      {isCreatingFolder && (
        <div className="mx-2">
          <FolderNameField
            name=""
            indent={8}
            staysOnBlur
            onEnd={async (name) => {
              // An empty name closes the field. Otherwise it closes only once the folder has been
              // created, so after a failure the typed name is still there for another attempt.
              if (!name || (await list.createFolder(name))) setCreatingFolder(false)
            }}
          />
        </div>
      )}
      <ul>{topFolders.map((one) => renderFolder(one, 0))}</ul>
      {(uncategorizedMaps.length > 0 || draggedId) && (
        <section
          {...getDropHandlers(uncategorized)}
          className={clsx('min-h-12 rounded-button pb-2', getDropTargetClass(uncategorized))}
        >
          {topFolders.length > 0 && !searchText && (
            <h3 className="ui-caption px-4 pt-3 pb-1">{t('mindMap.uncategorized')}</h3>
          )}
          <ul>{uncategorizedMaps.map((map) => renderMap(map, 0))}</ul>
        </section>
      )}
      {folder && (
        <ContextMenu
          {...menu}
          open={menu.isOpen}
          menuRef={menuRef}
          items={[
            { id: 'rename', label: t('mindMap.renameFolder'), icon: <Pencil /> },
            { id: 'separator', label: '', separator: true },
            { id: 'delete', label: t('mindMap.deleteFolder'), icon: <Trash2 />, danger: true },
          ]}
          onAction={(action) => {
            closeMenu()
            if (action === 'rename') setRenamedId(folder.id)
            else void removeFolder(folder.id)
          }}
        />
      )}
    </>
  )
}

interface FolderNameFieldProps {
  name: string
  indent: number
  /** Keeps the field open when it loses the focus, for new folders. */
  staysOnBlur?: boolean
  /** Called with an empty text when editing was cancelled or nothing was typed. */
  onEnd(name: string): void
}

function FolderNameField({ name, indent, staysOnBlur, onEnd }: FolderNameFieldProps) {
  const { t } = useTranslation()
  /** `null` until the user types, so that changes by others are shown. */
  const [typed, setTyped] = useState<string | null>(null)
  // An emptied field is `''`, not `null`, so it stays empty instead of showing the old name again.
  const text = typed ?? name
  // Passes on only what was typed, not the text shown. Leaving an untouched field therefore can't
  // overwrite a name that others have changed meanwhile.
  const end = () => onEnd(typed?.trim() ?? '')
  // Closing through the layer passes an empty text, which discards what was typed.
  const layer = useFieldLayer(true, () => onEnd(''))
  const onKeyDown = (event: KeyboardEvent) => {
    // An Enter that confirms a composed character, as in Japanese input, must not end the editing.
    // With a blank text, Enter does nothing and the field stays open.
    if (event.key !== 'Enter' || isComposing(event.nativeEvent) || !text.trim()) return
    event.preventDefault()
    end()
  }
  return (
    <Input
      autoFocus
      aria-label={t('mindMap.folderName')}
      placeholder={t('mindMap.folderName')}
      value={text}
      onChange={(event) => setTyped(event.target.value)}
      onKeyDown={onKeyDown}
      onFocus={layer.onFocus}
      onBlur={() => {
        layer.onBlur()
        // When renaming, leaving the field saves like Enter does. A new folder needs Enter, so
        // clicking elsewhere doesn't create one by accident.
        if (!staysOnBlur) end()
      }}
      style={{ marginLeft: indent }}
      className="my-0.5 h-7 min-w-0 flex-1"
    />
  )
}
