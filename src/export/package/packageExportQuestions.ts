import { createDialogQueue } from '@/lib/dialogQueue'

/** Do a team's members and permissions go into its package? */
export const packageExportQuestions = createDialogQueue<{ workspaceId: string }, boolean>()
