/*
 * Holds the cases for routes that bring content in from packages, other services and synced
 * folders, or pack it for download. Most uploads are built in memory, as a zip with a single JSON
 * entry or a small text file, so that one request adds one row to the table named in `adds`. What
 * a route needs beforehand, such as a notebook or a note, is created inside the function, before
 * the test takes its first count. Cases without `adds` are judged by their answers alone.
 */
import { randomUUID } from 'node:crypto'
import { zipStream } from '../../files/zip'
import { formWith, type Posts, post, textFile } from './post'

/**
 * `name` is the path inside the archive, while the archive itself is called `all.zip`. The stream
 * is read to its end first, because a `File` is made from finished parts.
 */
async function zipFileWith(name: string, content: object): Promise<File> {
  return new File(await zipStream([{ name, bytes: JSON.stringify(content) }]).toArray(), 'all.zip')
}

/**
 * One note in each list, because the test expects exactly one more row for each body.
 */
const notes = [{ title: 'Beds', content: 'Roses' }]
const otherNotes = [{ title: 'Trees', content: 'Oaks' }]
/**
 * The outer call happens while the table below is built and fixes the path; the inner function is
 * what the test calls later as `begin`.
 */
const noteImport = (path: string) => () => ({
  path,
  body: { notes },
  other: { notes: otherNotes },
  adds: 'notes',
})

export const importPosts: Posts = {
  'POST /settings/import-batches/package': async ({ ann }) => {
    // Gives the package at least one note to contain.
    await post(ann, '/notes', { title: 'Beds' })
    // The upload is a package which the server has just exported itself. `fetch` takes the full
    // path with `/api`, whereas `post` is given paths without it.
    const file = await (await ann.fetch('/api/settings/import-batches/package')).blob()
    return {
      path: '/settings/import-batches/package',
      body: formWith(new File([file], 'all.zip')),
      adds: 'import_batches',
    }
  },
  'POST /settings/import-batches/:id/undo': 'what was taken back stays so',
  'POST /export/import/sorna-package': 'the same, for clients of before',
  'POST /export/import/siyuan-package': async () => {
    // The smallest tree that holds a text: a document, one paragraph and one text node. It's a
    // single document, so a single note is expected.
    const paragraph = { Type: 'NodeParagraph', Children: [{ Type: 'NodeText', Data: 'Roses' }] }
    const file = await zipFileWith('box/20250101000000-abcdefg.sy', { Type: 'NodeDocument', Children: [paragraph] })
    return { path: '/export/import/siyuan-package', body: formWith(file), adds: 'notes' }
  },
  'POST /attachments/import-wechat-favorites-package': async () => {
    const messages = [{ id: 'favorite_1_1_text_0', content: 'Roses' }]
    const file = await zipFileWith('x/messages.json', { conversation: { username: '__favorites__' }, messages })
    // Form fields are strings, so the settings travel as JSON text. The count takes in only notes
    // that contain the word from the message; a note without it would not disturb the result.
    const config = JSON.stringify({ selectedTypes: ['text'] })
    return {
      path: '/attachments/import-wechat-favorites-package',
      body: formWith(file, { config }),
      adds: "notes WHERE contentText LIKE '%Roses%'",
    }
  },
  'POST /export/import': noteImport('/export/import'),
  'POST /oppocloud/import': noteImport('/oppocloud/import'),
  'POST /icloud/import': noteImport('/icloud/import'),
  'POST /url-import': () => {
    // Without `adds`, no rows are counted: the three answers have to be equal, and a job named in
    // the answer has to end.
    return { path: '/url-import', body: { url: 'https://mp.weixin.qq.com/s/x' } }
  },
  'POST /micloud/verify': 'a question',
  'POST /micloud/notes': 'a question',
  'POST /micloud/import-jobs': () => {
    return { path: '/micloud/import-jobs', body: { cookie: 'userId=1', noteIds: ['1'] }, adds: 'cloud_jobs' }
  },
  'POST /micloud/import-jobs/:id/cancel': 'what was ended stays so',
  'POST /micloud/import-jobs/:id/retry-failed': 'one job at a time',
  'POST /folder-sync/import-file': async ({ ann }) => {
    const { id: targetNotebookId } = await post(ann, '/notebooks', { name: 'Garden' })
    // Each call draws new random values in place of hashes, so the two files have none in common.
    // It runs once for `body` and once for `other`, so repetitions of one body still carry the
    // same values.
    const file = (filename: string) => {
      const [sourcePathHash, sha256] = [randomUUID(), randomUUID()]
      return { targetNotebookId, filename, sourcePathHash, sha256, contentText: 'Roses' }
    }
    return { path: '/folder-sync/import-file', body: file('beds.md'), other: file('trees.md'), adds: 'notes' }
  },
  'POST /folder-sync/import-attachment': async ({ ann }) => {
    const { id: targetNotebookId } = await post(ann, '/notebooks', { name: 'Garden' })
    // All values are strings, as `formWith` requires, and `formWith` puts the file after them.
    const source = { targetNotebookId, filename: 'words.txt', sourcePathHash: randomUUID(), sha256: randomUUID() }
    return { path: '/folder-sync/import-attachment', body: formWith(textFile(), source), adds: 'attachments' }
  },
  'POST /folder-sync/check-dedup': 'a question',
  'POST /folder-sync/source-deleted': 'what is gone stays so',
  'POST /attachments/import-remote-image': 'fetches what the text shows, and a copy that nothing shows goes again',
  'POST /attachments/remote-image-localization/scan': 'a question',
  'POST /attachments/remote-image-localization/jobs': async ({ ann }) => {
    // The job works on a stored note, so the note with its remote picture must exist first. Names
    // under `.test` are reserved for tests and belong to no real host.
    const content = '![](https://pictures.test/rose.png)'
    const { id } = await post(ann, '/notes', { title: 'Beds', content, contentFormat: 'markdown' })
    return {
      path: '/attachments/remote-image-localization/jobs',
      body: { noteIds: [id] },
      adds: 'image_jobs',
    }
  },
  'POST /attachments/remote-image-localization/jobs/:id/cancel': 'what was ended stays so',
  'POST /attachments/remote-image-localization/jobs/:id/retry': 'what has failed, and is not under way again',
  'POST /offline-sync/ack': 'says what a device has',
  'POST /export/download-jobs': () => ({ path: '/export/download-jobs', body: formWith(textFile()) }),
  'POST /export/markdown-package/jobs': () => {
    // The note is sent whole in the body and isn't stored before. Its random id is drawn once for
    // each case, so that repetitions are equal.
    const notesToPack = [{ id: randomUUID(), title: 'Beds', markdown: 'Roses', inlineAssets: [] }]
    return { path: '/export/markdown-package/jobs', body: { notes: notesToPack } }
  },
  'POST /ai/parse-document': 'a question',
  'POST /ai/import-to-knowledge': () => ({
    path: '/ai/import-to-knowledge',
    body: formWith(textFile()),
    adds: 'notes',
  }),
}
