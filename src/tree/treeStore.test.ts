/*
 * Tests the tree store, and the hook that shows it, against a server whose answers each test gives
 * by hand. Every call of `list` adds a pending request to `lists`, so a test decides when and in
 * which order requests succeed or fail. It then compares the store's state with the nodes and
 * expanded folders it expects. The offline queue, workspace and registered services are shared by
 * all stores, so tests that change them have to put them back.
 */
import { act, renderHook } from '@testing-library/react'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { setCurrentWorkspace } from '@/api'
import type { SpaceListing } from '@/api/listingRecords'
import { realtimeClient } from '@/api/realtime'
import type { Notebook } from '@/api/records'
import { type LocalNote, registerApiServices } from '@/api/services'
import * as offline from '@/offline'
import { clearOfflineQueue } from '@/offline'
import { enqueueOfflineWrite } from '@/offline/queue/coalesce'
import { knowledgeTreeApi } from './knowledgeTreeApi'
import type { KnowledgeTreeNode } from './model'
import { createTreeStore } from './treeStore'
import { useTreeNodes } from './useTreeNodes'

interface Answer {
  nodes: KnowledgeTreeNode[]
}

const node = (id: string, more: Partial<KnowledgeTreeNode> = {}) =>
  ({ id, title: id, parentId: null, isExpanded: 0, isDeleted: 0, ...more }) as KnowledgeTreeNode

/**
 * One entry for each request, in the order they were sent: `lists[1]` is the second load, even if
 * it is answered first.
 */
let lists: { resolve(answer: Answer): void; reject(error: Error): void }[]

beforeEach(() => {
  lists = []
  vi.spyOn(knowledgeTreeApi, 'list').mockImplementation(
    () => new Promise((resolve, reject) => lists.push({ resolve, reject })),
  )
  // Shared nodes arrive at once, so only the request for the own tree holds up a load.
  vi.spyOn(knowledgeTreeApi, 'listShared').mockResolvedValue({ nodes: [] })
})

