import type { Database } from '../types'
import { recordMarkdownLinks, recordNoteLinks, recordRichTextLinks } from './migrationLinks'

export interface Migration {
  /** Never changes: data folders store the names of applied migrations. */
  name: string
  up: string | ((db: Database) => void)
}

/** Times are `YYYY-MM-DD HH:MM:SS`, UTC. `workspaceId` NULL: personal. Content has no cascade, see `deleteAccount`. */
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

/** Files outlast their note. `note_files`: the notes that refer to a file, wherever it was uploaded. */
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

/** The full-text index stores positions of words, not the texts. */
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

/** Responses compute the `notebookId` that clients expect for notes outside all folders. */
const notesWithoutFolder = `
  ALTER TABLE notes ALTER COLUMN notebookId DROP NOT NULL;
  WITH RECURSIVE loose(id) AS (
    SELECT id FROM notes WHERE treeParent IS NULL
    UNION SELECT notes.id FROM loose JOIN notes ON notes.treeParent = 'note:' || loose.id
  ) UPDATE notes SET notebookId = NULL WHERE id IN (SELECT id FROM loose);
  UPDATE notebooks SET parentId = NULL
    WHERE treeParent IN (SELECT 'note:' || id FROM notes WHERE notebookId IS NULL);
  CREATE TRIGGER note_search_forgets AFTER DELETE ON notes BEGIN
    DELETE FROM note_search WHERE rowid = (SELECT rowid FROM note_search_ids WHERE noteId = old.id);
    DELETE FROM note_search_ids WHERE noteId = old.id;
  END;
`

/** The resources that show a file: one row per use, one column per kind of resource. */
const fileUses = `
  CREATE TABLE file_uses (
    attachmentId TEXT NOT NULL REFERENCES attachments(id) ON DELETE CASCADE,
    noteId TEXT REFERENCES notes(id) ON DELETE CASCADE,
    UNIQUE (noteId, attachmentId)
  );
  CREATE INDEX file_uses_by_attachment ON file_uses(attachmentId);
  INSERT INTO file_uses (attachmentId, noteId) SELECT attachmentId, noteId FROM note_files;
  DROP TABLE note_files;
`

/** Rights of single users on a node and everything below it, and the disabled modules of workspaces. */
const grants = `
  CREATE TABLE node_grants (
    node TEXT NOT NULL,
    userId TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    kind TEXT NOT NULL CHECK (kind IN ('member', 'override')),
    right TEXT NOT NULL CHECK (right IN ('none', 'read', 'comment', 'write', 'maintain', 'manage')),
    mayDownload INTEGER NOT NULL DEFAULT 1,
    mayReshare INTEGER NOT NULL DEFAULT 0,
    source TEXT NOT NULL DEFAULT 'direct' CHECK (source IN ('direct', 'invite_link', 'publication')),
    createdAt TEXT NOT NULL,
    PRIMARY KEY (userId, node, kind)
  ) WITHOUT ROWID;
  CREATE INDEX node_grants_by_node ON node_grants(node);
  CREATE TRIGGER note_grants_go AFTER DELETE ON notes BEGIN
    DELETE FROM node_grants WHERE node = 'note:' || old.id;
  END;
  CREATE TRIGGER notebook_grants_go AFTER DELETE ON notebooks BEGIN
    DELETE FROM node_grants WHERE node = 'notebook:' || old.id;
  END;
  CREATE TABLE disabled_features (
    workspaceId TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
    feature TEXT NOT NULL,
    PRIMARY KEY (workspaceId, feature)
  ) WITHOUT ROWID;
`

/** Tokens for other programs. Only their hashes are stored. */
const accessTokens = `
  CREATE TABLE access_tokens (
    id TEXT PRIMARY KEY,
    userId TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    name TEXT NOT NULL,
    hash TEXT NOT NULL UNIQUE,
    scopes TEXT NOT NULL,
    resourceMode TEXT NOT NULL CHECK (resourceMode IN ('restricted', 'unrestricted')),
    createdAt TEXT NOT NULL,
    expiresAt TEXT,
    lastUsedAt TEXT,
    lastUsedIp TEXT,
    revokedAt TEXT
  );
  CREATE INDEX access_tokens_by_user ON access_tokens(userId);
  CREATE TABLE access_token_notebooks (
    tokenId TEXT NOT NULL REFERENCES access_tokens(id) ON DELETE CASCADE,
    notebookId TEXT NOT NULL REFERENCES notebooks(id) ON DELETE CASCADE,
    notebookName TEXT NOT NULL,
    permission TEXT NOT NULL CHECK (permission IN ('read', 'write')),
    includeDescendants INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (tokenId, notebookId)
  ) WITHOUT ROWID;
  CREATE TABLE access_token_calls (
    tokenId TEXT NOT NULL REFERENCES access_tokens(id) ON DELETE CASCADE,
    day TEXT NOT NULL,
    count INTEGER NOT NULL,
    PRIMARY KEY (tokenId, day)
  ) WITHOUT ROWID;
`

/**
 * Tasks and related tables. `repeatSeriesDay`: first due day of a series. `repeatNumber` counts its tasks, including
 * deleted ones. `inboxAt`: captured, but not filed yet. `clientKey`: idempotency key of the creation.
 */
