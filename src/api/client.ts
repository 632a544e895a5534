import { accountRoutes } from './routes/accounts'
import { adminRoutes } from './routes/admin'
import { aiRoutes } from './routes/ai'
import { blockRoutes } from './routes/blocks'
import { fileRoutes } from './routes/files'
import { habitRoutes } from './routes/habits'
import { notebookRoutes } from './routes/notebooks'
import { noteRoutes } from './routes/notes'
import { recordRoutes } from './routes/records'
import { sharingRoutes } from './routes/sharing'
import { siteRoutes } from './routes/site'
import { tagRoutes } from './routes/tags'
import { taskRoutes } from './routes/tasks'
import { transferRoutes } from './routes/transfer'

/*
 * Each file in routes/ exports one record of plain arrow functions, typed from arguments to answer. A nested group
 * (`api.taskAttachments`) is a record inside it:
 *
 *   export const taskRoutes = {
 *     getTask: (id: string) => getJson<Task>(route`/tasks/${id}`),
 *     taskAttachments: { remove: (id: string) => sendJson<Done>('DELETE', route`/task-attachments/${id}`) },
 *   }
 *
 * Members never call each other through `api`: layers replace them there.
 */
export const api = {
  ...siteRoutes,
  ...notebookRoutes,
  ...noteRoutes,
  ...blockRoutes,
  ...tagRoutes,
  ...taskRoutes,
  ...habitRoutes,
  ...recordRoutes,
  ...aiRoutes,
  ...fileRoutes,
  ...sharingRoutes,
  ...accountRoutes,
  ...transferRoutes,
  ...adminRoutes,
}

export type Api = typeof api
