/*
 * Covers the saves of notes, notebooks, tags and related folders. Notebook and tag changes are
 * tested with two forms that each change different fields, and the two reorder routes get their
 * test from listOrder. The remaining routes have a text, either because the save names its version
 * or because it sets one small thing.
 */
import type { Note, Notebook, Tag } from '@/api/records'
import { listOrder, type Saves } from './save'

const byVersion = 'The text names the version that it grew from.'

/**
 * Both reorder tests sort the list by sortOrder, the value these routes change, so the result
 * doesn't depend on the order in which the server answers. The shared test compares titles, so
 * notebooks have their name passed on as title.
 */
export const noteSaves: Saves = {
  'PUT /notes/:id': byVersion,
  'PUT /shared/:token/content': byVersion,
  'PUT /notes/reorder/batch': listOrder(
    'useNoteReorder',
    '/notes/reorder/batch',
    async (ann, title) => (await ann.ask<Note>('/notes', { method: 'POST', body: { title } })).body.id,
    async (ann) => (await ann.ask<Note[]>('/notes')).body.toSorted((a, b) => (a.sortOrder ?? 0) - (b.sortOrder ?? 0)),
  ),
  'PUT /notebooks/reorder/batch': listOrder(
    'reorderNotebooks',
    '/notebooks/reorder/batch',
    async (ann, name) => (await ann.ask<Notebook>('/notebooks', { method: 'POST', body: { name } })).body.id,
    async (ann) =>
      (await ann.ask<Notebook[]>('/notebooks')).body
        .toSorted((a, b) => a.sortOrder - b.sortOrder)
        .map(({ id, name }) => ({ id, title: name })),
  ),
  'PUT /notebooks/:id/move': 'one place',
  'PUT /knowledge-tree/nodes/:id/move': 'one place',
  'PATCH /knowledge-tree/nodes/:id': 'a name, or whether the folder is open',
  'PUT /knowledge-tree/nodes/:id/password': 'a password',
  'PUT /user-preferences/note-icons/:noteId': 'an icon',
  'PATCH /files/:id': 'a name',
  'PATCH /attachment-folders/:id': 'a name',
  'PUT /notebooks/:id': {
    clientFunction: 'useTreeActions',
    async setUp({ ann }) {
      const add = async (name: string) =>
        (await ann.ask<Notebook>('/notebooks', { method: 'POST', body: { name, icon: '🌱' } })).body.id
      // Garden exists only to be the parent that theirs moves Beds into.
      const [id, parentId] = [await add('Beds'), await add('Garden')]
      // The null parent records that Beds starts outside any folder, which makes the parentId in
      // theirs a change and the null in mine an untouched field.
      const base = { name: 'Beds', icon: '🌱', parentId: null }
      return {
        path: `/notebooks/${id}`,
        base,
        mine: { ...base, name: 'Trees' },
        theirs: { ...base, icon: '🌳', parentId },
        read: async () => (await ann.ask<Notebook[]>('/notebooks')).body.find((folder) => folder.id === id),
        merged: { name: 'Trees', icon: '🌳', parentId },
      }
    },
  },
  'PUT /tags/:id': {
    clientFunction: 'TagList',
    async setUp({ ann }) {
      const { body: tag } = await ann.ask<Tag>('/tags', { method: 'POST', body: { name: 'red', color: '#ff0000' } })
      // Mine still sends the old color and theirs the old name. Only a comparison with base shows
      // that these are unchanged, which gives blue with #0000ff in either order.
      const base = { name: 'red', color: '#ff0000' }
      return {
        path: `/tags/${tag.id}`,
        base,
        mine: { ...base, name: 'blue' },
        theirs: { ...base, color: '#0000ff' },
        read: async () => (await ann.ask<Tag[]>('/tags')).body.find(({ id }) => id === tag.id),
        merged: { name: 'blue', color: '#0000ff' },
      }
    },
  },
}
