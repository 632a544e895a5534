/*
 * Takes a real test server through both kinds of damage that the health report finds. First a note
 * refers to files without a record, and the references are removed; then a stored file is deleted
 * from the disk and uploaded again. Both repairs send the sudo token that the test gets at the
 * start.
 */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { Attachment, BackgroundJob, Note, Notebook } from '@/api/records'
import type { AttachmentHealthReport } from '@/api/routes/admin'
import { defaultAdminPassword } from '../services'
import { startTestServer } from '../tests/testServer'

test('reports missing files of this server only, and replaces one with different content only if forced', async () => {
  const server = await startTestServer({ publicWebOrigin: 'https://notes.example.com' })
  const admin = await server.signIn()
  const password = { method: 'POST', body: { password: defaultAdminPassword } }
  const { sudoToken } = (await admin.ask<{ sudoToken: string }>('/auth/sudo', password)).body
  const headers = { 'X-Sudo-Token': sudoToken }
  // The report is a background job, so this asks for the job until it has a result. A job that
  // never gets one ends only with the test's timeout.
  const report = async () => {
    const { job } = (await admin.ask<{ job: BackgroundJob }>('/attachments/_health/report')).body
    for (;;) {
      const { result } = (await admin.ask<{ result?: AttachmentHealthReport }>(`/jobs/${job.id}`)).body
      if (result) return result
    }
  }
  const [notebook] = (await admin.ask<Notebook[]>('/notebooks')).body
  const [gone, goneToo, elsewhere] = [0, 1, 2].map(() => crypto.randomUUID())
  const good = `![theirs](https://other.example.com/api/attachments/${elsewhere})`
  // One reference has a relative address and one the server's public origin. Both count as local,
  // while `good` has the same path on another host.
  const content = `![a](/api/attachments/${gone}) ${good} [b](https://notes.example.com/api/attachments/${goneToo})`
  const body = { notebookId: notebook?.id, title: 'Note', content, contentText: '', contentFormat: 'markdown' }
  const { id: noteId } = (await admin.ask<Note>('/notes', { method: 'POST', body })).body
  const dangling = (await report()).danglingReferences.map(({ attachmentId }) => attachmentId)
  expect(dangling).toEqual([gone, goneToo])
  // Files of other servers stay, even if the client requests their removal.
  const removal = { attachmentIds: [...dangling, elsewhere], noteIds: [noteId] }
  await admin.ask('/attachments/_repair/dangling/remove', { method: 'POST', body: removal, headers })
  // The picture disappears, the link leaves its text "b", and the reference to the other server is
  // untouched although its id was in the request.
  expect((await admin.ask<Note>(`/notes/${noteId}`)).body.content).toBe(` ${good} b`)

  const send = async (path: string, text: string, fields: Record<string, string> = {}) => {
    const form = new FormData()
    for (const [name, value] of Object.entries(fields)) form.append(name, value)
    form.append('file', new Blob([text]), 'a.txt')
    return admin.fetch(`/api${path}`, { method: 'POST', body: form, headers })
  }
  const file = (await (await send('/files/upload', 'mine')).json()) as Attachment
  const hashOf = async () => (await admin.ask<{ hash: string }>(`/files/${file.id}`)).body.hash
  const hash = await hashOf()
  // Files lie in folders named after the first two characters of their id. The record stays, so
  // the file is now missing.
  await rm(join(server.dataFolder, 'files', file.id.slice(0, 2), file.id))
  const repair = `/attachments/_repair/missing/${file.id}/upload`
  // "that" is as long as "mine", so the size can't tell them apart and only the hash can.
  const refused = await send(repair, 'that')
  expect([refused.status, await refused.json()]).toEqual([409, expect.objectContaining({ code: 'ANOTHER_FILE' })])
  // The refused upload must not have taken the place of the missing file.
  expect((await report()).missingPhysicalFiles).toHaveLength(1)
  expect((await send(repair, 'mine')).status).toBe(200)
  expect(await hashOf()).toBe(hash)
  // By now the file is present again: with `force`, different content replaces even that.
  expect((await send(repair, 'that', { force: '1' })).status).toBe(200)
  expect(await (await admin.fetch(`/api/attachments/${file.id}`)).text()).toBe('that')
  await server.close()
})
