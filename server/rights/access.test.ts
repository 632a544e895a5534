/*
 * Checks the permission rules of `createAccess` against a real SQLite database in a temporary
 * folder. Before each test, the same small tree is built in a workspace and in a personal space,
 * and the tests then write grants and folder passwords straight into the tables. Most of them
 * compare rights with a table of expected values. The last one has none: it demands that row
 * filters, whole-tree lookups and single checks agree on random data.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { FastifyRequest } from 'fastify'
import { afterAll, beforeEach, expect, it } from 'vitest'
import { openDatabase } from '../data/db'
import type { Access, Database, NodeKey, Principal, Resource, Right, TokenLimits } from '../types'
import { createAccess, lockFingerprint } from './access'
import { createSecrets } from './secrets'

const folder = mkdtempSync(join(tmpdir(), 'sorna-access-'))
const roles = ['owner', 'admin', 'editor', 'commenter', 'viewer'] as const
const rights: readonly Right[] = ['read', 'comment', 'write', 'maintain', 'manage']
let db: Database
let access: Access
/** All nodes of both spaces. */
let resources: (Resource & { node: NodeKey })[]

/** Creates the same tree in a workspace and a personal space: four nested folders, each with a note and its child note. */
beforeEach(() => {
  db?.close()
  rmSync(join(folder, 'sorna-note.db'), { force: true })
  db = openDatabase(folder)
  access = createAccess(db, createSecrets(folder))
  const addUser = db.prepare("INSERT INTO users (id, username, passwordHash, createdAt) VALUES (?, ?, '', '')")
  // Users are named after the role they get in the workspace below. The stranger gets none.
  for (const id of [...roles, 'stranger']) addUser.run(id, id)
  db.exec("INSERT INTO workspaces (id, name, createdAt) VALUES ('team', 'Team', '')")
  for (const role of roles) db.prepare("INSERT INTO workspace_members VALUES ('team', ?, ?, '')").run(role, role)
  resources = ['team', null].flatMap((workspaceId) => {
    const name = (index: number) => `${workspaceId ?? 'own'}${index}`
    return [1, 2, 3, 4].flatMap((index) => {
      const above = index > 1 ? name(index - 1) : null
      // For folder 2 of the workspace: `notebook:team2`, `note:team2` and `note:team2-below`. From
      // the last one, `treeParent` leads up to `note:team2`, `notebook:team2` and
      // `notebook:team1`.
      const [notebook, note, below] = [`notebook:${name(index)}`, `note:${name(index)}`, `note:${name(index)}-below`]
      db.prepare(
        `INSERT INTO notebooks (id, userId, workspaceId, name, parentId, treeParent, createdAt, updatedAt)
         VALUES (?, 'owner', ?, '', ?, ?, '', '')`,
      ).run(name(index), workspaceId, above, above && `notebook:${above}`)
      const addNote = db.prepare(
        `INSERT INTO notes (id, userId, workspaceId, notebookId, treeParent, createdAt, updatedAt)
         VALUES (?, 'owner', ?, ?, ?, '', '')`,
      )
      addNote.run(name(index), workspaceId, name(index), notebook)
      // The child note hangs below its note in the tree, but `notebookId` still names the folder,
      // which is what token limits go by.
      addNote.run(`${name(index)}-below`, workspaceId, name(index), note)
      return [notebook, note, below].map((node) => ({ userId: 'owner', workspaceId, node: node as NodeKey }))
    })
  })
})
afterAll(() => {
  db.close()
  rmSync(folder, { recursive: true })
})

/**
 * Columns that aren't named here, such as `source` and `isAway`, take their defaults, also when a
 * row is replaced.
 */
function grant(userId: string, node: string, right: Right | 'none', kind: 'member' | 'override' = 'member'): void {
  db.prepare("INSERT OR REPLACE INTO node_grants (node, userId, kind, right, createdAt) VALUES (?, ?, ?, ?, '')").run(
    node,
    userId,
    kind,
    right,
  )
}

