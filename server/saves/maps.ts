/*
 * Labels mind map saves with what they set, or 'not yet'.
 */
import type { Saves } from './save'

export const mapSaves: Saves = {
  'PUT /mindmaps/:id': 'not yet',
  'PATCH /mindmaps/:id/move': 'a folder',
  'PATCH /mindmaps/:id/star': 'whether it is starred',
  'PATCH /mindmap-folders/:id': 'a name',
}
