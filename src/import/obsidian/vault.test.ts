/*
 * Checks the way from picked files or a ZIP archive through scanning, link resolution and
 * rewriting to the import of notes, with small vaults built in memory. Tables of cases drive the
 * resolver, the rewriter and the title reader, and the rewriter's cases share one index and one
 * map of URLs. The import tests replace methods of the API with spies, so that they can compare
 * what is sent, uploaded and updated, including what happens if an update fails.
 */
import { strToU8, zipSync } from 'fflate'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { api } from '@/api'
import type { ImportNote } from '@/api/importBatches'
import { startI18n } from '@/i18n'
import { importObsidianVault, vaultNoteTitle } from './importVault'
import { readVaultZip, scanVaultFiles, scanVaultFolder, type VaultFile } from './scanVault'
import { buildAttachmentIndex, collectVaultReferences, resolveVaultLink, rewriteVaultReferences } from './vaultLinks'

startI18n()

/**
 * `size` can be set apart from the text, which lets a test pretend that a file is too large
 * without creating its bytes. There is no `read`, so text is read through `unpack`.
 */
const file = (path: string, text = '', size = text.length): VaultFile => ({
  name: path.split('/').at(-1) ?? '',
  size,
  lastModified: 1_700_000_000_000,
  webkitRelativePath: path,
  unpack: async () => ({ type: '', arrayBuffer: async () => new TextEncoder().encode(text).buffer }) as Blob,
})

/**
 * `V` is the shared root that the scan strips, so the index knows the files by the given paths.
 * The note `x.md` is filtered out of the attachments.
 */
const indexOf = (...paths: string[]) =>
  buildAttachmentIndex(scanVaultFiles([file('V/x.md'), ...paths.map((path) => file(`V/${path}`))], '').entries)

const urlsOf = (...paths: string[]) => new Map(paths.map((path, index) => [path, `/api/attachments/${index}`]))

