import { type TextKey, t } from '@/i18n'
import { aiAsk, aiChat } from '../answerStream'
import { folderUnlockHeaders } from '../folderUnlock'
import type { AiModel, AiReference, BackgroundJob, SuccessResponse } from '../records'
import { ApiError } from '../request'
import {
  type DirectJsonOptions,
  directJson,
  getJson,
  keepEmpty,
  requestFailed,
  route,
  sendForm,
  sendJson,
  withQuery,
  workspaceQuery,
} from '../routeHelpers'
import { type UpdateMergeBase, withBase } from '../updateBody'
import { waitForJob } from '../waitForJob'

export interface AiSettings {
  /** The provider profile that the search index uses; empty: none. */
  ai_embedding_profile_id: string
  ai_embedding_url: string
  /** Empty: full-text search only. */
  ai_embedding_model: string
  /** The server never returns the key itself. */
  ai_embedding_key_set: boolean
  /** Fingerprint of profile, URL and key, which detects that another form has changed them. */
  connection: string
}

/** An empty key deletes the stored one. Omit the field to keep it. */
export type AiSettingsChange = Partial<Omit<AiSettings, 'ai_embedding_key_set' | 'connection'>> & {
  ai_embedding_key?: string
}

export interface KnowledgeStats {
  noteCount: number
  /** Notes in the full-text index. */
  ftsCount: number
  notebookCount: number
}

type NotebookDiagramType = 'mindmap' | 'flowchart' | 'timeline' | (string & {})

export interface StoredChatMessage {
  id: string
  conversationId?: string
  role: 'user' | 'assistant'
  content: string
  references?: AiReference[]
  createdAt?: string
  /** The answer was stopped before it was complete. */
  stopped?: boolean
}

interface ChatBase {
  /** Ids of the messages to replace, from `replaceFrom` on. Messages that were added since stay. */
  messages?: readonly string[]
  /** The content before the edit. The server refuses the edit if the message was deleted. */
  content?: string
}

export interface AiConversation {
  id: string
  /** May be empty. */
  title: string
  messageCount: number
  lastMessage: string | null
  lastRole: string | null
}

export interface AiPrompt {
  id: string
  name: string
  prompt: string
  usageCount: number
}

type AiPromptText = Pick<AiPrompt, 'name' | 'prompt'>

export interface NotebookSuggestion {
  notebookId: string
  notebookName: string
  path: string
  /** 0 to 1. */
  confidence: number
  reason?: string
}

export interface BatchCounts {
  success: number
  failed: number
  /** Why some failed, as text for the user. */
  reason?: string
}