const tasks = `
  CREATE TABLE task_projects (
    id TEXT PRIMARY KEY,
    userId TEXT NOT NULL REFERENCES users(id),
    workspaceId TEXT REFERENCES workspaces(id),
    name TEXT NOT NULL,
    icon TEXT NOT NULL,
    color TEXT NOT NULL,
    sortOrder INTEGER NOT NULL DEFAULT 0,
    createdAt TEXT NOT NULL,
    updatedAt TEXT NOT NULL
  );
  CREATE INDEX task_projects_by_user ON task_projects(userId, workspaceId);
  CREATE TABLE tasks (
    id TEXT PRIMARY KEY,
    userId TEXT NOT NULL REFERENCES users(id),
    workspaceId TEXT REFERENCES workspaces(id),
    title TEXT NOT NULL,
    description TEXT NOT NULL DEFAULT '',
    priority INTEGER NOT NULL DEFAULT 2,
    status TEXT NOT NULL DEFAULT 'todo',
    isCompleted INTEGER NOT NULL DEFAULT 0,
    completedAt TEXT,
    startDate TEXT,
    dueDate TEXT,
    dueAt TEXT,
    noteId TEXT REFERENCES notes(id) ON DELETE SET NULL,
    parentId TEXT,
    projectId TEXT REFERENCES task_projects(id) ON DELETE SET NULL,
    sortOrder INTEGER NOT NULL DEFAULT 0,
    repeatRule TEXT NOT NULL DEFAULT 'none',
    repeatInterval INTEGER NOT NULL DEFAULT 1,
    repeatRuleJson TEXT,
    repeatEndDate TEXT,
    repeatEndCount INTEGER,
    repeatGroupId TEXT,
    repeatGeneratedFromId TEXT UNIQUE,
    repeatSeriesDay TEXT,
    repeatNumber INTEGER NOT NULL DEFAULT 1,
    estimatedMinutes INTEGER,
    captureSourceType TEXT,
    captureSourceId TEXT,
    captureSourceTitle TEXT,
    captureExcerpt TEXT,
    inboxAt TEXT,
    clientKey TEXT,
    createdAt TEXT NOT NULL,
    updatedAt TEXT NOT NULL,
    UNIQUE (userId, clientKey)
  );
  CREATE INDEX tasks_by_user ON tasks(userId, workspaceId, sortOrder);
  CREATE INDEX tasks_by_workspace ON tasks(workspaceId, sortOrder);
  CREATE INDEX tasks_by_parent ON tasks(parentId);
  CREATE INDEX tasks_by_note ON tasks(noteId);
  CREATE INDEX tasks_by_project ON tasks(projectId);
  CREATE TABLE task_reminders (
    id TEXT PRIMARY KEY,
    taskId TEXT NOT NULL REFERENCES tasks(id) ON DELETE CASCADE,
    offsetMinutes INTEGER NOT NULL,
    enabled INTEGER NOT NULL DEFAULT 1,
    snoozedUntil TEXT,
    UNIQUE (taskId, offsetMinutes)
  );
  CREATE TABLE task_dependencies (
    id TEXT PRIMARY KEY,
    predecessorTaskId TEXT NOT NULL REFERENCES tasks(id) ON DELETE CASCADE,
    successorTaskId TEXT NOT NULL REFERENCES tasks(id) ON DELETE CASCADE,
    UNIQUE (successorTaskId, predecessorTaskId)
  );
  CREATE INDEX task_dependencies_by_predecessor ON task_dependencies(predecessorTaskId);
  CREATE TABLE task_templates (
    id TEXT PRIMARY KEY,
    userId TEXT NOT NULL REFERENCES users(id),
    workspaceId TEXT REFERENCES workspaces(id),
    name TEXT NOT NULL,
    description TEXT,
    items TEXT NOT NULL,
    createdAt TEXT NOT NULL
  );
  CREATE TABLE task_labels (
    id TEXT PRIMARY KEY,
    userId TEXT NOT NULL REFERENCES users(id),
    workspaceId TEXT REFERENCES workspaces(id),
    name TEXT NOT NULL,
    color TEXT NOT NULL,
    createdAt TEXT NOT NULL
  );
  CREATE TABLE task_label_uses (
    taskId TEXT NOT NULL REFERENCES tasks(id) ON DELETE CASCADE,
    labelId TEXT NOT NULL REFERENCES task_labels(id) ON DELETE CASCADE,
    PRIMARY KEY (taskId, labelId)
  ) WITHOUT ROWID;
  CREATE INDEX task_label_uses_by_label ON task_label_uses(labelId);
  CREATE TABLE task_views (
    id TEXT PRIMARY KEY,
    userId TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    workspaceId TEXT REFERENCES workspaces(id) ON DELETE CASCADE,
    name TEXT NOT NULL,
    filters TEXT NOT NULL,
    createdAt TEXT NOT NULL
  );
  CREATE TABLE task_events (
    taskId TEXT NOT NULL,
    userId TEXT NOT NULL REFERENCES users(id),
    workspaceId TEXT REFERENCES workspaces(id),
    eventType TEXT NOT NULL CHECK (eventType IN ('created', 'completed')),
    occurredAt TEXT NOT NULL
  );
  CREATE INDEX task_events_by_user ON task_events(userId, workspaceId, occurredAt);
  CREATE INDEX task_events_by_workspace ON task_events(workspaceId, occurredAt);
  CREATE TABLE habits (
    id TEXT PRIMARY KEY,
    userId TEXT NOT NULL REFERENCES users(id),
    workspaceId TEXT REFERENCES workspaces(id),
    title TEXT NOT NULL,
    icon TEXT NOT NULL,
    color TEXT NOT NULL,
    sortOrder INTEGER NOT NULL DEFAULT 0,
    archivedAt TEXT,
    clientKey TEXT,
    createdAt TEXT NOT NULL,
    updatedAt TEXT NOT NULL,
    UNIQUE (userId, clientKey)
  );
  CREATE TABLE habit_checkins (
    id TEXT PRIMARY KEY,
    habitId TEXT NOT NULL REFERENCES habits(id) ON DELETE CASCADE,
    checkinDate TEXT NOT NULL,
    status TEXT NOT NULL CHECK (status IN ('success', 'partial', 'failure')),
    note TEXT NOT NULL DEFAULT '',
    createdAt TEXT NOT NULL,
    updatedAt TEXT NOT NULL,
    UNIQUE (habitId, checkinDate)
  );
  ALTER TABLE file_uses ADD COLUMN taskId TEXT REFERENCES tasks(id) ON DELETE CASCADE;
  CREATE UNIQUE INDEX file_uses_by_task ON file_uses(taskId, attachmentId);
`

/** The networks that each user has signed in from. Filled from the existing sessions. */
const signInPlaces = `
  CREATE TABLE sign_in_places (
    userId TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    network TEXT NOT NULL,
    PRIMARY KEY (userId, network)
  ) WITHOUT ROWID;
  INSERT INTO sign_in_places (userId, network) SELECT DISTINCT userId, ip FROM sessions;
`

const expandedNotes = `
  ALTER TABLE notes ADD COLUMN isExpanded INTEGER NOT NULL DEFAULT 0;
  CREATE INDEX notes_by_order ON notes(userId, workspaceId, isTrashed, sortOrder);
  CREATE INDEX notes_by_workspace_order ON notes(workspaceId, isTrashed, sortOrder);
`

/** Covers the columns that search needs to rank results, so that the long rows aren't read. */
const notesForSearch = `
  CREATE INDEX notes_for_search ON notes(id, userId, workspaceId, isTrashed, updatedAt, notebookId);
`

/** Day plans, time blocks, calendar subscriptions, and their copies in object storage. */
const taskPlans = `
  CREATE TABLE task_day_plans (
    userId TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    workspaceId TEXT REFERENCES workspaces(id) ON DELETE CASCADE,
    space TEXT GENERATED ALWAYS AS (COALESCE(workspaceId, 'personal')) STORED,
    date TEXT NOT NULL,
    taskIds TEXT NOT NULL,
    focusTaskIds TEXT NOT NULL,
    updatedAt TEXT NOT NULL,
    UNIQUE (userId, space, date)
  );
  CREATE TABLE task_time_blocks (
    id TEXT PRIMARY KEY,
    userId TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    taskId TEXT NOT NULL REFERENCES tasks(id) ON DELETE CASCADE,
    startAt TEXT NOT NULL,
    endAt TEXT NOT NULL,
    timeZone TEXT NOT NULL
  );
  CREATE INDEX task_time_blocks_by_user ON task_time_blocks(userId, startAt);
  CREATE INDEX task_time_blocks_by_task ON task_time_blocks(taskId);
  CREATE TABLE task_calendars (
    id TEXT PRIMARY KEY,
    userId TEXT NOT NULL UNIQUE REFERENCES users(id) ON DELETE CASCADE,
    sealedToken TEXT NOT NULL,
    tokenHash TEXT NOT NULL UNIQUE,
    enabled INTEGER NOT NULL DEFAULT 1,
    includeCompleted INTEGER NOT NULL DEFAULT 0,
    includeDescription INTEGER NOT NULL DEFAULT 1,
    defaultAlarmMinutes INTEGER NOT NULL DEFAULT 30,
    timeZone TEXT NOT NULL,
    lastAccessedAt TEXT
  );
  CREATE TABLE task_calendar_copies (
    id TEXT PRIMARY KEY,
    userId TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    feedId TEXT NOT NULL REFERENCES task_calendars(id) ON DELETE CASCADE,
    name TEXT NOT NULL,
    enabled INTEGER NOT NULL,
    endpoint TEXT NOT NULL,
    region TEXT NOT NULL,
    bucket TEXT NOT NULL,
    accessKeyId TEXT NOT NULL,
    sealedSecret TEXT NOT NULL,
    pathPrefix TEXT NOT NULL,
    publicBaseUrl TEXT NOT NULL,
    usePathStyle INTEGER NOT NULL,
    lastStatus TEXT,
    lastExportAt TEXT,
    lastError TEXT,
    storedHash TEXT,
    failures INTEGER NOT NULL DEFAULT 0,
    nextTryAt TEXT
  );
`