/**
 * undefined means no access. A misspelt node can't pass for that, since `rightsOn` throws without
 * a resource.
 */
const rightOn = (user: string, node: string) =>
  access.rightsOn({ id: user }, resources.find((resource) => resource.node === node)!)?.right

it('applies ownership first, then the nearest grant, then the role', () => {
  grant('owner', 'notebook:team1', 'none', 'override')
  grant('viewer', 'notebook:team2', 'maintain')
  grant('viewer', 'notebook:team3', 'none', 'override')
  grant('editor', 'notebook:team2', 'write')
  grant('editor', 'notebook:team2', 'read', 'override')
  grant('stranger', 'note:own2', 'comment')
  // The owner's role beats even an override that denies. For the viewer, `note:team2-below` gets
  // `maintain` from folder 2, while `note:team4` meets the denial on folder 3 first. Of the
  // editor's two grants on folder 2, the override counts. The stranger's grant on `note:own2`
  // reaches the note below it, but not the folder around it.
  const cases: [user: string, node: string, right: Right | undefined][] = [
    ['owner', 'note:team1', 'manage'],
    ['admin', 'note:team1', 'manage'],
    ['editor', 'note:team1', 'maintain'],
    ['editor', 'note:team2', 'read'],
    ['viewer', 'note:team1', 'read'],
    ['viewer', 'note:team2-below', 'maintain'],
    ['viewer', 'note:team4', undefined],
    ['stranger', 'note:team1', undefined],
    ['owner', 'note:own2', 'manage'],
    ['admin', 'note:own2', undefined],
    ['stranger', 'notebook:own2', undefined],
    ['stranger', 'note:own2', 'comment'],
    ['stranger', 'note:own2-below', 'comment'],
  ]
  for (const [user, node, right] of cases) expect([user, node, rightOn(user, node)]).toEqual([user, node, right])
})

it('lets a publication only add to the rights of its users, and nothing in locked folders', () => {
  // Marks the grant as gained through a publication. Within this test, the name hides `join` of
  // `node:path`.
  const join = (user: string, node: string, right: Right) => {
    grant(user, node, right)
    db.prepare("UPDATE node_grants SET source = 'publication' WHERE userId = ? AND node = ?").run(user, node)
  }
  join('stranger', 'notebook:team2', 'write')
  grant('stranger', 'note:team4', 'comment')
  join('viewer', 'notebook:team2', 'write')
  join('editor', 'notebook:team2', 'read')
  grant('commenter', 'notebook:team1', 'maintain')
  join('commenter', 'notebook:team2', 'write')
  join('admin', 'notebook:team2', 'comment')
  grant('admin', 'notebook:team3', 'read', 'override')
  grant('admin', 'notebook:team4', 'none', 'override')
  type Rights = (Right | undefined)[]
  // The rights are those on the notes in folders 1 to 4. A lock on folder 3 ends the stranger's
  // `write` there, but the direct grant on `note:team4` still gives `comment`. The viewer falls
  // back to `read` by role, and the commenter to the direct `maintain` from folder 1. A lock on
  // folder 1 suspends the publication of folder 2 too, because the whole path counts.
  const cases: [locked: string[], user: string, onNotes: Rights][] = [
    [[], 'stranger', [undefined, 'write', 'write', 'comment']],
    [['team3'], 'stranger', [undefined, 'write', undefined, 'comment']],
    [['team2', 'team4'], 'stranger', [undefined, undefined, undefined, 'comment']],
    [['team1'], 'stranger', [undefined, undefined, undefined, 'comment']],
    [['team3'], 'viewer', ['read', 'write', 'read', 'read']],
    [['team3'], 'editor', ['maintain', 'maintain', 'maintain', 'maintain']],
    [['team3'], 'commenter', ['maintain', 'maintain', 'maintain', 'maintain']],
    [['team1'], 'admin', ['manage', 'manage', 'read', undefined]],
  ]
  for (const [locked, user, onNotes] of cases) {
    // Locks exactly the listed folders and unlocks the others, so no lock is left from the
    // previous case.
    db.prepare("UPDATE notebooks SET passwordHash = IIF(id IN (SELECT value FROM json_each(?)), 'x', NULL)").run(
      JSON.stringify(locked),
    )
    expect([locked, user, [1, 2, 3, 4].map((index) => rightOn(user, `note:team${index}`))]).toEqual([
      locked,
      user,
      onNotes,
    ])
  }
  db.exec("UPDATE notebooks SET passwordHash = 'x' WHERE id = 'team3'")
  const note = resources.find(({ node }) => node === 'note:team3')!
  // The stranger has only the publication, which gives nothing behind the lock. The viewer reads
  // by role, which is enough for comments although `read` ranks below `comment`.
  expect(['stranger', 'viewer'].map((id) => access.mayReadComments({ id }, note))).toEqual([false, true])
})

