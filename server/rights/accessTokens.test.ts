/*
 * Checks what a program can do with an access token, by sending requests to a test server. Tokens
 * are written straight into the database, over a second connection to the server's data folder,
 * and then used like those of any other client. The tests go from scopes and usage counts over
 * expiry to tokens limited to certain folders, and end with packages. They share one server and
 * one user and build on the order in which they stand, since folders and tokens of earlier tests
 * remain.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, Notebook, Tag } from '@/api/records'
import { openDatabase } from '../data/db'
import { openZip } from '../files/zip'
import { recordFileNames } from '../packageFormat'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'
import { type Database, tokenScopes } from '../types'
import { createTokenText, hashToken } from './accessTokens'

let server: TestServer
let db: Database
let user: TestClient

beforeAll(async () => {
  // The server has to run first, because it provides the folder whose database is opened next.
  server = await startTestServer()
  db = openDatabase(server.dataFolder)
  user = await server.signIn()
})
afterAll(async () => {
  db.close()
  await server.close()
})

/**
 * Stores only the hash of the token, as the lookup expects, while the text goes to the returned
 * client. The id doubles as the name, so each test needs ids of its own. The values of ending come
 * last and replace the defaults of a token that is unlimited, unexpired and not revoked.
 */
async function createToken(
  id: string,
  scopes: string[],
  ending: { expiresAt?: string; revokedAt?: string; resourceMode?: 'restricted' } = {},
): Promise<TestClient> {
  const token = createTokenText()
  const userId = (await user.ask<{ id: string }>('/me')).body.id
  db.prepare(
    `INSERT INTO access_tokens (id, userId, name, hash, scopes, resourceMode, createdAt, expiresAt, revokedAt)
     VALUES (@id, @userId, @id, @hash, @scopes, @resourceMode, '', @expiresAt, @revokedAt)`,
  ).run({
    id,
    userId,
    hash: hashToken(token),
    scopes: JSON.stringify(scopes),
    resourceMode: 'unrestricted',
    expiresAt: null,
    revokedAt: null,
    ...ending,
  })
  return server.visitor(token)
}

it('admits requests within the scopes of a token, and counts them', async () => {
  const program = await createToken('reader', ['notes:read'])
  // The expected refusal when the token is valid but lacks the scope, as opposed to 401 for a
  // token that isn't accepted at all.
  const missing = { status: 403, body: { code: 'TOKEN_SCOPE_MISSING' } }
  expect((await program.ask('/notes')).status).toBe(200)
  expect((await program.ask('/notes?isFavorite=1')).status).toBe(200)
  expect(await program.ask('/notes', { method: 'POST', body: { title: 'New' } })).toMatchObject(missing)
  expect(await program.ask('/me')).toMatchObject(missing)
  expect(await program.ask('/auth/sudo', { method: 'POST', body: { password: 'tulip586' } })).toMatchObject(missing)
  await expect(program.listen()).rejects.toThrow('4401')
  const count = db.prepare("SELECT count FROM access_token_calls WHERE tokenId = 'reader'").pluck()
  // Counts reach the database only after a delay of 5 seconds, hence the polling for up to 10. The
  // result is 2 because only the two admitted requests count, not the refused ones.
  await expect.poll(() => count.get(), { timeout: 10_000 }).toBe(2)
})

it('refuses expired and revoked tokens, and those of disabled users', async () => {
  const scopes = ['notebooks:read']
  // The lookup requires expiresAt to lie after the current time, so any past time will do. For
  // revokedAt, any value other than null ends the token.
  const over = await createToken('over', scopes, { expiresAt: '2020-01-01 00:00:00' })
  const revoked = await createToken('revoked', scopes, { revokedAt: '2020-01-01 00:00:00' })
  const good = await createToken('good', scopes)
  expect([(await over.ask('/notebooks')).status, (await revoked.ask('/notebooks')).status]).toEqual([401, 401])
  // Relies on the single folder that the user has at this point. The tests below add more, so this
  // one has to come before them.
  expect((await good.ask<Notebook[]>('/notebooks')).body).toHaveLength(1)
  // The token's own row stays valid here, so the 401 comes from the state of its user.
  db.exec('UPDATE users SET isDisabled = 1')
  expect((await good.ask('/notebooks')).status).toBe(401)
  // The following tests use the same user, who would otherwise remain locked out.
  db.exec('UPDATE users SET isDisabled = 0')
})

