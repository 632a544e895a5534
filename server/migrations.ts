/**
 * Holds the SQLite schema as an ordered list of named scripts. Each later script builds on tables
 * of earlier ones: `notes` refers to `users` and `workspaces`, `attachments` refers to `notes`,
 * and the last script adds columns to `notebooks`. They therefore have to run in the order of the
 * `migrations` array, each of them once, since a second CREATE TABLE of the same name fails.
 * Because data folders remember the names, a change to the schema belongs in a new entry at the
 * end, not in a script that has already been applied somewhere.
 */
export interface Migration {
  /** Stays for ever: data folders remember it. */
  name: string
  /**
   * Contains several statements, so it has to be run by a call that accepts more than one;
   * preparing it as a single statement isn't enough. A script may meet tables that already have
   * rows. A column added as NOT NULL therefore needs a default, as `isExpanded` has: existing
   * notebooks get 0, while `passwordHash` without a default becomes NULL for them. The search
   * table stores no text, so its columns can't be read back. Its rows are known only by an
   * integer, and `note_search_ids` links that integer to the text id of the note.
   */
  up: string
}

/**
 * Times are `YYYY-MM-DD HH:MM:SS` in UTC, flags 0 or 1, ids UUIDs. `workspaceId` NULL is the personal space of `userId`.
 * Content never goes with its account by itself: whoever deletes an account first decides what becomes of it.
 */
const accounts = `
  CREATE TABLE users (
    id TEXT PRIMARY KEY,
    username TEXT NOT NULL UNIQUE COLLATE NOCASE,
    email TEXT,
    displayName TEXT,
    avatarUrl TEXT,
    role TEXT NOT NULL DEFAULT 'user' CHECK (role IN ('admin', 'user')),
    passwordHash TEXT NOT NULL,
    isDisabled INTEGER NOT NULL DEFAULT 0,
    personalExportEnabled INTEGER NOT NULL DEFAULT 1,
    personalImportEnabled INTEGER NOT NULL DEFAULT 1,
    isClaimed INTEGER NOT NULL DEFAULT 0,
    twoFactorSecret TEXT,
    twoFactorStep INTEGER NOT NULL DEFAULT 0,
    createdAt TEXT NOT NULL,
    lastLoginAt TEXT
  );
  CREATE TABLE recovery_codes (
    userId TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    hash TEXT NOT NULL,
    PRIMARY KEY (userId, hash)
  ) WITHOUT ROWID;
  CREATE TABLE sessions (
    id TEXT PRIMARY KEY,
    userId TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    userAgent TEXT NOT NULL DEFAULT '',
    ip TEXT NOT NULL DEFAULT '',
    createdAt TEXT NOT NULL,
    lastSeenAt TEXT NOT NULL,
    expiresAt TEXT NOT NULL
  );
  CREATE INDEX sessions_by_user ON sessions(userId);
  CREATE TABLE user_preferences (
    userId TEXT PRIMARY KEY REFERENCES users(id) ON DELETE CASCADE,
    preferences TEXT NOT NULL,
    revision INTEGER NOT NULL
  );
  CREATE TABLE settings (key TEXT PRIMARY KEY, value TEXT NOT NULL) WITHOUT ROWID;
  CREATE TABLE fonts (
    id TEXT PRIMARY KEY,
    userId TEXT REFERENCES users(id) ON DELETE SET NULL,
    name TEXT NOT NULL,
    format TEXT NOT NULL,
    createdAt TEXT NOT NULL
  );
  CREATE TABLE workspaces (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    createdAt TEXT NOT NULL
  );
  CREATE TABLE workspace_members (
    workspaceId TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
    userId TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    role TEXT NOT NULL CHECK (role IN ('owner', 'admin', 'editor', 'commenter', 'viewer')),
    joinedAt TEXT NOT NULL,
    PRIMARY KEY (workspaceId, userId)
  ) WITHOUT ROWID;
  CREATE INDEX workspace_members_by_user ON workspace_members(userId);
`

/**
 * `userId`, `workspaceId` and `notebookId` have no ON DELETE action. With foreign keys enforced,
 * deleting an account, workspace or notebook that still has such rows fails, so its content must
 * be moved or deleted first. Deleting a parent notebook only sets `parentId` of its children to
 * NULL, and links in `note_tags` go with their note or tag. `treeParent` has no REFERENCES, so the
 * database doesn't check what it names. The first two indexes of `notes` end with `updatedAt`: for
 * one owner or workspace and one value of `isTrashed`, the rows can be read by time without
 * sorting.
 */
