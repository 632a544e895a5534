import {
  confirmedNoteWrites,
  defaultingToThisYear,
  invalidatingNotebooks,
  notifyingStorageChange,
  restoringCompletedAt,
  taskHistory,
  uploadAttachment,
} from './apiExtensions'
import { deferredRoutes } from './deferredRoutes'
import { accountRoutes } from './routes/accounts'
import { aiRoutes } from './routes/ai'
import { blockRoutes } from './routes/blocks'
import { diaryRoutes } from './routes/diary'
import { fileRoutes } from './routes/files'
import { habitRoutes } from './routes/habits'
import { journalRoutes } from './routes/journals'
import { mindMapRoutes } from './routes/mindmaps'
import { notebookRoutes } from './routes/notebooks'
import { noteRoutes } from './routes/notes'
import { noteTransferRoutes } from './routes/noteTransfers'
import { sharingRoutes } from './routes/sharing'
import { siteRoutes } from './routes/site'
import { tagRoutes } from './routes/tags'
import { taskLabelRoutes } from './routes/taskLabels'
import { taskRoutes } from './routes/tasks'
import { createSupersedingSearch } from './supersedingSearch'

/*
 * Each file in routes/ exports one record of arrow functions; a record inside it is a group (`api.taskAttachments`).
 * Routes that only one screen uses are functions that load with that screen (`postBlockPatch`); others that aren't
 * needed at start are listed in `deferredRoutes.ts`. The linter refuses requests that are sent from other folders.
 * Members never call each other through `api`, since middleware replaces members there. Members that no screen calls,
 * such as `getNoteHeadings`, stay: shells and extensions may use them.
 */

const plain = {
  ...siteRoutes,
  ...notebookRoutes,
  ...noteRoutes,
  ...blockRoutes,
  ...tagRoutes,
  ...taskRoutes,
  ...taskLabelRoutes,
  ...habitRoutes,
  ...diaryRoutes,
  ...journalRoutes,
  ...mindMapRoutes,
  ...aiRoutes,
  ...fileRoutes,
  ...sharingRoutes,
  ...accountRoutes,
  ...noteTransferRoutes,
  ...deferredRoutes,
}

/** Middleware replaces members at runtime (`wrapApiMember`): always call through `api`, and never store a member. */
export const api = {
  ...plain,
  ...taskHistory,
  ...confirmedNoteWrites,
  search: createSupersedingSearch(plain.search),
  attachments: {
    ...plain.attachments,
    upload: notifyingStorageChange('uploaded', uploadAttachment),
    remove: notifyingStorageChange('removed', plain.attachments.remove),
    importRemoteImage: notifyingStorageChange('uploaded', plain.attachments.importRemoteImage),
  },
  files: {
    ...plain.files,
    upload: notifyingStorageChange('uploaded', plain.files.upload),
    remove: notifyingStorageChange('removed', plain.files.remove),
    batchRemove: notifyingStorageChange('removed', plain.files.batchRemove),
  },
  moveNotebook: invalidatingNotebooks('move', plain.moveNotebook),
  reorderNotebooks: invalidatingNotebooks('reorder', plain.reorderNotebooks),
  updateNotebook: invalidatingNotebooks('move', plain.updateNotebook, (_id, changes) =>
    Object.hasOwn(changes, 'parentId'),
  ),
  createTask: restoringCompletedAt(plain.createTask),
  getHabitCheckinLog: defaultingToThisYear(plain.getHabitCheckinLog),
}

export type Api = typeof api
