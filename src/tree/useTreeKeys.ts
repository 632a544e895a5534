/*
 * Keeps keyboard focus in the tree in step with React state. `focused` holds the id of the row
 * that last had the focus, and `tabStop` is derived from it. A key press is mapped to its entry in
 * one flat list, then either leads to another row through `goTo` or calls a tree action. `goTo`
 * stores the id in a ref and in the state, and an effect moves the real focus after the render.
 */
import { type FocusEvent, type KeyboardEvent, type RefObject, useCallback, useEffect, useRef, useState } from 'react'
import { useLatest } from '@/lib/useLatest'
import type { TreeRowEntry } from './model'
import type { TreeActions } from './useTreeActions'

export const rowSelector = '[data-knowledge-tree-node-id]'

export function rowOf(target: EventTarget): HTMLElement | null {
  return target instanceof Element ? target.closest<HTMLElement>(rowSelector) : null
}

type NodeEntry = Extract<TreeRowEntry, { node: object }>

interface TreeKeysOptions {
  scroller: RefObject<HTMLDivElement | null>
  owned: TreeRowEntry[]
  shared: TreeRowEntry[]
  activeNoteId: string | undefined
  actions: TreeActions
}

/** Keyboard navigation: one row is in the tab order, arrow keys lead to the others. */
export function useTreeKeys({ scroller, owned, shared, activeNoteId, actions }: TreeKeysOptions) {
  const [focused, setFocused] = useState<string | null>(null)
  // Tells a move by keyboard from a focus event. Without it, the effect would also react to
  // `onFocus` and pull the focus from a button within the row to the row itself.
  const idToFocus = useRef<string | null>(null)
  const entries = [...owned, ...shared].filter((entry): entry is NodeEntry => entry.node !== null)
  // An id whose row has disappeared matches nothing, so the tab stop falls back to the active
  // note, then to the first row. It is undefined for an empty tree.
  const tabStop = (
    entries.find(({ node }) => node.id === focused) ??
    entries.find(({ node }) => node.resourceType === 'note' && node.resourceId === activeNoteId) ??
    entries[0]
  )?.node.id

  const findRow = useCallback(
    (id: string) => scroller.current?.querySelector<HTMLElement>(`[data-knowledge-tree-node-id="${CSS.escape(id)}"]`),
    [scroller],
  )

  // Focuses a row as soon as it is rendered.
  useEffect(() => {
    if (idToFocus.current !== focused || !focused) return
    idToFocus.current = null
    findRow(focused)?.focus()
  }, [focused, findRow])

  const latest = useLatest({ owned, shared })
  const scrollTo = useCallback(
    (id: string) => {
      const box = scroller.current
      const row = findRow(id)
      if (row) row.scrollIntoView({ block: 'nearest' })
      if (row || !box) return
      // The row isn't rendered: scrolls there first.
      for (const [name, rows] of Object.entries(latest.current)) {
        const index = rows.findIndex(({ node }) => node?.id === id)
        const list = box.querySelector(`[data-knowledge-tree-section="${name}"] [data-rows]`)
        if (index === -1 || !list) continue
        const { top, height } = list.getBoundingClientRect()
        // Puts the top of the row in the middle of the box, assuming rows of equal height. With
        // the list 20 below the top of the box, 3000 high with 100 rows, index 50 and a box of
        // 400: 20 + 30 * 50 - 200 = 1320 is added.
        box.scrollTop += top - box.getBoundingClientRect().top + (height / rows.length) * index - box.clientHeight / 2
      }
    },
    [scroller, findRow],
  )

  const onKeyDown = (event: KeyboardEvent) => {
    const row = rowOf(event.target)
    if (!row || event.ctrlKey || event.metaKey || event.altKey) return
    const index = entries.findIndex(({ node }) => node.id === row.dataset.knowledgeTreeNodeId)
    const entry = entries[index]
    if (!entry) return
    const { node, level, hasChildren, isExpanded } = entry
    const goTo = (to: NodeEntry | undefined) => {
      if (!to) return
      idToFocus.current = to.node.id
      // Setting the same id again would not render, so the effect would not run.
      if (to.node.id === focused) findRow(to.node.id)?.focus()
      else setFocused(to.node.id)
    }
    const keyActions: Record<string, () => void> = {
      ArrowDown: () => goTo(entries[index + 1]),
      // On the first row, index -1 yields undefined, which `goTo` ignores.
      ArrowUp: () => goTo(entries[index - 1]),
      Home: () => goTo(entries[0]),
      End: () => goTo(entries.at(-1)),
      ArrowRight: () => (hasChildren && !isExpanded ? actions.toggle(node) : isExpanded && goTo(entries[index + 1])),
      // With levels 0, 1, 2, 2, the last row leads to the one at level 1, skipping its sibling.
      ArrowLeft: () =>
        isExpanded ? actions.toggle(node) : goTo(entries.slice(0, index).findLast((above) => above.level < level)),
      F2: () => node.access.capabilities.canEdit && void actions.rename(node),
      Delete: () => node.access.capabilities.canDelete && void actions.remove(node),
    }
    // On a button within the row, Enter and Space press the button.
    if (event.target === row) {
      keyActions.Enter = () => actions.open(node)
      keyActions[' '] = keyActions.Enter
    }
    const action = keyActions[event.key]
    if (!action) return
    event.preventDefault()
    action()
  }

  const onFocus = (event: FocusEvent) => {
    const id = rowOf(event.target)?.dataset.knowledgeTreeNodeId
    if (id) setFocused(id)
  }

  return { tabStop, scrollTo, handlers: { onKeyDown, onFocus } }
}
