/*
 * Shows the navigator tree with made-up nodes and an empty second root beside it. A call to `key`
 * or `step` on the window acts on the tree as a user would, times that, then reads which rows the
 * tree shows and times drawing just those in the second root. Both times come back together, so
 * each pair belongs to the same set of rows.
 */
import '@/allTexts'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { startI18n } from '@/i18n'
import { AppProvider } from '@/shell/store'
import { knowledgeTreeApi } from '@/tree/knowledgeTreeApi'
import type { KnowledgeTreeNode } from '@/tree/model'
import { NavigatorKnowledgeTree } from '@/tree/navigator/NavigatorKnowledgeTree'
import { NavigatorRow } from '@/tree/navigator/NavigatorRow'
import '@/ui/styles.css'

/* The page of `navigator.bench.ts`: 10,000 nodes in folders of 100, and a bare list that draws any rows of them. */

const capabilities = { canCreate: true, canEdit: true, canMove: true, canDelete: true }
/**
 * Every hundredth node is a folder and the 99 after it are its notes. Node 257 is a note, for
 * instance, and its parent is `notebook:200`, since 257 - 57 = 200. The times of change lie a
 * minute apart, so no two are equal.
 */
const nodes = Array.from({ length: 10_000 }, (_, index) => {
  const isFolder = index % 100 === 0
  const id = `${isFolder ? 'notebook' : 'note'}:${index}`
  return {
    id,
    resourceId: String(index),
    resourceType: isFolder ? 'notebook' : 'note',
    nodeType: isFolder ? 'folder' : 'note',
    title: `${isFolder ? 'Folder' : 'Note'} ${index}`,
    icon: '',
    parentId: isFolder ? null : `notebook:${index - (index % 100)}`,
    childCount: isFolder ? 99 : 0,
    sortOrder: index,
    isExpanded: 0,
    isPinned: 0,
    isFavorite: 0,
    isDeleted: 0,
    isPasswordProtected: 0,
    createdAt: '2026-01-01 00:00:00',
    updatedAt: new Date(1.7e12 + index * 6e4).toISOString(),
    access: { source: 'owner', capabilities },
  } as unknown as KnowledgeTreeNode
})

// Replaced before the first render, so that the tree gets its nodes from memory and no request is
// part of a measurement.
knowledgeTreeApi.list = async () => ({ nodes })
knowledgeTreeApi.listShared = async () => ({ nodes: [] })

startI18n()
const place = document.getElementById('root') as HTMLElement
createRoot(place).render(
  <AppProvider>
    <NavigatorKnowledgeTree variant="desktop" />
  </AppProvider>,
)
const bare = createRoot(document.getElementById('bare') as HTMLElement)
const nothing = () => {}
const handlers = { open: nothing, toggle: nothing, openCreateMenu: nothing, openMenuAt: nothing }
const byId = new Map(nodes.map((node) => [node.id, node]))

/** Does something to the tree, then draws the rows that it shows now in the bare list: milliseconds for each. */
async function compare(act: () => void): Promise<{ ours: number; bare: number }> {
  const start = performance.now()
  act()
  // React does the updates of a click or an input in a microtask at the latest. This lets it run,
  // and the next line adds the layout. Work that React puts off for longer is not counted.
  await null
  place.getBoundingClientRect()
  const ours = performance.now() - start
  // A frame passes before the rows are read, and it counts for neither side.
  await new Promise(requestAnimationFrame)

  const rows = [...place.querySelectorAll<HTMLElement>('[data-knowledge-tree-node-id]')]
  const shown = rows.map((row) => byId.get(row.dataset.knowledgeTreeNodeId ?? '') as KnowledgeTreeNode)
  // The text under the first row's title serves for all bare rows; without such an element it
  // stays undefined.
  const details = rows[0]?.querySelector('.text-xs')?.textContent ?? undefined
  // Empties the list outside the measured time. Otherwise rows with the same key would be updated,
  // or left alone, where they should be mounted anew.
  flushSync(() => bare.render(null))
  const bareStart = performance.now()
  flushSync(() =>
    bare.render(
      shown.map((node) => (
        <NavigatorRow
          key={node.id}
          node={node}
          variant={'desktop'}
          height={28}
          level={0}
          hasChildren={false}
          details={details}
          handlers={handlers}
          isActive={false}
          isTabStop={false}
        />
      )),
    ),
  )
  document.getElementById('bare')?.getBoundingClientRect()
  return { ours, bare: performance.now() - bareStart }
}

function type(text: string): void {
  const field = place.querySelector('input') as HTMLInputElement
  // React puts a `value` property of its own on the field to remember what it last saw. Setting
  // the text through that would make the event look like no change, so the setter of the prototype
  // is used instead.
  Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(field, text)
  // It has to bubble, because React listens at its root and not at the field.
  field.dispatchEvent(new Event('input', { bubbles: true }))
}

function step(): void {
  // A button in `nav` is taken as the way back; without one the first row is clicked. Two calls in
  // a row can thus lead into a folder and out again, as long as the first row is a folder.
  const back = place.querySelector<HTMLElement>('nav button')
  const button = back ?? place.querySelector<HTMLElement>('[data-knowledge-tree-node-id] button')
  button?.click()
}

Object.assign(window, { key: (text: string) => compare(() => type(text)), step: () => compare(step) })
