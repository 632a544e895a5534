/*
 * Tests that a page which keeps a listing and then fetches only changes ends up with the same
 * trees, notebooks and note lists as the plain routes return. A `Reader` sends the mark and rights
 * of its stored listing, merges the answer into it, and compares the result with those routes. In
 * the longest test, random steps by one user alter folders, notes and rights between comparisons
 * by several readers. The other tests check link titles, the size of an answer, and equal answers
 * for equal members.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { type NoteQuery, selectNotes } from '@/api/listedNotes'
import type { ListingAnswer, SpaceListing } from '@/api/listingRecords'
import type { Note, Notebook, NoteListItem } from '@/api/records'
import { applyListing, getListedNotebooks } from '@/api/spaceListing'
import { noteLinkRel } from '@/content/noteLink'
import { sharedNodes, spaceNodes } from '@/tree/listedNodes'
import type { KnowledgeTreeNode } from '@/tree/model'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'

/**
 * Shared by all tests, so each registers users under names that no other test uses.
 */
let server: TestServer
beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.close())

const headers = { 'X-Time-Zone': Intl.DateTimeFormat().resolvedOptions().timeZone }

/** A page that fetches only changes after the first request. */
class Reader {
  listing: SpaceListing | undefined
  last: ListingAnswer | undefined

  constructor(
    readonly user: TestClient,
    readonly space = 'personal',
  ) {}

  async refresh(): Promise<SpaceListing> {
    // Before the first answer there is no fingerprint to send. `readListing` sends changes only if
    // the rights equal its own fingerprint, so the first answer is whole.
    const { mark = '', rights = '' } = this.listing ?? {}
    const path = `/knowledge-tree/?workspaceId=${this.space}&since=${mark}&rights=${rights}&client=test`
    this.last = (await this.user.ask<ListingAnswer>(path)).body
    this.listing = applyListing(this.listing, this.last)
    return this.listing
  }

  /** Compares the listing with the responses of the routes for trees and lists. */
  async compare(after: string): Promise<void> {
    // Nothing may write between this refresh and the requests below, or the two sides would
    // describe different states.
    const listing = await this.refresh()
    // Picks the separator by the path: `/notebooks` gets `?workspaceId=`, while
    // `/notes?isTrashed=1` gets `&workspaceId=`.
    const ask = async <T>(path: string) =>
      (await this.user.ask<T>(`${path}${path.includes('?') ? '&' : '?'}workspaceId=${this.space}`, { headers })).body
    const { nodes } = await ask<{ nodes: KnowledgeTreeNode[] }>('/knowledge-tree/')
    const shared = await ask<{ nodes: KnowledgeTreeNode[] }>('/knowledge-tree/shared-with-me')
    // Tree nodes are compared regardless of their order. Sorting a copy leaves the lists
    // unchanged.
    const byId = (list: KnowledgeTreeNode[]) => [...list].sort((a, b) => (a.id < b.id ? -1 : 1))
    expect(byId([...spaceNodes(listing), ...sharedNodes(listing)]), after).toEqual(byId([...nodes, ...shared.nodes]))
    expect(getListedNotebooks(listing.parts), after).toEqual(await ask<Notebook[]>('/notebooks'))
    const folders = listing.parts.flatMap((part) => [...part.folders.keys()])
    const queries: NoteQuery[] = [
      {},
      { isTrashed: '1' },
      { sortBy: 'title', sortOrder: 'asc' },
      { sortBy: 'updatedAt', sortOrder: 'desc' },
      ...(this.space === 'personal' ? [{ isFavorite: '1' as const }] : []),
      ...folders.map((notebookId) => ({ notebookId })),
    ]
    // These lists aren't sorted before the comparison, so `selectNotes` must also return the order
    // of the route.
    for (const query of queries) {
      const path = `/notes?${new URLSearchParams(query as Record<string, string>)}`
      const listed = (await ask<NoteListItem[]>(path)).map((note) => {
        const { contentText, ...rest } = note
        // The listing holds only the first 100 characters. SQLite counts characters but `slice`
        // counts UTF-16 units, so texts in these tests must not have an emoji near the cut.
        return { ...rest, contentText: contentText.slice(0, 100) }
      })
      // `textLength` exists only in the listing, so it is dropped before the comparison.
      const selected = selectNotes(listing, query)?.map(({ textLength, ...note }) => note)
      expect(selected, `${after} ${JSON.stringify(query)}`).toEqual(listed)
    }
  }
}