const secondFactorSince = 'ALTER TABLE users ADD COLUMN twoFactorSince TEXT'

/**
 * The journal note of each day, in personal spaces and workspaces, and the folders for journals, by id, since users may
 * rename them. `journal_old_folders`: folders that journals have been moved out of.
 */
const journals = `
  CREATE TABLE journals (
    noteId TEXT PRIMARY KEY REFERENCES notes(id) ON DELETE CASCADE,
    userId TEXT REFERENCES users(id) ON DELETE CASCADE,
    workspaceId TEXT REFERENCES workspaces(id) ON DELETE CASCADE,
    space TEXT GENERATED ALWAYS AS (COALESCE(workspaceId, userId)) STORED,
    day TEXT NOT NULL,
    UNIQUE (space, day)
  );
  CREATE TABLE journal_folders (
    notebookId TEXT PRIMARY KEY REFERENCES notebooks(id) ON DELETE CASCADE,
    userId TEXT REFERENCES users(id) ON DELETE CASCADE,
    workspaceId TEXT REFERENCES workspaces(id) ON DELETE CASCADE,
    space TEXT GENERATED ALWAYS AS (COALESCE(workspaceId, userId)) STORED,
    period TEXT NOT NULL,
    UNIQUE (space, period)
  );
  CREATE TABLE journal_old_folders (
    notebookId TEXT PRIMARY KEY REFERENCES notebooks(id) ON DELETE CASCADE,
    userId TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE
  );
  CREATE TABLE journal_cleanups (
    id TEXT PRIMARY KEY,
    userId TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    notebookIds TEXT NOT NULL
  );
`

const moments = `
  CREATE TABLE moments (
    id TEXT PRIMARY KEY,
    userId TEXT NOT NULL REFERENCES users(id),
    workspaceId TEXT REFERENCES workspaces(id),
    contentText TEXT NOT NULL,
    mood TEXT NOT NULL,
    media TEXT NOT NULL,
    mediaType TEXT NOT NULL,
    clientKey TEXT,
    createdAt TEXT NOT NULL,
    updatedAt TEXT NOT NULL,
    UNIQUE (userId, clientKey)
  );
  CREATE INDEX moments_by_user ON moments(userId, workspaceId, createdAt, id);
  CREATE INDEX moments_by_workspace ON moments(workspaceId, createdAt, id);
  ALTER TABLE file_uses ADD COLUMN momentId TEXT REFERENCES moments(id) ON DELETE CASCADE;
  CREATE UNIQUE INDEX file_uses_by_moment ON file_uses(momentId, attachmentId);
`

/** Files to delete from the disk, since their records are deleted. Retried at each start of the server. */
const goneFiles = `
  CREATE TABLE gone_files (id TEXT PRIMARY KEY) WITHOUT ROWID;
  CREATE TRIGGER attachments_go AFTER DELETE ON attachments BEGIN
    INSERT OR IGNORE INTO gone_files (id) VALUES (old.id);
  END;
`

const workspaces = `
  ALTER TABLE workspaces ADD COLUMN description TEXT NOT NULL DEFAULT '';
  ALTER TABLE workspaces ADD COLUMN icon TEXT NOT NULL DEFAULT '';
  CREATE TABLE workspace_invites (
    id TEXT PRIMARY KEY,
    workspaceId TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
    code TEXT NOT NULL UNIQUE,
    role TEXT NOT NULL CHECK (role IN ('admin', 'editor', 'commenter', 'viewer')),
    maxUses INTEGER NOT NULL,
    useCount INTEGER NOT NULL DEFAULT 0,
    expiresAt TEXT,
    createdAt TEXT NOT NULL
  );
  CREATE INDEX workspace_invites_by_workspace ON workspace_invites(workspaceId, createdAt);
`

/**
 * The history of notes. Files that a version shows stay in use. `isNamed`: a text has referred to this file at least
 * once; from then on, only references decide who may read it. Files uploaded before this migration count as named.
 */
const noteVersions = `
  CREATE TABLE note_versions (
    id TEXT PRIMARY KEY,
    noteId TEXT NOT NULL REFERENCES notes(id) ON DELETE CASCADE,
    version INTEGER NOT NULL,
    title TEXT NOT NULL,
    contentFormat TEXT NOT NULL,
    changeType TEXT NOT NULL,
    changeSummary TEXT,
    createdAt TEXT NOT NULL,
    noteVersion INTEGER NOT NULL,
    textHash TEXT,
    UNIQUE (noteId, version)
  );
  CREATE TABLE note_version_texts (
    noteId TEXT NOT NULL REFERENCES notes(id) ON DELETE CASCADE,
    hash TEXT NOT NULL,
    text BLOB NOT NULL,
    PRIMARY KEY (noteId, hash)
  );
  CREATE TABLE note_version_files (
    noteId TEXT NOT NULL REFERENCES notes(id) ON DELETE CASCADE,
    attachmentId TEXT NOT NULL REFERENCES attachments(id) ON DELETE CASCADE,
    PRIMARY KEY (noteId, attachmentId)
  ) WITHOUT ROWID;
  CREATE INDEX note_version_files_by_attachment ON note_version_files(attachmentId);
  ALTER TABLE attachments ADD COLUMN isNamed INTEGER NOT NULL DEFAULT 0;
  UPDATE attachments SET isNamed = 1
    WHERE id IN (SELECT attachmentId FROM file_uses) OR createdAt < datetime('now', '-30 days');
  CREATE TRIGGER file_uses_name AFTER INSERT ON file_uses BEGIN
    UPDATE attachments SET isNamed = 1 WHERE id = new.attachmentId AND isNamed = 0;
  END;
`

/** `targetBlockId`: '' for links to the whole note. Targets may be missing, since imports create notes one by one. */
const noteLinks = `
  CREATE TABLE note_links (
    sourceNoteId TEXT NOT NULL REFERENCES notes(id) ON DELETE CASCADE,
    targetNoteId TEXT NOT NULL,
    targetBlockId TEXT NOT NULL,
    PRIMARY KEY (sourceNoteId, targetNoteId, targetBlockId)
  ) WITHOUT ROWID;
  CREATE INDEX note_links_by_target ON note_links(targetNoteId, targetBlockId);
`

const noteIcons = `
  CREATE TABLE note_icons (
    userId TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    noteId TEXT NOT NULL REFERENCES notes(id) ON DELETE CASCADE,
    icon TEXT NOT NULL,
    PRIMARY KEY (userId, noteId)
  ) WITHOUT ROWID;
  CREATE INDEX note_icons_by_note ON note_icons(noteId);
`

/** Notes that were split at their headings, with their former text. */
const noteSplits = `
  CREATE TABLE note_splits (
    noteId TEXT NOT NULL REFERENCES notes(id) ON DELETE CASCADE,
    operationId TEXT NOT NULL,
    noteVersion INTEGER NOT NULL,
    createdNotes TEXT NOT NULL,
    retainedSectionCount INTEGER NOT NULL,
    blockLinkWarningCount INTEGER NOT NULL,
    text BLOB NOT NULL,
    isUndone INTEGER NOT NULL,
    createdAt TEXT NOT NULL,
    PRIMARY KEY (noteId, operationId)
  );
`

