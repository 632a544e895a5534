import { type DragEvent, type MouseEvent, type TouchEvent, useEffect, useRef } from 'react'
import { isNodeUnlocked } from '@/api/folderUnlock'
import { useMediaQuery } from '@/ui/useMediaQuery'
import type { KnowledgeTreeNode } from './model'
import type { TreeRowHandlers } from './TreeRow'
import type { TreeActions } from './useTreeActions'
import { rowOf } from './useTreeKeys'

interface TreePointerOptions {
  visibleNodes: readonly KnowledgeTreeNode[]
  unlockedFolderIds: ReadonlySet<string>
  actions: TreeActions
  openMenuAt: TreeRowHandlers['openMenuAt']
}

const nodeDragType = 'application/x-sorna-tree-node'
const longPressDelay = 600
const maxPressMovement = 10
/** Pixels. A shorter drag is a click during which the mouse has slipped. */
const minDragDistance = 14

/** Event handlers for all rows: right click and long press open the menu, dragging moves a node or imports files. */
export function useTreePointer({ visibleNodes, unlockedFolderIds, actions, openMenuAt }: TreePointerOptions) {
  // On touch screens, rows can't be dragged: a long press opens the menu instead.
  const isCoarse = useMediaQuery('(pointer: coarse)')
  const longPress = useRef<{ timer: ReturnType<typeof setTimeout>; x: number; y: number }>(null)
  const dropTarget = useRef<HTMLElement | null>(null)
  /** The press that has started a drag, until the mouse is too far away for a click. */
  const press = useRef<{ x: number; y: number; button: HTMLElement | null | undefined }>(null)
  const isClick = ({ clientX, clientY }: DragEvent) =>
    !!press.current && Math.hypot(clientX - press.current.x, clientY - press.current.y) < minDragDistance

  const nodeOf = (row: HTMLElement | null) =>
    row ? visibleNodes.find(({ id }) => id === row.dataset.knowledgeTreeNodeId) : undefined

  const cancelLongPress = () => {
    clearTimeout(longPress.current?.timer)
    longPress.current = null
  }

  const setTarget = (row: HTMLElement | null) => {
    if (dropTarget.current === row) return
    dropTarget.current?.removeAttribute('data-drop')
    row?.setAttribute('data-drop', '')
    dropTarget.current = row
  }

  /** The row below the pointer, if it accepts what is dragged. */
  const findDropRow = ({ target, dataTransfer: { types } }: DragEvent): HTMLElement | null => {
    const row = rowOf(target)
    const node = nodeOf(row)
    // Files can be dropped everywhere: `importInto` asks for the password, or reports a missing permission.
    if (!node || types.includes('Files')) return node ? row : null
    const isAccepted = node.access.capabilities.canCreate && isNodeUnlocked(node, unlockedFolderIds)
    return types.includes(nodeDragType) && isAccepted ? row : null
  }

  useEffect(() => () => clearTimeout(longPress.current?.timer), [])

  return {
    isCoarse,
    handlers: {
      onContextMenu: (event: MouseEvent) => {
        const node = nodeOf(rowOf(event.target))
        cancelLongPress()
        if (!node) return
        event.preventDefault()
        openMenuAt(event.clientX, event.clientY, node)
      },
      onTouchStart: (event: TouchEvent) => {
        cancelLongPress()
        const touch = event.touches[0]
        const node = nodeOf(rowOf(event.target))
        if (!touch || !node) return
        const { clientX: x, clientY: y } = touch
        longPress.current = { x, y, timer: setTimeout(() => openMenuAt(x, y, node), longPressDelay) }
      },
      onTouchMove: (event: TouchEvent) => {
        const touch = event.touches[0]
        const start = longPress.current
        if (!touch || !start) return
        if ((touch.clientX - start.x) ** 2 + (touch.clientY - start.y) ** 2 > maxPressMovement ** 2) cancelLongPress()
      },
      onTouchEnd: cancelLongPress,
      onTouchCancel: cancelLongPress,

      onDragStart: (event: DragEvent) => {
        const id = rowOf(event.target)?.dataset.knowledgeTreeNodeId
        if (!id) return
        const { clientX: x, clientY: y } = event
        press.current = { x, y, button: document.elementFromPoint(x, y)?.closest('button') }
        event.dataTransfer.setData(nodeDragType, id)
        event.dataTransfer.effectAllowed = 'move'
      },
      onDragOver: (event: DragEvent) => {
        if (!isClick(event)) press.current = null
        const row = findDropRow(event)
        setTarget(row)
        if (!row) return
        event.preventDefault()
        event.dataTransfer.dropEffect = event.dataTransfer.types.includes('Files') ? 'copy' : 'move'
      },
      onDragLeave: (event: DragEvent) => {
        if (!(event.relatedTarget instanceof Node && event.currentTarget.contains(event.relatedTarget))) setTarget(null)
      },
      onDragEnd: (event: DragEvent) => {
        setTarget(null)
        if (isClick(event)) press.current?.button?.click()
        press.current = null
      },
      onDrop: (event: DragEvent) => {
        setTarget(null)
        // A quick drop has no `dragover` of its own, so the last one may have been over another row.
        const target = isClick(event) ? undefined : nodeOf(findDropRow(event))
        if (!target) return
        event.preventDefault()
        const files = [...event.dataTransfer.files]
        if (files.length > 0) {
          event.stopPropagation()
          void actions.importInto(target, files)
        } else void actions.drop(event.dataTransfer.getData(nodeDragType), target.id)
      },
    },
  }
}
