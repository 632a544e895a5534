/*
 * Runs the deletion of a workspace, the deletion of an account and its transfer to another account
 * against a real database in a temporary folder, then reads back who owns the rows. The setup
 * inserts the same small set of users, content and files before each test, and the expected values
 * rely on the ids it builds. Two tests compare lists kept in code with the actual schema, so a new
 * table or column that needs a rule fails here until it has one.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { resourcesWithFile } from '../files/fileUses'
import type { Database } from '../types'
import { openDatabase } from './db'
import { deleteAccount, deleteWorkspace, ownedTables } from './ownedTables'

let folder: string
let db: Database

/** Ann owns the workspace "team", Ben is an editor of it. Both also have a personal folder. */
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'sorna-owned-'))
  db = openDatabase(folder)
  const add = (table: string, row: Record<string, string | null>) => {
    const names = Object.keys(row)
    const values = names.map((name) => `@${name}`).join(', ')
    db.prepare(`INSERT INTO ${table} (${names.join(', ')}) VALUES (${values})`).run(row)
  }
  const times = { createdAt: '', updatedAt: '' }
  for (const id of ['ann', 'ben', 'cid']) add('users', { id, username: id, passwordHash: '', createdAt: '' })
  add('workspaces', { id: 'team', name: 'Team', createdAt: '' })
  add('workspace_members', { workspaceId: 'team', userId: 'ann', role: 'owner', joinedAt: '' })
  add('workspace_members', { workspaceId: 'team', userId: 'ben', role: 'editor', joinedAt: '' })
  for (const [userId, workspaceId] of [
    ['ann', null],
    ['ben', null],
    ['ben', 'team'],
  ] as const) {
    // Gives the ids "ann-own", "ben-own" and "ben-team", on which the expected results below
    // depend.
    const name = `${userId}-${workspaceId ?? 'own'}`
    add('notebooks', { id: `folder-${name}`, userId, workspaceId, name, ...times })
    const notebookId = `folder-${name}`
    add('notes', { id: name, userId, workspaceId, notebookId, treeParent: `notebook:${notebookId}`, ...times })
    // All tags share one name, so a tag that moves into another personal space meets a duplicate
    // there.
    add('tags', { id: `tag-${name}`, userId, workspaceId, name: 'red', color: '', createdAt: '' })
    add('note_tags', { noteId: name, tagId: `tag-${name}` })
    add('attachments', {
      id: `file-${name}`,
      userId,
      noteId: name,
      filename: '',
      mimeType: '',
      size: '0',
      createdAt: '',
    })
  }
  // A personal picture of Ben that a note of the workspace shows.
  add('file_uses', { attachmentId: 'file-ben-own', noteId: 'ben-team' })
  add('node_grants', { node: 'note:ben-team', userId: 'cid', kind: 'member', right: 'read', createdAt: '' })
})
afterEach(() => {
  // Close first: some platforms refuse to delete a file that is still open.
  db.close()
  rmSync(folder, { recursive: true })
})

const goneFiles = () => db.prepare('SELECT id FROM gone_files ORDER BY id').pluck().all()

/**
 * Maps each id to its owner, such as "ann" for a personal row or "ann in team" for one in the
 * workspace.
 */
const owners = (table: string) =>
  Object.fromEntries(
    (db.prepare(`SELECT * FROM ${table} ORDER BY id`).all() as Record<string, string>[]).map((row) => [
      row.id,
      row.workspaceId ? `${row.userId} in ${row.workspaceId}` : row.userId,
    ]),
  )

it('lists every table with a userId or workspaceId', () => {
  // DISTINCT is needed because a table with both columns would appear twice. Both lists are
  // sorted, as the order of `ownedTables` is that of its steps.
  const owned = db
    .prepare(
      `SELECT DISTINCT tables.name FROM sqlite_schema AS tables, pragma_table_info(tables.name) AS columns
       WHERE tables.type = 'table' AND columns.name IN ('userId', 'workspaceId')`,
    )
    .pluck()
    .all() as string[]
  expect(Object.keys(ownedTables).sort()).toEqual(owned.sort())
})

it('resourcesWithFile covers every column of file_uses', () => {
  const columns = db.prepare("SELECT name FROM pragma_table_info('file_uses')").pluck().all() as string[]
  // A column that no query reads would make `reassignFiles` treat a file as unused, and so delete
  // it or give it to the receiver. `attachmentId` is the exception, since it names the file
  // itself.
  const missing = columns.filter((name) => !resourcesWithFile.some((select) => select.includes(`SELECT ${name} FROM`)))
  expect(missing).toEqual(['attachmentId'])
})