/** Deleted maps keep their row, since they are deleted without confirmation. */
const mindMaps = `
  CREATE TABLE mindmap_folders (
    id TEXT PRIMARY KEY,
    userId TEXT NOT NULL REFERENCES users(id),
    workspaceId TEXT REFERENCES workspaces(id),
    parentId TEXT REFERENCES mindmap_folders(id) ON DELETE SET NULL,
    name TEXT NOT NULL,
    createdAt TEXT NOT NULL
  );
  CREATE INDEX mindmap_folders_by_user ON mindmap_folders(userId, workspaceId);
  CREATE INDEX mindmap_folders_by_workspace ON mindmap_folders(workspaceId);
  CREATE TABLE mindmaps (
    id TEXT PRIMARY KEY,
    userId TEXT NOT NULL REFERENCES users(id),
    workspaceId TEXT REFERENCES workspaces(id),
    folderId TEXT REFERENCES mindmap_folders(id) ON DELETE SET NULL,
    title TEXT NOT NULL,
    data TEXT NOT NULL,
    version INTEGER NOT NULL DEFAULT 1,
    starred INTEGER NOT NULL DEFAULT 0,
    isDeleted INTEGER NOT NULL DEFAULT 0,
    createdAt TEXT NOT NULL,
    updatedAt TEXT NOT NULL
  );
  CREATE INDEX mindmaps_by_user ON mindmaps(userId, workspaceId, isDeleted, updatedAt);
  CREATE INDEX mindmaps_by_workspace ON mindmaps(workspaceId, isDeleted, updatedAt);
`

/** `guestName` and `shareId`: a guest's nickname and share link. The link may be deleted. */
const noteComments = `
  CREATE TABLE note_comments (
    id TEXT PRIMARY KEY,
    noteId TEXT NOT NULL REFERENCES notes(id) ON DELETE CASCADE,
    userId TEXT REFERENCES users(id) ON DELETE SET NULL,
    guestName TEXT,
    shareId TEXT,
    content TEXT NOT NULL,
    parentId TEXT REFERENCES note_comments(id) ON DELETE CASCADE,
    anchorData TEXT,
    isResolved INTEGER NOT NULL DEFAULT 0,
    createdAt TEXT NOT NULL
  );
  CREATE INDEX note_comments_by_note ON note_comments(noteId, createdAt);
  CREATE INDEX note_comments_by_parent ON note_comments(parentId);
  CREATE INDEX note_comments_by_user ON note_comments(userId);
`

/** Links outlast their note, so that their creator can remove them. Changing `seal` invalidates guests' signatures. */
const noteShares = `
  CREATE TABLE note_shares (
    id TEXT PRIMARY KEY,
    noteId TEXT NOT NULL,
    userId TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    shareToken TEXT NOT NULL UNIQUE,
    permission TEXT NOT NULL,
    isActive INTEGER NOT NULL DEFAULT 1,
    passwordHash TEXT,
    seal TEXT NOT NULL,
    viewCount INTEGER NOT NULL DEFAULT 0,
    maxViews INTEGER,
    expiresAt TEXT,
    createdAt TEXT NOT NULL,
    updatedAt TEXT NOT NULL
  );
  CREATE INDEX note_shares_by_note ON note_shares(noteId);
  CREATE INDEX note_shares_by_user ON note_shares(userId);
  CREATE TABLE note_share_sessions (
    shareId TEXT NOT NULL REFERENCES note_shares(id) ON DELETE CASCADE,
    session TEXT NOT NULL,
    PRIMARY KEY (shareId, session)
  ) WITHOUT ROWID;
`

/** `isDirect`: uploaded in the library, not in a note. `freeSince`: when the last reference was removed. */
const fileLibrary = `
  CREATE TABLE attachment_folders (
    id TEXT PRIMARY KEY,
    userId TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    parentId TEXT REFERENCES attachment_folders(id) ON DELETE SET NULL,
    name TEXT NOT NULL,
    createdAt TEXT NOT NULL
  );
  CREATE INDEX attachment_folders_by_user ON attachment_folders(userId);
  ALTER TABLE attachments ADD COLUMN workspaceId TEXT REFERENCES workspaces(id) ON DELETE SET NULL;
  ALTER TABLE attachments ADD COLUMN folderId TEXT REFERENCES attachment_folders(id) ON DELETE SET NULL;
  ALTER TABLE attachments ADD COLUMN hash TEXT;
  ALTER TABLE attachments ADD COLUMN isDirect INTEGER NOT NULL DEFAULT 0;
  ALTER TABLE attachments ADD COLUMN freeSince TEXT;
  UPDATE attachments SET workspaceId = (SELECT workspaceId FROM notes WHERE notes.id = attachments.noteId);
  CREATE INDEX attachments_by_workspace ON attachments(workspaceId, isDirect);
  CREATE INDEX attachments_by_folder ON attachments(folderId);
  CREATE TRIGGER attachments_arrive AFTER INSERT ON attachments WHEN new.noteId IS NOT NULL BEGIN
    UPDATE attachments SET workspaceId = (SELECT workspaceId FROM notes WHERE id = new.noteId) WHERE id = new.id;
  END;
  CREATE TRIGGER attachments_follow AFTER UPDATE OF workspaceId ON notes
    WHEN old.workspaceId IS NOT new.workspaceId BEGIN
    UPDATE attachments SET workspaceId = new.workspaceId WHERE noteId = new.id;
  END;
  CREATE TRIGGER file_uses_free AFTER DELETE ON file_uses BEGIN
    UPDATE attachments SET freeSince = datetime('now') WHERE id = old.attachmentId;
  END;
`

/**
 * The assistant's settings, conversations and prompts belong to a user, never to a workspace. API keys are encrypted.
 * Messages get their `id` from the client, unique within the conversation, and are sorted by `position`.
 */
const assistantTables = `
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

/**
 * Invitations to folders, and public folders. `userId`: their creator; they end when the creator loses the right to
 * share. `seal` is part of all signatures for guests of a publication: changing it invalidates them.
 */
const notebookSharing = `
  CREATE TABLE notebook_invitations (
    notebookId TEXT PRIMARY KEY REFERENCES notebooks(id) ON DELETE CASCADE,
    userId TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    token TEXT NOT NULL UNIQUE,
    role TEXT NOT NULL,
    maxUses INTEGER,
    useCount INTEGER NOT NULL DEFAULT 0,
    expiresAt TEXT
  );
  CREATE INDEX notebook_invitations_by_user ON notebook_invitations(userId);
  CREATE TABLE notebook_publications (
    notebookId TEXT PRIMARY KEY REFERENCES notebooks(id) ON DELETE CASCADE,
    userId TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    token TEXT NOT NULL UNIQUE,
    seal TEXT NOT NULL,
    isActive INTEGER NOT NULL DEFAULT 1,
    accessMode TEXT NOT NULL,
    permission TEXT NOT NULL,
    secretHash TEXT,
    expiresAt TEXT,
    allowDownload INTEGER NOT NULL,
    allowComment INTEGER NOT NULL,
    allowEdit INTEGER NOT NULL,
    allowReshare INTEGER NOT NULL
  );
  CREATE INDEX notebook_publications_by_user ON notebook_publications(userId);
  CREATE TABLE publication_comments (
    id TEXT PRIMARY KEY,
    notebookId TEXT NOT NULL REFERENCES notebook_publications(notebookId) ON DELETE CASCADE,
    noteId TEXT NOT NULL REFERENCES notes(id) ON DELETE CASCADE,
    nickname TEXT NOT NULL,
    content TEXT NOT NULL,
    isHidden INTEGER NOT NULL DEFAULT 0,
    isResolved INTEGER NOT NULL DEFAULT 0,
    createdAt TEXT NOT NULL
  );
  CREATE INDEX publication_comments_by_notebook ON publication_comments(notebookId, createdAt);
  CREATE INDEX publication_comments_by_note ON publication_comments(noteId, createdAt);