it('limits access tokens to their folders and the rights of their user, and excludes locked folders', () => {
  db.exec("UPDATE notebooks SET passwordHash = 'x' WHERE id = 'team4'")
  const notebooks: TokenLimits['notebooks'] = new Map([
    ['team1', { permission: 'read', includeDescendants: true }],
    ['team2', { permission: 'write', includeDescendants: false }],
  ])
  // The lower of the token's and the user's right counts, so the viewer keeps `read` in folder 2
  // despite the token's `write`. Folder 3 has no entry: the search upwards passes folder 2, which
  // excludes descendants, and takes `read` from folder 1. Even a token without folder limits
  // (`null`) can't enter the locked folder 4.
  const cases: [user: string, limits: TokenLimits['notebooks'], node: string, right: Right | undefined][] = [
    ['admin', notebooks, 'note:team1', 'read'],
    ['admin', notebooks, 'note:team2-below', 'maintain'],
    ['viewer', notebooks, 'note:team2', 'read'],
    ['admin', notebooks, 'note:team3', 'read'],
    ['admin', notebooks, 'note:team4', undefined],
    ['owner', notebooks, 'note:own1', undefined],
    ['admin', null, 'note:team3', 'manage'],
    ['admin', null, 'note:team4', undefined],
  ]
  for (const [id, limits, node, right] of cases) {
    const principal = { id, token: { id: 'token', scopes: [], notebooks: limits } }
    const resource = resources.find((other) => other.node === node)!
    expect([id, node, access.rightsOn(principal, resource)?.right]).toEqual([id, node, right])
  }
})

it('excludes folders without a valid unlock token of the user, and their descendants', () => {
  db.exec("UPDATE notebooks SET passwordHash = 'x' WHERE id IN ('own2', 'team3')")
  const exp = Date.now() / 1000 + 60
  // Signed by a second instance on the same folder, and still accepted by `access`. `lock` ties
  // the token to the stored hash, which is plainly 'x' here.
  const token = (userId: string, name: string) =>
    createSecrets(folder).signToken('folder-unlock', {
      userId,
      exp,
      folderId: `notebook:${name}`,
      lock: lockFingerprint('x'),
    })
  const lockedFolders = (...tokens: string[]) => {
    const request = { headers: { 'x-folder-unlock-tokens': tokens.join(',') } } as unknown as FastifyRequest
    return [...access.lockedFoldersFor(request, { id: 'owner' })].sort()
  }
  expect(lockedFolders()).toEqual(['own2', 'own3', 'own4', 'team3', 'team4'])
  // Only the first token counts, and it opens folder 4 along with folder 3. The second belongs to
  // another user.
  expect(lockedFolders(token('owner', 'team3'), token('admin', 'own2'), 'forged')).toEqual(['own2', 'own3', 'own4'])
  // A new password invalidates the token.
  db.exec("UPDATE notebooks SET passwordHash = 'y' WHERE id = 'team3'")
  expect(lockedFolders(token('owner', 'team3'))).toEqual(['own2', 'own3', 'own4', 'team3', 'team4'])
  const space = { userId: 'owner', workspaceId: null }
  const { where, values } = access.rowFilter({ id: 'owner' }, space, 'read', {
    locked: new Set(['own2', 'own3', 'own4']),
  })
  // In SQL, `NULL NOT IN (…)` isn't true, so a note outside all folders would vanish from the list
  // without the filter's `IS NULL` branch. `own4-below` stays in its locked folder and must be
  // missing.
  db.exec("UPDATE notes SET notebookId = NULL, treeParent = NULL WHERE id = 'own4'")
  const unlocked = db
    .prepare(`SELECT id FROM notes WHERE ${where} ORDER BY id`)
    .pluck()
    .all(...values)
  expect(unlocked).toEqual(['own1', 'own1-below', 'own4'])
})

