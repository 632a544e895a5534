/*
 * Shows the toolbar for one selected node, with its menu of further commands, and a shorter one
 * for several nodes. Both put their buttons into a common frame that converts the layout to canvas
 * pixels and looks for a free place near the node, or else docks at an edge. Buttons and menu
 * items pass operations to `editor.run`, and the document comes back through the props. Links and
 * notes are first asked for in a dialog and are written only if the text has changed.
 */
import clsx from 'clsx'
import {
  ClipboardPaste,
  Copy,
  Ellipsis,
  Focus,
  Link,
  ListPlus,
  Pencil,
  Plus,
  Scissors,
  Spline,
  SquareDashed,
  StickyNote,
  Trash2,
} from 'lucide-react'
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { showPromptDialog } from '@/shell/feedback'
import { IconButton } from '@/ui/IconButton'
import { Menu, MenuItem, MenuLabel, MenuSeparator } from '@/ui/Menu'
import { mindMapMarkers, mindMapSwatches, mindMapThemes } from '../appearance'
import { type CanvasView, useCanvasView } from '../canvas/canvasView'
import type { MindMapNode } from '../document'
import { type MindMapEditor, useEditor } from '../editor/createEditor'
import * as ops from '../editor/operations'
import type { Box } from '../layout/bounds'
import type { MindMapLayoutNode, MindMapLayoutResult } from '../layout/layout'
import { TextDialog } from '../TextDialog'
import { MindMapMarkerIcons } from './MarkerIcons'
import { placeToolbar } from './placeToolbar'
import '../texts'

/**
 * `node` is the placed node with its position and depth, and `node.data` is the node of the
 * document. `layout` is needed for the boxes of the other nodes, which the toolbar should not
 * cover.
 */
interface MindMapNodeToolbarProps {
  editor: MindMapEditor
  view: CanvasView
  node: MindMapLayoutNode
  layout: MindMapLayoutResult
}

/**
 * In layout units, so it is multiplied by the zoom like the node sizes.
 */
const foldButtonWidth = 18

/** The last two groups of the menu. Add further commands here. */
const nodeCommands: readonly (readonly NodeCommand[])[] = [
  [
    { labelKey: 'focusNode', icon: <Focus />, operation: ops.focusNode },
    { labelKey: 'copyNode', icon: <Copy />, shortcut: 'Ctrl+C', operation: ops.copyNode },
    { labelKey: 'cutNode', icon: <Scissors />, shortcut: 'Ctrl+X', operation: ops.cutNode },
    { labelKey: 'pasteNode', icon: <ClipboardPaste />, shortcut: 'Ctrl+V', operation: () => ops.pasteNode },
  ],
  [
    { labelKey: 'addRelation', icon: <Spline />, operation: ops.startRelation },
    { labelKey: 'addBoundary', icon: <SquareDashed />, operation: () => ops.createBoundary },
  ],
]

/** The toolbar of the selected node. It is placed near the node without covering others or leaving the canvas. */
export function MindMapNodeToolbar({ editor, view, node, layout }: MindMapNodeToolbarProps) {
  const { t } = useTranslation()
  // Depth in the layout and the root of the document are checked separately. A node at depth 0
  // that isn't the root of the document gets no button for siblings, but can still be deleted.
  const isTopNode = node.depth === 0
  const rootId = useEditor(editor, (state) => state.document.root.id)
  // Works for children and siblings alike, because both operations take the id of the node and the
  // text of the new one.
  const add = (operation: typeof ops.addChildNode) => editor.run(operation(node.id, t('mindMap.newNode')))
  return (
    <FloatingToolbar view={view} node={node} layout={layout}>
      <ToolButton label={t('mindMap.addChild')} icon={<Plus />} isFirst onClick={() => add(ops.addChildNode)} />
      {!isTopNode && (
        <ToolButton label={t('mindMap.addSibling')} icon={<ListPlus />} onClick={() => add(ops.addSiblingNode)} />
      )}
      <ToolButton
        label={t('mindMap.editNode')}
        icon={<Pencil />}
        onClick={() => editor.run(ops.startEditing(node.id))}
      />
      {node.data.id !== rootId && <DeleteButton editor={editor} />}
      <span aria-hidden className="mx-1 h-4 border-line border-l" />
      <NodeMenu editor={editor} node={node.data} />
    </FloatingToolbar>
  )
}

