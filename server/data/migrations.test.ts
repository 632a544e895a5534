/*
 * Tests migrations that convert existing data, on databases in memory. Each test applies the
 * migrations before a chosen one, inserts rows as an older server would have stored them, and then
 * passes the whole list to `migrate`, which has to continue after those already applied. The rows
 * that result are compared with the expected ones. The starting points are found by name, so that
 * migrations appended later don't shift them.
 */
import SqliteDatabase from 'better-sqlite3'
import { expect, it } from 'vitest'
import { migrate } from './db'
import { migrations } from './migrations'

/**
 * Both ids need the form of a UUID, since the link patterns of the migrations match nothing else.
 */
const plan = '11111111-1111-4111-8111-111111111111'
const seeds = '22222222-2222-4222-8222-222222222222'
/**
 * `rel` has a second word, so the migration must find its marker among several. Only the mode
 * 'auto' marks a link that shows the title of its note.
 */
const link = (href: string, mode: string) => ({ type: 'link', attrs: { href, rel: `nofollow sorna-title-${mode}` } })

/** By id. */
const notes: Record<string, [format: string, content: unknown, contentText: string]> = {
  'rich text': [
    'tiptap-json',
    {
      type: 'doc',
      content: [
        {
          type: 'paragraph',
          content: [
            { type: 'text', text: 'See ' },
            { type: 'text', text: 'The ', marks: [link(`note:${plan}`, 'auto')] },
            { type: 'text', text: 'plan', marks: [{ type: 'bold' }, link(`note:${plan}`, 'auto')] },
            { type: 'text', text: 'my list', marks: [link(`note:${seeds}#blk:blk_abcdef`, 'alias')] },
          ],
        },
      ],
    },
    'See The planmy list',
  ],
  Markdown: [
    'markdown',
    `\`[[note:${plan}]]\` [[note:${seeds}]], [mine](note:${plan}) and [[note:${plan}]]`,
    'Linked note, mine and Linked note',
  ],
  'no links': ['markdown', 'A foot`note: none', 'A foot`note: none'],
}

it('migrations record the links of notes that were saved before links were stored', () => {
  const db = new SqliteDatabase(':memory:')
  // `slice` excludes this migration itself. The tables for notes exist by then, but not
  // `note_links` or `listed_links`, whose migrations come later.
  const first = migrations.findIndex(({ name }) => name === 'code is searched')
  migrate(db, migrations.slice(0, first))
  db.exec("INSERT INTO users (id, username, passwordHash, createdAt) VALUES ('ann', 'ann', '', '')")
  const insert = db.prepare(
    `INSERT INTO notes (id, userId, contentFormat, content, contentText, createdAt, updatedAt)
     VALUES (?, 'ann', ?, ?, ?, '', '')`,
  )
  for (const [id, [format, content, text]] of Object.entries(notes)) {
    // Rich text is stored as JSON, Markdown as it is.
    insert.run(id, format, typeof content === 'string' ? content : JSON.stringify(content), text)
  }
  migrate(db, migrations)
  // Links in code and links with their own text count here, too. The Markdown note links to `plan`
  // three times, but the primary key keeps one row per source, target and block. 'no links'
  // contains 'note:' and is therefore read, but no id follows.
  expect(db.prepare('SELECT * FROM note_links ORDER BY 1, 2').raw().all()).toEqual([
    ['Markdown', plan, ''],
    ['Markdown', seeds, ''],
    ['rich text', plan, ''],
    ['rich text', seeds, 'blk_abcdef'],
  ])
  const listed = db.prepare('SELECT noteId, links FROM listed_links ORDER BY 1').raw().all() as [string, string][]
  // The Markdown excerpt contains 'Linked note' twice, so the first two links without their own
  // text are taken: `seeds`, then `plan`. The one in backticks is removed before, and [mine] has
  // its own text. In the rich text, 'The ' and the bold 'plan' share a link and become one entry,
  // while the alias is left out.
  expect(listed.map(([id, links]) => [id, JSON.parse(links)])).toEqual([
    [
      'Markdown',
      [
        ['Linked note', seeds],
        ['Linked note', plan],
      ],
    ],
    ['rich text', [['The plan', plan]]],
  ])
  db.close()
})

