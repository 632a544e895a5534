/*
 * Sends notes through the export into a ZIP blob and back through the import, then compares what
 * arrives with what was sent. Spies on `api` stand in for the server and keep the imported notes
 * in `arrived`, while the mocked `saveBlob` leaves the archive in `saved`. Tests use `sentRound`
 * for the whole trip, or pack a ZIP by hand to imitate older archives. Notes can arrive with other
 * ids, so the tests find them by title and translate ids before comparing contents.
 */
import { strToU8, zipSync } from 'fflate'
import { beforeEach, expect, it, vi } from 'vitest'
import { api } from '@/api'
import type { ImportNote } from '@/api/importBatches'
import type { ContentFormat } from '@/api/records'
import type { ExportedNote } from '@/api/routes/transfer'
import { withDerivedIds } from '@/content/derivedIds'
import type { RichTextDocument, RichTextMark, RichTextNode } from '@/content/formats'
import { getInlineImageSchema } from '@/content/headlessExtensions'
import { listLinkableBlocks, listRichTextBlocks } from '@/content/noteBlocks'
import { isAutoTitleRel, noteLinkRel } from '@/content/noteLink'
import { randomMarkdown, randomRichText, visibleContentOf } from '@/content/testNotes'
import { startI18n } from '@/i18n'
import { importNotes } from '@/import/importFiles'
import { readMarkdownFromZipWithMeta } from '@/import/readers/readFiles'
import { replaceIds } from '@/lib/replaceIds'
import { exportNotebook } from './folder'

startI18n()

/**
 * Vitest moves `vi.mock` calls above the other code. `vi.hoisted` creates this object early enough
 * for the factory to refer to it. Each export replaces `blob`, so a test reads the archive of its
 * last export.
 */
const saved = vi.hoisted(() => ({ blob: new Blob() }))
vi.mock('@/files/download', () => ({
  saveBlob: async (blob: Blob) => {
    saved.blob = blob
    return true
  },
}))
vi.mock('@/offline', async (load) => ({ ...(await load<object>()), sendWaitingNotes: async () => new Map() }))

/** The stored notes after the import, by title. */
const arrived = new Map<string, ImportNote>()
/**
 * Each id has the 36 characters that the link patterns and `slice(5, 41)` below expect. `away` has
 * no note in the archives of the link tests that expect its links to stay unchanged.
 */
const jam = '0a1b2c3d-1111-4222-8333-444455556666'
const plums = '1a1b2c3d-1111-4222-8333-444455556666'
const away = '2a1b2c3d-1111-4222-8333-444455556666'

beforeEach(() => {
  arrived.clear()
  // Searches the values, since the keys are titles. The cast hides that an unknown id gives
  // `undefined`, which `resolveNoteLink` below turns into an error.
  const byId = (id: string) => [...arrived.values()].find((note) => note.id === id) as ImportNote
  vi.spyOn(api, 'getNotebooks').mockResolvedValue([])
  vi.spyOn(api, 'importNotes').mockImplementation(async (notes) => {
    // Notes with the same title overwrite each other, so the notes of one archive need different
    // titles.
    for (const note of notes) arrived.set(note.title, note)
    const created = notes.map(({ id = '' }, index) => ({ id, version: 1, sortOrder: index }))
    return { success: true, count: notes.length, notebookId: 'n', notes: created }
  })
  vi.spyOn(api, 'getNote').mockImplementation(async (id) => ({ ...byId(id), version: 1 }) as never)
  // Changes the stored object itself, so that links rewritten after the notes were created show up
  // in `arrived`.
  vi.spyOn(api, 'updateNote').mockImplementation(async (id, { content = '' }) => {
    byId(id).content = content
    return {} as never
  })
  vi.spyOn(api, 'resolveNoteLink').mockImplementation(async (href) => {
    // `note:` has 5 characters and the id 36, so this range is the id without a following
    // `#blk:…`.
    const { id = '', title = '' } = byId(href.slice(5, 41)) ?? {}
    if (!id) throw new Error('gone')
    return { note: { id, title }, block: null }
  })
  vi.spyOn(api, 'getNoteBlocks').mockImplementation(async (id) => {
    const { content, contentFormat } = byId(id)
    // Markdown blocks are listed from the text itself. Rich text is stored as JSON, and its blocks
    // need ids derived from the note's id first.
    const isMarkdown = contentFormat === 'markdown'
    return {
      blocks: isMarkdown
        ? listLinkableBlocks(content, id, 100)
        : listRichTextBlocks(withDerivedIds(id, JSON.parse(content))),
    }
  })
})

