/*
 * Shows the map as a nested list in a side panel and lets the user select, fold and rename nodes
 * there. `MindMapOutline` reads the root and the primary selection from the editor and passes them
 * to `OutlineRow`, which renders itself again for the children of an unfolded node. Rows send
 * their changes to the editor, and the updated document comes back down as new props. Only the
 * renaming flag is kept in the row itself.
 */
import clsx from 'clsx'
import { ChevronDown, ChevronRight, ListTree } from 'lucide-react'
import { memo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { MindMapNode } from './document'
import { type MindMapEditor, useEditor } from './editor/createEditor'
import * as ops from './editor/operations'
import { getPrimaryId } from './editor/state'
import { NodeField } from './nodes/NodeField'
import './texts'

interface OutlineRowProps {
  node: MindMapNode
  /**
   * Counts from 0 at the root and sets the indentation as depth * 20 + 8 pixels: 8 for the root,
   * 48 for a grandchild.
   */
  depth: number
  /**
   * The row with this id is highlighted; null highlights none.
   */
  primaryId: string | null
  editor: MindMapEditor
}

/** The complete map as an indented list, even while one branch is focused. */
export function MindMapOutline({ editor }: { editor: MindMapEditor }) {
  const { t } = useTranslation()
  const root = useEditor(editor, (state) => state.document.root)
  const primaryId = useEditor(editor, getPrimaryId)
  return (
    <aside className="flex w-60 min-w-50 shrink-0 flex-col border-line border-r bg-surface max-md:absolute max-md:inset-y-0 max-md:left-0 max-md:z-[3]">
      <h2 className="ui-caption flex items-center gap-1.5 px-3 py-2">
        <ListTree className="size-3.5" />
        {t('mindMap.outline')}
      </h2>
      <ul className="min-h-0 flex-1 overflow-y-auto overscroll-contain pb-3">
        <OutlineRow node={root} depth={0} primaryId={primaryId} editor={editor} />
      </ul>
    </aside>
  )
}

const OutlineRow = memo(function OutlineRow({ node, depth, primaryId, editor }: OutlineRowProps) {
  const { t } = useTranslation()
  // Set by a double click or F2 to the value of `canWrite`, so in a read-only map the row never
  // turns into a text field.
  const [isRenaming, setRenaming] = useState(false)
  // A node without children gets an empty spacer as wide as the fold button, which keeps texts of
  // the same depth aligned.
  const hasChildren = node.children.length > 0
  const Chevron = node.collapsed ? ChevronRight : ChevronDown
  return (
    <li>
      <div
        style={{ paddingLeft: depth * 20 + 8 }}
        className={clsx(
          'flex min-h-7 items-center gap-0.5 pr-2 text-sm pointer-coarse:min-h-9',
          node.id === primaryId ? 'bg-active text-primary' : 'text-secondary hover:bg-hover',
        )}
      >
        {hasChildren ? (
          <button
            type="button"
            aria-expanded={!node.collapsed}
            aria-label={`${t(node.collapsed ? 'mindMap.unfold' : 'mindMap.fold')}: ${node.text}`}
            onClick={() => editor.runViewOperation(ops.toggleNodeCollapse(node.id))}
            className="grid size-4 shrink-0 place-items-center text-faint"
          >
            <Chevron className="size-3.5" />
          </button>
        ) : (
          <span className="size-4 shrink-0" />
        )}
        {isRenaming ? (
          <NodeField
            text={node.text}
            onType={(text) => editor.changeText(node.id, text)}
            onEnd={() => {
              // Typing has already reached the editor through `changeText`, so ending the edit
              // only closes the field and commits.
              setRenaming(false)
              editor.commit()
            }}
            className="ui-field h-auto! min-h-0! px-1.5! py-px!"
          />
        ) : (
          <button
            type="button"
            onClick={() => editor.run(ops.selectAnywhere(node.id))}
            onDoubleClick={() => setRenaming(editor.canWrite)}
            onKeyDown={(event) => {
              // Other keys keep their normal effect on the button, such as Enter and Space
              // clicking it to select the node.
              if (event.key !== 'F2') return
              event.preventDefault()
              setRenaming(editor.canWrite)
            }}
            className="min-w-0 flex-1 self-stretch truncate text-left"
          >
            {node.text}
          </button>
        )}
      </div>
      {hasChildren && !node.collapsed && (
        <ul>
          {node.children.map((child) => (
            <OutlineRow key={child.id} node={child} depth={depth + 1} primaryId={primaryId} editor={editor} />
          ))}
        </ul>
      )}
    </li>
  )
})