it('marks the titles of linked notes in previews', async () => {
  const ann = await server.register('ann')
  const make = async (title: string, text: object[]) => {
    const content = JSON.stringify({ type: 'doc', content: [{ type: 'paragraph', content: text }] })
    const body = { title, content, contentFormat: 'tiptap-json' }
    return (await ann.ask<Note>('/notes', { method: 'POST', body })).body
  }
  const plan = await make('Plan', [{ type: 'text', text: 'Beds' }])
  const link = (text: string, mode: 'auto' | 'alias') => {
    const attrs = { href: `note:${plan.id}`, rel: noteLinkRel(mode) }
    return { type: 'text', text, marks: [{ type: 'link', attrs }] }
  }
  // Both links lead to the same note, but only the automatic one, whose text is the title, is
  // expected in `links`.
  const seeds = await make('Seeds', [link('Plan', 'auto'), { type: 'text', text: ' or ' }, link('ours', 'alias')])
  const reader = new Reader(ann)
  const links = async () => (await reader.refresh()).parts[0]?.notes.get(seeds.id)?.links
  expect(await links()).toEqual([['Plan', plan.id]])
  const body = { content: '{"type":"doc","content":[]}', version: 1 }
  await ann.ask(`/notes/${seeds.id}`, { method: 'PUT', body })
  // `addLinks` fills the field only for notes with links, so it is absent rather than an empty
  // list.
  expect(await links()).toBeUndefined()
})

/**
 * Returns a generator of numbers from 0 up to but not including 1. The same seed gives the same
 * sequence: 5 becomes 1222621274, which yields about 0.569.
 */
const dice = (seed: number) => () => {
  seed = (seed * 1103515245 + 12345) % 2 ** 31
  return seed / 2 ** 31
}

it('stays equal to trees and lists through random changes, for users with different rights', async () => {
  const [ada, ben, cleo] = await Promise.all([server.register('ada'), server.register('ben'), server.register('cleo')])
  const make = async <T>(user: TestClient, path: string, body: object) =>
    (await user.ask<T & { id: string }>(path, { method: 'POST', body })).body
  const team = await make<{ id: string }>(ada, '/workspaces', { name: 'Team' })
  const invite = await make<{ code: string }>(ada, `/workspaces/${team.id}/invites`, { role: 'editor' })
  await make(ben, '/workspaces/join', { code: invite.code })
  const idOf = async (user: TestClient) => (await user.ask<{ id: string }>('/me')).body.id
  const [benId, cleoId] = [await idOf(ben), await idOf(cleo)]
  // Cleo never joins the team. What she sees of Ada's nodes comes through rights on Ada's personal
  // space, which her personal listing includes as a further part.
  const readers = [new Reader(ada, team.id), new Reader(ben, team.id), new Reader(ada), new Reader(cleo)]

  const chance = dice(5)
  // An empty list gives undefined despite the cast, so steps must expect a missing node.
  const pick = <T>(list: readonly T[]) => list[Math.floor(chance() * list.length)] as T
  const nodesIn = async (space: string) => {
    const { body } = await ada.ask<{ nodes: KnowledgeTreeNode[] }>(`/knowledge-tree/?workspaceId=${space}`)
    return body.nodes
  }
  const steps: Record<string, (space: string, node: KnowledgeTreeNode | undefined, step: number) => Promise<unknown>> =
    {
      folder: (space, node, step) =>
        make(ada, `/knowledge-tree/nodes?workspaceId=${space}`, {
          nodeType: 'folder',
          title: `Folder ${step}`,
          parentId: chance() < 0.5 ? null : (node?.id ?? null),
        }),
      note: (space, node, step) =>
        make(ada, `/knowledge-tree/nodes?workspaceId=${space}`, {
          nodeType: 'markdown',
          title: `note ${step} 🍋`,
          parentId: chance() < 0.3 ? null : (node?.id ?? null),
        }),
      write: async (_, node, step) => {
        if (node?.resourceType !== 'note') return
        const { version } = (await ada.ask<Note>(`/notes/${node.resourceId}`)).body
        // Even with a step of one digit this makes 160 characters, more than the listing's preview
        // holds.
        const text = `Words ${step} `.repeat(20)
        await ada.ask(`/notes/${node.resourceId}`, {
          method: 'PUT',
          body: { content: text, contentText: text, version },
        })
      },
      mark: (_, node) =>
        ada.ask(`/notes/${node?.resourceId}`, {
          method: 'PUT',
          body: { isPinned: pick([0, 1]), isFavorite: pick([0, 1]) },
        }),
      move: async (space, node) => {
        // The target can be the root, the node itself or one of its descendants.
        const target = pick([null, ...(await nodesIn(space))])
        await ada.ask(`/knowledge-tree/nodes/${node?.id}/move`, {
          method: 'PUT',
          body: { parentId: target?.id ?? null },
        })
      },
      rename: (_, node, step) =>
        ada.ask(`/knowledge-tree/nodes/${node?.id}`, {
          method: 'PATCH',
          body: { title: `Name ${step}`, isExpanded: true },
        }),
      trash: (_, node) =>
        ada.ask(`/knowledge-tree/nodes/${node?.id}?mode=${pick(['subtree', 'promote'])}`, { method: 'DELETE' }),
      lock: (_, node) =>
        ada.ask(`/knowledge-tree/nodes/${node?.id}/password`, { method: 'PUT', body: { newPassword: 'secret' } }),
      empty: (space) => ada.ask(`/notes/trash/empty?workspaceId=${space}`, { method: 'DELETE' }),
      rights: (space, node) =>
        ada.ask(`/knowledge-tree/nodes/${node?.id}/permissions`, {
          method: 'PUT',
          body: {
            subject: space === 'personal' ? cleoId : benId,
            rolePreset: pick(['readonly', 'editor', 'maintainer']),
          },
        }),
      restore: async (space) => {
        const { body } = await ada.ask<NoteListItem[]>(`/notes?workspaceId=${space}&isTrashed=1`)
        // Without this check, `pick` would return undefined for an empty trash and reading `id`
        // would throw.
        if (body.length > 0) await ada.ask(`/notes/${pick(body).id}`, { method: 'PUT', body: { isTrashed: 0 } })
      },
    }
  // Repeated names raise their odds: `note` fills 3 of 16 places. The first number, about 0.569,
  // selects index 9, `rights`.
  const kinds = [...Object.keys(steps), 'note', 'note', 'folder', 'write', 'move']
  for (let step = 0; step < 120; step += 1) {
    // Each call of `chance` advances the sequence, so an added or reordered call changes all later
    // steps.
    const [kind, space] = [pick(kinds), pick(['personal', team.id])]
    await steps[kind]?.(space, pick(await nodesIn(space)), step)
    // Comparing after every third step lets one answer combine several changes. The last
    // comparison follows step 117.
    if (step % 3 === 0) for (const reader of readers) await reader.compare(`${step} ${kind}`)
  }
  // Only changed rights require the whole listing.
  const [own] = readers
  // This is Ada's reader of the team. The `rights` step names only Ben or Cleo as its subject.
  expect(own?.last?.isWhole).toBe(false)
}, 120_000)