`

/** Extracted text of notes' files, for questions to the assistant. '': the file has no text. */
const documentTables = `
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

/** Files that only the database before a restore refers to. They are deleted together with its backup. */
const keptFiles = `
  CREATE TABLE kept_files (
    id TEXT NOT NULL,
    backup TEXT NOT NULL,
    PRIMARY KEY (id, backup)
  );
`

/** Files on the disk whose records aren't stored yet. */
const arrivingFiles = 'CREATE TABLE arriving_files (id TEXT PRIMARY KEY) WITHOUT ROWID'

/** `import_changes`: created (`before` NULL) and changed records, for undo. `import_origins`: source of each record. */
const packageImports = `
  CREATE TABLE import_batches (
    id TEXT PRIMARY KEY,
    userId TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    workspaceId TEXT REFERENCES workspaces(id) ON DELETE CASCADE,
    status TEXT NOT NULL CHECK (status IN ('running', 'completed', 'failed', 'undone')),
    importMode TEXT NOT NULL,
    packageKind TEXT NOT NULL,
    sourceInstanceId TEXT,
    sourceExportBatchId TEXT,
    counts TEXT NOT NULL,
    result TEXT NOT NULL,
    createdAt TEXT NOT NULL,
    completedAt TEXT,
    undoneAt TEXT
  );
  CREATE INDEX import_batches_by_user ON import_batches(userId, createdAt);
  CREATE TABLE import_changes (
    batchId TEXT NOT NULL REFERENCES import_batches(id) ON DELETE CASCADE,
    position INTEGER NOT NULL,
    kind TEXT NOT NULL CHECK (kind IN ('notebook', 'note', 'tag', 'file', 'member', 'grant')),
    thing TEXT NOT NULL,
    before BLOB,
    after TEXT NOT NULL,
    PRIMARY KEY (batchId, position)
  ) WITHOUT ROWID;
  CREATE INDEX import_changes_by_thing ON import_changes(thing);
  CREATE TABLE import_origins (
    node TEXT PRIMARY KEY,
    sourceInstanceId TEXT NOT NULL,
    sourceId TEXT NOT NULL,
    sourceState TEXT NOT NULL,
    storedState TEXT NOT NULL,
    importedAt TEXT NOT NULL
  ) WITHOUT ROWID;
  CREATE INDEX import_origins_by_source ON import_origins(sourceInstanceId, sourceId);
  CREATE TRIGGER note_origins_go AFTER DELETE ON notes BEGIN
    DELETE FROM import_origins WHERE node = 'note:' || old.id;
  END;
  CREATE TRIGGER notebook_origins_go AFTER DELETE ON notebooks BEGIN
    DELETE FROM import_origins WHERE node = 'notebook:' || old.id;
  END;
  CREATE TRIGGER file_origins_go AFTER DELETE ON attachments BEGIN
    DELETE FROM import_origins WHERE node = 'file:' || old.id;
  END;
`

/** The bucket of each file in object storage, and the connections of all buckets that were ever configured. */
const fileStorages = `
  CREATE TABLE file_storages (
    id TEXT PRIMARY KEY,
    endpoint TEXT NOT NULL,
    region TEXT NOT NULL,
    bucket TEXT NOT NULL,
    accessKeyId TEXT NOT NULL,
    prefix TEXT NOT NULL,
    sealedSecret TEXT NOT NULL
  );
  CREATE TABLE file_places (
    fileId TEXT PRIMARY KEY,
    storageId TEXT NOT NULL REFERENCES file_storages(id)
  ) WITHOUT ROWID;
`

/** Jobs that download web images of notes, with their notes. */
const imageJobs = `
  CREATE TABLE image_jobs (
    id TEXT PRIMARY KEY,
    userId TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    createdAt TEXT NOT NULL,
    selection TEXT NOT NULL,
    job TEXT NOT NULL
  );
  CREATE INDEX image_jobs_by_user ON image_jobs(userId, createdAt);
`

/** Text and title are those that the last import stored. Rows are kept when a note is no longer synchronized. */
const syncSources = `
  CREATE TABLE sync_sources (
    userId TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    sourcePathHash TEXT NOT NULL,
    noteId TEXT NOT NULL REFERENCES notes(id) ON DELETE CASCADE,
    attachmentId TEXT REFERENCES attachments(id) ON DELETE SET NULL,
    sha256 TEXT NOT NULL,
    title TEXT NOT NULL,
    textHash TEXT NOT NULL,
    PRIMARY KEY (userId, sourcePathHash)
  ) WITHOUT ROWID;
  CREATE INDEX sync_sources_by_note ON sync_sources(noteId);
  CREATE INDEX sync_sources_by_file ON sync_sources(attachmentId);
  CREATE TABLE note_source_texts (
    noteId TEXT PRIMARY KEY REFERENCES notes(id) ON DELETE CASCADE,
    attachmentId TEXT NOT NULL REFERENCES attachments(id) ON DELETE CASCADE,
    text TEXT NOT NULL
  );
  CREATE INDEX note_source_texts_by_file ON note_source_texts(attachmentId);
`

/** Each user's latest import from a phone's cloud, with the notes that are still missing. */
const cloudJobs = `
  CREATE TABLE cloud_jobs (
    userId TEXT PRIMARY KEY REFERENCES users(id) ON DELETE CASCADE,
    job TEXT NOT NULL,
    rest TEXT NOT NULL,
    target TEXT NOT NULL
  ) WITHOUT ROWID;
`

/**
 * Change log of notes, for offline copies: the latest change of each note in a space. `space`: the workspace, or the
 * owner of a personal space. Notes that are deleted or moved away keep their row, which then reports the deletion.
 * Written by triggers, so that no change is missed. `offline_copies`: the position of each device in the log.
 * `forgotten_changes`: the position up to which deletions were pruned, since all devices know them.
 */