describe('a vault', () => {
  it('classifies files by name, and skips files of programs', () => {
    const scan = scanVaultFolder([
      file('MyVault/.obsidian/app.cfg'),
      file('MyVault/Notes/a.md'),
      file('MyVault/img/p.png'),
      file('MyVault/img/large.mp4', '', 250 * 2 ** 20 + 1),
      file('MyVault/.attachments/q.PDF'),
    ])
    expect(scan.rootFolderName).toBe('MyVault')
    expect(scan.entries.map(({ vaultPath, kind }) => `${vaultPath} ${kind}`)).toEqual([
      '.obsidian/app.cfg skipped',
      'Notes/a.md note',
      'img/p.png image',
      'img/large.mp4 skipped',
      '.attachments/q.PDF pdf',
    ])
    // The video is one byte over the limit, so it counts neither as an attachment nor as a video.
    // Folders of skipped files do count, which gives `.obsidian`, `Notes`, `img` and
    // `.attachments`.
    expect(scan.stats).toMatchObject({ notes: 1, attachments: 2, images: 1, videos: 0, pdfs: 1, folders: 4 })
  })

  it('accepts decomposed accents and system files of macOS', () => {
    const accents = (path: string) => file(path.normalize('NFD'))
    const scan = scanVaultFolder([
      accents('V/Küche/a.md'),
      accents('V/が.png'),
      file('.DS_Store'),
      file('__MACOSX/V/._a.md'),
    ])
    expect(scan.rootFolderName).toBe('V')
    expect(scan.entries.slice(0, 2).map(({ vaultPath }) => vaultPath)).toEqual(['Küche/a.md', 'が.png'])
    const link = resolveVaultLink('が.png'.normalize('NFD'), 'Küche/a.md', buildAttachmentIndex(scan.entries))
    expect(link.status).toBe('resolved')
  })

  it('only accepts ZIP archives', async () => {
    await expect(readVaultZip(new File([''], 'a.rar'))).rejects.toThrow('ZIP')
  })

  it('skips and reports paths that lead out of the archive', async () => {
    const zip = (paths: string[]) =>
      new File([zipSync(Object.fromEntries(paths.map((path) => [path, strToU8('# A')]))) as BlobPart], 'a.zip')
    const { rootFolderName, entries } = await readVaultZip(zip(['V/a.md', '../x.md', '/etc/x.md', 'V/b.md']))
    // Files outside come last, whatever their place in the archive, and keep their full path. `V`
    // is still found as the root, since just the paths inside are compared.
    expect([rootFolderName, ...entries.map(({ vaultPath, kind }) => `${vaultPath} ${kind}`)]).toEqual([
      'V',
      'a.md note',
      'b.md note',
      '../x.md skipped',
      '/etc/x.md skipped',
    ])
    const { rejectedFiles = [] } = buildAttachmentIndex(entries)
    expect(rejectedFiles.map(({ vaultPath }) => vaultPath)).toEqual(['../x.md', '/etc/x.md'])
    await expect(readVaultZip(zip(['/a.md']))).rejects.toThrow('ZIP')
  })

  // If neither the note's folder nor the root has the file, the nearest namesake wins. From
  // `Notes/Sub`, `Notes/p.png` is 1 step away (2 + 1 - 2) and `img/p.png` is 3 (2 + 1 - 0). From
  // `Notes`, both `img/p.png` and `Other/p.png` are 2 away, hence ambiguous. `Shot #1.png` keeps
  // its `#` because a file of that name exists; cut at the `#`, it would have no extension and
  // count as a possible note.
  it.each([
    ['p.png', 'Notes/a.md', ['img/p.png'], 'img/p.png'],
    ['p.png', 'Notes/a.md', ['img/p.png', 'Other/p.png'], 'ambiguous img/p.png,Other/p.png'],
    ['p.png', 'Notes/Sub/a.md', ['Notes/p.png', 'img/p.png'], 'Notes/p.png'],
    ['Img/P.PNG', 'a.md', ['img/p.png'], 'img/p.png'],
    ['../img/a%20b.png#x', 'Notes/a.md', ['img/a b.png'], 'img/a b.png'],
    ['/img/p.png', 'Notes/a.md', ['img/p.png', 'Notes/img/p.png'], 'img/p.png'],
    ['Shot #1.png', 'a.md', ['img/Shot #1.png', 'img/Shot.png'], 'img/Shot #1.png'],
    ['Other note', 'a.md', [], 'note-link'],
    ['Other.md', 'a.md', [], 'missing'],
    ['HTTPS://x.example/p.png', 'a.md', ['p.png'], 'external'],
  ])('finds %s from %s', (target, from, files, expected) => {
    const { status, entry, candidates } = resolveVaultLink(target, from, indexOf(...files))
    expect(entry?.vaultPath ?? [status, candidates].filter(Boolean).join(' ')).toBe(expected)
  })

  const index = indexOf('p.png', 'img (1).png', 'clip.mp4', 'song.mp3', 'My File.pdf')
  const urls = urlsOf('p.png', 'img (1).png', 'clip.mp4', 'song.mp3', 'My File.pdf')
  // A width needs a size after the last `|`: `320x200` gives 320, `a|b` stays a label, and 0 is
  // removed from the label without creating a tag. A definition is deleted once no link needs it,
  // as when a video tag takes over its URL, but is edited in place if images and links can keep
  // using it. The `$$` must survive, which it wouldn't if the text were passed through
  // `String.replace` as a replacement.
  it.each([
    ['![[p.png|a [b]]', '![a \\[b](/api/attachments/0)'],
    [
      '![[p.png|300]] ![[clip.mp4|demo]]',
      '<img src="/api/attachments/0" alt="p.png" width="300" /> <video controls src="/api/attachments/2"></video>',
    ],
    ['| ![[p.png\\|300]] |', '| <img src="/api/attachments/0" alt="p.png" width="300" /> |'],
    [
      '![The *old* pier | 320x200](p.png) ![|150](p.png) ![a|b](p.png) ![c|0](p.png)',
      '<img src="/api/attachments/0" alt="The old pier" width="320" /> <img src="/api/attachments/0" alt="p.png" width="150" /> ![a|b](/api/attachments/0) ![c](/api/attachments/0)',
    ],
    ['| ![pier\\|300](p.png) |', '| <img src="/api/attachments/0" alt="pier" width="300" /> |'],
    // Markdown below an image stays Markdown, and remote images keep their size.
    [
      '- ![[p.png|30]]\n  *b*\n\n![b|40][x]\n\n[x]: https://x.example/?a&b',
      '- <img src="/api/attachments/0" alt="p.png" width="30" /><br>\n  *b*\n\n<img src="https://x.example/?a&amp;b" alt="b" width="40" />\n\n',
    ],
    ['![](img (1).png) ![x](img%20(1).png "title")', '![](/api/attachments/1) ![x](/api/attachments/1 "title")'],
    [
      '[see \\[it\\]](<My File.pdf> "t") [](My%20File.pdf)',
      '[see \\[it\\]](/api/attachments/4 "t") [My File.pdf](/api/attachments/4)',
    ],
    ['[![logo](p.png)](My%20File.pdf)', '[![logo](/api/attachments/0)](/api/attachments/4)'],
    ['![[song.mp3]]', '<audio controls src="/api/attachments/3"></audio>'],
    ['<img alt="x" src="p.png" width=3>', '<img alt="x" src="/api/attachments/0" width=3>'],
    [
      '<div data-src="./clip.mp4" data-original-url="./clip.mp4"><video src="./clip.mp4"></video></div>',
      '<div data-src="/api/attachments/2" data-original-url="/api/attachments/2"><video src="/api/attachments/2"></video></div>',
    ],
    ['![x][Pic] and [text][pic]\n\n[pic]: <p.png> "t"', '![x][Pic] and [text][pic]\n\n[pic]: /api/attachments/0 "t"'],
    ['![x][clip]\n\n[clip]: clip.mp4', '<video controls src="/api/attachments/2"></video>\n\n'],
    ['![x][clip]\n\n[clip]:\n  clip.mp4\n  "t"\nb', '<video controls src="/api/attachments/2"></video>\n\nb'],
    ['<img src=p.png> a $$b\r\n![](p.png)', '<img src=/api/attachments/0> a $$b\r\n![](/api/attachments/0)'],
    ['a[^1]\n\n[^1]: b\n\n    ![](p.png)', 'a[^1]\n\n[^1]: b\n\n    ![](/api/attachments/0)'],
    ['![](.\\p.png) ![](img%20\\(1\\).png)', '![](/api/attachments/0) ![](/api/attachments/1)'],
    ['`![[p.png]]` and\n\n```\n![](p.png)\n```', '`![[p.png]]` and\n\n```\n![](p.png)\n```'],
    [
      '[[p.png]] ![[Note]] ![](gone.png) [a](https://x.example)',
      '[[p.png]] ![[Note]] ![](gone.png) [a](https://x.example)',
    ],
  ])('rewrites %s', (written, expected) => {
    expect(rewriteVaultReferences(written, 'x.md', index, urls)).toBe(expected)
  })

  it('lists each reference once', () => {
    const references = collectVaultReferences(
      '![[p.png]] ![[p.png]] ![](gone.png) ![x][lost] [none]\n\n[lost]: lost.png',
      'x.md',
      index,
    )
    // `[none]` has no definition, so it isn't a reference, and `[lost]` is listed by the target of
    // its definition.
    expect(references.map(({ rawTarget, resolution }) => `${rawTarget} ${resolution.status}`)).toEqual([
      'p.png resolved',
      'gone.png missing',
      'lost.png missing',
    ])
  })

  // A title in the metadata comes before a heading, a `#` line in a code block doesn't count, and
  // `Plan` is the fallback. The last title is cut from 200 to 120 characters.
  it.each([
    ["---\ntitle: 'My Note'\n---\n# Other", 'My Note'],
    ['```sh\n# install\n```\n\n# Real', 'Real'],
    ['---\nJust a rule\ntitle: no\n---\n', 'Plan'],
    [`# ${'x'.repeat(200)}`, 'x'.repeat(120)],
  ])('reads the title of a note: %s', (text, expected) => {
    expect(vaultNoteTitle(text, 'Plan')).toBe(expected)
  })
})

