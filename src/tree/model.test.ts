/*
 * Checks the functions behind the tree on small hand-made lists: sibling order, title filter, note
 * counts, refused moves, visible rows and recent notes. `makeNode` uses the title as the id, so
 * parents and expected results can be given by title. Several tests share the constant `tree`, so
 * a node added there can change the counts and rows they expect.
 */
import { describe, expect, it } from 'vitest'
import {
  applyTreeSortOrder,
  countOwnedNotes,
  countRootFolderNotes,
  filterTreeByTitle,
  findMoveRefusal,
  groupTreeChildren,
  type KnowledgeTreeNode,
  listTreeRows,
  type TreeSortMode,
} from './model'
import { pickRecentNotes } from './navigator/nodes'

const allowed = {
  canCreate: true,
  canEdit: true,
  canMove: true,
  canDelete: true,
  canManageMembers: true,
  canReshare: true,
  canDownload: true,
}

/** `folder/title` or `note/title`, then the parent's title and whatever differs. */
function makeNode(
  path: string,
  parent: string | null = null,
  more: Partial<KnowledgeTreeNode> = {},
): KnowledgeTreeNode {
  const [kind = '', title = ''] = path.split('/')
  return {
    id: title,
    parentId: parent,
    title,
    nodeType: kind,
    resourceType: kind === 'folder' ? 'notebook' : 'note',
    resourceId: title,
    sortOrder: 0,
    isExpanded: 0,
    isPinned: 0,
    isFavorite: 0,
    isDeleted: 0,
    isPasswordProtected: 0,
    icon: '',
    childCount: 0,
    createdAt: '2025-01-01T00:00:00Z',
    updatedAt: '2025-01-01T00:00:00Z',
    access: { source: 'owner', capabilities: allowed },
    ...more,
  } as KnowledgeTreeNode
}

const titles = (nodes: readonly KnowledgeTreeNode[]) => nodes.map(({ title }) => title).join(' ')

describe('order of siblings', () => {
  // Folder Z comes first and pinned z second in each mode, whatever their `sortOrder`. Of the
  // others, B is last by update time because `never` is no date, a2 precedes a10 by title because
  // numbers are compared as numbers, and equal creation dates leave B (1) before a10 (2).
  const nodes = [
    makeNode('note/B', null, { sortOrder: 1, updatedAt: 'never' }),
    makeNode('note/a10', null, { sortOrder: 2, updatedAt: '2025-03-01T00:00:00Z' }),
    makeNode('note/a2', null, { sortOrder: 3, createdAt: '2025-06-01T00:00:00Z' }),
    makeNode('note/z', null, { sortOrder: 9, isPinned: 1 }),
    makeNode('folder/Z', null, { sortOrder: 8 }),
  ]
  it.each<[TreeSortMode, string]>([
    ['manual', 'Z z B a10 a2'],
    ['title-asc', 'Z z a2 a10 B'],
    ['title-desc', 'Z z B a10 a2'],
    ['updated-desc', 'Z z a10 a2 B'],
    ['created-desc', 'Z z a2 B a10'],
  ])('%s', (mode, expected) => {
    expect(titles(groupTreeChildren(applyTreeSortOrder(nodes, mode)).get(null) ?? [])).toBe(expected)
  })
})

const tree = [
  makeNode('folder/Work'),
  makeNode('folder/Plans', 'Work'),
  makeNode('note/Trip to Rome', 'Plans'),
  makeNode('note/Budget', 'Plans'),
  makeNode('note/Page of budget', 'Budget'),
  makeNode('folder/Empty'),
  makeNode('note/Loose'),
  makeNode('folder/Theirs', null, { sharedRootId: 'Theirs' }),
  makeNode('note/Their note', 'Theirs', { sharedRootId: 'Theirs' }),
  makeNode('folder/Others', null, { sharedRootId: 'Others' }),
]

it('filters by title, and keeps the ancestors of matches', () => {
  // The query is trimmed and its case ignored. Work and Plans don't match, but lead to the match.
  expect(titles(filterTreeByTitle(tree, ' ROME '))).toBe('Work Plans Trip to Rome')
  // `toBe` compares identity: a blank query has to return the same array, not a copy.
  expect(filterTreeByTitle(tree, '  ')).toBe(tree)
})

it('counts own documents at all levels, without shared ones', () => {
  // Trip to Rome, Budget, Page of budget and Loose make 4. Loose is in no folder, so Work has 3.
  expect(countOwnedNotes(tree)).toBe(4)
  expect(Object.fromEntries(countRootFolderNotes(tree))).toEqual({ Work: 3, Empty: 0 })
})

// Undefined means that the move is allowed. Their note can move within Theirs but not to Others,
// which is a different shared branch.
it.each([
  ['Work', 'Plans', 'intoItself'],
  ['Work', 'Page of budget', 'intoItself'],
  ['Loose', 'Theirs', 'ownAndShared'],
  ['Their note', 'Work', 'ownAndShared'],
  ['Their note', 'Others', 'sharedRoot'],
  ['Theirs', 'Others', 'sharedRoot'],
  ['Their note', 'Theirs', undefined],
  ['Plans', 'Empty', undefined],
])('moving %s below %s: %s', (source, target, refusal) => {
  const find = (title: string) => tree.find((node) => node.title === title) as KnowledgeTreeNode
  expect(findMoveRefusal(find(source), find(target), groupTreeChildren(tree))).toBe(refusal)
})

it('lists expanded nodes, and name fields of new nodes behind their siblings', () => {
  const children = groupTreeChildren(tree)
  // Budget isn't open, so its page is missing from the rows. Empty is open but adds no row, as it
  // has no children.
  const open = new Set(['Work', 'Plans', 'Empty'])
  const rows = listTreeRows(
    children.get(null) ?? [],
    children,
    ({ id }) => open.has(id),
    new Map([['Plans', ['a', 'b']]]),
  )
  expect(rows.slice(0, 7).map(({ node, level }) => `${level} ${node?.title ?? '…'}`)).toEqual([
    '0 Empty',
    '0 Others',
    '0 Theirs',
    '0 Work',
    '1 Plans',
    '2 Budget',
    '2 Trip to Rome',
  ])
  // Fields of new nodes are one level below their parent: Plans has 1, so they have 2. They keep
  // the order of their ids.
  expect(rows.slice(7, 9)).toEqual([
    { node: null, level: 2, newId: 'a' },
    { node: null, level: 2, newId: 'b' },
  ])
})

it('lists recent documents: pinned, then opened, then all others, each newest first', () => {
  const notes = [
    makeNode('folder/Folder'),
    makeNode('note/old'),
    makeNode('note/new', null, { updatedAt: '2025-05-01T00:00:00Z' }),
    makeNode('note/opened'),
    makeNode('note/opened later'),
    makeNode('note/pinned', null, { isPinned: 1 }),
    makeNode('note/gone', null, { isDeleted: 1 }),
  ]
  const recent = [
    { nodeId: 'opened later', openedAt: 2 },
    { nodeId: 'opened', openedAt: 1 },
  ]
  // The folder and the deleted note are left out. Of the notes that weren't opened, new from May
  // precedes old from January.
  expect(titles(pickRecentNotes(notes, recent))).toBe('pinned opened later opened new old')
  // The limit counts the whole list, including the pinned note.
  expect(pickRecentNotes(notes, recent, 2)).toHaveLength(2)
})
