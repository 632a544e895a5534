import { type RefObject, useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { isNodeUnlocked } from '@/api/folderUnlock'
import type { KnowledgeTreeNode } from '../model'
import { rowSelector } from '../useTreeKeys'
import type { NavigatorNodes } from './nodes'

/** The current folder. If it is deleted or locked, the nearest open folder above it takes its place. */
export function useLevel(nodes: NavigatorNodes, unlocked: ReadonlySet<string>, isKnown: boolean) {
  const [steps, setSteps] = useState<readonly string[]>([])
  const path = useMemo(() => {
    const isOpen = (id: string) => {
      const node = nodes.find(id)
      return node !== undefined && isNodeUnlocked(node, unlocked)
    }
    const folder = nodes.find(steps.findLast(isOpen) ?? '')
    return folder ? [...nodes.getNodeAncestors(folder), folder] : []
  }, [nodes, unlocked, steps])

  const goTo = useCallback(
    (id: string | null) => {
      const node = id === null ? undefined : nodes.find(id)
      setSteps(node ? [...nodes.getNodeAncestors(node), node].map(({ id }) => id) : [])
    },
    [nodes],
  )

  // Follows folders that were moved or deleted.
  useEffect(() => {
    const now = path.map(({ id }) => id)
    if (isKnown && now.join() !== steps.join()) setSteps(now)
  }, [isKnown, path, steps])

  return { folder: path.at(-1), path, goTo }
}

/** New lists start at the top. Going back restores the scroll position. */
export function useScrollRestoration(
  scroller: RefObject<HTMLDivElement | null>,
  list: string,
  folder: KnowledgeTreeNode | undefined,
) {
  const tops = useRef(new Map<string, number>())
  const last = useRef({ list, folder })
  // Read during render: the focused row is removed with the old list.
  const hasKeyboard = !!scroller.current?.contains(document.activeElement)
  useLayoutEffect(() => {
    const box = scroller.current
    const before = last.current
    last.current = { list, folder }
    if (!box || before.list === list) return
    const cameFrom = before.folder?.parentId === (folder?.id ?? null) ? before.folder.id : undefined
    if (!cameFrom) tops.current.delete(list)
    box.scrollTop = tops.current.get(list) ?? 0
    if (!hasKeyboard) return
    const rows = [...box.querySelectorAll<HTMLElement>(rowSelector)]
    const row = rows.find(({ dataset }) => dataset.knowledgeTreeNodeId === cameFrom) ?? rows[0]
    row?.focus({ preventScroll: true })
  }, [scroller, list, folder, hasKeyboard])

  return {
    onScroll: () => {
      if (scroller.current) tops.current.set(last.current.list, scroller.current.scrollTop)
    },
  }
}
