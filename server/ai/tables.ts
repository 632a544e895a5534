/** What the files of notes say, for questions. An empty text: there is nothing to read in it. */
export const documentTables = `
  CREATE TABLE document_texts (
    rowid INTEGER PRIMARY KEY,
    attachmentId TEXT NOT NULL UNIQUE REFERENCES attachments(id) ON DELETE CASCADE,
    text TEXT NOT NULL
  );
  CREATE VIRTUAL TABLE document_search USING fts5(
    title, body, content = '', contentless_delete = 1, tokenize = 'unicode61 remove_diacritics 2'
  );
  CREATE TRIGGER document_texts_go AFTER DELETE ON document_texts BEGIN
    DELETE FROM document_search WHERE rowid = old.rowid;
  END;
`

/**
 * The assistant's settings, chats and instructions belong to a user, never to a workspace. Keys are sealed. A message's
 * `id` is the client's, and unique in its conversation only; `position` gives the order.
 */
export const assistantTables = `
  CREATE TABLE ai_profiles (
    id TEXT PRIMARY KEY,
    userId TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    name TEXT NOT NULL,
    provider TEXT NOT NULL,
    apiUrl TEXT NOT NULL,
    apiKey TEXT,
    model TEXT NOT NULL,
    createdAt TEXT NOT NULL
  );
  CREATE INDEX ai_profiles_by_user ON ai_profiles(userId);
  CREATE TABLE ai_settings (
    userId TEXT PRIMARY KEY REFERENCES users(id) ON DELETE CASCADE,
    isEnabled INTEGER NOT NULL DEFAULT 1,
    activeProfileId TEXT REFERENCES ai_profiles(id) ON DELETE SET NULL,
    embeddingProfileId TEXT NOT NULL DEFAULT '',
    embeddingUrl TEXT NOT NULL DEFAULT '',
    embeddingKey TEXT,
    embeddingModel TEXT NOT NULL DEFAULT ''
  );
  CREATE INDEX ai_settings_by_profile ON ai_settings(activeProfileId);
  CREATE TABLE ai_conversations (
    id TEXT PRIMARY KEY,
    userId TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    title TEXT NOT NULL,
    updatedAt TEXT NOT NULL
  );
  CREATE INDEX ai_conversations_by_user ON ai_conversations(userId, updatedAt);
  CREATE TABLE ai_messages (
    position INTEGER PRIMARY KEY AUTOINCREMENT,
    userId TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    conversationId TEXT REFERENCES ai_conversations(id) ON DELETE CASCADE,
    id TEXT NOT NULL,
    role TEXT NOT NULL,
    content TEXT NOT NULL,
    sources TEXT,
    createdAt TEXT NOT NULL
  );
  CREATE UNIQUE INDEX ai_messages_by_id ON ai_messages(userId, COALESCE(conversationId, ''), id);
  CREATE INDEX ai_messages_by_conversation ON ai_messages(conversationId, position);
  CREATE TABLE ai_prompts (
    id TEXT PRIMARY KEY,
    userId TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    name TEXT NOT NULL,
    prompt TEXT NOT NULL,
    usageCount INTEGER NOT NULL DEFAULT 0,
    usedAt TEXT NOT NULL
  );
  CREATE INDEX ai_prompts_by_user ON ai_prompts(userId, usedAt);
`
