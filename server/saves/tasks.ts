/*
 * Labels the saving routes for tasks, projects, templates, reminders, labels and calendar feeds
 * with what they set, or 'not yet'.
 */
import type { Saves } from './save'

/**
 * Some of these paths start with /user-preferences, so the area decides where a route is listed,
 * not its prefix.
 */
export const taskSaves: Saves = {
  'PUT /tasks/:id': 'not yet',
  'PATCH /tasks/:id/completed-at': 'a time',
  'PATCH /tasks/:id/toggle': 'whether it is done',
  'PUT /tasks/reorder/batch': 'the places that somebody has dragged tasks to',
  'PUT /task-projects/:id': 'not yet',
  'PUT /task-templates/:id': 'not yet',
  'PUT /task-reminders/:taskId': 'not yet',
  'PATCH /task-attachments/:id/bind': 'the task that a new file belongs to',
  'PUT /user-preferences/task-metadata/labels/:id': 'not yet',
  'PUT /user-preferences/task-metadata/tasks/:id/labels': 'not yet',
  'PUT /user-preferences/task-metadata/views/:id': 'not yet',
  'PATCH /task-calendar/feed': 'not yet',
  'PUT /task-calendar/export-targets/:id': 'not yet',
}
