/*
 * Keeps track of which folder the navigator shows, and of scroll position and focus when the list
 * changes. `useLevel` stores ids only and derives the nodes from the current tree, so a reload or
 * a lock takes effect in the same render. `useScrollRestoration` remembers one position for each
 * list key.
 */
import { type RefObject, useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { isNodeUnlocked } from '@/api/folderUnlock'
import type { KnowledgeTreeNode } from '../model'
import { rowSelector } from '../useTreeKeys'
import type { NavigatorNodes } from './nodes'

/** The current folder, or the nearest accessible one above it if it was deleted or locked. */
export function useLevel(nodes: NavigatorNodes, unlockedFolderIds: ReadonlySet<string>, hasLoaded: boolean) {
  // Holds the ids of the whole path, since a deleted folder can no longer tell its parent. If
  // `Attic` in `[Home, Attic]` disappears, the last accessible id is `Home`.
  const [pathIds, setPathIds] = useState<readonly string[]>([])
  const path = useMemo(() => {
    const isAccessible = (id: string) => {
      const node = nodes.find(id)
      return node !== undefined && isNodeUnlocked(node, unlockedFolderIds)
    }
    const folder = nodes.find(pathIds.findLast(isAccessible) ?? '')
    return folder ? [...nodes.getNodeAncestors(folder), folder] : []
  }, [nodes, unlockedFolderIds, pathIds])

  const goTo = useCallback(
    (id: string | null) => {
      const node = id === null ? undefined : nodes.find(id)
      setPathIds(node ? [...nodes.getNodeAncestors(node), node].map(({ id }) => id) : [])
    },
    [nodes],
  )

  // Follows folders that were moved or deleted.
  useEffect(() => {
    // Waits for the tree, because an empty one would wipe the path. Comparing the joined ids stops
    // the effect from setting an equal path again and again.
    const currentIds = path.map(({ id }) => id)
    if (hasLoaded && currentIds.join() !== pathIds.join()) setPathIds(currentIds)
  }, [hasLoaded, path, pathIds])

  return { folder: path.at(-1), path, goTo }
}

/** New lists start at the top. Going back restores the scroll position. */
export function useScrollRestoration(
  scroller: RefObject<HTMLDivElement | null>,
  listKey: string,
  folder: KnowledgeTreeNode | undefined,
) {
  const scrollPositions = useRef(new Map<string, number>())
  const last = useRef({ listKey, folder })
  // Read during render: the focused row is removed with the old list.
  const hadFocus = !!scroller.current?.contains(document.activeElement)
  useLayoutEffect(() => {
    const box = scroller.current
    const previous = last.current
    last.current = { listKey, folder }
    if (!box || previous.listKey === listKey) return
    // Set only when going up one level. Then the old position returns and focus goes to the folder
    // just left. Otherwise the list starts at 0, with focus on its first row.
    const childId = previous.folder?.parentId === (folder?.id ?? null) ? previous.folder.id : undefined
    if (!childId) scrollPositions.current.delete(listKey)
    box.scrollTop = scrollPositions.current.get(listKey) ?? 0
    if (!hadFocus) return
    const rows = [...box.querySelectorAll<HTMLElement>(rowSelector)]
    const row = rows.find(({ dataset }) => dataset.knowledgeTreeNodeId === childId) ?? rows[0]
    row?.focus({ preventScroll: true })
  }, [scroller, listKey, folder, hadFocus])

  return {
    onScroll: () => {
      if (scroller.current) scrollPositions.current.set(last.current.listKey, scroller.current.scrollTop)
    },
  }
}
