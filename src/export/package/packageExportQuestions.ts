import { createDialogQueue } from '@/lib/dialogQueue'

/** Asks whether a workspace's package includes members and permissions. */
export const packageExportQuestions = createDialogQueue<{ workspaceId: string }, boolean>()
