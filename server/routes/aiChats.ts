/*
 * Stores each user's chat messages, conversations and saved prompts. A message belongs either to a
 * conversation or to the one chat outside of them, whose `conversationId` is `null`. Routes take
 * the user from the session, then let `conversationOf` or `findPrompt` refuse ids of other users,
 * and later statements that name only an id depend on that check. Messages are ordered by
 * `position`, not by time, which lets a new answer take the place of the one it replaces.
 */
import { randomUUID } from 'node:crypto'
import type { AiReference, Flag } from '@/api/records'
import type { AiConversation, AiPrompt, StoredChatMessage } from '@/api/routes/ai'
import { sliceText } from '@/lib/sliceText'
import { invalid, notFound } from '../httpError'
import { serverTimestamp } from '../notes/time'
import { anyLength, countOf, type Input, inputOf, requiredText, textOf, textsOf, valuesOf } from '../requests/input'
import { parseStoredJson } from '../requests/json'
import { limitRowsBySize } from '../requests/limitRowsBySize'
import { createSaveMerger } from '../requests/saveMerger'
import type { IdParams, RouteFamily } from '../services'

interface ConversationQuery {
  Querystring: { conversationId?: string; limit?: string }
}

/**
 * The form of a row: `sources` holds the references as JSON text and `stopped` is a number. The
 * history route turns them into `references` and `true`, or leaves them out when empty.
 */
interface StoredMessage extends Omit<StoredChatMessage, 'conversationId' | 'references' | 'stopped'> {
  sources: string | null
  stopped: Flag
}

const maxMessages = 500
const maxTitleLength = 100
/**
 * 1,048,576 characters.
 */
const maxMessageLength = 2 ** 20
const promptColumns = 'id, name, prompt, usageCount'

