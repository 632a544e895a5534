/*
 * Checks that links can show the current title of their target while the stored document keeps the
 * old text. Most fixtures store "Plan 2026" while the title source answers "Plan 2027", so the
 * year in a result tells which of the two texts was used. The first group covers display, saving,
 * undo and merging. The second edits the displayed text and compares the remaining links, before
 * and after an undo.
 */
import type { Editor, JSONContent } from '@tiptap/core'
import { undo } from '@tiptap/pm/history'
import { describe, expect, it, vi } from 'vitest'
import { noteLinkHref, noteLinkRel } from '@/content/noteLink'
import { getEditorPlainText } from '../analysis/liveAnalysis'
import { serializeDocument, toStoredJson } from '../documentText'
import { NoteSync } from '../noteSync'
import type { EditorUpdate } from '../saveContract'
import { doc, openEditor, p, pWithId, select, testNote, type } from '../testEditor'

const garden = noteLinkHref('11111111-2222-3333-4444-555555555555')
const link = (text: string, mode: 'auto' | 'alias' = 'auto', ...marks: string[]): JSONContent => ({
  type: 'text',
  marks: [
    { type: 'link', attrs: { href: garden, target: '_blank', rel: noteLinkRel(mode), class: null, title: null } },
    ...marks.map((name) => ({ type: name })),
  ],
  text,
})
const line = (id: string, ...content: JSONContent[]): JSONContent => ({ ...pWithId('', id), content })
const text = (text: string): JSONContent => ({ type: 'text', text })

/** Opens an editor and waits until the titles are loaded. */
async function openFollowing(content: JSONContent) {
  const title = 'Plan 2027'
  const { editor } = openEditor(content)
  // Taken before the titles are loaded, so it still contains the old link text and can serve as
  // the expected stored form.
  const stored = serializeDocument(editor.state.doc)
  const updates: EditorUpdate[] = []
  const sync: NoteSync = new NoteSync({
    editor,
    note: testNote(stored),
    titleField: { read: () => 'Title', write() {}, isComposing: () => false },
    emit(update) {
      updates.push(update)
      return undefined
    },
    plainText: () => getEditorPlainText(editor),
    linkTitles: { find: () => undefined, read: async (links) => new Map(links.map((href) => [href, title])) },
    onDocumentReplaced() {},
  })
  editor.on('update', () => sync.documentChanged())
  // The titles arrive asynchronously. Without waiting, a test would edit the old text, and the
  // title would replace it later.
  await vi.waitFor(() => expect(editor.getText()).toContain(title))
  return { editor, sync, updates, stored }
}

/** The displayed and the stored text of each link. */
function links(editor: Editor): string[] {
  const found: string[] = []
  // Adds one entry for each text node, so a link that is partly bold is listed twice.
  editor.state.doc.descendants(({ text, marks }) => {
    const rel = marks.find((mark) => mark.type.name === 'link')?.attrs.rel
    if (rel) found.push(`${text} ${rel.split('-').at(-1)}`)
  })
  return found
}