const note = (id: string, title: string, content: string, contentFormat: ContentFormat, notebookName: string) =>
  ({ id, title, content, contentText: '', contentFormat, notebookName, createdAt: '', updatedAt: '' }) as ExportedNote

/** Exports notes as an archive, and imports it again. */
async function sentRound(notes: ExportedNote[], targetContentFormat: 'markdown' | 'tiptap-json') {
  vi.spyOn(api, 'getExportNotes').mockResolvedValue({ notes, lockedCount: 0 })
  const notebook = { notebookId: 'n', notebookName: 'All', descendantNotebookIds: new Set<string>() }
  const messages: string[] = []
  // The next step depends on the mocked `saveBlob` having stored the archive by the time this
  // resolves.
  await exportNotebook(notebook, ({ message }) => messages.push(message))
  const { files } = await readMarkdownFromZipWithMeta(new File([saved.blob], 'All.zip'))
  const result = await importNotes(files, undefined, undefined, { targetContentFormat })
  return { ...result, said: messages.at(-1) ?? '' }
}

it('restores all kinds of links', async () => {
  // Covers each `LinkForm`: the first paragraph gives `t`, `w`, `w`, `p`, and the table row `b`,
  // `t`. The label `Plums` equals the note's title but must stay a label. The embed, the link to
  // `away`, and the links in code and in the footnote test the exceptions.
  const links = [
    `See [[note:${plums}]], [[note:${plums}|the *ripe* a|b]] and [[note:${plums}|Plums]], [plain](note:${plums}).`,
    `| a | b |\n| --- | --- |\n| [[note:${plums}\\|x\\|y]] | [[note:${plums}]] |`,
    `[**bold**](note:${plums}) [[note:${plums}#blk:blk_123456|there]] ![[note:${plums}#blk:blk_123456]]`,
    `[[note:${away}|far]] \`[[note:${plums}]]\` one[^1]\n\n[^1]: see [[note:${plums}|this]]`,
  ].join('\n\n')
  const result = await sentRound(
    [note(jam, 'Jam', links, 'markdown', 'Kitchen'), note(plums, 'Plums', 'Ripe ^blk_123456', 'markdown', 'Garden')],
    'markdown',
  )
  expect(result).toMatchObject({ count: 2, problems: [] })
  // `replaceAll` also changes the id inside the code span. Both sides are therefore set back to
  // the old id there, so the test accepts either id in code.
  const code = `\`[[note:${plums}]]\``
  const id = arrived.get('Plums')?.id ?? ''
  const expected = links.replaceAll(plums, id)
  expect(arrived.get('Jam')?.content?.replace(`\`[[note:${id}]]\``, code)).toBe(
    expected.replace(`\`[[note:${id}]]\``, code),
  )
})

const line = (...content: RichTextNode[]): RichTextNode => ({ type: 'paragraph', content })
/**
 * `rel` records whether the link shows its note's current title (`auto`) or keeps its own text
 * (`alias`).
 */
const link = (href: string, text: string, mode: 'auto' | 'alias'): RichTextNode => ({
  type: 'text',
  text,
  marks: [{ type: 'link', attrs: { href, rel: noteLinkRel(mode) } }],
})

