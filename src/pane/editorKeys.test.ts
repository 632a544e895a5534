/*
 * Sends keydown events to a rich-text and a Markdown editor and compares the text afterwards. Both
 * are set up to read "one", a line break and "two", so the same expectations fit either. The
 * chords come from the application's own shortcut tables, in their Linux form, so a new shortcut
 * is covered without a change here.
 */
import { describe, expect, it, onTestFinished } from 'vitest'
import { doc, openEditor, p } from '@/editor/testEditor'
import { createLocalTextSource, createMarkdownView } from '@/markdown/source/createView'
import { type Chord, fixedKeys, type ShortcutCommand, setShortcutOverride, shortcutCommands } from '@/shell/shortcuts'

/** Presses a key in an editor right after "two" was typed, and returns the text. */
interface Writing {
  page: HTMLElement
  read(): string
}

const editors: Record<'rich-text' | 'markdown', () => Writing> = {
  'rich-text'() {
    const { editor } = openEditor(doc(p('one'), p('')))
    editor.chain().setTextSelection(editor.state.doc.content.size).insertContent('two').run()
    // One line break between paragraphs makes the text equal to that of the Markdown editor.
    return { page: editor.view.dom, read: () => editor.getText({ blockSeparator: '\n' }) }
  },
  markdown() {
    const view = createMarkdownView({
      parent: document.body,
      source: createLocalTextSource('one\n'),
      editable: true,
      isDark: false,
      placeholder: '',
      extensions: [],
    })
    onTestFinished(() => view.destroy())
    // Position 4 is the end of "one" and its line break, so "two" lands on the second line.
    view.dispatch({ selection: { anchor: 4 } })
    view.dispatch({ ...view.state.replaceSelection('two'), userEvent: 'input' })
    return { page: view.contentDOM, read: () => view.state.doc.toString() }
  },
}

/** "/" as on keyboards where it is Shift+7. */
const keyCodes: Record<string, number> = { '/': 55, Enter: 13 }

/**
 * The last entry of a chord is the key, the others are modifiers, and `Mod` is sent as Ctrl. A key
 * without an entry in `keyCodes` uses its character code, so "Z" gives 90.
 */
function press(page: HTMLElement, chord: Chord): void {
  const key = chord.at(-1) ?? ''
  page.dispatchEvent(
    new KeyboardEvent('keydown', {
      key,
      keyCode: keyCodes[key] ?? key.charCodeAt(0),
      ctrlKey: chord.includes('Mod'),
      altKey: chord.includes('Alt'),
      shiftKey: chord.includes('Shift'),
      bubbles: true,
      cancelable: true,
    }),
  )
}

describe.each(['rich-text', 'markdown'] as const)('in a %s editor', (kind) => {
  it('application shortcuts, including customized ones, do not change the text', () => {
    // Joined into strings, because `includes` would compare arrays by identity.
    const keysOf = ({ defaultKeys, surfaceKeys }: ShortcutCommand) =>
      [defaultKeys, surfaceKeys?.web].flatMap((keys) => keys?.linux ?? []).map((chord) => chord.join('+'))
    // In an editor, Ctrl+K inserts a link and Ctrl+F searches the text.
    const inTexts = shortcutCommands.filter(({ scope }) => scope === 'editor').flatMap(keysOf)
    const elsewhere = shortcutCommands.filter(({ scope }) => scope !== 'editor').flatMap(keysOf)
    const own = elsewhere.filter((keys) => !inTexts.includes(keys)).map((keys) => keys.split('+'))
    // Stays last in the loop, so that the other chords are pressed before the override is set.
    const chosen = ['Mod', 'Shift', 'Enter']
    for (const chord of [...Object.values(fixedKeys), ...own, chosen]) {
      if (chord === chosen) setShortcutOverride('shortcut-help', 'linux', [chosen])
      // A new editor for each chord, so that one that changes the text can't affect the next.
      const { page, read } = editors[kind]()
      press(page, chord)
      expect(read(), chord.join('+')).toBe('one\ntwo')
    }
  })

  it('the documented shortcuts for undo and redo work', () => {
    const { page, read } = editors[kind]()
    const keysOf = (id: string) => shortcutCommands.find((command) => command.id === id)?.defaultKeys.linux?.[0] ?? []
    press(page, keysOf('undo'))
    // One undo must remove the whole word but keep the empty second line.
    expect(read()).toBe('one\n')
    press(page, keysOf('redo'))
    expect(read()).toBe('one\ntwo')
  })
})
