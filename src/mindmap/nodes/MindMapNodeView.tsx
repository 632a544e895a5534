/*
 * Draws one laid-out node as a box and, next to it, the button that folds its children. Position
 * and size come from the layout, except during editing: then a `NodeField` replaces the text, and
 * the width measured for the typed text is kept in local state until the layout catches up. Input
 * leaves through the shared `actions`, mostly with the node's id, so the component changes no
 * document itself. The comparison given to `memo` decides which nodes render again after a new
 * layout.
 */
import type { TFunction } from 'i18next'
import { ExternalLink, StickyNote } from 'lucide-react'
import { type DragEvent, type MouseEvent, memo, type PointerEvent, useState } from 'react'
import { countDescendants } from '../editor/tree'
import type { Box } from '../layout/bounds'
import { type MindMapLayoutNode, mindMapNodeSize } from '../layout/layout'
import { openableLink } from '../links'
import { MindMapMarkerIcons } from './MarkerIcons'
import { NodeField } from './NodeField'
import '../texts'

/** Callbacks of all nodes. Their identity is stable, so that unchanged nodes don't render again. */
export interface NodeActions {
  click(id: string, event: Pick<MouseEvent, 'ctrlKey' | 'metaKey' | 'shiftKey'>): void
  startEditing(id: string): void
  toggleCollapsed(id: string): void
  /**
   * Called for each input, and once with the unchanged text when the field opens.
   */
  changeText(id: string, text: string): void
  /**
   * Reached from Enter as well as from leaving the field, and nothing in the field prevents both
   * for one edit. Passed on without its object, so it must not rely on `this`; the same holds for
   * `dragEnd`.
   */
  commit(): void
  commitAndAddChild(id: string): void
  /** Called when the edited text becomes wider. */
  bringInSight(box: Box): void
  startResize(id: string, width: number, event: PointerEvent): void
  dragStart(id: string, event: DragEvent): void
  dragOver(id: string, event: DragEvent): void
  drop(id: string, event: DragEvent): void
  dragEnd(): void
}

interface MindMapNodeViewProps {
  node: MindMapLayoutNode
  selected: boolean
  isEditing: boolean
  match: 'match' | 'current' | undefined
  isDropTarget: boolean
  /**
   * Gates dragging, editing by double click and the resize handle. Selecting and folding work
   * without it.
   */
  canWrite: boolean
  isLeftOfParent: boolean
  actions: NodeActions
  /** Passed down, because calling `useTranslation` in thousands of nodes is slow. */
  t: TFunction
}

/** Compares positions, because each change creates a new layout in which most nodes are unchanged. */
export const MindMapNodeView = memo(NodeView, ({ node: one, ...flags }, { node: other, ...otherFlags }) => {
  // A change of only `height`, `children` or `collapsed` doesn't render the node again; that takes
  // a new `data` object or a different box.
  const isSameBox = one.x === other.x && one.y === other.y && one.width === other.width && one.depth === other.depth
  // `flags` holds all props except `node`, so a new prop is compared without a change here. They
  // are compared by identity: an `actions` object created anew in each render would make every
  // node render again.
  return (
    isSameBox &&
    one.data === other.data &&
    (Object.keys(flags) as (keyof typeof flags)[]).every((name) => flags[name] === otherFlags[name])
  )
})

