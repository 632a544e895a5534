import { type TextKey, t } from '@/i18n'
import { aiAsk, aiChat } from '../answerStream'
import { changed, type UpdateMergeBase } from '../changed'
import { folderUnlockHeaders } from '../folderUnlock'
import type { AiModel, AiReference, BackgroundJob, SuccessResponse } from '../records'
import { ApiError } from '../request'
import {
  always,
  type DirectJsonOptions,
  directJson,
  getJson,
  requestFailed,
  route,
  sendForm,
  sendJson,
  withQuery,
  workspaceQuery,
} from '../routeHelpers'
import { waitForJob } from '../waitForJob'

export interface AiSettings {
  /** The provider profile that the search index uses; empty: none. */
  ai_embedding_profile_id: string
  ai_embedding_url: string
  /** Empty: search by keywords only. */
  ai_embedding_model: string
  /** The key itself is never answered. */
  ai_embedding_key_set: boolean
  /** Stands for profile, address and key together: which of them a form has read. */
  connection: string
}

/** An empty key removes the stored one; without the field, it stays. */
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

/** A message as the chat history keeps it. */
export interface StoredChatMessage {
  id: string
  conversationId?: string
  role: 'user' | 'assistant'
  content: string
  references?: AiReference[]
  createdAt?: string
  /** The answer ends before its end. */
  stopped?: boolean
}

/** What the sender has read. */
interface ChatBase {
  /** Of those from `replaceFrom` on. Others that came since stay. */
  messages?: readonly string[]
  /** The words that are changed: the message has to be there still. */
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

/** A saved instruction. */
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
  /** Why the others failed, in sentences. */
  reason?: string
}

export const aiRoutes = {
  aiChat,
  aiAsk,

  getAISettings: () => getJson<AiSettings>('/ai/settings'),
  updateAISettings: (
    settings: AiSettingsChange,
    base: UpdateMergeBase<AiSettingsChange & Pick<AiSettings, 'connection'>>,
  ) => sendJson<AiSettings>('PUT', '/ai/settings', changed(settings, base)),
  /** Models take their time: this and the works below have no limit. */
  testAIConnection: () =>
    directJson<SuccessResponse & { message?: string; error?: string }>('/ai/test', {
      method: 'POST',
      failure: requestFailed,
    }),
  getAIModels: () => getJson<{ models: AiModel[] }>('/ai/models'),
  getKnowledgeStats: () =>
    withOwnMessage<KnowledgeStats>('api.failed.knowledgeStats', withQuery('/ai/knowledge-stats', workspaceQuery())),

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
    withOwnMessage<{ messages: StoredChatMessage[] }>(
      'api.failed.loadChat',
      withQuery('/ai/chat-history', { limit: always(limit), conversationId }),
    ),
  /**
   * A message with the id of a stored one takes its place. `replaceFrom`: the named message and all after it give way to
   * this one, in one step.
   */
  appendAiChatHistory: (message: StoredChatMessage & { replaceFrom?: string; base?: ChatBase }) =>
    withOwnMessage<SuccessResponse>('api.failed.saveChat', '/ai/chat-history', { method: 'POST', body: message }),
  /** Only this message; the rest of the conversation stays as it is. */
  deleteAiChatMessage: (id: string, conversationId?: string) =>
    withOwnMessage<SuccessResponse>(
      'api.failed.saveChat',
      withQuery(route`/ai/chat-history/${id}`, { conversationId }),
      {
        method: 'DELETE',
      },
    ),
  /** Without a conversation: the chat that belongs to none. */
  clearAiChatHistory: (conversationId?: string) =>
    withOwnMessage<SuccessResponse>('api.failed.clearChat', withQuery('/ai/chat-history', { conversationId }), {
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
        changed(changes, 'one value'),
      ),
    remove: (id: string) => sendJson<SuccessResponse>('DELETE', route`/ai/conversations/${id}`),
  },

  aiPrompts: {
    list: () => getJson<{ items: AiPrompt[] }>('/ai/prompts'),
    create: (prompt: AiPromptText) => sendJson<AiPrompt>('POST', '/ai/prompts', prompt),
    /** `writer`: the same for all that one form sends, so that words whose answer got lost don't count twice. */
    update: (id: string, changes: AiPromptText, base: UpdateMergeBase<AiPromptText>, writer: string) =>
      sendJson<AiPrompt>('PUT', route`/ai/prompts/${id}`, changed<object>({ ...changes, writer }, base)),
    remove: (id: string) => sendJson<SuccessResponse>('DELETE', route`/ai/prompts/${id}`),
    /** Counts a use. */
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

/** These members speak for themselves, whatever the server's error says. */
async function withOwnMessage<T>(key: TextKey, path: string, options?: Omit<DirectJsonOptions, 'failure'>): Promise<T> {
  try {
    return await directJson<T>(path, { ...(options as DirectJsonOptions), failure: () => t(key) })
  } catch (error) {
    throw error instanceof ApiError ? new ApiError(t(key), error) : error
  }
}