/**
 * Here `node` only decides where the toolbar is placed. The operations take no id and work on the
 * state of the editor, so they apply to the whole selection.
 */
export function MultiSelectionToolbar({ editor, view, node, layout }: MindMapNodeToolbarProps) {
  const { t } = useTranslation()
  return (
    <FloatingToolbar view={view} node={node} layout={layout}>
      <ToolButton
        label={t('mindMap.addBoundary')}
        icon={<SquareDashed />}
        onClick={() => editor.run(ops.createBoundary)}
      />
      <DeleteButton editor={editor} />
    </FloatingToolbar>
  )
}

/** For touch devices, which have no delete key. */
function DeleteButton({ editor }: { editor: MindMapEditor }) {
  const { t } = useTranslation()
  // The button is rendered on each device and shown by CSS only for coarse pointers. With
  // `contents`, the wrapper has no box of its own, and the button lines up with the others in the
  // flex row.
  return (
    <span className="hidden pointer-coarse:contents">
      <ToolButton
        label={t('mindMap.deleteNode')}
        icon={<Trash2 />}
        onClick={() => editor.run(ops.deleteSelectedNodes)}
      />
    </span>
  )
}

interface FloatingToolbarProps extends Pick<MindMapNodeToolbarProps, 'view' | 'node' | 'layout'> {
  children: ReactNode
}

/**
 * The position is one string with two meanings: either "top" or "bottom" for a bar at the edge, or
 * a pair of lengths for a CSS translation.
 */
function FloatingToolbar({ view, node, layout, children }: FloatingToolbarProps) {
  const toolbar = useRef<HTMLDivElement>(null)
  // An estimate for the first render, before there is an element to measure. The height of 36 is
  // that of `h-9` with a root font size of 16 pixels.
  const [size, setSize] = useState({ width: 320, height: 36 })
  // A layout effect runs before the browser paints, so a toolbar placed by the estimate isn't
  // seen. It measures once after mounting. Returning the former object for an equal size spares a
  // further render.
  useLayoutEffect(() => {
    const { offsetWidth: width = 0, offsetHeight: height = 0 } = toolbar.current ?? {}
    setSize((before) => (before.width === width && before.height === height ? before : { width, height }))
  }, [])

  // The selector returns a string rather than an object, so two equal positions also compare as
  // equal.
  const position = useCanvasView(view, (currentView) => {
    // `x` and `y` of the view are offsets in canvas pixels and aren't scaled, whereas layout
    // coordinates are multiplied by the zoom.
    const { x: left, y: top, zoom } = currentView.get()
    const toCanvasBox = ({ x, y, width, height, data }: MindMapLayoutNode): Box => {
      // The folding button is outside of the box.
      const overhang = data.children.length > 0 ? foldButtonWidth : 0
      // The box is widened on both sides, whichever side the button is on. With an offset of 10, a
      // zoom of 2 and a parent node at x 100 that is 80 wide, it starts at 10 + 82 * 2 = 174 and
      // is 116 * 2 = 232 wide.
      return {
        x: left + (x - overhang) * zoom,
        y: top + y * zoom,
        width: (width + 2 * overhang) * zoom,
        height: height * zoom,
      }
    }
    const nodeBox = toCanvasBox(node)
    // The toolbar keeps its size at any zoom, so the nodes are converted to canvas pixels before
    // they are compared with it.
    const freePosition = placeToolbar(nodeBox, layout.nodes.map(toCanvasBox), size, currentView.size())
    if (freePosition) return `${freePosition.x}px, ${freePosition.y}px`
    // The bar goes to the top only if the node starts more than 8 pixels below it. With a height
    // of 36, a node at 45 gives "top", and one at 44 gives "bottom", so the bar doesn't hide the
    // node at the top.
    return nodeBox.y > size.height + 8 ? 'top' : 'bottom'
  })
  // If there is no free place, the toolbar becomes a bar at the edge, which reduces the canvas.
  const isAtEdge = position === 'top' || position === 'bottom'
  // A translation counts from the upper left corner, which is why the free toolbar needs `left-0`
  // and `top-0`. At an edge there is no translation, and `left-0` with `right-0` stretches the bar
  // over the full width.
  return (
    <div
      ref={toolbar}
      data-mindmap-floating-toolbar
      style={isAtEdge ? undefined : { transform: `translate(${position})` }}
      className={clsx(
        'absolute left-0 z-[2] flex h-9 items-center gap-px px-1 pointer-coarse:h-12',
        isAtEdge ? 'right-0 justify-center border-line bg-elevated-solid' : 'ui-panel top-0',
        position === 'top' && 'top-0 border-b',
        position === 'bottom' && 'bottom-0 border-t',
      )}
    >
      {children}
    </div>
  )
}