const noteChanges = `
  CREATE TABLE note_changes (
    sequence INTEGER PRIMARY KEY AUTOINCREMENT,
    space TEXT NOT NULL,
    noteId TEXT NOT NULL,
    changedAt TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    UNIQUE (space, noteId)
  );
  CREATE INDEX note_changes_by_space ON note_changes(space, sequence);
  CREATE TABLE offline_copies (
    userId TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    clientId TEXT NOT NULL,
    space TEXT NOT NULL,
    sequence INTEGER NOT NULL,
    seenAt TEXT NOT NULL,
    PRIMARY KEY (userId, clientId, space)
  ) WITHOUT ROWID;
  CREATE TABLE forgotten_changes (space TEXT PRIMARY KEY, sequence INTEGER NOT NULL) WITHOUT ROWID;
  CREATE TRIGGER note_changes_latest BEFORE INSERT ON note_changes BEGIN
    DELETE FROM note_changes WHERE space = new.space AND noteId = new.noteId;
  END;
  CREATE TRIGGER notes_made AFTER INSERT ON notes BEGIN
    INSERT INTO note_changes (space, noteId) VALUES (COALESCE(new.workspaceId, new.userId), new.id);
  END;
  CREATE TRIGGER notes_changed AFTER UPDATE ON notes BEGIN
    INSERT INTO note_changes (space, noteId) VALUES (COALESCE(new.workspaceId, new.userId), new.id);
  END;
  CREATE TRIGGER notes_left AFTER UPDATE OF userId, workspaceId ON notes
    WHEN COALESCE(old.workspaceId, old.userId) <> COALESCE(new.workspaceId, new.userId) BEGIN
    INSERT INTO note_changes (space, noteId) VALUES (COALESCE(old.workspaceId, old.userId), old.id);
  END;
  CREATE TRIGGER notes_gone AFTER DELETE ON notes BEGIN
    INSERT INTO note_changes (space, noteId) VALUES (COALESCE(old.workspaceId, old.userId), old.id);
  END;
  ${createNoteLogTrigger('note_tags_made AFTER INSERT ON note_tags', 'new.noteId')}
  ${createNoteLogTrigger('note_tags_gone AFTER DELETE ON note_tags', 'old.noteId')}
  ${createNoteLogTrigger('tags_changed AFTER UPDATE OF name, color ON tags', 'SELECT noteId FROM note_tags WHERE tagId = new.id')}
  ${createNoteLogTrigger('file_uses_made AFTER INSERT ON file_uses', 'new.noteId')}
  ${createNoteLogTrigger('file_uses_gone AFTER DELETE ON file_uses', 'old.noteId')}
  ${createNoteLogTrigger('note_files_made AFTER INSERT ON attachments', 'new.noteId')}
  ${createNoteLogTrigger('note_files_gone AFTER DELETE ON attachments', 'old.noteId')}
  ${createNoteLogTrigger(
    'note_files_changed AFTER UPDATE OF noteId, filename, mimeType, size ON attachments',
    'SELECT old.noteId UNION SELECT new.noteId UNION SELECT noteId FROM file_uses WHERE attachmentId = new.id',
  )}
`

function createNoteLogTrigger(trigger: string, noteIds: string): string {
  return `CREATE TRIGGER ${trigger} BEGIN
    INSERT INTO note_changes (space, noteId)
      SELECT COALESCE(workspaceId, userId), id FROM notes WHERE id IN (${noteIds});
  END;`
}

/** `state` and the updates since. `isAhead` 1: the document has text by `writerId` that isn't in the note's row yet. */
const noteDocuments = `
  CREATE TABLE note_documents (
    noteId TEXT PRIMARY KEY REFERENCES notes(id) ON DELETE CASCADE,
    state BLOB NOT NULL,
    isAhead INTEGER NOT NULL DEFAULT 0,
    writerId TEXT REFERENCES users(id) ON DELETE SET NULL
  );
  CREATE INDEX note_documents_ahead ON note_documents(noteId) WHERE isAhead = 1;
  CREATE TABLE note_document_changes (
    id INTEGER PRIMARY KEY,
    noteId TEXT NOT NULL REFERENCES note_documents(noteId) ON DELETE CASCADE,
    data BLOB NOT NULL
  );
  CREATE INDEX note_document_changes_by_note ON note_document_changes(noteId, id);
`

/** Yjs documents for the sections of long rich-text notes, and the note text that they represent. */
const noteSections = `
  CREATE TABLE note_section_sets (
    noteId TEXT PRIMARY KEY REFERENCES notes(id) ON DELETE CASCADE,
    generation INTEGER NOT NULL,
    textMark TEXT NOT NULL
  );
  CREATE TABLE note_sections (
    noteId TEXT NOT NULL REFERENCES notes(id) ON DELETE CASCADE,
    sectionId TEXT NOT NULL,
    state BLOB NOT NULL,
    PRIMARY KEY (noteId, sectionId)
  );
`

/** Stored responses contain whole notes. They are deleted once no client can repeat the request. */
const expiringPatches = `
  DELETE FROM block_patches;
  ALTER TABLE block_patches ADD COLUMN storedAt INTEGER NOT NULL DEFAULT 0;
  CREATE INDEX block_patches_by_age ON block_patches(storedAt);
`

/** References that show nothing, since their author had no right to read the file. */
const refusedFiles = `
  CREATE TABLE refused_files (
    attachmentId TEXT NOT NULL REFERENCES attachments(id) ON DELETE CASCADE,
    noteId TEXT REFERENCES notes(id) ON DELETE CASCADE,
    taskId TEXT REFERENCES tasks(id) ON DELETE CASCADE,
    UNIQUE (noteId, attachmentId),
    UNIQUE (taskId, attachmentId)
  );
  CREATE INDEX refused_files_by_attachment ON refused_files(attachmentId);
  ALTER TABLE task_templates ADD COLUMN files TEXT;
`

/** The description that each client sent last for a task, so that a repeated request isn't merged twice. */
const taskTextWriters = `
  CREATE TABLE task_text_writers (
    taskId TEXT NOT NULL REFERENCES tasks(id) ON DELETE CASCADE,
    writer TEXT NOT NULL,
    base TEXT NOT NULL,
    text TEXT NOT NULL,
    writtenAt TEXT NOT NULL,
    PRIMARY KEY (taskId, writer)
  );
`

/** Last author and time of a task's text: a deletion that was requested earlier doesn't delete newer text. */
const taskTextAuthors = `
  ALTER TABLE tasks ADD COLUMN writtenBy TEXT;
  ALTER TABLE tasks ADD COLUMN writtenAt TEXT;
`

/** The latest write stamp of each device per field, so that a delayed older write undoes nothing. */
const writingSteps = `
  CREATE TABLE writing_steps (
    place TEXT NOT NULL,
    device TEXT NOT NULL,
    step INTEGER NOT NULL,
    takenAt TEXT NOT NULL,
    PRIMARY KEY (place, device)
  ) WITHOUT ROWID;
  CREATE INDEX writing_steps_by_time ON writing_steps(takenAt);
`

/** Responses of idempotent requests, encrypted with keys that only the clients have. `mark`: hash of the request. */
const keptAnswers = `
  CREATE TABLE kept_answers (
    who TEXT NOT NULL,
    mark TEXT NOT NULL,
    answer TEXT NOT NULL,
    keptAt TEXT NOT NULL,
    PRIMARY KEY (who, mark)
  ) WITHOUT ROWID;
  CREATE INDEX kept_answers_by_time ON kept_answers(keptAt);
  CREATE INDEX kept_answers_by_asker ON kept_answers(who, keptAt);
`

/** Records that those requests created. After one is changed or deleted, a repeated request creates a new one. */
const keptAnswerThings = `
  CREATE TABLE kept_answer_things (
    thing TEXT NOT NULL,
    who TEXT NOT NULL,
    mark TEXT NOT NULL,
    PRIMARY KEY (thing, who, mark),
    FOREIGN KEY (who, mark) REFERENCES kept_answers(who, mark) ON DELETE CASCADE
  ) WITHOUT ROWID;
  CREATE INDEX kept_answer_things_by_answer ON kept_answer_things(who, mark);
`

/** The value that each form sent last for texts and lists that are merged. */
const lastSent = `
  CREATE TABLE last_sent (
    userId TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    place TEXT NOT NULL,
    writer TEXT NOT NULL,
    base TEXT NOT NULL,
    sent TEXT NOT NULL,
    sentAt TEXT NOT NULL,
    PRIMARY KEY (userId, place, writer)
  );
  CREATE INDEX last_sent_by_time ON last_sent(sentAt);
`

/**
 * Grants on single nodes outlast a membership, so that restrictions apply again when the member returns.
 * `isAway`: without effect until then. `invitation_limits`: the most that older invitations can give this user.
 */