export const aiRoutes = {
  aiChat,
  aiAsk,

  getAISettings: () => getJson<AiSettings>('/ai/settings'),
  updateAISettings: (
    settings: AiSettingsChange,
    base: UpdateMergeBase<AiSettingsChange & Pick<AiSettings, 'connection'>>,
  ) => sendJson<AiSettings>('PUT', '/ai/settings', withBase(settings, base)),
  /** No time limit, like all requests below that wait for an AI provider. */
  testAIConnection: () =>
    directJson<SuccessResponse & { message?: string; error?: string }>('/ai/test', {
      method: 'POST',
      failure: requestFailed,
    }),
  getAIModels: () => getJson<{ models: AiModel[] }>('/ai/models'),
  getKnowledgeStats: () =>
    aiRequest<KnowledgeStats>('api.failed.knowledgeStats', withQuery('/ai/knowledge-stats', workspaceQuery())),

  notebookSummary: (notebookId: string, includeChildren = true) =>
    directJson<{ summary: string }>(withQuery('/ai/notebook-summary', workspaceQuery()), {
      method: 'POST',
      body: { notebookId, includeChildren },
      failure: requestFailed,
    }),
  notebookMermaid: (notebookId: string, includeChildren = true, diagramType: NotebookDiagramType = 'mindmap') =>
    directJson<{ mermaid: string }>(withQuery('/ai/notebook-mermaid', workspaceQuery()), {
      method: 'POST',
      body: { notebookId, includeChildren, diagramType },
      failure: requestFailed,
    }),

  getAiChatHistory: (limit = 100, conversationId?: string) =>
    aiRequest<{ messages: StoredChatMessage[] }>(
      'api.failed.loadChat',
      withQuery('/ai/chat-history', { limit: keepEmpty(limit), conversationId }),
    ),
  /** Adds or replaces a message. `replaceFrom`: also deletes that message and all after it, in one transaction. */
  appendAiChatHistory: (message: StoredChatMessage & { replaceFrom?: string; base?: ChatBase }) =>
    aiRequest<SuccessResponse>('api.failed.saveChat', '/ai/chat-history', { method: 'POST', body: message }),
  deleteAiChatMessage: (id: string, conversationId?: string) =>
    aiRequest<SuccessResponse>('api.failed.saveChat', withQuery(route`/ai/chat-history/${id}`, { conversationId }), {
      method: 'DELETE',
    }),
  /** Without an id, clears the chat outside all conversations. */
  clearAiChatHistory: (conversationId?: string) =>
    aiRequest<SuccessResponse>('api.failed.clearChat', withQuery('/ai/chat-history', { conversationId }), {
      method: 'DELETE',
    }),

  aiConversations: {
    list: () => getJson<{ conversations: AiConversation[] }>('/ai/conversations'),
    create: (conversation: Partial<Pick<AiConversation, 'title'>> = {}) =>
      sendJson<{ conversation: AiConversation }>('POST', '/ai/conversations', conversation),
    update: (id: string, changes: Pick<AiConversation, 'title'>) =>
      sendJson<{ conversation: AiConversation }>(
        'PATCH',
        route`/ai/conversations/${id}`,
        withBase(changes, 'one value'),
      ),
    remove: (id: string) => sendJson<SuccessResponse>('DELETE', route`/ai/conversations/${id}`),
  },

  aiPrompts: {
    list: () => getJson<{ items: AiPrompt[] }>('/ai/prompts'),
    create: (prompt: AiPromptText) => sendJson<AiPrompt>('POST', '/ai/prompts', prompt),
    /** `writer`: id of the form, so that text from an unconfirmed request isn't merged twice. */
    update: (id: string, changes: AiPromptText, base: UpdateMergeBase<AiPromptText>, writer: string) =>
      sendJson<AiPrompt>('PUT', route`/ai/prompts/${id}`, withBase<object>({ ...changes, writer }, base)),
    remove: (id: string) => sendJson<SuccessResponse>('DELETE', route`/ai/prompts/${id}`),
    /** Increases `usageCount`. */
    touch: (id: string) => sendJson<SuccessResponse>('POST', route`/ai/prompts/${id}/touch`),
  },

  aiClassify: ({ noteId, title, content }: { noteId: string; title?: string; content?: string }) =>
    directJson<{ suggestions: NotebookSuggestion[] }>(withQuery('/ai/classify', workspaceQuery()), {
      method: 'POST',
      headers: folderUnlockHeaders(),
      body: { noteId, title, content },
      failure: requestFailed,
    }),
  parseDocument: (file: File, { notebookId, formatMode }: { notebookId?: string; formatMode?: 'note' } = {}) =>
    sendForm<{ markdown: string }>(
      '/ai/parse-document',
      [
        ['file', file],
        ['notebookId', notebookId],
        ['formatMode', formatMode],
      ],
      { failure: (status) => t('api.failed.parse', { status }) },
    ),
  batchFormatNotes: async (noteIds: readonly string[]) =>
    waitForJob(
      await directJson<BatchCounts | { job: BackgroundJob }>('/ai/batch-format', {
        method: 'POST',
        headers: folderUnlockHeaders(),
        body: { noteIds },
        failure: requestFailed,
      }),
    ),
  importToKnowledge: async (files: Iterable<File>, notebookId?: string) =>
    waitForJob(
      await sendForm<BatchCounts | { job: BackgroundJob }>(
        withQuery('/ai/import-to-knowledge', workspaceQuery()),
        [...Array.from(files, (file): [string, File] => ['files', file]), ['notebookId', notebookId]],
        { failure: (status) => t('api.failed.import', { status }) },
      ),
    ),
}

/** Replaces the server's error message by the given text. */
async function aiRequest<T>(key: TextKey, path: string, options?: Omit<DirectJsonOptions, 'failure'>): Promise<T> {
  try {
    return await directJson<T>(path, { ...(options as DirectJsonOptions), failure: () => t(key) })
  } catch (error) {
    throw error instanceof ApiError ? new ApiError(t(key), error) : error
  }
}
