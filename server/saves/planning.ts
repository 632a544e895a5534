/*
 * Labels the saving routes for habits, day plans and time blocks with what they set, or 'not yet'.
 */
import type { Saves } from './save'

export const planningSaves: Saves = {
  'PUT /habits/:id': 'not yet',
  'PATCH /habits/:id/archive': 'whether it is archived',
  'POST /habits/:id/checkins': 'not yet',
  'PUT /user-preferences/task-day-plans': 'not yet',
  'PUT /user-preferences/task-time-blocks/:id': 'not yet',
  'PUT /user-preferences/task-time-blocks/tasks/:id/estimate': 'a number of minutes',
}