it('moves the content of a deleted workspace to its owner, and merges tags of the same name', () => {
  deleteWorkspace(db, 'team')
  expect(owners('notes')).toEqual({ 'ann-own': 'ann', 'ben-own': 'ben', 'ben-team': 'ann' })
  // "tag-ben-team" became Ann's second "red". The merge keeps the smallest id, "tag-ann-own", and
  // points the note to it. Ben's own tag is untouched.
  expect(owners('tags')).toEqual({ 'tag-ann-own': 'ann', 'tag-ben-own': 'ben' })
  expect(db.prepare("SELECT tagId FROM note_tags WHERE noteId = 'ben-team'").pluck().all()).toEqual(['tag-ann-own'])
  expect(db.prepare('SELECT * FROM node_grants').all()).toEqual([])
})

it('deletes an account with its personal content, but no files that others use', () => {
  deleteAccount(db, 'ben')
  expect(goneFiles()).toEqual([])
  expect(owners('notes')).toEqual({ 'ann-own': 'ann', 'ben-team': 'ann in team' })
  // The note "ben-own" is gone, but "ben-team" still shows "file-ben-own", so that file goes to
  // Ann, the owner of the workspace.
  expect(owners('attachments')).toEqual({
    'file-ann-own': 'ann',
    'file-ben-own': 'ann',
    'file-ben-team': 'ann in team',
  })
  // Ann has no receiver, so the workspace is deleted first. Its content becomes her personal
  // content and goes with the account, which leaves the three files unused.
  deleteAccount(db, 'ann')
  expect(goneFiles()).toEqual(['file-ann-own', 'file-ben-own', 'file-ben-team'])
  expect(db.prepare('SELECT COUNT(*) FROM notes').pluck().get()).toBe(0)
})

it('transfers an account with its workspaces', () => {
  deleteAccount(db, 'ann', 'ben')
  expect(goneFiles()).toEqual([])
  expect(owners('notes')).toEqual({ 'ann-own': 'ben', 'ben-own': 'ben', 'ben-team': 'ben in team' })
  // Ann's and Ben's personal tags merge into the smaller id. The tag in the workspace has the same
  // name but stays, because merging is limited to personal tags.
  expect(owners('tags')).toEqual({ 'tag-ann-own': 'ben', 'tag-ben-team': 'ben in team' })
  // Ben was already an editor, so the insert conflicts and raises his row to owner before Ann's is
  // removed.
  expect(db.prepare('SELECT userId, role FROM workspace_members').all()).toEqual([{ userId: 'ben', role: 'owner' }])
})

it('gives files of a deleted account to the workspace owner if the author of the note has left', () => {
  db.prepare(
    "INSERT INTO attachments (id, userId, filename, mimeType, size, createdAt) VALUES ('plan', 'cid', '', '', 0, '')",
  ).run()
  db.prepare("INSERT INTO file_uses (attachmentId, noteId) VALUES ('plan', 'ben-team')").run()
  // The note still names Ben as its author, so taking the owner from the note would give the file
  // to someone outside the workspace.
  db.prepare("DELETE FROM workspace_members WHERE userId = 'ben'").run()
  deleteAccount(db, 'cid')
  expect(owners('attachments').plan).toBe('ann')
})

it('reduces grants to "maintain" when a workspace changes hands, except those of its administrators', () => {
  const member =
    "INSERT INTO workspace_members (workspaceId, userId, role, joinedAt) VALUES ('team', 'cid', 'admin', '')"
  // OR REPLACE, because the setup already gave Cid a "read" grant on this note.
  const grant = db.prepare(
    "INSERT OR REPLACE INTO node_grants (node, userId, kind, right, createdAt) VALUES ('note:ben-team', ?, 'member', 'manage', '')",
  )
  db.prepare(member).run()
  for (const user of ['ben', 'cid']) grant.run(user)
  db.prepare("INSERT INTO users (id, username, passwordHash, createdAt) VALUES ('dan', 'dan', '', '')").run()
  // Dan is not a member beforehand, so here the transfer adds a new owner row instead of changing
  // an existing one.
  deleteAccount(db, 'ann', 'dan')
  const held = db.prepare('SELECT userId, right FROM node_grants ORDER BY userId').raw().all()
  expect(held).toEqual([
    ['ben', 'maintain'],
    ['cid', 'manage'],
  ])
})