it('gives no access outside the folders of the token', async () => {
  const make = async <T>(path: string, body: object) => (await user.ask<T>(path, { method: 'POST', body })).body
  const form = new FormData()
  form.append('file', new File(['x'], 'photo.png', { type: 'image/png' }))
  const answer = await user.fetch('/api/task-attachments', { method: 'POST', body: form })
  const { id } = (await answer.json()) as { id: string }
  // Only the first tag gets onto a note in the token's folder. The other one must stay hidden from
  // the token.
  const [tag, hidden] = [await make<Tag>('/tags', { name: 'garden' }), await make<Tag>('/tags', { name: 'salary' })]
  const inside = await make<Notebook>('/notebooks', { name: 'Inside' })
  const note = await make<Note>('/notes', { notebookId: inside.id, title: 'Beds' })
  await make(`/tags/note/${note.id}/tag/${tag.id}`, {})

  // With every scope granted, the refusals below can only come from the limit to folders.
  const program = await createToken('gardener', [...tokenScopes], { resourceMode: 'restricted' })
  // A restricted token without such a row would reach no folder at all. The final 1 includes the
  // folders below.
  db.prepare("INSERT INTO access_token_notebooks VALUES ('gardener', ?, '', 'write', 1)").run(inside.id)
  const statusOf = async (path: string, method = 'GET') => (await program.fetch(`/api${path}`, { method })).status
  // Tasks lie in no folder, so a token limited to folders gets none of them, whatever its scopes.
  expect([await statusOf(`/notes/${note.id}`), await statusOf('/tasks')]).toEqual([200, 403])
  expect((await program.ask<Tag[]>('/tags')).body.map(({ name }) => name)).toEqual(['garden'])
  // Being able to see a tag isn't enough to delete it: 'garden' is refused just like the hidden
  // one.
  expect([await statusOf(`/tags/${hidden.id}`, 'DELETE'), await statusOf(`/tags/${tag.id}`, 'DELETE')]).toEqual([
    403, 403,
  ])

  // The picture belongs to no resource at first, then to a task.
  expect([await statusOf(`/attachments/${id}`), await statusOf(`/attachments/${id}`, 'DELETE')]).toEqual([404, 404])
  // Mentioning the picture in the title ties it to the task. That must not open it to the token,
  // which has no access to tasks either.
  await make('/tasks', { title: `Water ![](/api/task-attachments/${id})` })
  expect([await statusOf(`/attachments/${id}`), await statusOf(`/attachments/${id}`, 'DELETE')]).toEqual([404, 404])
})

