import type { Database } from '../types'
import { recordMarkdownLinks, recordNoteLinks, recordRichTextLinks } from './storedLinks'

export interface Migration {
  /** Stays for ever: data folders remember it. */
  name: string
  up: string | ((db: Database) => void)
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

/**
 * A document outside all folders names none; what clients expect there is worked out in the answer. What hangs on a
 * node that is deleted for good goes with it, whoever deletes it.
 */
const looseDocuments = `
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

/** Which file is shown where: one column for each kind of thing that shows files, one row for each use. */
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

/** What single users may do with a node and all below it; and the modules that a workspace does without. */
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

/** Keys that users hand to other programs. Only a hash of each is kept. */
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
 * Tasks, and what belongs to them. `repeatSeriesDay` is the due day with which a series began, `repeatNumber` counts its
 * tasks, deleted ones too. `inboxAt`: captured and not yet put in its place. A `clientKey` makes a repeated attempt
 * answer the first record.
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

/** The networks that people have signed in from. Those in use until now are told by their sessions. */
const signInPlaces = `
  CREATE TABLE sign_in_places (
    userId TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    network TEXT NOT NULL,
    PRIMARY KEY (userId, network)
  ) WITHOUT ROWID;
  INSERT INTO sign_in_places (userId, network) SELECT DISTINCT userId, ip FROM sessions;
`

const openPages = `
  ALTER TABLE notes ADD COLUMN isExpanded INTEGER NOT NULL DEFAULT 0;
  CREATE INDEX notes_by_order ON notes(userId, workspaceId, isTrashed, sortOrder);
  CREATE INDEX notes_by_workspace_order ON notes(workspaceId, isTrashed, sortOrder);
`

/** All that the search asks of a note before it picks the best: the notes themselves are long, and stay unread. */
const notesForSearch = `
  CREATE INDEX notes_for_search ON notes(id, userId, workspaceId, isTrashed, updatedAt, notebookId);
`

/** Plans of days and hours, calendars that others subscribe to, and their copies in object storages. */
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
 * Which note is the journal of a day, in somebody's own space or in a team's, and the folders that journals are filed in,
 * which are known by id whatever their names. `journal_old_folders`: journals have been taken out of these.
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

/** A file without its record leaves the disk at the latest when the server starts again. */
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
 * What notes said before. Files that a version shows stay in use. `isNamed`: some text has shown this file once, and from
 * then on only texts say who may see it. For files from before that was kept, an old upload counts as named.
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

/** `targetBlockId` is empty when the whole note is meant. A target may not be there yet: imports bring notes one by one. */
const noteLinks = `
  CREATE TABLE note_links (
    sourceNoteId TEXT NOT NULL REFERENCES notes(id) ON DELETE CASCADE,
    targetNoteId TEXT NOT NULL,
    targetBlockId TEXT NOT NULL,
    PRIMARY KEY (sourceNoteId, targetNoteId, targetBlockId)
  ) WITHOUT ROWID;
  CREATE INDEX note_links_by_target ON note_links(targetNoteId, targetBlockId);
`

/** Each reader's own sign for a note. */
const noteIcons = `
  CREATE TABLE note_icons (
    userId TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    noteId TEXT NOT NULL REFERENCES notes(id) ON DELETE CASCADE,
    icon TEXT NOT NULL,
    PRIMARY KEY (userId, noteId)
  ) WITHOUT ROWID;
  CREATE INDEX note_icons_by_note ON note_icons(noteId);
`

/** Notes that were cut at their headings, with what they said before. */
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

/** Deleted maps keep their row: nobody was asked before. */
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

/** `guestName` and `shareId`: a guest's nickname, and the link they came by, which may be gone. */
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

/**
 * A link outlives its note, so that whoever made it can still clear it up. `seal` stands in all that was signed for its
 * guests: a new one ends all of it.
 */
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

/**
 * Files as a library. `isDirect`: uploaded by itself, not through a note. `freeSince`: when the last thing let go of the
 * file, since whoever took a picture out may still take that back.
 */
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
 * The assistant's settings, chats and instructions belong to a user, never to a workspace. Keys are sealed. A message's
 * `id` is the client's, and unique in its conversation only; `position` gives the order.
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
 * How folders are opened to more people. `userId`: whoever set it up, and it ends with their right to. `seal` stands in all
 * that was signed for a publication's guests: a new one ends all of it.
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

/** What the files of notes say, for questions. An empty text: there is nothing to read in it. */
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

/** Files that only a database from before a restore knows; they go with that backup. */
const keptFiles = `
  CREATE TABLE kept_files (
    id TEXT NOT NULL,
    backup TEXT NOT NULL,
    PRIMARY KEY (id, backup)
  );
`

/** Files that are on the disk before anything is stored that shows them. */
const arrivingFiles = 'CREATE TABLE arriving_files (id TEXT PRIMARY KEY) WITHOUT ROWID'

/**
 * Imports of packages. `import_changes`: what one of them made (`before` NULL) or changed, and how it left it, so that it
 * can be taken back. `import_origins`: where an imported thing came from, what it was there, and what was stored here.
 */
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

/** Files that lie in a bucket, and how each bucket is reached until its last file has left. */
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

/** Jobs that keep pictures from the web, with the notes that each was given. */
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

/**
 * Which note each file of a synchronised folder has become, for whoever synchronises it: what the import stored last,
 * and the title that it gave. A file's own text stays with its note, also when the note follows the file no more.
 */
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

/** Each user's latest import from a phone's cloud, with the notes that it hasn't brought. */
const cloudJobs = `
  CREATE TABLE cloud_jobs (
    userId TEXT PRIMARY KEY REFERENCES users(id) ON DELETE CASCADE,
    job TEXT NOT NULL,
    rest TEXT NOT NULL,
    target TEXT NOT NULL
  ) WITHOUT ROWID;
`

/**
 * Which notes of a space have changed since when, for the copies on devices: the latest change of each note, whatever it
 * was. `space` is the workspace, else the owner. A note that has left keeps its row, which then stands for its deletion.
 * Triggers write it, so that no road to a note can pass it by. `offline_copies`: how far each device has come, and
 * `forgotten_changes`: up to where deletions that all of them know have been dropped.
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
  ${logsNotes('note_tags_made AFTER INSERT ON note_tags', 'new.noteId')}
  ${logsNotes('note_tags_gone AFTER DELETE ON note_tags', 'old.noteId')}
  ${logsNotes('tags_changed AFTER UPDATE OF name, color ON tags', 'SELECT noteId FROM note_tags WHERE tagId = new.id')}
  ${logsNotes('file_uses_made AFTER INSERT ON file_uses', 'new.noteId')}
  ${logsNotes('file_uses_gone AFTER DELETE ON file_uses', 'old.noteId')}
  ${logsNotes('note_files_made AFTER INSERT ON attachments', 'new.noteId')}
  ${logsNotes('note_files_gone AFTER DELETE ON attachments', 'old.noteId')}
  ${logsNotes(
    'note_files_changed AFTER UPDATE OF noteId, filename, mimeType, size ON attachments',
    'SELECT old.noteId UNION SELECT new.noteId UNION SELECT noteId FROM file_uses WHERE attachmentId = new.id',
  )}
`

/** A trigger by which these notes count as changed. */
function logsNotes(trigger: string, noteIds: string): string {
  return `CREATE TRIGGER ${trigger} BEGIN
    INSERT INTO note_changes (space, noteId)
      SELECT COALESCE(workspaceId, userId), id FROM notes WHERE id IN (${noteIds});
  END;`
}

/**
 * Markdown notes that several people may write in at once: `state` and the changes since. `isAhead` 1: the note's own
 * row lacks words, the last of them by `writerId`.
 */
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

/** Long rich-text notes that are written section by section: each section's shared document, and for which text they stand. */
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

/** Answers hold whole notes: they go once nobody can ask for them again. */
const agingPatches = `
  DELETE FROM block_patches;
  ALTER TABLE block_patches ADD COLUMN storedAt INTEGER NOT NULL DEFAULT 0;
  CREATE INDEX block_patches_by_age ON block_patches(storedAt);
`

/** Files that a text names without showing them: whoever wrote it there might not read them. */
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

/** What each writer of a task's description has sent last, so that words whose answer got lost don't count twice. */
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

/** Who has written in a task last, and when: a deletion that was chosen before spares those words. */
const taskWordsSince = `
  ALTER TABLE tasks ADD COLUMN writtenBy TEXT;
  ALTER TABLE tasks ADD COLUMN writtenAt TEXT;
`

/** What each device has written last in each place: whatever comes later and is older undoes nothing. */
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

/** Answers to requests that may be sent again, sealed with keys that only their senders know. */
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

/** What those answers have made: once somebody changes or deletes it, whoever asks again wants another one. */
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

/** What each field and form has sent last of the texts and lists that several write in. */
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
 * Rights on single nodes outlive leaving a workspace, or whoever was shut out would come back to open doors. `isAway`: they
 * allow nothing meanwhile. `invitation_limits`: no link or code from before gives somebody more than they held.
 */
const comingBack = `
  ALTER TABLE node_grants ADD COLUMN isAway INTEGER NOT NULL DEFAULT 0;
  ${marksGrants('members_leave AFTER DELETE', 'old', 1)}
  ${marksGrants('members_come AFTER INSERT', 'new', 0)}
  CREATE TABLE invitation_limits (
    userId TEXT NOT NULL REFERENCES users(id) ON DELETE CASCADE,
    invitation TEXT NOT NULL,
    right TEXT NOT NULL,
    PRIMARY KEY (userId, invitation)
  ) WITHOUT ROWID;
`

function marksGrants(trigger: string, row: 'old' | 'new', isAway: 0 | 1): string {
  return `CREATE TRIGGER ${trigger} ON workspace_members BEGIN
    UPDATE node_grants SET isAway = ${isAway} WHERE userId = ${row}.userId AND ${liesIn(row)};
  END;`
}

/** Of a grant: whether its node lies in the workspace of that row. */
function liesIn(row: 'old' | 'new'): string {
  return `(
      EXISTS (SELECT 1 FROM notebooks WHERE 'notebook:' || id = node AND id = substr(node, 10)
        AND workspaceId = ${row}.workspaceId)
      OR EXISTS (SELECT 1 FROM notes WHERE 'note:' || id = node AND id = substr(node, 6)
        AND workspaceId = ${row}.workspaceId))`
}

/**
 * Whoever comes back has the role that they were given for it: of what they held in single folders, which no list shows
 * meanwhile, only what gives less is left. What is said of somebody on a single note stands among its members.
 */
const comingBackByRole = `
  DROP TRIGGER members_come;
  CREATE TRIGGER members_come AFTER INSERT ON workspace_members BEGIN
    DELETE FROM node_grants WHERE userId = new.userId AND kind = 'member' AND isAway = 1 AND ${liesIn('new')}
      AND instr('read comment write maintain manage', right) >= instr('read comment write maintain manage',
        CASE new.role WHEN 'viewer' THEN 'read' WHEN 'commenter' THEN 'comment' WHEN 'editor' THEN 'maintain' ELSE 'manage' END);
    UPDATE node_grants SET isAway = 0 WHERE userId = new.userId AND ${liesIn('new')};
  END;
  UPDATE OR REPLACE node_grants SET kind = 'member' WHERE kind = 'override' AND node LIKE 'note:%';
`

/**
 * `isSeen`: they managed the team, and with it the list of its codes and links, when they left or got less. Of those from
 * before nobody knows, so it is taken for granted.
 */
const seenInvitations = `
  ALTER TABLE invitation_limits ADD COLUMN isSeen INTEGER NOT NULL DEFAULT 0;
  UPDATE invitation_limits SET isSeen = 1;
  ${remembersSeen('managers_step_down BEFORE UPDATE OF role')}
  ${remembersSeen('managers_leave BEFORE DELETE')}
`

function remembersSeen(trigger: string): string {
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

/**
 * What a note or a task showed before it was deleted. Somebody may still have its text, and save it as something new: only
 * these files come along, not those that others had merely named there.
 */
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

/**
 * What lists and trees show of a space is read from an index alone: the texts are a hundred times as large. Folders join
 * the record of changes by their tree keys.
 */
const listedSpaces = `
  CREATE INDEX notes_listed ON notes(
    COALESCE(workspaceId, userId), id, workspaceId, userId, treeParent, notebookId, title, substr(contentText, 1, 100),
    length(contentText), contentFormat, version, createdAt, updatedAt, isPinned, isFavorite, isLocked, isArchived,
    isTrashed, trashedAt, isExpanded, sortOrder
  );
  ${logsFolders('folders_made AFTER INSERT ON notebooks', 'new')}
  ${logsFolders('folders_changed AFTER UPDATE ON notebooks', 'new')}
  ${logsFolders('folders_left AFTER UPDATE OF userId, workspaceId ON notebooks', 'old')}
  ${logsFolders('folders_gone AFTER DELETE ON notebooks', 'old')}
`

function logsFolders(trigger: string, row: 'old' | 'new'): string {
  return `CREATE TRIGGER ${trigger} BEGIN
    INSERT INTO note_changes (space, noteId)
      VALUES (COALESCE(${row}.workspaceId, ${row}.userId), 'notebook:' || ${row}.id);
  END;`
}

/** Everybody sets their own. Those from before stay with whoever made the task. */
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

/** Only ever grows at its end. */
export const migrations: readonly Migration[] = [
  { name: 'accounts', up: accounts },
  { name: 'notes', up: notes },
  { name: 'attachments', up: attachments },
  { name: 'folders and search', up: foldersAndSearch },
  { name: 'loose documents', up: looseDocuments },
  { name: 'file uses', up: fileUses },
  { name: 'grants', up: grants },
  { name: 'access tokens', up: accessTokens },
  { name: 'tasks', up: tasks },
  // It indexed Markdown notes anew, which 'signs are searched' does for all.
  { name: 'code is searched', up: '' },
  { name: 'sign-in places', up: signInPlaces },
  { name: 'open pages', up: openPages },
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
  { name: 'aging patches', up: agingPatches },
  { name: 'refused files', up: refusedFiles },
  { name: 'task text writers', up: taskTextWriters },
  { name: 'listed spaces', up: listedSpaces },
  { name: 'files by time', up: 'CREATE INDEX attachments_by_time ON attachments(createdAt)' },
  { name: 'arriving things', up: 'CREATE TABLE arriving_things (thing TEXT PRIMARY KEY)' },
  { name: 'task words since', up: taskWordsSince },
  { name: 'writing steps', up: writingSteps },
  { name: 'coming back', up: comingBack },
  // Set: the note's row was saved in another way since its document was opened last.
  { name: 'lagging documents', up: 'ALTER TABLE note_documents ADD COLUMN lag INTEGER' },
  { name: 'coming back by role', up: comingBackByRole },
  { name: 'gone file uses', up: goneFileUses },
  // How often the note that a file lies in was handed over: public addresses from before are over.
  { name: 'file receivers', up: 'ALTER TABLE attachments ADD COLUMN receivers INTEGER NOT NULL DEFAULT 0' },
  // The index knew no signs: "C#" was "C". `indexRest` goes through them while people work.
  {
    name: 'signs are searched',
    up: `CREATE TABLE notes_to_index (noteId TEXT PRIMARY KEY) WITHOUT ROWID;
         INSERT INTO notes_to_index SELECT noteId FROM note_search_ids`,
  },
  { name: 'last sent', up: lastSent },
  // The table above holds it now.
  { name: 'no task text writers', up: 'DROP TABLE task_text_writers' },
  { name: 'own reminders', up: ownReminders },
  { name: 'seen invitations', up: seenInvitations },
  // Each tag of an import is looked for among all of its space.
  { name: 'tags by name', up: 'CREATE INDEX tags_by_name ON tags(workspaceId, name, userId)' },
  { name: 'kept answers', up: keptAnswers },
  { name: 'kept answer things', up: keptAnswerThings },
  // The things that an answer speaks of, as a JSON list: it is true while they are as they were.
  { name: 'what answers speak of', up: "ALTER TABLE kept_answers ADD COLUMN made TEXT NOT NULL DEFAULT '[]'" },
  // Where the passage of a remark stands by now, and what it said before.
  {
    name: 'passages of comments',
    up: 'ALTER TABLE note_comments ADD COLUMN anchorNow TEXT; ALTER TABLE note_comments ADD COLUMN anchorPast TEXT',
  },
  // A restore had left them behind their answers.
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
  // An answer that its asker has ended, or a page that was closed.
  { name: 'stopped answers', up: 'ALTER TABLE ai_messages ADD COLUMN stopped INTEGER NOT NULL DEFAULT 0' },
  // What a move to another space has left in the trash, and when.
  {
    name: 'moved notes',
    up: `CREATE TABLE moved_notes (
      noteId TEXT PRIMARY KEY REFERENCES notes(id) ON DELETE CASCADE,
      trashedAt TEXT NOT NULL
    ) WITHOUT ROWID`,
  },
  { name: 'Markdown links in lists', up: recordMarkdownLinks },
]
