/*
 * Renders the bar above an open map: title, save status, undo and redo, and the view tools. What
 * belongs to the map or its canvas is read through selectors on `editor` and `view`, and changes
 * go back through `editor.run` or `view.zoomBy`. The open or closed panels belong to the parent,
 * which passes them as flags and is told of a click through `onToggle`. Without `canWrite` the
 * undo, redo, layout and node style controls are left out and a read-only badge replaces the save
 * status.
 */
import clsx from 'clsx'
import {
  ArrowLeftRight,
  Check,
  CloudOff,
  FileDown,
  FileUp,
  ListTree,
  LocateFixed,
  Map as MapIcon,
  Maximize,
  Minimize,
  Network,
  Redo2,
  RefreshCw,
  Square,
  TextAlignStart,
  TextSearch,
  Undo2,
  ZoomIn,
  ZoomOut,
} from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { OpenDrawerButton } from '@/shell/OpenDrawerButton'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { IconButton } from '@/ui/IconButton'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import { type CanvasView, useCanvasView } from './canvas/canvasView'
import { layoutOf, type MindMapNodeStyle, nodeStyleOf } from './document'
import { type MindMapEditor, useEditor } from './editor/createEditor'
import * as ops from './editor/operations'
import type { SaveState } from './saving'
import './texts'

interface MindMapHeaderProps {
  title: string
  saveState: SaveState
  editor: MindMapEditor
  view: CanvasView
  isFullscreen: boolean
  isOutlineOpen: boolean
  isMinimapShown: boolean
  isSearchOpen: boolean
  onOpenList(): void
  onFit(): void
  /**
   * The header only reports which panel was clicked. The parent decides whether that opens or
   * closes it, then passes the new flag back.
   */
  onToggle(name: 'fullscreen' | 'outline' | 'minimap' | 'search'): void
  onExportMarkdown(): void
  /**
   * Undefined hides the import button, whereas export is offered for read-only maps too.
   */
  onImportMarkdown: (() => void) | undefined
}

/**
 * The order here is the order of the choices in the node style control. Each style name also
 * completes a text key, so 'card' needs a text `mindMap.card`.
 */
const nodeStyles: readonly { style: MindMapNodeStyle; icon: ReactNode }[] = [
  { style: 'card', icon: <Square /> },
  { style: 'minimal', icon: <TextAlignStart /> },
]

export function MindMapHeader({
  title,
  saveState,
  editor,
  view,
  isFullscreen,
  isOutlineOpen,
  isMinimapShown,
  isSearchOpen,
  onOpenList,
  onFit,
  onToggle,
  onExportMarkdown,
  onImportMarkdown,
}: MindMapHeaderProps) {
  const { t } = useTranslation()
  // Undo and redo are enabled by whether the editor's history has an entry on that side, so an
  // untouched map with both lists empty disables both.
  const canUndo = useEditor(editor, (state) => state.past.length > 0)
  const canRedo = useEditor(editor, (state) => state.future.length > 0)
  // A focused branch brings up the button that runs `focusNode(null)`. It doesn't depend on
  // `canWrite`, so readers can get back to the whole map as well.
  const isFocused = useEditor(editor, (state) => state.focusId !== null)
  const isRelating = useEditor(editor, (state) => state.relation !== null)
  const layout = useEditor(editor, (state) => layoutOf(state.document))
  // The zoom is a factor, shown as a whole percentage: 0.854 becomes 85. The zoom buttons pass
  // steps of 0.15 to the view, not percentages.
  const zoom = useCanvasView(view, (currentView) => Math.round(currentView.get().zoom * 100))
  const { canWrite } = editor
  // Switches between the two layouts; whatever isn't 'right' becomes 'right'. The document is
  // copied with the new layout instead of being changed in place, so the earlier document object
  // stays as it was.
  const toggleLayout = () =>
    editor.run(({ document }) => ({
      document: { ...document, layout: layout === 'right' ? 'left-right' : 'right' },
      kind: 'quiet',
    }))
  return (
    <header
      data-mobile-safe-topbar
      className="@container flex min-h-11 shrink-0 flex-wrap items-center gap-x-px border-line border-b px-2 md:py-1 md:pr-2.5 md:pl-5"
    >
      {isFocused && (
        <Button size="sm" variant="outline" onClick={() => editor.run(ops.focusNode(null))} className="mr-2">
          {t('mindMap.showAll')}
        </Button>
      )}
      <OpenDrawerButton />
      <IconButton size="lg" label={t('mindMap.openList')} onClick={onOpenList} className="md:hidden">
        <Network />
      </IconButton>
      <div className="flex min-w-0 flex-1 items-center">
        <h1 className="mr-2.5 truncate font-semibold text-md tracking-tight max-md:text-lg">{title}</h1>
        {canWrite ? <SaveStatus state={saveState} /> : <Badge>{t('mindMap.readOnly')}</Badge>}
        {isRelating && (
          <span role="status" className="ml-3 animate-pulse truncate text-sm text-warning">
            {t('mindMap.drawingRelation')}
          </span>
        )}
      </div>
      {canWrite && (
        <>
          <ToolButton label={t('mindMap.undo')} disabled={!canUndo} onClick={editor.undo} icon={<Undo2 />} />
          <ToolButton label={t('mindMap.redo')} disabled={!canRedo} onClick={editor.redo} icon={<Redo2 />} />
        </>
      )}
      {/* On a line of its own in narrow headers. */}
      <div className="flex flex-wrap items-center gap-px @max-3xl:order-last @max-3xl:w-full max-md:justify-between @max-3xl:pb-1">
        <ToolSeparator />
        <ToolButton
          label={t('mindMap.outline')}
          pressed={isOutlineOpen}
          onClick={() => onToggle('outline')}
          icon={<ListTree />}
        />
        {canWrite && (
          <ToolButton
            label={t(layout === 'right' ? 'mindMap.layoutRight' : 'mindMap.layoutBoth')}
            pressed={layout === 'left-right'}
            onClick={toggleLayout}
            icon={<ArrowLeftRight />}
          />
        )}
        <ToolSeparator />
        <ToolButton label={t('mindMap.zoomOut')} onClick={() => view.zoomBy(-0.15)} icon={<ZoomOut />} />
        <span className="w-10 text-center text-secondary text-sm tabular-nums max-md:hidden">{zoom}%</span>
        <ToolButton label={t('mindMap.zoomIn')} onClick={() => view.zoomBy(0.15)} icon={<ZoomIn />} />
        <ToolButton label={t('mindMap.fitView')} onClick={onFit} icon={<LocateFixed />} />
        <ToolSeparator />
        <ToolButton
          label={t(isFullscreen ? 'mindMap.exitFullscreen' : 'mindMap.fullscreen')}
          pressed={isFullscreen}
          onClick={() => onToggle('fullscreen')}
          icon={isFullscreen ? <Minimize /> : <Maximize />}
        />
        <ToolButton
          label={t('mindMap.miniMap')}
          pressed={isMinimapShown}
          onClick={() => onToggle('minimap')}
          icon={<MapIcon />}
        />
        <ToolButton label={t('mindMap.exportMarkdown')} onClick={onExportMarkdown} icon={<FileDown />} />
        {onImportMarkdown && (
          <ToolButton label={t('mindMap.importMarkdown')} onClick={onImportMarkdown} icon={<FileUp />} />
        )}
        <ToolButton
          label={t('mindMap.searchNodes')}
          pressed={isSearchOpen}
          onClick={() => onToggle('search')}
          icon={<TextSearch />}
        />
      </div>
      {canWrite && <MindMapNodeStyleToggle editor={editor} />}
    </header>
  )
}

