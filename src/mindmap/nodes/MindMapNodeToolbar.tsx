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
import { type CanvasView, useCanvasView } from '../canvas/view'
import type { MindMapNode } from '../document'
import { type MindMapEditor, useEditor } from '../editor/createEditor'
import * as act from '../editor/operations'
import type { Box } from '../layout/bounds'
import type { MindMapLayoutNode, MindMapLayoutResult } from '../layout/layout'
import { TextDialog } from '../TextDialog'
import { MindMapMarkerIcons } from './MarkerIcons'
import { placeToolbar } from './placeToolbar'
import '../texts'

interface MindMapNodeToolbarProps {
  editor: MindMapEditor
  view: CanvasView
  node: MindMapLayoutNode
  layout: MindMapLayoutResult
}

const foldWidth = 18

/** The last two groups of the menu. Add further commands here. */
const nodeCommands: readonly (readonly NodeCommand[])[] = [
  [
    { labelKey: 'focusNode', icon: <Focus />, operation: act.focusNode },
    { labelKey: 'copyNode', icon: <Copy />, shortcut: 'Ctrl+C', operation: act.copyNode },
    { labelKey: 'cutNode', icon: <Scissors />, shortcut: 'Ctrl+X', operation: act.cutNode },
    { labelKey: 'pasteNode', icon: <ClipboardPaste />, shortcut: 'Ctrl+V', operation: () => act.pasteNode },
  ],
  [
    { labelKey: 'addRelation', icon: <Spline />, operation: act.startRelation },
    { labelKey: 'addBoundary', icon: <SquareDashed />, operation: () => act.createBoundary },
  ],
]

/** The toolbar of the selected node. It is placed near the node without covering others or leaving the canvas. */
export function MindMapNodeToolbar({ editor, view, node, layout }: MindMapNodeToolbarProps) {
  const { t } = useTranslation()
  const isTop = node.depth === 0
  const rootId = useEditor(editor, (state) => state.document.root.id)
  const add = (operation: typeof act.addChildNode) => editor.run(operation(node.id, t('mindMap.newNode')))
  return (
    <Floating view={view} node={node} layout={layout}>
      <ToolButton label={t('mindMap.addChild')} icon={<Plus />} isFirst onClick={() => add(act.addChildNode)} />
      {!isTop && (
        <ToolButton label={t('mindMap.addSibling')} icon={<ListPlus />} onClick={() => add(act.addSiblingNode)} />
      )}
      <ToolButton
        label={t('mindMap.editNode')}
        icon={<Pencil />}
        onClick={() => editor.run(act.startEditing(node.id))}
      />
      {node.data.id !== rootId && <DeleteButton editor={editor} />}
      <span aria-hidden className="mx-1 h-4 border-line border-l" />
      <NodeMenu editor={editor} node={node.data} />
    </Floating>
  )
}

export function SeveralNodesBar({ editor, view, node, layout }: MindMapNodeToolbarProps) {
  const { t } = useTranslation()
  return (
    <Floating view={view} node={node} layout={layout}>
      <ToolButton
        label={t('mindMap.addBoundary')}
        icon={<SquareDashed />}
        onClick={() => editor.run(act.createBoundary)}
      />
      <DeleteButton editor={editor} />
    </Floating>
  )
}

/** For touch devices, which have no delete key. */
function DeleteButton({ editor }: { editor: MindMapEditor }) {
  const { t } = useTranslation()
  return (
    <span className="hidden pointer-coarse:contents">
      <ToolButton
        label={t('mindMap.deleteNode')}
        icon={<Trash2 />}
        onClick={() => editor.run(act.deleteSelectedNodes)}
      />
    </span>
  )
}

interface FloatingProps extends Pick<MindMapNodeToolbarProps, 'view' | 'node' | 'layout'> {
  children: ReactNode
}

function Floating({ view, node, layout, children }: FloatingProps) {
  const bar = useRef<HTMLDivElement>(null)
  const [size, setSize] = useState({ width: 320, height: 36 })
  useLayoutEffect(() => {
    const { offsetWidth: width = 0, offsetHeight: height = 0 } = bar.current ?? {}
    setSize((before) => (before.width === width && before.height === height ? before : { width, height }))
  }, [])

  const place = useCanvasView(view, (now) => {
    const { x: left, y: top, zoom } = now.get()
    const drawn = ({ x, y, width, height, data }: MindMapLayoutNode): Box => {
      // The folding button is outside of the box.
      const out = data.children.length > 0 ? foldWidth : 0
      return { x: left + (x - out) * zoom, y: top + y * zoom, width: (width + 2 * out) * zoom, height: height * zoom }
    }
    const own = drawn(node)
    const free = placeToolbar(own, layout.nodes.map(drawn), size, now.size())
    if (free) return `${free.x}px, ${free.y}px`
    return own.y > size.height + 8 ? 'top' : 'bottom'
  })
  // If there is no free place, the toolbar becomes a bar at the edge, which reduces the canvas.
  const isEdge = place === 'top' || place === 'bottom'
  return (
    <div
      ref={bar}
      data-mindmap-floating-toolbar
      style={isEdge ? undefined : { transform: `translate(${place})` }}
      className={clsx(
        'absolute left-0 z-[2] flex h-9 items-center gap-px px-1 pointer-coarse:h-12',
        isEdge ? 'right-0 justify-center border-line bg-elevated-solid' : 'ui-panel top-0',
        place === 'top' && 'top-0 border-b',
        place === 'bottom' && 'bottom-0 border-t',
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

interface NodeCommand {
  labelKey: 'focusNode' | 'copyNode' | 'cutNode' | 'pasteNode' | 'addRelation' | 'addBoundary'
  icon: ReactNode
  shortcut?: string
  operation(id: string): ReturnType<typeof act.copyNode>
}

function NodeMenu({ editor, node }: { editor: MindMapEditor; node: MindMapNode }) {
  const { t } = useTranslation()
  const { id } = node
  const [isWriting, setWriting] = useState(false)
  const askForLink = async () => {
    const defaultValue = node.link ?? 'https://'
    const text = await showPromptDialog({ title: t('mindMap.enterLink'), defaultValue, allowEmpty: true })
    // An unchanged link isn't saved, because others may have changed it in the meantime.
    if (text !== null && text !== defaultValue) editor.run(act.setNodeLink(id, text))
  }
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
              onSelect={() => editor.run(act.toggleNodeMarker(id, key))}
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
            <Swatch label={t('mindMap.clearColor')} onSelect={() => editor.run(act.setNodeStyle(id, null))} />
          )}
          {mindMapSwatches.map((style) => (
            <Swatch
              key={style.bg}
              label={style.bg}
              color={style.bg}
              onSelect={() => editor.run(act.setNodeStyle(id, style))}
            />
          ))}
        </div>
        <MenuSeparator />
        <MenuItem icon={<Link />} onSelect={() => void askForLink()}>
          {t('mindMap.setLink')}
        </MenuItem>
        <MenuItem icon={<StickyNote />} onSelect={() => setWriting(true)}>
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
            onSelect={() => editor.run(act.applyMindMapTheme(index))}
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
      {isWriting && (
        <TextDialog
          draftKey="mindmap-notes"
          about={id}
          title={t('mindMap.enterNote')}
          label={t('mindMap.enterNote')}
          rows={5}
          text={node.note ?? ''}
          action={t('common.save')}
          onSend={(text, base) => {
            setWriting(false)
            if (text !== base) editor.run(act.changeNodeNote(id, base, text))
          }}
          onClose={() => setWriting(false)}
        />
      )}
    </>
  )
}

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
