/*
 * Checks shortcuts from the key press to its effect: matching, recording, scopes, the user's own
 * chords, import, conflicts and the interception of format keys. Platform and surface are mostly
 * passed as arguments, so one run covers several systems. The tests for custom chords go through
 * the stored overrides, and within a test the later expectations build on the earlier changes. The
 * last test renders the interceptor and observes from outside which key presses get through to an
 * editor.
 */
import { cleanup, render } from '@testing-library/react'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { changeLanguage } from '@/i18n'
import {
  chordFromKeyEvent,
  FormatShortcutInterceptor,
  findShortcutCollisions,
  findShortcutConflicts,
  getShortcutLabel,
  importShortcutOverrides,
  isShortcutAllowedHere,
  matchesShortcut,
  setShortcutOverride,
  shortcutCommands,
  validateShortcutChord,
  withShortcutHint,
} from './index'
import { matchesKeyCombo, type ShortcutPlatform } from './keyboard'

// The expected error messages and tooltips below are Chinese, so the language has to be fixed.
beforeEach(() => changeLanguage('zh-CN'))

// `cleanup` unmounts rendered components, which also runs the cleanup of their effects. Elements
// that a test added itself are removed by emptying the body.
afterEach(() => {
  cleanup()
  document.body.innerHTML = ''
})

/**
 * `held` is searched for the names of modifiers, so 'ctrl shift' sets two. `more` comes last and
 * can add a `code` or `isComposing`. The event must bubble and be cancelable to act like a real
 * key press.
 */
function key(name: string, held = '', more: KeyboardEventInit = {}): KeyboardEvent {
  return new KeyboardEvent('keydown', {
    key: name,
    ctrlKey: held.includes('ctrl'),
    metaKey: held.includes('meta'),
    altKey: held.includes('alt'),
    shiftKey: held.includes('shift'),
    bubbles: true,
    cancelable: true,
    ...more,
  })
}

describe('matching', () => {
  it.each<[string, ShortcutPlatform, 'web' | 'desktop', KeyboardEvent, boolean]>([
    ['bold', 'macos', 'web', key('b', 'meta'), true],
    ['bold', 'macos', 'web', key('b', 'ctrl'), false],
    ['bold', 'windows', 'web', key('B', 'ctrl shift'), false],
    ['new-note', 'windows', 'web', key('n', 'alt'), true],
    ['new-note', 'windows', 'desktop', key('n', 'ctrl'), true],
    ['new-note', 'macos', 'web', key('Dead', 'alt', { code: 'KeyN' }), true],
    ['heading-2', 'macos', 'web', key('™', 'meta alt', { code: 'Digit2' }), true],
    ['heading-2', 'windows', 'web', key('²', 'ctrl alt', { code: 'Digit2' }), false],
    ['italic', 'linux', 'web', key('ш', 'ctrl', { code: 'KeyI' }), true],
    ['italic', 'windows', 'web', key('ι', 'ctrl', { code: 'KeyI' }), true],
    ['italic', 'windows', 'web', key('c', 'ctrl', { code: 'KeyI' }), false],
    ['shortcut-help', 'macos', 'web', key('?', 'meta shift'), true],
    ['open-settings', 'linux', 'web', key(',', 'ctrl'), false],
  ])('%s on %s, %s', (id, platform, surface, event, expected) => {
    expect(matchesShortcut(id, event, platform, surface)).toBe(expected)
  })

  it('recorded chords match the same key press', () => {
    // Alt turns S into 'ß' on macOS. The chord still has to name S, and Mod comes first whatever
    // the order in which the keys are held.
    const press = key('ß', 'alt meta', { code: 'KeyS' })
    const chord = chordFromKeyEvent(press, 'macos')
    expect(chord).toEqual(['Mod', 'Alt', 'S'])
    expect(matchesKeyCombo(chord ?? [], press, 'macos')).toBe(true)
    // Shift+/ types '?', but it is recorded as '/', the form that the registry uses for
    // 'shortcut-help'.
    expect(chordFromKeyEvent(key('?', 'meta shift'), 'macos')).toEqual(['Mod', 'Shift', '/'])
    expect(chordFromKeyEvent(key('И', 'ctrl shift', { code: 'KeyB' }), 'linux')).toEqual(['Mod', 'Shift', 'B'])
    // A modifier alone is not a chord yet, so a recorder can go on waiting.
    expect(chordFromKeyEvent(key('Control', 'ctrl'), 'windows')).toBeUndefined()
  })

  it('checks the focused element for the scope of a command', () => {
    document.body.innerHTML =
      '<input><div class="ProseMirror" contenteditable="true"><p>text</p></div><div id="list" tabindex="0"></div>'
    // The paragraph is not editable by its own attribute but lies inside the editor, so ancestors
    // have to be considered. The list can have the focus without being a place to type.
    const [field, text, list] = ['input', 'p', '#list'].map((selector) => document.querySelector(selector))
    // The results are in the order input, editor text, list, window. The window is the target when
    // no element is involved.
    const allowed = (id: string) =>
      [field, text, list, window].map((target) => isShortcutAllowedHere(id, target ?? null))
    expect(allowed('command-palette')).toEqual([false, false, true, true])
    expect(allowed('link')).toEqual([false, true, false, false])
    expect(allowed('shortcut-help')).toEqual([true, true, true, true])
  })
})

