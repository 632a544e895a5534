import { createRequestQueue } from '@/lib/requestQueue'

/** Do a team's members and permissions go into its package? */
export const packageExportQuestions = createRequestQueue<{ workspaceId: string }, boolean>()