describe('a link with an automatic title', () => {
  it('shows the current title, and keeps its stored text until it is edited', async () => {
    const content = doc(
      line('a', text('See '), link('Plan 2026'), text(' and '), link('our plan', 'alias'), text('.')),
      line('b', link('Plan '), link('2026', 'auto', 'bold'), text(' too')),
      p('end'),
    )
    const { editor, sync, updates, stored } = await openFollowing(content)
    // The link in the second line has a plain and a bold part. The title replaces both as a single
    // text, while the saved content below must still have the two original parts.
    expect(editor.getText()).toBe('See Plan 2027 and our plan.\n\nPlan 2027 too\n\nend')
    await sync.saveNow()
    expect(updates[0]).toMatchObject({
      content: stored,
      contentText: 'See Plan 2026 and our plan.\nPlan 2026 too\nend',
    })

    // Typing next to the link doesn't change it.
    select(editor, 'too')
    type(editor, '!')
    expect(serializeDocument(editor.state.doc)).toBe(stored.replace(' too', ' too!'))
    // Undo must take back only the "!": the displayed titles are not a step of the user's.
    undo(editor.state, editor.view.dispatch)
    expect(serializeDocument(editor.state.doc)).toBe(stored)
  })

  it('shows the cached title until the server has answered, and while offline', () => {
    const { editor } = openEditor(doc(line('a', link('Plan 2026')), pWithId('end')))
    const linkTitles = { find: () => 'Plan 2027', read: async () => new Map() }
    new NoteSync({
      editor,
      note: testNote(doc()),
      titleField: { read: () => 'Title', write() {}, isComposing: () => false },
      emit: () => undefined,
      plainText: () => '',
      linkTitles,
      onDocumentReplaced() {},
    })
    // Nothing is awaited before this check, so the answer of `read` can't have arrived yet: the
    // title must come from `find`.
    expect(editor.getText()).toContain('Plan 2027')
  })

  it('causes no merge conflict between two users', async () => {
    const { editor, sync, stored } = await openFollowing(
      doc(line('a', text('See '), link('Plan 2026'), text(' today')), pWithId('other'), pWithId('end')),
    )
    select(editor, 'today')
    type(editor, '!')
    // The other user's version changes a different paragraph and still has the old link text. If
    // the displayed title counted as a local change, the link would differ from that version as
    // well.
    sync.applyNoteChange(testNote(stored.replace('"text":"other"', '"text":"others"'), { version: 2 }))
    expect(editor.getText()).toBe('See Plan 2027 today!\n\nothers\n\nend')
    const theirs = stored.replace('"text":"other"', '"text":"others"').replace(' today', ' today!')
    expect(JSON.parse(serializeDocument(editor.state.doc))).toEqual(JSON.parse(theirs))
    expect(toStoredJson(editor.state.doc)).toEqual(JSON.parse(theirs))
  })
})

const typeBold = (editor: Editor, text: string) => {
  // With only a caret, this sets the marks for the text typed next and leaves the document
  // unchanged.
  editor.commands.toggleBold()
  type(editor, text)
}

const typeFirst = (editor: Editor) => {
  // Position 1 is directly before the first character of the first paragraph, which is where the
  // link starts.
  editor.commands.setTextSelection(1)
  type(editor, 'A ')
  // `links` omits text without a link, so the final comparison alone wouldn't notice if nothing
  // had been typed.
  expect(editor.getText()).toContain('A Plan')
}

describe('a link whose text is edited', () => {
  // Unless `isWhole` is set, the caret goes behind the selected text: "Plan" and a typed "s" give
  // "Plans 2027". Expected entries consist of the text, a space and the mode, so "Plan  auto" has
  // two spaces because the text itself ends with one.
  const edits: [string, selected: string, isWhole: boolean, edit: (editor: Editor) => void, string[]][] = [
    ['gets a fixed text', 'Plan', false, (editor) => type(editor, 's'), ['Plans 2027 alias']],
    ['does not include text typed right after it', '2027', false, (editor) => type(editor, 's'), ['Plan 2027 auto']],
    [
      'does not include bold text typed right after it',
      '2027',
      false,
      (editor) => typeBold(editor, 's'),
      ['Plan 2027 auto'],
    ],
    ['does not include text typed right before it', '', false, typeFirst, ['Plan 2027 auto']],
    [
      'is split into two links with fixed texts',
      'Plan',
      false,
      (editor) => editor.commands.splitBlock(),
      ['Plan alias', ' 2027 alias'],
    ],
    [
      'gets a fixed text if it is replaced as a whole',
      'Plan 2027',
      true,
      (editor) => type(editor, 'ours'),
      ['ours alias'],
    ],
    [
      'keeps its automatic title if only the formatting changes',
      '2027',
      true,
      (editor) => editor.commands.toggleBold(),
      ['Plan  auto', '2027 auto'],
    ],
  ]
  it.each(edits)('%s', async (_, selected, isWhole, edit, expected) => {
    const { editor } = await openFollowing(doc(line('a', link('Plan 2026'), text(' today')), pWithId('end')))
    select(editor, selected, isWhole)
    edit(editor)
    expect(links(editor)).toEqual(expected)
    // A single undo must revert both the edit and the link change appended to it, because the
    // history groups an appended transaction with the one that caused it. The undo itself must not
    // count as an edit, or the link could lose its automatic title again.
    undo(editor.state, editor.view.dispatch)
    expect(links(editor)).toEqual(['Plan 2027 auto'])
  })
})