it('restores links of rich text to blocks, also in footnotes, and resolves headings of other programs', async () => {
  // Asterisks, a comma and Chinese characters make the heading's anchor differ between the slug
  // and the literal style, which `other` uses below.
  const chapter = { type: 'heading', attrs: { level: 2 }, content: [{ type: 'text', text: 'Slow *fire*, 慢火' }] }
  const target: RichTextDocument = { type: 'doc', content: [line({ type: 'text', text: 'a' }), chapter] }
  // Skips the paragraph. The heading's id is computed under the old note id, and must still be
  // valid after the import.
  const [, heading] = listRichTextBlocks(withDerivedIds(plums, target))
  const source = {
    type: 'doc',
    content: [
      line(link(`note:${plums}`, '关联笔记', 'auto'), link(`note:${plums}#blk:${heading?.blockId}`, 'there', 'alias')),
      {
        type: 'footnoteDefinition',
        attrs: { identifier: '1', content: `see [[note:${plums}|this]], [[note:${plums}]]` },
      },
    ],
  }
  // The first anchor is a slug, the second the literal heading, in angle brackets because of its
  // spaces. No heading matches `gone`, so that link should fall back to the note itself.
  const other =
    '[x](../Garden/Plums.md#slow-fire-慢火) [y](<../Garden/Plums.md#Slow *fire*, 慢火>) [z](../Garden/Plums.md#gone)'
  await sentRound(
    [
      note(jam, 'Jam', JSON.stringify(source), 'tiptap-json', 'Kitchen'),
      note(plums, 'Plums', JSON.stringify(target), 'tiptap-json', 'Garden'),
      note(away, 'Other', other, 'markdown', 'Kitchen'),
    ],
    'tiptap-json',
  )
  const id = arrived.get('Plums')?.id ?? ''
  const [, found] = listRichTextBlocks(withDerivedIds(id, JSON.parse(arrived.get('Plums')?.content ?? '')))
  // Reads the addresses from the JSON in document order. Links in the footnote are plain text in
  // an attribute, so they aren't among them and are checked separately.
  const hrefs = (title: string) =>
    Array.from(arrived.get(title)?.content?.matchAll(/"href":"([^"]+)/g) ?? [], ([, href]) => href)
  expect(found).toMatchObject({ blockType: 'heading', blockId: heading?.blockId })
  expect(hrefs('Jam')).toEqual([`note:${id}`, `note:${id}#blk:${heading?.blockId}`])
  // The automatic link was sent with another text, and must arrive with the title `Plums`.
  expect(arrived.get('Jam')?.content).toMatch(/sorna-title-auto.*"text":"Plums".*sorna-title-alias.*"text":"there"/)
  expect(arrived.get('Jam')?.content).toContain(`see [[note:${id}|this]], [[note:${id}]]`)
  expect(hrefs('Other')).toEqual([
    `note:${id}#blk:${heading?.blockId}`,
    `note:${id}#blk:${heading?.blockId}`,
    `note:${id}`,
  ])
})

/** Normalized by the schema, with the current titles of links. */
function asShown(document: RichTextDocument): RichTextDocument {
  const titles = new Map([
    [jam, 'Jam'],
    [plums, 'Plums'],
  ])
  // The replacer sees each node before its children, and swaps the text of links with automatic
  // titles. An id missing from `titles` would give `undefined`, and `JSON.stringify` would drop
  // the text.
  const text = JSON.stringify(getInlineImageSchema().nodeFromJSON(document).toJSON(), (_, value) => {
    const target = value?.marks?.find((mark: RichTextMark) => isAutoTitleRel(mark.attrs?.rel))?.attrs?.href
    return target ? { ...value, text: titles.get(target.slice(5, 41)) } : value
  })
  return JSON.parse(text)
}

it('restores all node kinds and marks of rich text', async () => {
  // Failures name their seed. Setting `SEED` to it and `SEEDS` to 1 repeats just that case.
  const first = Number(process.env.SEED ?? Math.floor(Math.random() * 1e6))
  const file = '/api/attachments/0a1b2c3d-1111-4222-8333-444455557777'
  // Builds a new response per call, since a body can be read only once. The body isn't empty,
  // because `download` rejects empty files.
  vi.stubGlobal('fetch', async () => new Response('x', { headers: { 'content-disposition': 'filename=a.pdf' } }))
  // The upload answers with the original address, so attachment links can be compared without
  // translation.
  vi.spyOn(api.attachments, 'upload').mockResolvedValue({ url: file } as never)
  for (let seed = first; seed < first + Number(process.env.SEEDS ?? 20); seed += 1) {
    arrived.clear()
    // Normalized before sending, so that any difference found later comes from the trip and not
    // from schema defaults or outdated link titles.
    const [rich, markdown] = [asShown(randomRichText(seed)), randomMarkdown(seed)]
    const sent = [
      note(jam, 'Jam', JSON.stringify(rich), 'tiptap-json', 'Kitchen'),
      note(plums, 'Plums', markdown, 'markdown', 'Garden'),
    ]
    // The first trip checks the rich text note and the second the Markdown note, each imported in
    // its own format. Ids are mapped anew after each trip.
    await sentRound(sent, 'tiptap-json')
    const ids = new Map([
      [arrived.get('Jam')?.id ?? '', jam],
      [arrived.get('Plums')?.id ?? '', plums],
    ])
    const came = (title: string) => replaceIds(arrived.get(title)?.content ?? '', ids)
    expect(visibleContentOf(JSON.parse(came('Jam'))), `seed ${seed}`).toEqual(visibleContentOf(rich))
    await sentRound(sent, 'markdown')
    const again = new Map([
      [arrived.get('Jam')?.id ?? '', jam],
      [arrived.get('Plums')?.id ?? '', plums],
    ])
    // Markdown allows an address with or without angle brackets, so both spellings count as equal.
    const withoutBrackets = (text: string) => text.replaceAll(`<${file}>`, file)
    expect(withoutBrackets(replaceIds(arrived.get('Plums')?.content ?? '', again)), `seed ${seed}`).toBe(
      withoutBrackets(markdown.trim()),
    )
  }
})