const returningMembers = `
  ALTER TABLE node_grants ADD COLUMN isAway INTEGER NOT NULL DEFAULT 0;
  ${createGrantTrigger('members_leave AFTER DELETE', 'old', 1)}
  ${createGrantTrigger('members_come AFTER INSERT', 'new', 0)}
  CREATE TABLE invitation_limits (
    userId TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    invitation TEXT NOT NULL,
    right TEXT NOT NULL,
    PRIMARY KEY (userId, invitation)
  ) WITHOUT ROWID;
`

function createGrantTrigger(trigger: string, row: 'old' | 'new', isAway: 0 | 1): string {
  return `CREATE TRIGGER ${trigger} ON workspace_members BEGIN
    UPDATE node_grants SET isAway = ${isAway} WHERE userId = ${row}.userId AND ${isInWorkspaceOf(row)};
  END;`
}

/** SQL condition: the grant's node belongs to the workspace of the trigger's row. */
function isInWorkspaceOf(row: 'old' | 'new'): string {
  return `(
      EXISTS (SELECT 1 FROM notebooks WHERE 'notebook:' || id = node AND id = substr(node, 10)
        AND workspaceId = ${row}.workspaceId)
      OR EXISTS (SELECT 1 FROM notes WHERE 'note:' || id = node AND id = substr(node, 6)
        AND workspaceId = ${row}.workspaceId))`
}

/**
 * Members who return get the role of their new invitation. Of their former grants on folders, which no list shows while
 * they are away, only restrictions remain. Grants on single notes stay, since the note lists its members.
 */
const returningMembersByRole = `
  DROP TRIGGER members_come;
  CREATE TRIGGER members_come AFTER INSERT ON workspace_members BEGIN
    DELETE FROM node_grants WHERE userId = new.userId AND kind = 'member' AND isAway = 1 AND ${isInWorkspaceOf('new')}
      AND instr('read comment write maintain manage', right) >= instr('read comment write maintain manage',
        CASE new.role WHEN 'viewer' THEN 'read' WHEN 'commenter' THEN 'comment' WHEN 'editor' THEN 'maintain' ELSE 'manage' END);
    UPDATE node_grants SET isAway = 0 WHERE userId = new.userId AND ${isInWorkspaceOf('new')};
  END;
  UPDATE OR REPLACE node_grants SET kind = 'member' WHERE kind = 'override' AND node LIKE 'note:%';
`

/** `isSeen`: the user could see the workspace's invitation codes and links. Assumed for existing rows. */
const seenInvitations = `
  ALTER TABLE invitation_limits ADD COLUMN isSeen INTEGER NOT NULL DEFAULT 0;
  UPDATE invitation_limits SET isSeen = 1;
  ${createSeenTrigger('managers_step_down BEFORE UPDATE OF role')}
  ${createSeenTrigger('managers_leave BEFORE DELETE')}
`

function createSeenTrigger(trigger: string): string {
  return `CREATE TRIGGER ${trigger} ON workspace_members WHEN old.role IN ('owner', 'admin') BEGIN
    INSERT INTO invitation_limits (userId, invitation, right, isSeen)
      SELECT old.userId, invitation, 'manage', 1 FROM (
        SELECT code AS invitation FROM workspace_invites WHERE workspaceId = old.workspaceId
        UNION ALL SELECT token FROM notebook_invitations
          WHERE notebookId IN (SELECT id FROM notebooks WHERE workspaceId = old.workspaceId))
      WHERE old.userId IN (SELECT id FROM users)
      ON CONFLICT DO UPDATE SET isSeen = 1;
  END;`
}

/** A client may still have the text of a deleted note and save it as a new one, which then shows these files. */
const goneFileUses = `
  CREATE TABLE gone_file_uses (
    thing TEXT NOT NULL,
    attachmentId TEXT NOT NULL REFERENCES attachments(id) ON DELETE CASCADE,
    PRIMARY KEY (thing, attachmentId)
  ) WITHOUT ROWID;
  CREATE INDEX gone_file_uses_by_file ON gone_file_uses(attachmentId);
  CREATE TRIGGER note_files_kept BEFORE DELETE ON notes BEGIN
    INSERT OR IGNORE INTO gone_file_uses (thing, attachmentId)
      SELECT old.id, attachmentId FROM file_uses WHERE noteId = old.id
      UNION SELECT old.id, id FROM attachments WHERE noteId = old.id AND isNamed = 0;
  END;
  CREATE TRIGGER task_files_kept BEFORE DELETE ON tasks BEGIN
    INSERT OR IGNORE INTO gone_file_uses (thing, attachmentId)
      SELECT old.id, attachmentId FROM file_uses WHERE taskId = old.id;
  END;
`

/** A covering index for lists and trees, since rows with texts are a hundred times as large. */
const listedSpaces = `
  CREATE INDEX notes_listed ON notes(
    COALESCE(workspaceId, userId), id, workspaceId, userId, treeParent, notebookId, title, substr(contentText, 1, 100),
    length(contentText), contentFormat, version, createdAt, updatedAt, isPinned, isFavorite, isLocked, isArchived,
    isTrashed, trashedAt, isExpanded, sortOrder
  );
  ${createFolderLogTrigger('folders_made AFTER INSERT ON notebooks', 'new')}
  ${createFolderLogTrigger('folders_changed AFTER UPDATE ON notebooks', 'new')}
  ${createFolderLogTrigger('folders_left AFTER UPDATE OF userId, workspaceId ON notebooks', 'old')}
  ${createFolderLogTrigger('folders_gone AFTER DELETE ON notebooks', 'old')}
`

function createFolderLogTrigger(trigger: string, row: 'old' | 'new'): string {
  return `CREATE TRIGGER ${trigger} BEGIN
    INSERT INTO note_changes (space, noteId)
      VALUES (COALESCE(${row}.workspaceId, ${row}.userId), 'notebook:' || ${row}.id);
  END;`
}

/** Reminders per user. Existing ones go to the creator of the task. */
const ownReminders = `
  CREATE TABLE own_task_reminders (
    id TEXT PRIMARY KEY,
    taskId TEXT NOT NULL REFERENCES tasks(id) ON DELETE CASCADE,
    userId TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    offsetMinutes INTEGER NOT NULL,
    enabled INTEGER NOT NULL DEFAULT 1,
    snoozedUntil TEXT,
    UNIQUE (taskId, userId, offsetMinutes)
  );
  INSERT INTO own_task_reminders
    SELECT task_reminders.id, taskId, userId, offsetMinutes, enabled, snoozedUntil
    FROM task_reminders JOIN tasks ON tasks.id = taskId;
  DROP TABLE task_reminders;
  ALTER TABLE own_task_reminders RENAME TO task_reminders;
  CREATE INDEX task_reminders_by_user ON task_reminders(userId);
`