interface ToolButtonProps {
  label: string
  icon: ReactNode
  /**
   * Given only by buttons that switch something on and off, such as the outline or the layout.
   * One-time actions such as zoom or export leave it out.
   */
  pressed?: boolean
  disabled?: boolean
  onClick(): void
}

/**
 * Passes everything but the icon straight to `IconButton`, so an omitted `pressed` or `disabled`
 * stays undefined. The class enlarges the button for touch input.
 */
function ToolButton({ icon, ...rest }: ToolButtonProps) {
  return (
    <IconButton {...rest} className="pointer-coarse:size-9">
      {icon}
    </IconButton>
  )
}

/**
 * In a narrow header the tools have a line of their own, where a separator at the start would
 * divide nothing, so the first one is hidden there. Small screens show no separators.
 */
const ToolSeparator = () => (
  <span aria-hidden className="mx-1.5 h-4 border-line border-l max-md:hidden @max-3xl:first:hidden" />
)

function SaveStatus({ state }: { state: SaveState }) {
  const { t } = useTranslation()
  // `as const` keeps each pair a tuple. Without it both elements would have the type "icon or
  // string", and `Icon` couldn't be rendered as a component. A new save state needs an entry here,
  // because destructuring a missing one throws.
  const [Icon, color] = {
    saved: [Check, 'text-success'] as const,
    saving: [RefreshCw, 'text-accent'] as const,
    unsaved: [CloudOff, 'text-warning'] as const,
  }[state]
  // On small screens 'saved' and 'saving' shrink to their icon, with the words kept for screen
  // readers. 'unsaved' stays spelled out at each width.
  return (
    <span role="status" className="flex shrink-0 items-center gap-1 text-sm text-tertiary">
      <Icon aria-hidden className={clsx('size-[13px]', color)} />
      <span className={state === 'unsaved' ? 'text-warning' : 'max-sm:sr-only'}>{t(`mindMap.${state}`)}</span>
    </span>
  )
}

/** Switches the node style, which is stored in the map like its layout. */
function MindMapNodeStyleToggle({ editor }: { editor: MindMapEditor }) {
  const { t } = useTranslation()
  const current = useEditor(editor, (state) => nodeStyleOf(state.document))
  // Choosing the current style returns null instead of a change. Otherwise the document and its
  // `appearance` are both copied, so other appearance settings survive; for example, going from
  // 'card' to 'minimal' replaces `nodeStyle` alone.
  const selectStyle = (nodeStyle: MindMapNodeStyle) =>
    editor.run(({ document }) =>
      nodeStyle === current
        ? null
        : { document: { ...document, appearance: { ...document.appearance, nodeStyle } }, kind: 'quiet' },
    )
  return (
    <div title={t('mindMap.nodeStyle')} data-mindmap-appearance-control className="ml-2 max-sm:hidden">
      <SegmentedChoice
        look="raised"
        small
        label={t('mindMap.nodeStyle')}
        value={current}
        options={nodeStyles.map(({ style, icon }) => ({ value: style, label: t(`mindMap.${style}`), icon }))}
        onChange={selectStyle}
      />
    </div>
  )
}
