import { type DragEvent, type MouseEvent, type TouchEvent, useEffect, useRef } from 'react'
import { isNodeUnlocked } from '@/api/folderUnlock'
import { useMediaQuery } from '@/ui/useMediaQuery'
import type { KnowledgeTreeNode } from './model'
import type { TreeRowHandlers } from './TreeRow'
import type { TreeActions } from './useTreeActions'
import { rowOf } from './useTreeKeys'

interface TreePointerOptions {
  visible: readonly KnowledgeTreeNode[]
  unlocked: ReadonlySet<string>
  actions: TreeActions
  openMenuAt: TreeRowHandlers['openMenuAt']
}

const nodeDragType = 'application/x-sorna-tree-node'
const longPress = 600
const maxMove = 10

/** Event handlers for all rows: right click and long press open the menu, dragging moves a node or imports files. */
export function useTreePointer({ visible, unlocked, actions, openMenuAt }: TreePointerOptions) {
  // On touch screens, rows can't be dragged: a long press opens the menu instead.
  const isCoarse = useMediaQuery('(pointer: coarse)')
  const press = useRef<{ timer: ReturnType<typeof setTimeout>; x: number; y: number }>(null)
  const marked = useRef<HTMLElement | null>(null)

  const nodeOf = (row: HTMLElement | null) =>
    row ? visible.find(({ id }) => id === row.dataset.knowledgeTreeNodeId) : undefined

  const cancelPress = () => {
    clearTimeout(press.current?.timer)
    press.current = null
  }

  const mark = (row: HTMLElement | null) => {
    if (marked.current === row) return
    marked.current?.removeAttribute('data-drop')
    row?.setAttribute('data-drop', '')
    marked.current = row
  }

  useEffect(() => () => clearTimeout(press.current?.timer), [])

  return {
    isCoarse,
    handlers: {
      onContextMenu: (event: MouseEvent) => {
        const node = nodeOf(rowOf(event.target))
        cancelPress()
        if (!node) return
        event.preventDefault()
        openMenuAt(event.clientX, event.clientY, node)
      },
      onTouchStart: (event: TouchEvent) => {
        cancelPress()
        const touch = event.touches[0]
        const node = nodeOf(rowOf(event.target))
        if (!touch || !node) return
        const { clientX: x, clientY: y } = touch
        press.current = { x, y, timer: setTimeout(() => openMenuAt(x, y, node), longPress) }
      },
      onTouchMove: (event: TouchEvent) => {
        const touch = event.touches[0]
        const start = press.current
        if (!touch || !start) return
        if ((touch.clientX - start.x) ** 2 + (touch.clientY - start.y) ** 2 > maxMove ** 2) cancelPress()
      },
      onTouchEnd: cancelPress,
      onTouchCancel: cancelPress,

      onDragStart: (event: DragEvent) => {
        const id = rowOf(event.target)?.dataset.knowledgeTreeNodeId
        if (!id) return
        event.dataTransfer.setData(nodeDragType, id)
        event.dataTransfer.effectAllowed = 'move'
      },
      onDragOver: (event: DragEvent) => {
        const { types } = event.dataTransfer
        const isFiles = types.includes('Files')
        if (!isFiles && !types.includes(nodeDragType)) return
        const row = rowOf(event.target)
        const node = row === marked.current ? undefined : nodeOf(row)
        const accepts =
          row === marked.current ||
          // Files can be dropped everywhere: `importInto` asks for the password, or reports a missing permission.
          (node && (isFiles || (node.access.capabilities.canCreate && isNodeUnlocked(node, unlocked))))
        mark(accepts ? row : null)
        if (!row || !accepts) return
        event.preventDefault()
        event.dataTransfer.dropEffect = isFiles ? 'copy' : 'move'
      },
      onDragLeave: (event: DragEvent) => {
        if (!(event.relatedTarget instanceof Node && event.currentTarget.contains(event.relatedTarget))) mark(null)
      },
      onDragEnd: () => mark(null),
      onDrop: (event: DragEvent) => {
        const target = marked.current?.dataset.knowledgeTreeNodeId
        mark(null)
        const files = [...event.dataTransfer.files]
        const folder = files.length > 0 && visible.find(({ id }) => id === target)
        if (folder) {
          event.preventDefault()
          event.stopPropagation()
          void actions.importInto(folder, files)
          return
        }
        const source = event.dataTransfer.getData(nodeDragType)
        if (!source || !target) return
        event.preventDefault()
        void actions.drop(source, target)
      },
    },
  }
}