afterEach(() => {
  // Otherwise the fake clock of one test would stay on in the tests after it.
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const ids = (store: ReturnType<typeof createTreeStore>) => store.get().nodes.map(({ id }) => id)

describe('loading the tree', () => {
  it('merges requests during a load into one more load', async () => {
    const store = createTreeStore()
    const first = store.reload()
    // Three requests during the first load, which must lead to one more load, not three: two
    // requests in all.
    const later = [store.reload(), store.reload(), store.reload()]
    lists[0]?.resolve({ nodes: [node('old')] })
    await first
    // The second request isn't sent in the same step in which the first load ends, so the test has
    // to wait for it before answering.
    await vi.waitFor(() => expect(lists).toHaveLength(2))
    lists[1]?.resolve({ nodes: [node('new')] })
    await Promise.all(later)
    await store.settled()
    expect(lists).toHaveLength(2)
    expect(ids(store)).toEqual(['new'])
  })

  it('ignores responses for a space that was left', async () => {
    const store = createTreeStore()
    const left = store.reload()
    setCurrentWorkspace('team')
    // The workspace has changed, so `reload` restarts instead of queueing behind the first load.
    // Both requests are now open.
    const entered = store.reload()
    lists[1]?.resolve({ nodes: [node('team note')] })
    await entered
    // The late answer to the first request must not replace the team's list.
    lists[0]?.resolve({ nodes: [node('private note')] })
    await left
    expect(ids(store)).toEqual(['team note'])

    setCurrentWorkspace('personal')
    // Entering another space empties the list by itself, before any request. The switch back to
    // 'personal' also leaves the workspace that way for the next tests.
    store.enterSpace()
    expect(ids(store)).toEqual([])
  })

  it('starts with the local tree while the server is away', async () => {
    const inSpace = { workspaceId: null, createdAt: '2026-01-01 00:00:00', updatedAt: '2026-01-01 00:00:00' }
    registerApiServices({
      getAllNotebooks: async () => [{ id: 'house', name: 'House', parentId: null, ...inSpace } as Notebook],
      // Only two of these notes may appear: 'gone' is trashed and 'club' belongs to another
      // workspace. 'loose' names a notebook that doesn't exist here, so it moves to the top level.
      getAllNotes: async () =>
        [
          { id: 'barrel', title: 'Barrel', notebookId: 'house', ...inSpace },
          { id: 'gone', notebookId: 'house', isTrashed: 1, ...inSpace },
          { id: 'loose', notebookId: 'elsewhere', ...inSpace },
          { id: 'club', notebookId: 'house', ...inSpace, workspaceId: 'club' },
        ] as LocalNote[],
    })
    const store = createTreeStore()
    const loaded = store.reload()
    // A `TypeError` is what `fetch` throws without a connection. It counts as an absent server,
    // not as a refusal, which would hide the local tree.
    lists[0]?.reject(new TypeError('Failed to fetch'))
    await loaded
    // Nodes without a parent start expanded, so 'loose' is in the set, too. `hasLoaded` stays
    // false, as the server hasn't answered.
    expect(store.get()).toMatchObject({
      error: null,
      hasLoaded: false,
      expanded: new Set(['notebook:house', 'note:loose']),
    })
    expect(store.get().nodes).toMatchObject([
      { id: 'notebook:house', parentId: null, childCount: 1 },
      { id: 'note:barrel', parentId: 'notebook:house', updatedAt: '2026-01-01T00:00:00.000Z' },
      { id: 'note:loose', parentId: null },
    ])

    // Changes and expanded folders survive the next reading.
    enqueueOfflineWrite({
      type: 'updateNote',
      noteId: 'barrel',
      url: '/notes/barrel',
      method: 'PUT',
      body: { isTrashed: 1 },
    })
    store.setExpanded(new Set())
    const again = store.reload()
    lists[1]?.reject(new TypeError('Failed to fetch'))
    await again
    // The queued write removes 'barrel', and the 0 shows that folders closed by the user aren't
    // opened again by a second local reading.
    expect([ids(store), store.get().expanded.size]).toEqual([['notebook:house', 'note:loose'], 0])
    // The queue and the services outlive this store, and restoring mocks doesn't reset them.
    clearOfflineQueue()
    registerApiServices({ getAllNotebooks: undefined, getAllNotes: undefined })
  })

  it('starts with the stored listing and its permissions if the server went away since', async () => {
    const rights = { folder: { canCreate: true }, note: {}, told: {} }
    const folder = { id: 'house', name: 'House', parent: null, rights, createdAt: '', updatedAt: '' }
    const part = { folders: new Map([['house', folder]]), notes: new Map(), workspaceId: null }
    const recall = vi.spyOn(offline, 'recallSpaceListing')
    // Only the parts of a listing that this test needs, hence the cast.
    recall.mockResolvedValue({ mark: 1, rights: '', parts: [part] } as unknown as SpaceListing)
    const store = createTreeStore()
    const loaded = store.reload()
    lists[0]?.reject(new TypeError('Failed to fetch'))
    await loaded
    expect(store.get().nodes).toMatchObject([{ title: 'House', access: { capabilities: { canCreate: true } } }])
  })

  it('applies queued writes', async () => {
    const store = createTreeStore()
    const loaded = store.reload()
    lists[0]?.resolve({
      nodes: ['notebook:house', 'notebook:garden', 'note:gone', 'note:barrel'].map((id) => node(id)),
    })
    await loaded
    // Writes use the bare id of a note, while tree nodes have the prefix 'note:'.
    const write = (noteId: string, type: 'createNote' | 'updateNote', body: object) =>
      enqueueOfflineWrite({ type, noteId, url: `/notes/${noteId}`, method: 'PUT', body: { ...body } })
    write('gone', 'updateNote', { isTrashed: 1 })
    write('barrel', 'updateNote', { notebookId: 'garden', title: 'Rain barrel' })
    write('new', 'createNote', { notebookId: 'house', title: 'New' })
    // The tree has no notebook 'club', so this note must not show up.
    write('of another space', 'createNote', { notebookId: 'club' })
    store.applyQueuedWrites()
    // Skips the two notebooks. Of the notes, 'gone' is hidden, 'barrel' has moved and 'new' was
    // added.
    expect(store.get().nodes.slice(2)).toMatchObject([
      { id: 'note:barrel', parentId: 'notebook:garden', title: 'Rain barrel' },
      { id: 'note:new', parentId: 'notebook:house', title: 'New' },
    ])

    // The node has already left the shown list. It can return because the store also keeps the
    // nodes as last listed.
    write('gone', 'updateNote', { isTrashed: 0 })
    store.applyQueuedWrites()
    expect(ids(store)).toContain('note:gone')
    clearOfflineQueue()
  })

  it('keeps the last list and its expanded folders while the server is away, then reloads automatically', async () => {
    vi.useFakeTimers()
    const store = createTreeStore()
    const first = store.reload()
    lists[0]?.resolve({
      nodes: [node('root'), node('open', { parentId: 'root', isExpanded: 1 }), node('x', { parentId: 'root' })],
    })
    await first
    // 'root' is expanded because it has no parent, 'open' because of its own flag. 'x' has
    // neither.
    expect([...store.get().expanded]).toEqual(['root', 'open'])

    store.setExpanded(new Set())
    const second = store.reload()
    lists[1]?.reject(new TypeError('Failed to fetch'))
    await second
    expect(store.get()).toMatchObject({ error: null, isLoading: false })
    expect(ids(store)).toHaveLength(3)

    // Without another request.
    await vi.advanceTimersByTimeAsync(5000)
    lists[2]?.resolve({ nodes: [node('root')] })
    await store.settled()
    // 'root' stays closed: the initial expansion applies only until the first list from the server
    // has loaded.
    expect(store.get()).toMatchObject({ error: null, expanded: new Set() })
  })

  it('shows changes of a note from another window without reloading', async () => {
    const { result } = renderHook(() => useTreeNodes(true))
    const note = node('note:a', { resourceType: 'note', resourceId: 'a', nodeType: 'note' })
    // `act` lets React apply the answer before the event below looks for the note.
    await act(async () => lists[0]?.resolve({ nodes: [note] }))
    act(() => realtimeClient.emit('note:list-updated', { note: { id: 'a', title: 'Plan', contentFormat: 'markdown' } }))
    // The event's `contentFormat` becomes the node's type.
    expect(result.current.nodes).toMatchObject([{ title: 'Plan', nodeType: 'markdown' }])
    expect(lists).toHaveLength(1)
  })
})