/** A user's chats with the assistant and their saved prompts. Other users can't see them. */
export const aiChatRoutes: RouteFamily = (app, { auth, db, transaction }) => {
  const changesOf = createSaveMerger(db)
  const isOwn = db.prepare('SELECT 1 FROM ai_conversations WHERE id = ? AND userId = ?')

  /** Returns `null` for the chat outside of conversations. */
  function conversationOf(userId: string, id: string | undefined): string | null {
    // An empty or missing id needs no lookup, because the queries for messages also filter by
    // user.
    if (!id) return null
    if (!isOwn.get(id, userId)) throw notFound()
    return id
  }

  app.get<ConversationQuery>('/ai/chat-history', (request) => {
    const { id } = auth.requireSession(request)
    const conversation = conversationOf(id, request.query.conversationId)
    const limit = countOf(request.query.limit, 100, maxMessages)
    // Newest first, so that the limit cuts off the oldest messages. `IS` also matches `null`,
    // which `=` wouldn't.
    const latest = db
      .prepare(
        `SELECT id, role, content, sources, stopped, createdAt FROM ai_messages
         WHERE userId = ? AND conversationId IS ? ORDER BY position DESC LIMIT ?`,
      )
      .iterate(id, conversation, limit) as IterableIterator<StoredMessage>
    // The size limit is applied while the newest come first, and only then is the order reversed
    // for display.
    const messages = limitRowsBySize(latest)
      .reverse()
      .map(
        ({ sources, stopped, ...message }): StoredChatMessage => ({
          ...message,
          ...(sources && { references: parseStoredJson(sources) }),
          ...(stopped && { stopped: true }),
        }),
      )
    return { messages }
  })

  /**
   * A message with a known id replaces the stored one. `replaceFrom` replaces that message and all later ones, so that
   * the old answer remains until the new one arrives. Of the later ones, only those listed in `base.messages` are
   * deleted, because the sender has seen them. `base.content` is the previous text of a message that is being edited.
   */
  app.post('/ai/chat-history', (request) => {
    const { id: userId } = auth.requireSession(request)
    const input = inputOf(request.body)
    const id = textOf(input, 'id')
    const content = textOf(input, 'content', anyLength) ?? ''
    // The client chooses the id, so its length is limited. An empty content is allowed.
    if (!id || id.length > 100 || content.length > maxMessageLength) {
      throw invalid('This message cannot be stored.', '无法保存此消息')
    }
    const conversation = conversationOf(userId, textOf(input, 'conversationId'))
    const replaceFrom = textOf(input, 'replaceFrom')
    const base = inputOf(input.base)
    // Without a list, nothing restricts the deletion below. An empty list, on the other hand, lets
    // it delete nothing.
    const seen = textsOf(base, 'messages')
    const references = readReferences(input)
    const now = new Date().toISOString()
    transaction(() => {
      const find = db
        .prepare('SELECT position FROM ai_messages WHERE userId = ? AND conversationId IS ? AND id = ?')
        .pluck()
      const positionOf = (message: string) => find.get(userId, conversation, message) as number | undefined
      // A previous text marks an edit. If the message has been deleted meanwhile, the edit fails
      // and doesn't bring it back.
      if (textOf(base, 'content', anyLength) !== undefined && positionOf(id) === undefined) throw notFound()
      // Looked up before the deletion, because the new message may take over this position.
      const from = replaceFrom ? positionOf(replaceFrom) : undefined
      if (replaceFrom) {
        // The position of a message that was never stored follows from the timestamp in its id.
        const condition = from === undefined ? 'CAST(substr(id, 3) AS INTEGER) >= @from' : 'position >= @from'
        // The list applies to the replaced message as well. With `from` 7, messages at 7, 8 and 9,
        // and only the first two in the list, 9 remains.
        db.prepare(
          `DELETE FROM ai_messages WHERE userId = @userId AND conversationId IS @conversation AND ${condition}
           AND (@seen IS NULL OR id IN (SELECT value FROM json_each(@seen)))`,
        ).run({ userId, conversation, from: from ?? timeInId(replaceFrom), seen: seen ? JSON.stringify(seen) : null })
      }
      // In the example above, 7 is free again, so the new message goes there and stays before 9.
      // If the replaced message wasn't deleted, the position is `null` and the database chooses
      // it. A message with a known id keeps its position and `createdAt`, because the update
      // doesn't set them.
      db.prepare(
        `INSERT INTO ai_messages (position, userId, conversationId, id, role, content, sources, stopped, createdAt)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)
         ON CONFLICT (userId, COALESCE(conversationId, ''), id)
         DO UPDATE SET role = excluded.role, content = excluded.content, sources = excluded.sources,
           stopped = excluded.stopped`,
      ).run(
        // Later messages of other windows stay after it.
        from !== undefined && positionOf(replaceFrom ?? '') === undefined ? from : null,
        userId,
        conversation,
        id,
        input.role === 'assistant' ? 'assistant' : 'user',
        content,
        references.length > 0 ? JSON.stringify(references) : null,
        input.stopped === true ? 1 : 0,
        now,
      )
      // Changes no row for the chat outside of conversations, because a comparison with `null` is
      // never true in SQL.
      db.prepare('UPDATE ai_conversations SET updatedAt = ? WHERE id = ?').run(now, conversation)
    })
    return { success: true }
  })

  app.delete<IdParams & ConversationQuery>('/ai/chat-history/:id', (request) => {
    const { id } = auth.requireSession(request)
    const conversation = conversationOf(id, request.query.conversationId)
    const { changes } = db
      .prepare('DELETE FROM ai_messages WHERE userId = ? AND conversationId IS ? AND id = ?')
      .run(id, conversation, request.params.id)
    if (changes === 0) throw notFound()
    return { success: true }
  })

  app.delete<ConversationQuery>('/ai/chat-history', (request) => {
    const { id } = auth.requireSession(request)
    const conversation = conversationOf(id, request.query.conversationId)
    // Empties the chat, but the conversation itself remains in the list.
    db.prepare('DELETE FROM ai_messages WHERE userId = ? AND conversationId IS ?').run(id, conversation)
    return { success: true }
  })

  app.get('/ai/conversations', (request) => {
    const { id } = auth.requireSession(request)
    // The join picks the message with the highest position. As a `LEFT JOIN` it also keeps
    // conversations without messages, with a count of 0 and `null` for the last message and its
    // role. Conversations with equal times are ordered by `rowid`, the newest first.
    const conversations = db
      .prepare(
        `SELECT ai_conversations.id, title,
           (SELECT COUNT(*) FROM ai_messages WHERE conversationId = ai_conversations.id) AS messageCount,
           substr(last.content, 1, 200) AS lastMessage, last.role AS lastRole
         FROM ai_conversations LEFT JOIN ai_messages AS last ON last.position =
           (SELECT MAX(position) FROM ai_messages WHERE conversationId = ai_conversations.id)
         WHERE ai_conversations.userId = ? ORDER BY updatedAt DESC, ai_conversations.rowid DESC`,
      )
      .all(id) as AiConversation[]
    return { conversations }
  })

  app.post('/ai/conversations', (request) => {
    const { id: userId } = auth.requireSession(request)
    const conversation: AiConversation = {
      id: randomUUID(),
      title: titleOf(request.body),
      messageCount: 0,
      lastMessage: null,
      lastRole: null,
    }
    db.prepare('INSERT INTO ai_conversations (id, userId, title, updatedAt) VALUES (?, ?, ?, ?)').run(
      conversation.id,
      userId,
      conversation.title,
      new Date().toISOString(),
    )
    return { conversation }
  })

  app.patch<IdParams>('/ai/conversations/:id', (request) => {
    // Throws for a conversation of another user, so the update below can do without the user id.
    const conversation = conversationOf(auth.requireSession(request).id, request.params.id)
    const title = titleOf(request.body)
    db.prepare('UPDATE ai_conversations SET title = ? WHERE id = ?').run(title, conversation)
    return { conversation: { id: conversation, title } }
  })

  app.delete<IdParams>('/ai/conversations/:id', (request) => {
    const conversation = conversationOf(auth.requireSession(request).id, request.params.id)
    db.prepare('DELETE FROM ai_conversations WHERE id = ?').run(conversation)
    return { success: true }
  })

  // A missing prompt and one of another user give the same error. Routes that change a prompt call
  // this first and then write by id alone.
  function findPrompt(userId: string, id: string): AiPrompt {
    const found = db.prepare(`SELECT ${promptColumns} FROM ai_prompts WHERE id = ? AND userId = ?`).get(id, userId)
    if (!found) throw notFound()
    return found as AiPrompt
  }

  /** The most recently used prompts come first. */
  app.get('/ai/prompts', (request) => {
    const { id } = auth.requireSession(request)
    const prompts = db
      .prepare(`SELECT ${promptColumns} FROM ai_prompts WHERE userId = ? ORDER BY usedAt DESC, rowid DESC`)
      .iterate(id) as IterableIterator<AiPrompt>
    return { items: limitRowsBySize(prompts) }
  })

  app.post('/ai/prompts', (request) => {
    const { id: userId } = auth.requireSession(request)
    // The insert doesn't set `usageCount`, so the 0 in this answer has to match the default of the
    // column.
    const prompt: AiPrompt = { id: randomUUID(), ...readPrompt(inputOf(request.body)), usageCount: 0 }
    db.prepare('INSERT INTO ai_prompts (id, userId, name, prompt, usedAt) VALUES (?, ?, ?, ?, ?)').run(
      prompt.id,
      userId,
      prompt.name,
      prompt.prompt,
      serverTimestamp(),
    )
    return prompt
  })

  app.put<IdParams>('/ai/prompts/:id', (request): AiPrompt => {
    const user = auth.requireSession(request)
    // Reading, merging and writing form one transaction, so that no other save can come in
    // between.
    return transaction(() => {
      const stored = findPrompt(user.id, request.params.id)
      const change = changesOf(user, `instruction ${stored.id}`, inputOf(request.body), {
        prompt: stored.prompt,
      })
      // Fields missing from the change keep their stored values, and the result passes the same
      // checks as a new prompt. `readPrompt` returns only name and text, so a request can't alter
      // the id or `usageCount`.
      const prompt = { ...stored, ...readPrompt({ ...stored, ...change }) }
      // Saving also renews `usedAt`, which moves the prompt to the top of the list.
      db.prepare('UPDATE ai_prompts SET name = @name, prompt = @prompt, usedAt = @usedAt WHERE id = @id').run({
        ...prompt,
        usedAt: serverTimestamp(),
      })
      return prompt
    })
  })

  app.delete<IdParams>('/ai/prompts/:id', (request) => {
    const { id } = findPrompt(auth.requireSession(request).id, request.params.id)
    db.prepare('DELETE FROM ai_prompts WHERE id = ?').run(id)
    return { success: true }
  })

  app.post<IdParams>('/ai/prompts/:id/touch', (request) => {
    const { id } = findPrompt(auth.requireSession(request).id, request.params.id)
    // Added up in SQL, so that two uses at the same time both count.
    db.prepare('UPDATE ai_prompts SET usageCount = usageCount + 1, usedAt = ? WHERE id = ?').run(serverTimestamp(), id)
    return { success: true }
  })
}