interface ToolButtonProps {
  label: string
  icon: ReactNode
  isFirst?: boolean
  onClick(): void
}

/**
 * The visible label disappears on narrow screens and for coarse pointers, so the name of the
 * button has to come from `aria-label`. `isFirst` only changes the colour.
 */
function ToolButton({ label, icon, isFirst, onClick }: ToolButtonProps) {
  return (
    <button
      type="button"
      aria-label={label}
      onClick={onClick}
      className={clsx(
        'flex h-7 items-center gap-1.5 rounded-button px-2 font-medium text-sm hover:bg-hover pointer-coarse:size-10 pointer-coarse:justify-center [&_svg]:size-3.5 pointer-coarse:[&_svg]:size-[18px]',
        isFirst ? 'text-accent-strong' : 'text-secondary',
      )}
    >
      {icon}
      <span className="whitespace-nowrap max-sm:hidden pointer-coarse:hidden">{label}</span>
    </button>
  )
}

/**
 * `labelKey` is both the translation key below `mindMap` and the React key, so it must be unique
 * within its group. `operation` gets the id of the node and returns what `editor.run` executes.
 * Commands that need no id ignore it, as pasting does.
 */
interface NodeCommand {
  labelKey: 'focusNode' | 'copyNode' | 'cutNode' | 'pasteNode' | 'addRelation' | 'addBoundary'
  icon: ReactNode
  shortcut?: string
  operation(id: string): ReturnType<typeof ops.copyNode>
}