// Each case has a name, the SQL that runs before the migration, and the values expected
// afterwards. Without users, nothing is added. A user without the setting 'webdav.server' leads to
// two placeholder rows, and an existing connection stays as it is.
it.each([
  ['a new server', '', []],
  [
    'a server without the connection',
    "INSERT INTO users (id, username, passwordHash, createdAt) VALUES (1, 1, '', '')",
    ['', 'null'],
  ],
  [
    'a server with it',
    `INSERT INTO users (id, username, passwordHash, createdAt) VALUES (1, 1, '', '');
     INSERT INTO settings VALUES ('webdav.server', '{}'), ('webdav.password.sealed', 'sealed')`,
    ['sealed', '{}'],
  ],
])('keeps removed WebDAV connections from coming back with a restore: %s', (_, before, after) => {
  const db = new SqliteDatabase(':memory:')
  const first = migrations.findIndex(({ name }) => name === 'removed WebDAV connections')
  migrate(db, migrations.slice(0, first))
  db.exec(before)
  migrate(db, migrations)
  // Sorted by key, so the value of 'webdav.password.sealed' comes before that of 'webdav.server'.
  expect(db.prepare("SELECT value FROM settings WHERE key LIKE 'webdav.%' ORDER BY key").pluck().all()).toEqual(after)
})

it('roles of joined users that were reduced by hand still limit their rights from the folder above', () => {
  const db = new SqliteDatabase(':memory:')
  const first = migrations.findIndex(({ name }) => name === 'reduced roles of joined users')
  migrate(db, migrations.slice(0, first))
  // The folder 'garden' lies in 'home' and is published. Ben, Cid and Dan all have a 'read' grant
  // on it from the publication. Ben and Cid also have a limit of 'read' for its token, and Ben and
  // Dan may write in 'home'. No folder belongs to a workspace, so the migration can find other
  // rights only by walking up the parents.
  db.exec(`
    INSERT INTO users (id, username, passwordHash, createdAt)
      SELECT value, value, '', '' FROM json_each('["ann", "ben", "cid", "dan"]');
    INSERT INTO notebooks (id, userId, name, parentId, createdAt, updatedAt)
      VALUES ('home', 'ann', '', NULL, '', ''), ('garden', 'ann', '', 'home', '', '');
    INSERT INTO notebook_publications (notebookId, userId, token, seal, accessMode, permission,
        allowDownload, allowComment, allowEdit, allowReshare)
      VALUES ('garden', 'ann', 'garden-token', '', 'link', 'write', 1, 1, 1, 0);
    INSERT INTO invitation_limits (userId, invitation, right)
      VALUES ('ben', 'garden-token', 'read'), ('cid', 'garden-token', 'read');
    INSERT INTO node_grants (node, userId, kind, right, source, createdAt)
      VALUES ('notebook:home', 'ben', 'member', 'write', 'direct', ''),
        ('notebook:home', 'dan', 'member', 'write', 'direct', '');
    INSERT INTO node_grants (node, userId, kind, right, source, createdAt)
      SELECT 'notebook:garden', id, 'member', 'read', 'publication', '' FROM users WHERE id <> 'ann'`)
  migrate(db, migrations)
  const sources = db.prepare("SELECT userId, source FROM node_grants WHERE node = 'notebook:garden' ORDER BY userId")
  // Only Ben meets both conditions, a limit and a grant on a folder above. Cid has no grant above,
  // and Dan has no limit, so their grants remain those of the publication.
  expect(sources.raw().all()).toEqual([
    ['ben', 'direct'],
    ['cid', 'publication'],
    ['dan', 'publication'],
  ])
})
