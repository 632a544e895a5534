/*
 * Labels the saving routes for shares, publications, permissions and tokens with what they set, or
 * 'not yet'.
 */
import type { Saves } from './save'

/**
 * Role changes of folder members carry the same label as those of workspace members.
 */
export const sharingSaves: Saves = {
  'PUT /shares/:id': 'not yet',
  'PUT /notebooks/:id/publication': 'not yet',
  'PATCH /notebooks/:id/publication/comments/:commentId': 'whether a comment is hidden, or settled',
  'PATCH /notebooks/:id/members/:userId': 'a role',
  'PATCH /notebooks/:id/share-link': 'not yet',
  'POST /notebooks/:id/share-link': 'not yet',
  'PUT /notebooks/:id/permission-overrides/:userId': 'not yet',
  'PUT /knowledge-tree/nodes/:id/permissions': 'a role',
  'PATCH /tokens/:id/resources': 'not yet',
  'PATCH /shares/note/:id/comments/:commentId/resolve': 'whether a comment is settled',
}