function NodeMenu({ editor, node }: { editor: MindMapEditor; node: MindMapNode }) {
  const { t } = useTranslation()
  const { id } = node
  // The dialog is rendered beside the menu and not inside it, so whether it is shown depends on
  // this state alone.
  const [isEditingNote, setEditingNote] = useState(false)
  const askForLink = async () => {
    const defaultValue = node.link ?? 'https://'
    const text = await showPromptDialog({ title: t('mindMap.enterLink'), defaultValue, allowEmpty: true })
    // An unchanged link isn't saved, because others may have changed it in the meantime.
    if (text !== null && text !== defaultValue) editor.run(ops.setNodeLink(id, text))
  }
  // Themes are applied by their index, so the list has to be shown whole and in its own order. The
  // groups at the end take the label of their first command as key, so no two may begin with the
  // same command. The swatch that clears the colour appears only if the node has a background.
  return (
    <>
      <Menu
        align="end"
        trigger={
          <IconButton label={t('common.more')} className="pointer-coarse:size-10">
            <Ellipsis />
          </IconButton>
        }
        className="max-h-80 w-56 overflow-y-auto"
      >
        <MenuLabel>{t('mindMap.markers')}</MenuLabel>
        <div className="grid grid-cols-2">
          {mindMapMarkers.map(({ key, labelKey }) => (
            <MenuItem
              key={key}
              icon={<MindMapMarkerIcons markers={[key]} />}
              onSelect={() => editor.run(ops.toggleNodeMarker(id, key))}
              className="gap-1.5! pr-0! text-sm"
            >
              {t(labelKey)}
            </MenuItem>
          ))}
        </div>
        <MenuSeparator />
        <MenuLabel>{t('mindMap.nodeColors')}</MenuLabel>
        <div className="flex flex-wrap gap-0.5 px-1 pb-1">
          {node.style?.bg && (
            <Swatch label={t('mindMap.clearColor')} onSelect={() => editor.run(ops.setNodeStyle(id, null))} />
          )}
          {mindMapSwatches.map((style) => (
            <Swatch
              key={style.bg}
              label={style.bg}
              color={style.bg}
              onSelect={() => editor.run(ops.setNodeStyle(id, style))}
            />
          ))}
        </div>
        <MenuSeparator />
        <MenuItem icon={<Link />} onSelect={() => void askForLink()}>
          {t('mindMap.setLink')}
        </MenuItem>
        <MenuItem icon={<StickyNote />} onSelect={() => setEditingNote(true)}>
          {t('mindMap.setNote')}
        </MenuItem>
        <MenuSeparator />
        <MenuLabel>{t('mindMap.themes')}</MenuLabel>
        {mindMapThemes.map(({ name, nameKey, levels }, index) => (
          <MenuItem
            key={name}
            icon={
              <span aria-hidden className="flex">
                {levels.map(({ bg }) => (
                  <i
                    key={bg}
                    style={{ backgroundColor: bg }}
                    className="-mr-1 size-3 rounded-full ring-[1.5px] ring-elevated-solid"
                  />
                ))}
              </span>
            }
            onSelect={() => editor.run(ops.applyMindMapTheme(index))}
          >
            <span className="pl-1">{t(nameKey)}</span>
          </MenuItem>
        ))}
        {nodeCommands.map((group) => (
          <div key={group[0]?.labelKey}>
            <MenuSeparator />
            {group.map(({ labelKey, icon, shortcut, operation }) => (
              <MenuItem key={labelKey} icon={icon} shortcut={shortcut} onSelect={() => editor.run(operation(id))}>
                {t(`mindMap.${labelKey}`)}
              </MenuItem>
            ))}
          </div>
        ))}
      </Menu>
      {isEditingNote && (
        <TextDialog
          draftKey="mindmap-notes"
          subjectId={id}
          title={t('mindMap.enterNote')}
          label={t('mindMap.enterNote')}
          rows={5}
          text={node.note ?? ''}
          action={t('common.save')}
          onSend={(text, base) => {
            // `base` comes from the dialog, because `node.note` may have changed while it was
            // open. The operation gets both texts, and an unchanged note causes no edit.
            setEditingNote(false)
            if (text !== base) editor.run(ops.changeNodeNote(id, base, text))
          }}
          onClose={() => setEditingNote(false)}
        />
      )}
    </>
  )
}

/**
 * Without `color`, the swatch shows a cross and stands for clearing. The item has no visible text,
 * so `aria-label` and `title` carry its name.
 */
function Swatch({ label, color, onSelect }: { label: string; color?: string; onSelect(): void }) {
  return (
    <MenuItem
      aria-label={label}
      title={label}
      icon={
        <span
          style={{ backgroundColor: color }}
          className="grid size-5 place-items-center rounded-full border border-line text-2xs"
        >
          {color ? '' : '✕'}
        </span>
      }
      onSelect={onSelect}
      className="size-7! min-h-0! justify-center! p-0! [&>span:last-child]:hidden"
    />
  )
}