describe('the import of a vault', () => {
  let sent: ImportNote[]
  beforeEach(() => {
    sent = []
    vi.spyOn(api, 'importNotes').mockImplementation(async (notes) => {
      sent.push(...notes)
      const created = notes.map(({ title }) => ({ id: title, version: 1, sortOrder: -5 }))
      return { success: true, count: notes.length, notebookId: 'n', notes: created }
    })
  })

  it('imports notes with their files, and reports missing ones', async () => {
    const upload = vi.spyOn(api.attachments, 'upload').mockResolvedValue({ url: '/api/attachments/1' } as never)
    // The first update fails and later ones succeed, so that the second attempt after a conflict
    // is run.
    const update = vi
      .spyOn(api, 'updateNote')
      .mockRejectedValueOnce(new Error('conflict'))
      .mockResolvedValue({} as never)
    // The same text as in `Trips/b.md`, so the note counts as unedited and is updated again, with
    // the fetched version 7 instead of 1.
    vi.spyOn(api, 'getNote').mockResolvedValue({ content: '![[p.png]] ![](p.png) ![[gone.png]]', version: 7 } as never)
    const scan = scanVaultFolder([
      file('V/a.md', 'plain [b](Trips/b.md) [nowhere](gone.md) [[b]]'),
      file('V/Trips/b.md', '![[p.png]] ![](p.png) ![[gone.png]]'),
      file('V/p.png', 'x'),
      file('V/unused.png', 'x'),
    ])
    const result = await importObsidianVault(scan, { rootName: 'Mine', contentFormat: 'markdown' })
    expect(result).toMatchObject({ noteCount: 2, attachmentCount: 1, errors: [] })
    expect(result.storedPaths.toSorted()).toEqual(['Trips/b.md', 'a.md'])
    expect(result.omittedFiles).toEqual([expect.stringContaining('unused.png')])
    expect(result.missingReferences).toEqual(['a.md → gone.md', 'Trips/b.md → gone.png'])
    expect(result.warnings).toHaveLength(2)
    // Sorts a copy by title in descending order, so that `b` comes first whatever the order of
    // sending.
    const [b, a] = sent.toSorted((one, other) => other.title.localeCompare(one.title))
    expect([a?.notebookPath, b?.notebookPath]).toEqual([['Mine'], ['Mine', 'Trips']])
    expect(a?.content).toBe(`plain [b](note:${b?.id}) [nowhere](gone.md) [[b]]`)
    // The embed and the Markdown image in `b.md` share one upload, and `unused.png` is left out
    // because no note refers to it.
    expect(upload).toHaveBeenCalledTimes(1)
    const text = '![p.png](/api/attachments/1) ![](/api/attachments/1) ![[gone.png]]'
    expect(update).toHaveBeenLastCalledWith('b', expect.objectContaining({ content: text, version: 7 }))
  })

  it('does not overwrite a note that was edited meanwhile', async () => {
    vi.spyOn(api.attachments, 'upload').mockResolvedValue({ url: '/api/attachments/1' } as never)
    // The spy of the test before may still be in place, and its recorded calls would add to the
    // count of exactly one below.
    const update = vi.spyOn(api, 'updateNote').mockReset().mockRejectedValue(new Error('conflict'))
    // Differs from the imported text, so no second attempt follows, unlike in the test above.
    vi.spyOn(api, 'getNote').mockResolvedValue({ content: 'mine', version: 7 } as never)
    const scan = scanVaultFolder([file('V/b.md', '![[p.png]]'), file('V/p.png', 'x')])
    const result = await importObsidianVault(scan, { rootName: '', contentFormat: 'markdown' })
    // The note counts as stored even though the update with its file's URL failed; the failure is
    // listed in `errors`.
    expect(result).toMatchObject({ noteCount: 1, storedPaths: ['b.md'], errors: ['b.md: conflict'] })
    expect(update).toHaveBeenCalledTimes(1)
  })
})
