import { matchesShortcut } from './bindings'
import { type Chord, matchesKeyCombo } from './keyboard'
import { shortcutCommands } from './registry'

/** Keys that nobody can change. They work while somebody writes, with Ctrl as with Cmd. */
export const fixedKeys = {
  /** Into the tree of folders and notes. */
  tree: ['Mod', 'Shift', 'K'],
  /** A new task for the inbox. */
  taskCapture: ['Mod', 'Shift', 'A'],
} satisfies Record<string, Chord>

export function matchesFixedKey(name: keyof typeof fixedKeys, event: KeyboardEvent): boolean {
  return (['macos', 'windows'] as const).some((platform) => matchesKeyCombo(fixedKeys[name], event, platform))
}

/** Whether the key is the application's wherever it is pressed: no editor may act on it as well. */
export function isApplicationKey(event: KeyboardEvent): boolean {
  if (!event.ctrlKey && !event.metaKey && !event.altKey) return false
  return (
    matchesFixedKey('tree', event) ||
    matchesFixedKey('taskCapture', event) ||
    shortcutCommands.some(({ id, scope }) => scope === 'input-safe' && matchesShortcut(id, event))
  )
}