it('sends only the changes, even if a device missed 500', async () => {
  const dora = await server.register('dora')
  const reader = new Reader(dora)
  const importNotes = (count: number) => {
    const notes = Array.from({ length: count }, (_, index) => ({ title: `${index}`, content: 'x', contentText: 'x' }))
    return dora.ask('/export/import', { method: 'POST', body: { notes } })
  }
  // More than one page of 500, so building the whole listing takes two queries, for 500 and 200
  // notes.
  await importNotes(700)
  await reader.refresh()
  await importNotes(500)
  await reader.refresh()
  // 500 changes stay below `maxChanges`, so only the new notes arrive, not all 1200.
  expect([reader.last?.isWhole, reader.last?.parts[0]?.notes.length]).toEqual([false, 500])
  await reader.refresh()
  // A space without changes still gets its part, with empty lists.
  expect(reader.last?.parts[0]).toMatchObject({ notes: [], folders: [], gone: [] })
})

it('sends the same response to members with the same rights', async () => {
  const [ella, fay, gus] = await Promise.all(['ella', 'fay', 'gus'].map((name) => server.register(name)))
  const { body: team } = await ella!.ask<{ id: string }>('/workspaces', { method: 'POST', body: { name: 'Team' } })
  const invite = { method: 'POST', body: { role: 'editor', maxUses: 2 } }
  const { body } = await ella!.ask<{ code: string }>(`/workspaces/${team.id}/invites`, invite)
  const answers: unknown[] = []
  // Both join before either asks, because the names of all members are part of the rights
  // fingerprint. A join between the requests would change it.
  for (const member of [fay!, gus!]) await member.ask('/workspaces/join', { method: 'POST', body })
  for (const member of [fay!, gus!]) {
    answers.push((await member.ask(`/knowledge-tree/?workspaceId=${team.id}&since=&client=test`)).body)
  }
  expect(answers[1]).toEqual(answers[0])
})