describe('custom shortcuts', () => {
  it('replace the defaults of customizable commands', () => {
    setShortcutOverride('bold', 'windows', [['Mod', 'Alt', 'B']])
    // 'undo' is not customizable, so this override has no effect and the label stays Ctrl+Z.
    setShortcutOverride('undo', 'windows', [['Mod', 'Alt', 'U']])
    // An empty list removes the shortcut. That differs from having no override, which would bring
    // back Ctrl+I.
    setShortcutOverride('italic', 'windows', [])
    expect(['bold', 'undo', 'italic'].map((id) => getShortcutLabel(id, 'windows', 'web'))).toEqual([
      'Ctrl+Alt+B',
      'Ctrl+Z',
      '',
    ])
    // The outdated hint in the title is replaced, not followed by a second one. 'italic' has no
    // keys now, so its title gets no hint.
    expect(withShortcutHint('加粗 (Ctrl+B)', 'windows', 'web')).toBe('加粗 (Ctrl+Alt+B)')
    expect(withShortcutHint('斜体', 'windows', 'web')).toBe('斜体')
    expect(getShortcutLabel('bold', 'macos', 'web')).toBe('⌘B')
    // Data with another version number is ignored as a whole. Otherwise the empty list would leave
    // 'bold' without keys instead of giving the default.
    localStorage.setItem('sorna-shortcut-overrides:v1', '{"version":2,"platforms":{"windows":{"bold":[]}}}')
    expect(getShortcutLabel('bold', 'windows', 'web')).toBe('Ctrl+B')
  })

  it('are imported completely or not at all', () => {
    // The import takes its rules from the caller: the known ids, those that may be changed, and a
    // check for a single chord.
    const rules = {
      ids: new Set(shortcutCommands.map(({ id }) => id)),
      customizableIds: new Set(shortcutCommands.filter(({ customizable }) => customizable).map(({ id }) => id)),
      validate: validateShortcutChord,
    }
    const file = (macos: unknown) => JSON.stringify({ version: 1, platforms: { macos } })
    // Serves as a marker for both outcomes: a refused import must leave it alone, and a successful
    // one must replace it.
    setShortcutOverride('bold', 'linux', [])
    const refusals: [unknown, string][] = [
      [{ undo: [['Mod', 'U']] }, '命令不可自定义：undo'],
      [
        {
          bold: [
            ['Mod', 'U'],
            ['Mod', 'J'],
          ],
        },
        'bold 目前只支持一个组合键',
      ],
      [{ italic: [], bold: [['Mod', 'Shift', 'C']] }, 'bold：复制、粘贴、剪切、全选和撤销等平台基础快捷键不可覆盖'],
    ]
    for (const [commands, message] of refusals) {
      expect(() => importShortcutOverrides(file(commands), rules)).toThrow(message)
    }
    expect(getShortcutLabel('bold', 'linux', 'web')).toBe('')
    // The result 1 is the one command in the file. The file says nothing about Linux, so the
    // marker set there is gone and 'bold' has its default again.
    expect(importShortcutOverrides(file({ bold: [['Mod', 'Shift', 'B']] }), rules)).toBe(1)
    expect(getShortcutLabel('bold', 'macos', 'web')).toBe('⌘⇧B')
    expect(getShortcutLabel('bold', 'linux', 'web')).toBe('Ctrl+B')
  })

  it('are checked for conflicts with other commands', () => {
    // The defaults do share Mod+K and Mod+F, but between commands whose scopes don't overlap,
    // which is no collision.
    expect(findShortcutCollisions()).toEqual([])
    // 'link' also has Mod+K but is not reported, since it works in editors and 'new-note' doesn't.
    expect(findShortcutConflicts('new-note', ['Mod', 'K'], 'macos')).toEqual([
      { surface: 'web', commandId: 'command-palette', customizable: true },
      { surface: 'desktop', commandId: 'command-palette', customizable: true },
    ])
    // Saving does not refuse a taken chord; the collision shows up afterwards. The override also
    // replaces the separate web default Alt+N, so both surfaces are affected.
    setShortcutOverride('new-note', 'macos', [['Mod', 'K']])
    expect(findShortcutCollisions().map(({ surface, chord, commandIds }) => [surface, chord, ...commandIds])).toEqual([
      ['web', '⌘K', 'command-palette', 'new-note'],
      ['desktop', '⌘K', 'command-palette', 'new-note'],
    ])
  })
})

describe('format shortcuts in an editor', () => {
  it('become a format event; replaced defaults never reach the editor', () => {
    const editor = document.createElement('div')
    editor.className = 'cm-editor'
    document.body.append(editor)
    // Counts the key presses that get through to the editor, while `formatted` counts the format
    // events.
    const reached = vi.fn()
    const formatted = vi.fn()
    editor.addEventListener('keydown', reached)
    const listen = (event: Event) => formatted((event as CustomEvent).detail)
    window.addEventListener('sorna:format', listen)
    render(<FormatShortcutInterceptor />)

    editor.dispatchEvent(key('b', 'ctrl'))
    expect(formatted).toHaveBeenLastCalledWith({ mark: 'bold' })
    setShortcutOverride('bold', 'linux', [['Mod', 'Alt', 'B']])
    // Ctrl+B is no longer the shortcut, but the editor could still have its own binding for it.
    // The press is therefore swallowed without a format event.
    editor.dispatchEvent(key('b', 'ctrl'))
    expect(formatted).toHaveBeenCalledTimes(1)
    expect(reached).not.toHaveBeenCalled()
    // Of these three presses, the new chord formats. The one during text composition and Ctrl+Z,
    // which is no format command, go on to the editor. That makes two calls for both counters.
    editor.dispatchEvent(key('b', 'ctrl alt'))
    editor.dispatchEvent(key('i', 'ctrl', { isComposing: true }))
    editor.dispatchEvent(key('z', 'ctrl'))
    expect(formatted).toHaveBeenCalledTimes(2)
    expect(reached).toHaveBeenCalledTimes(2)
    // The window outlives the test, and `cleanup` doesn't know this listener.
    window.removeEventListener('sorna:format', listen)
  })
})
