/*
 * Holds the diary's one saving route, which is marked 'not yet'.
 */
import type { Saves } from './save'

export const momentSaves: Saves = {
  'PUT /diary/:id': 'not yet',
}