it('gives the same result for lists, trees and single resources with random grants and passwords', () => {
  // A fixed seed makes every run draw the same numbers, so a failure can be repeated. The first
  // draw is 7 * 48271 = 337897, and `random(4)` gives 1: one grant in the first round. A seed of 0
  // would stay 0.
  let seed = 7
  const random = (below: number) => {
    seed = (seed * 48_271) % 2_147_483_647
    return seed % below
  }
  const pick = <T>(list: readonly T[]) => list[random(list.length)] as T
  const users = [...roles, 'stranger']
  // Grants and passwords pile up over the rounds, since the database is only rebuilt between
  // tests.
  for (let round = 0; round < 40; round += 1) {
    for (let count = random(4); count > 0; count -= 1) {
      grant(
        pick(users),
        pick(resources).node,
        pick([...rights, 'none'] as const),
        pick(['member', 'override'] as const),
      )
    }
    // Grants that are away no longer count, except those with 'none'.
    db.prepare('UPDATE node_grants SET isAway = ? WHERE userId = ?').run(random(2), pick(users))
    db.prepare("UPDATE node_grants SET source = ? WHERE userId = ? AND kind = 'member'").run(
      pick(['direct', 'publication']),
      pick(users),
    )
    db.prepare('UPDATE notebooks SET passwordHash = ? WHERE id = ?').run(
      pick(['x', null]),
      pick(['team', 'own']) + pick([1, 2, 3, 4]),
    )
    const notebooks = new Map(
      [pick([1, 2, 3, 4]), pick([1, 2])].map((index) => [
        `${pick(['team', 'own'])}${index}`,
        { permission: pick(['read', 'write'] as const), includeDescendants: pick([true, false]) },
      ]),
    )
    const token: TokenLimits = { id: 'token', scopes: [], notebooks: pick([notebooks, null]) }
    // `random(2)` is 0 in about half of the rounds. Spreading 0 adds nothing, which leaves a user
    // without a token.
    const principal: Principal = { id: pick(users), ...(random(2) && { token }) }

    for (const workspaceId of ['team', null]) {
      const space = { userId: 'owner', workspaceId }
      const inSpace = resources.filter((resource) => resource.workspaceId === workspaceId)
      const heldInTree = access.rightsInTree(principal, space)
      for (const right of rights) {
        const listed = (['notebooks', 'notes'] as const).flatMap((table) => {
          const { where, values } = access.rowFilter(principal, space, right, { table })
          const ids = db
            .prepare(`SELECT id FROM ${table} WHERE ${where}`)
            .pluck()
            .all(...values) as string[]
          // Cutting the last letter off the table name gives the key's prefix: `notes` and `team1`
          // become `note:team1`.
          return ids.map((id) => `${table.slice(0, -1)}:${id}`)
        })
        const single = inSpace.filter((resource) => access.may(principal, right, resource)).map(({ node }) => node)
        expect(listed.sort()).toEqual([...single].sort())
      }
      // The tree isn't available to access tokens.
      if (principal.token) continue
      for (const resource of inSpace) {
        const held = access.rightsOn(principal, resource)
        // Compares `mayDownload` and `mayReshare` as well as the right. `readersOf` takes only a
        // user id and knows no token, so it too can be compared only for principals without one.
        expect(heldInTree(resource.node)).toEqual(held)
        expect(access.readersOf(resource)(principal.id)).toBe(held !== undefined)
      }
    }
  }
})