it('exports and imports no members with a token, and exports only its folders', async () => {
  const make = async <T>(path: string, body: object) => (await user.ask<T>(path, { method: 'POST', body })).body
  const outsider = (await (await server.register('outsider')).ask<{ id: string }>('/me')).body.id
  const { id: workspaceId } = await make<{ id: string }>('/workspaces', { name: 'Team' })
  const [salaries, garden] = [
    await make<Notebook>('/notebooks', { name: 'Salaries', workspaceId }),
    await make<Notebook>('/notebooks', { name: 'Garden', workspaceId }),
  ]
  const raises = await make<Note>('/notes', { notebookId: salaries.id, title: 'Raises' })
  await make<Note>('/notes', { notebookId: garden.id, title: 'Beds' })
  // This tag is used only on the note in Salaries, so its name in an export would give away
  // something from outside Garden.
  const tag = await make<Tag>('/tags', { name: 'dismissal', workspaceId })
  await make(`/tags/note/${raises.id}/tag/${tag.id}`, {})
  const members = `/settings/import-batches/package?workspaceId=${workspaceId}&includePermissions=true`
  // The user takes this package before Salaries gets its password. It holds the members too, and
  // serves as the file for all imports below.
  const file = await (await user.fetch(`/api${members}`)).blob()
  await user.ask(`/knowledge-tree/nodes/notebook:${salaries.id}/password`, {
    method: 'PUT',
    body: { password: 'a-good-one', newPassword: 'a-good-one' },
  })

  const forFolder = await createToken('packer', [...tokenScopes], { resourceMode: 'restricted' })
  db.prepare("INSERT INTO access_token_notebooks VALUES ('packer', ?, '', 'write', 1)").run(garden.id)
  const forAll = await createToken('archivist', [...tokenScopes])
  // Would hand the admin's permissions to the outsider if an import applied it. The number of
  // members is checked after the loop for that reason.
  const mappings = { [(await user.ask<{ id: string }>('/me')).body.id]: outsider }
  // The default form is created anew for each call, so no file is left over from an earlier
  // import.
  const importPackage = async (program: TestClient, target: string, form = new FormData()) => {
    form.append('file', file, 'team.sorna.zip')
    const path = `/api/export/import/sorna-package?workspaceId=${workspaceId}&${target}`
    return program.fetch(path, { method: 'POST', body: form })
  }
  // Members are off limits for both tokens, so even one without a limit to folders can't export or
  // import them.
  for (const program of [forFolder, forAll]) {
    expect((await program.fetch(`/api${members}`)).status).toBe(403)
    const form = new FormData()
    form.append('applyPermissions', 'true')
    form.append('permissionMappings', JSON.stringify(mappings))
    expect((await importPackage(program, `targetNotebookId=${garden.id}`, form)).status).toBe(403)
    // A dry run without permissions is allowed, but it matches nobody, although the user 'admin'
    // exists here. The plan thus doesn't tell a token which accounts there are.
    const plan = await importPackage(program, `targetNotebookId=${garden.id}&dryRun=1`)
    expect(await plan.json()).toMatchObject({
      package: { permissions: { canApply: false, principals: [{ username: 'admin', match: 'none' }] } },
    })
  }
  expect((await user.ask<object[]>(`/workspaces/${workspaceId}/members`)).body).toHaveLength(1)
  // Without a target folder the import would go beyond Garden, so the restricted token is refused
  // even for a dry run.
  expect((await importPackage(forFolder, 'dryRun=1')).status).toBe(403)

  const path = `/api/settings/import-batches/package?workspaceId=${workspaceId}`
  expect(await (await forAll.fetch(path)).text()).not.toContain('Salaries')
  const packed = await forFolder.fetch(path)
  expect(packed.status).toBe(200)
  // The records have to be unpacked first, since names needn't be readable in the bytes of a
  // compressed archive.
  const text = await textIn(packed)
  expect(text).toContain('Beds')
  // Stands for the three ways in which something from outside could slip in: a folder, a note and
  // a tag.
  for (const name of ['Salaries', 'Raises', 'dismissal']) expect(text).not.toContain(name)
})

/** All records of a package. */
async function textIn(answer: Response): Promise<string> {
  // openZip takes a path, so the answer is written to disk first. The name is fixed, and a second
  // call replaces the file of the first.
  const path = join(server.dataFolder, 'packed.zip')
  await writeFile(path, Buffer.from(await answer.arrayBuffer()))
  const archive = await openZip(path)
  // A package may lack some of the record files. Their entries are then undefined, which join
  // turns into empty lines.
  const lines = await Promise.all(Object.values(recordFileNames).map((name) => archive.entries.get(name)?.bytes()))
  archive.close()
  return lines.join('\n')
}