/**
 * A missing title gives an empty one, not an error, and a long one is cut to 100.
 */
const titleOf = (body: unknown) => sliceText(textOf(inputOf(body), 'title', anyLength)?.trim() ?? '', 0, maxTitleLength)

function readPrompt(input: Input) {
  return { name: requiredText(input, 'name', 80), prompt: requiredText(input, 'prompt', 20_000) }
}

/**
 * Skips two characters, like `substr(id, 3)` in the query, which counts from 1: 'm-1500' gives
 * 1500. An id without a readable number gives the largest exact integer, so that practically no
 * message is late enough to be deleted.
 */
const timeInId = (id: string) => Number(id.slice(2)) || Number.MAX_SAFE_INTEGER

/** Keeps only the fields needed to show the sources of an answer. */
function readReferences(message: Input): AiReference[] {
  // A message without references gives an empty list, which is stored as `null`.
  const entries = valuesOf(message, 'references') ?? []
  // Cut to 50 before the check, so entries that are skipped count too.
  return entries.slice(0, 50).flatMap((entry): AiReference[] => {
    const input = inputOf(entry)
    const [id, title] = [textOf(input, 'id'), textOf(input, 'title')]
    if (!id || !title) return []
    const file = {
      attachmentId: textOf(input, 'attachmentId'),
      attachmentFilename: textOf(input, 'attachmentFilename'),
    }
    // Every kind other than 'attachment' is stored as 'note'.
    return [{ kind: input.kind === 'attachment' ? 'attachment' : 'note', id, title, ...file }]
  })
}
