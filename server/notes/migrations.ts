import type { Migration } from '../migrations'

/** The index keeps no text of its own, only where which word stands. */
export const noteMigrations: readonly Migration[] = [
  {
    name: 'folders and search',
    up: `
      ALTER TABLE notebooks ADD COLUMN isExpanded INTEGER NOT NULL DEFAULT 0;
      ALTER TABLE notebooks ADD COLUMN passwordHash TEXT;
      CREATE TABLE note_search_ids (
        rowid INTEGER PRIMARY KEY,
        noteId TEXT NOT NULL UNIQUE
      );
      CREATE VIRTUAL TABLE note_search USING fts5(
        title, body, content = '', contentless_delete = 1, tokenize = 'unicode61 remove_diacritics 2'
      );
      CREATE TABLE block_patches (
        operationId TEXT PRIMARY KEY,
        noteId TEXT NOT NULL REFERENCES notes(id) ON DELETE CASCADE,
        version INTEGER NOT NULL,
        answer TEXT NOT NULL
      );
      CREATE INDEX block_patches_by_note ON block_patches(noteId, version);
    `,
  },
]