it('restores titles with backslashes and quotation marks', async () => {
  // As file names, these would lose characters: `sanitizeFileName` turns the first into `C__new
  // _folder_`. A wrongly unescaped `\n` would become a line break, and the last backslash stands
  // right before the closing quotation mark in the front matter.
  const titles = ['C:\\new "folder"', 'C:\\Users\\']
  await sentRound(
    titles.map((title, index) => note(`${index}${jam.slice(1)}`, title, 'Ripe', 'markdown', 'Kitchen')),
    'markdown',
  )
  expect([...arrived.keys()]).toEqual(titles)
})

it('reads older archives, whose links contain note ids', async () => {
  const place = (id: string, title: string) => ({ id, file: `All/${title}.md`, folders: ['All'] })
  const packed = zipSync({
    'metadata.json': strToU8(JSON.stringify({ app: 'sorna-note', places: [place(jam, 'Jam'), place(plums, 'Plums')] })),
    'All/Jam.md': strToU8(`See [[note:${plums}|them]], ![[note:${plums}#blk:blk_123456]] and [[note:${away}]]`),
    'All/Plums.md': strToU8('Ripe'),
  })
  const { files } = await readMarkdownFromZipWithMeta(new File([packed as BlobPart], 'All.zip'))
  await importNotes(files, undefined, undefined, { targetContentFormat: 'markdown' })
  const id = arrived.get('Plums')?.id
  // Links and embeds of the archived note get its new id, while `away` keeps its own.
  expect(arrived.get('Jam')?.content).toBe(
    `See [[note:${id}|them]], ![[note:${id}#blk:blk_123456]] and [[note:${away}]]`,
  )
})

it('restores notes and folders whose names look like system files', async () => {
  // `toPortableName` puts an underscore before the first four, such as `_.config` and `___MACOSX`.
  // `Kitchen` stays as it is, for comparison.
  const homes = ['.config', 'node_modules', '.git', '__MACOSX', 'Kitchen']
  const sent = homes.map((home, index) => note(`${index}${jam.slice(1)}`, `.NET ${index}`, 'Ripe', 'markdown', home))
  expect(await sentRound(sent, 'markdown')).toMatchObject({ count: homes.length, problems: [] })
  const { files } = await readMarkdownFromZipWithMeta(new File([saved.blob], 'All.zip'))
  expect(files.map(({ title }) => title)).toEqual(sent.map(({ title }) => title))
  expect(files.map(({ name }) => name).filter((name) => /(?:^|\/)(?:\.|node_modules|__MACOSX\/)/.test(name))).toEqual(
    [],
  )

  // Older archives contain the original names.
  const file = 'assets/.look.png'
  const packed = zipSync({
    'metadata.json': strToU8(
      JSON.stringify({ app: 'sorna-note', places: homes.map((home) => ({ file: `${home}/.x.md`, folders: [home] })) }),
    ),
    ...Object.fromEntries(homes.map((home) => [`${home}/.x.md`, strToU8(`![](./${file})`)])),
    ...Object.fromEntries(homes.map((home) => [`${home}/${file}`, strToU8('x')])),
  })
  const old = (await readMarkdownFromZipWithMeta(new File([packed as BlobPart], 'All.zip'))).files
  expect(old.map(({ notebookName }) => notebookName)).toEqual(homes)
  // The first note's files include the hidden images of all five folders, so none may be filtered
  // out by name.
  expect([...(old[0]?.files?.byPath.keys() ?? [])]).toEqual(homes.map((home) => `${home}/${file}`))
})