const notes = `
  CREATE TABLE notebooks (
    id TEXT PRIMARY KEY,
    userId TEXT NOT NULL REFERENCES users(id),
    workspaceId TEXT REFERENCES workspaces(id),
    name TEXT NOT NULL,
    icon TEXT NOT NULL DEFAULT '📒',
    parentId TEXT REFERENCES notebooks(id) ON DELETE SET NULL,
    treeParent TEXT,
    sortOrder INTEGER NOT NULL DEFAULT 0,
    isDeleted INTEGER NOT NULL DEFAULT 0,
    createdAt TEXT NOT NULL,
    updatedAt TEXT NOT NULL
  );
  CREATE INDEX notebooks_by_user ON notebooks(userId, workspaceId);
  CREATE INDEX notebooks_by_workspace ON notebooks(workspaceId);
  CREATE INDEX notebooks_by_parent ON notebooks(parentId);
  CREATE INDEX notebooks_by_tree_parent ON notebooks(treeParent);
  CREATE TABLE notes (
    id TEXT PRIMARY KEY,
    userId TEXT NOT NULL REFERENCES users(id),
    notebookId TEXT NOT NULL REFERENCES notebooks(id),
    workspaceId TEXT REFERENCES workspaces(id),
    treeParent TEXT,
    title TEXT NOT NULL DEFAULT '',
    contentText TEXT NOT NULL DEFAULT '',
    contentFormat TEXT NOT NULL DEFAULT 'tiptap-json',
    version INTEGER NOT NULL DEFAULT 1,
    createdAt TEXT NOT NULL,
    updatedAt TEXT NOT NULL,
    isPinned INTEGER NOT NULL DEFAULT 0,
    isFavorite INTEGER NOT NULL DEFAULT 0,
    isLocked INTEGER NOT NULL DEFAULT 0,
    isArchived INTEGER NOT NULL DEFAULT 0,
    isTrashed INTEGER NOT NULL DEFAULT 0,
    trashedAt TEXT,
    sortOrder INTEGER NOT NULL DEFAULT 0,
    content TEXT NOT NULL DEFAULT ''
  );
  CREATE INDEX notes_by_user ON notes(userId, workspaceId, isTrashed, updatedAt);
  CREATE INDEX notes_by_workspace ON notes(workspaceId, isTrashed, updatedAt);
  CREATE INDEX notes_by_notebook ON notes(notebookId);
  CREATE INDEX notes_by_tree_parent ON notes(treeParent);
  CREATE TABLE tags (
    id TEXT PRIMARY KEY,
    userId TEXT NOT NULL REFERENCES users(id),
    workspaceId TEXT REFERENCES workspaces(id),
    name TEXT NOT NULL,
    color TEXT NOT NULL,
    createdAt TEXT NOT NULL
  );
  CREATE INDEX tags_by_user ON tags(userId, workspaceId);
  CREATE TABLE note_tags (
    noteId TEXT NOT NULL REFERENCES notes(id) ON DELETE CASCADE,
    tagId TEXT NOT NULL REFERENCES tags(id) ON DELETE CASCADE,
    PRIMARY KEY (noteId, tagId)
  ) WITHOUT ROWID;
  CREATE INDEX note_tags_by_tag ON note_tags(tagId);
`

/** A file outlives its note; `note_files` says which notes name it, wherever it was uploaded. */
const attachments = `
  CREATE TABLE attachments (
    id TEXT PRIMARY KEY,
    userId TEXT NOT NULL REFERENCES users(id),
    noteId TEXT REFERENCES notes(id) ON DELETE SET NULL,
    filename TEXT NOT NULL,
    mimeType TEXT NOT NULL,
    size INTEGER NOT NULL,
    createdAt TEXT NOT NULL
  );
  CREATE INDEX attachments_by_note ON attachments(noteId);
  CREATE INDEX attachments_by_user ON attachments(userId);
  CREATE TABLE note_files (
    noteId TEXT NOT NULL REFERENCES notes(id) ON DELETE CASCADE,
    attachmentId TEXT NOT NULL REFERENCES attachments(id) ON DELETE CASCADE,
    PRIMARY KEY (noteId, attachmentId)
  ) WITHOUT ROWID;
  CREATE INDEX note_files_by_attachment ON note_files(attachmentId);
`

/** The index keeps no text of its own, only where which word stands. */
const foldersAndSearch = `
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
`

/** Only ever grows at its end. */
export const migrations: readonly Migration[] = [
  { name: 'accounts', up: accounts },
  { name: 'notes', up: notes },
  { name: 'attachments', up: attachments },
  { name: 'folders and search', up: foldersAndSearch },
]
