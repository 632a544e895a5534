/*
 * Sets up two competing title changes on one mind map, and gives a short text for the routes that
 * set a single thing.
 */
import type { MindMap } from '@/api/records'
import type { Saves } from './save'

export const mapSaves: Saves = {
  'PUT /mindmaps/:id': {
    clientFunction: 'mindMapSaving',
    async setUp({ ann }) {
      const base = { title: 'Garden' }
      const { body: map } = await ann.ask<MindMap>('/mindmaps', { method: 'POST', body: base })
      // The merged title keeps both the word that mine puts in front and the one that theirs puts
      // behind.
      return {
        path: `/mindmaps/${map.id}`,
        base,
        mine: { title: 'Kitchen garden', writer: 'mine' },
        theirs: { title: 'Garden plans', writer: 'theirs' },
        read: async () => (await ann.ask<MindMap>(`/mindmaps/${map.id}`)).body,
        merged: { title: 'Kitchen garden plans' },
      }
    },
  },
  'PATCH /mindmaps/:id/move': 'a folder',
  'PATCH /mindmaps/:id/star': 'whether it is starred',
  'PATCH /mindmap-folders/:id': 'a name',
}