/** Append only. */
export const migrations: readonly Migration[] = [
  { name: 'accounts', up: accounts },
  { name: 'notes', up: notes },
  { name: 'attachments', up: attachments },
  { name: 'folders and search', up: foldersAndSearch },
  { name: 'loose documents', up: notesWithoutFolder },
  { name: 'file uses', up: fileUses },
  { name: 'grants', up: grants },
  { name: 'access tokens', up: accessTokens },
  { name: 'tasks', up: tasks },
  // Rebuilt the index of Markdown notes, which 'signs are searched' now does for all notes.
  { name: 'code is searched', up: '' },
  { name: 'sign-in places', up: signInPlaces },
  { name: 'open pages', up: expandedNotes },
  { name: 'notes for search', up: notesForSearch },
  { name: 'task plans', up: taskPlans },
  { name: 'second factor since', up: secondFactorSince },
  { name: 'journals', up: journals },
  { name: 'moments', up: moments },
  { name: 'gone files', up: goneFiles },
  { name: 'workspaces', up: workspaces },
  { name: 'note versions', up: noteVersions },
  {
    name: 'note links',
    up(db) {
      db.exec(noteLinks)
      recordNoteLinks(db)
    },
  },
  { name: 'note icons', up: noteIcons },
  { name: 'note splits', up: noteSplits },
  { name: 'mind maps', up: mindMaps },
  { name: 'note comments', up: noteComments },
  { name: 'note shares', up: noteShares },
  { name: 'file library', up: fileLibrary },
  { name: 'assistant', up: assistantTables },
  { name: 'notebook sharing', up: notebookSharing },
  { name: 'document texts', up: documentTables },
  { name: 'kept files', up: keptFiles },
  { name: 'arriving files', up: arrivingFiles },
  { name: 'package imports', up: packageImports },
  { name: 'file storages', up: fileStorages },
  { name: 'image jobs', up: imageJobs },
  { name: 'sync sources', up: syncSources },
  { name: 'cloud jobs', up: cloudJobs },
  { name: 'note changes', up: noteChanges },
  { name: 'note documents', up: noteDocuments },
  { name: 'note sections', up: noteSections },
  { name: 'aging patches', up: expiringPatches },
  { name: 'refused files', up: refusedFiles },
  { name: 'task text writers', up: taskTextWriters },
  { name: 'listed spaces', up: listedSpaces },
  { name: 'files by time', up: 'CREATE INDEX attachments_by_time ON attachments(createdAt)' },
  { name: 'arriving things', up: 'CREATE TABLE arriving_things (thing TEXT PRIMARY KEY)' },
  { name: 'task words since', up: taskTextAuthors },
  { name: 'writing steps', up: writingSteps },
  { name: 'coming back', up: returningMembers },
  // `lag` is set if the note's row was saved without its document since the document was last opened.
  { name: 'lagging documents', up: 'ALTER TABLE note_documents ADD COLUMN lag INTEGER' },
  { name: 'coming back by role', up: returningMembersByRole },
  { name: 'gone file uses', up: goneFileUses },
  // Counts the owners of a file's note. Part of the signature of direct links, so that each transfer invalidates them.
  { name: 'file receivers', up: 'ALTER TABLE attachments ADD COLUMN receivers INTEGER NOT NULL DEFAULT 0' },
  // The index had no symbols: "C#" was "C". `indexPendingNotes` rebuilds it in the background.
  {
    name: 'signs are searched',
    up: `CREATE TABLE notes_to_index (noteId TEXT PRIMARY KEY) WITHOUT ROWID;
         INSERT INTO notes_to_index SELECT noteId FROM note_search_ids`,
  },
  { name: 'last sent', up: lastSent },
  // Replaced by `last_sent`.
  { name: 'no task text writers', up: 'DROP TABLE task_text_writers' },
  { name: 'own reminders', up: ownReminders },
  { name: 'seen invitations', up: seenInvitations },
  // For imports, which look up each tag by its name.
  { name: 'tags by name', up: 'CREATE INDEX tags_by_name ON tags(workspaceId, name, userId)' },
  { name: 'kept answers', up: keptAnswers },
  { name: 'kept answer things', up: keptAnswerThings },
  // `made`: JSON list of the records in a stored response, which is valid until one of them changes.
  { name: 'what answers speak of', up: "ALTER TABLE kept_answers ADD COLUMN made TEXT NOT NULL DEFAULT '[]'" },
  // The current position of a comment's passage, and its original text.
  {
    name: 'passages of comments',
    up: 'ALTER TABLE note_comments ADD COLUMN anchorNow TEXT; ALTER TABLE note_comments ADD COLUMN anchorPast TEXT',
  },
  // Restores had deleted the responses without these rows.
  {
    name: 'answer things without an answer',
    up: 'DELETE FROM kept_answer_things WHERE (who, mark) NOT IN (SELECT who, mark FROM kept_answers)',
  },
  {
    name: 'links in lists',
    up(db) {
      db.exec(`CREATE TABLE listed_links (
        noteId TEXT PRIMARY KEY REFERENCES notes(id) ON DELETE CASCADE,
        links TEXT NOT NULL
      ) WITHOUT ROWID`)
      recordRichTextLinks(db)
    },
  },
  // The user stopped the answer, or closed the page.
  { name: 'stopped answers', up: 'ALTER TABLE ai_messages ADD COLUMN stopped INTEGER NOT NULL DEFAULT 0' },
  // Notes in the trash of their former space after a move to another one, with the time.
  {
    name: 'moved notes',
    up: `CREATE TABLE moved_notes (
      noteId TEXT PRIMARY KEY REFERENCES notes(id) ON DELETE CASCADE,
      trashedAt TEXT NOT NULL
    ) WITHOUT ROWID`,
  },
  { name: 'Markdown links in lists', up: recordMarkdownLinks },
  // The index had letters with accents as macOS writes them in file names: й as two characters, 한 as three.
  {
    name: 'composed titles are searched',
    up: `INSERT OR IGNORE INTO notes_to_index SELECT id FROM notes
         WHERE title GLOB '*[' || char(768) || '-' || char(879) || char(1619) || '-' || char(1621)
           || char(4352) || '-' || char(4607) || char(12441) || char(12442) || ']*'`,
  },
  // Older servers know their backups by the folder. New ones may share it with others.
  {
    name: 'own backups',
    up: `INSERT INTO settings (key, value) SELECT 'backup.directory.own', '[]' WHERE NOT EXISTS (SELECT 1 FROM users)`,
  },
  // The author's name after their account was deleted.
  {
    name: 'names of former authors',
    up: 'ALTER TABLE tasks ADD COLUMN authorName TEXT; ALTER TABLE moments ADD COLUMN authorName TEXT',
  },
  // Without these settings, a restore brings the connection of the backup, as on new servers.
  {
    name: 'removed WebDAV connections',
    up: `INSERT OR IGNORE INTO settings (key, value)
         SELECT column1, column2 FROM (VALUES ('webdav.password.sealed', ''), ('webdav.server', 'null'))
         WHERE EXISTS (SELECT 1 FROM users) AND NOT EXISTS (SELECT 1 FROM settings WHERE key = 'webdav.server')`,
  },
  // Publications only add to the rights that users have otherwise. Roles that were reduced by hand still limit these.
  {
    name: 'reduced roles of joined users',
    up: `UPDATE node_grants AS joined SET source = 'direct'
         WHERE source = 'publication' AND right = 'read'
           AND (userId, node) IN (SELECT invitation_limits.userId, 'notebook:' || notebookId
             FROM invitation_limits JOIN notebook_publications ON token = invitation WHERE right = 'read')
           AND (EXISTS (SELECT 1 FROM workspace_members JOIN notebooks USING (workspaceId)
               WHERE workspace_members.userId = joined.userId AND notebooks.id = substr(joined.node, 10))
             OR EXISTS (WITH RECURSIVE above(id) AS (
                 SELECT parentId FROM notebooks WHERE id = substr(joined.node, 10)
                 UNION SELECT parentId FROM notebooks JOIN above USING (id))
               SELECT 1 FROM above JOIN node_grants AS other ON other.node = 'notebook:' || id
               WHERE other.userId = joined.userId))`,
  },
]