function NodeView({
  node,
  selected,
  isEditing,
  match,
  isDropTarget,
  canWrite,
  isLeftOfParent,
  actions,
  t,
}: MindMapNodeViewProps) {
  const { id, x, y, width, height, depth, data, collapsed } = node
  const { style, note, markers } = data
  const [typedWidth, setTypedWidth] = useState(0)
  // Other nodes don't move until editing is finished.
  const shownWidth = isEditing ? Math.max(width, typedWidth) : width
  // A node left of its parent grows to the left, so that the edge facing the parent stays in
  // place. With x = 100, width = 80 and 120 shown, left is 60 and the right edge remains at 180.
  const getLeft = (shown: number) => (isLeftOfParent ? x + width - shown : x)
  const link = openableLink(data.link)
  // Links that can't be opened are shown as text.
  const tooltip = [note, link ? undefined : data.link].filter(Boolean).join('\n')
  // Most nodes contain only text and need fewer elements.
  const isRich = isEditing || !!(markers || data.link || note)
  // `collapsed` counts by itself, so a folded node keeps its button even if the layout lists no
  // children for it.
  const hasFoldButton = !isEditing && (node.children.length > 0 || collapsed)

  const type = (text: string) => {
    // Measured with the node's other data, because the text isn't the only input of the layout's
    // size function.
    const next = mindMapNodeSize({ ...data, text }).width
    setTypedWidth(next)
    // `shownWidth` still belongs to the previous render here, so this runs only when the text
    // outgrows what is on the screen: at 120 shown, 130 calls it and 110 doesn't.
    if (next > shownWidth) actions.bringInSight({ x: getLeft(next), y, width: next, height })
    actions.changeText(id, text)
  }

  return (
    <>
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the editor's keys act on the selected node */}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: as above */}
      <div
        data-mindmap-node-id={id}
        data-mindmap-node-surface
        data-depth={Math.min(depth, 3)}
        data-selected={selected || undefined}
        data-match={match}
        data-drop-target={isDropTarget || undefined}
        data-coloured={style?.bg ? '' : undefined}
        data-rich={isRich || undefined}
        draggable={canWrite && !isEditing}
        onClick={(event) => {
          event.stopPropagation()
          // While editing, clicks land in the text field and must not change the selection.
          if (!isEditing) actions.click(id, event)
        }}
        onDoubleClick={(event) => {
          event.stopPropagation()
          // The browser sends two click events first, so `click` has already run for this node.
          if (canWrite) actions.startEditing(id)
        }}
        onContextMenu={(event) => event.preventDefault()}
        onDragStart={(event) => actions.dragStart(id, event)}
        onDragOver={(event) => actions.dragOver(id, event)}
        onDrop={(event) => actions.drop(id, event)}
        onDragEnd={actions.dragEnd}
        style={{
          left: getLeft(shownWidth),
          top: y,
          width: shownWidth,
          [isEditing ? 'minHeight' : 'height']: height,
          ...(style && { backgroundColor: style.bg, color: style.color, borderColor: style.border }),
        }}
        className="mindmap-node"
      >
        {markers && <MindMapMarkerIcons markers={markers} />}
        {link && (
          <a
            href={link}
            target="_blank"
            rel="noopener noreferrer"
            aria-label={t('mindMap.openLink')}
            title={link}
            draggable={false}
            onClick={(event) => event.stopPropagation()}
          >
            <ExternalLink className="size-3 opacity-70" />
          </a>
        )}
        {tooltip && (
          <span title={tooltip}>
            <StickyNote className="size-3 opacity-70" />
          </span>
        )}
        {isEditing ? (
          <NodeField
            text={data.text}
            onType={type}
            onEnd={actions.commit}
            onAddChild={() => actions.commitAndAddChild(id)}
            className="bg-transparent py-[7px] text-center outline-none"
          />
        ) : isRich ? (
          <span className="truncate">{data.text}</span>
        ) : (
          data.text
        )}
        {selected && !isEditing && canWrite && (
          // biome-ignore lint/a11y/useKeyWithClickEvents: dragged with the pointer; else the width follows the text
          <span
            role="img"
            aria-label={t('mindMap.resizeNode')}
            data-mindmap-node-resize-handle
            onPointerDown={(event) => actions.startResize(id, width, event)}
            onClick={(event) => event.stopPropagation()}
            className="absolute inset-y-2 right-0 w-2 cursor-ew-resize touch-none after:absolute after:inset-y-0.5 after:right-0.5 after:w-1 after:rounded-full after:bg-accent/50"
          />
        )}
      </div>
      {hasFoldButton && (
        <button
          type="button"
          aria-expanded={!collapsed}
          aria-label={`${t(collapsed ? 'mindMap.unfold' : 'mindMap.fold')}: ${data.text}`}
          tabIndex={-1}
          onClick={(event) => {
            // The button is a sibling of the box, so this keeps the click from their common
            // ancestors, not from the box.
            event.stopPropagation()
            actions.toggleCollapsed(id)
          }}
          style={{ left: isLeftOfParent ? x - 18 : x + width - 2, top: y + height / 2 - 10 }}
          className="mindmap-fold"
        >
          {collapsed ? `+${countDescendants(data)}` : '−'}
        </button>
      )}
    </>
  )
}
