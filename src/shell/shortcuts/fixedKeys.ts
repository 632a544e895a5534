import { matchesShortcut } from './bindings'
import { type Chord, matchesKeyCombo } from './keyboard'
import { shortcutCommands } from './registry'

/** Shortcuts that can't be changed. They also work while typing, with Ctrl and Cmd. */
export const fixedKeys = {
  /** Moves the focus to the tree. */
  tree: ['Mod', 'Shift', 'K'],
  /** Creates a task in the inbox. */
  taskCapture: ['Mod', 'Shift', 'A'],
} satisfies Record<string, Chord>

export function matchesFixedKey(name: keyof typeof fixedKeys, event: KeyboardEvent): boolean {
  return (['macos', 'windows'] as const).some((platform) => matchesKeyCombo(fixedKeys[name], event, platform))
}

/** Whether the application handles this shortcut everywhere, so that editors must ignore it. */
export function isApplicationKey(event: KeyboardEvent): boolean {
  if (!event.ctrlKey && !event.metaKey && !event.altKey) return false
  return (
    matchesFixedKey('tree', event) ||
    matchesFixedKey('taskCapture', event) ||
    shortcutCommands.some(({ id, scope }) => scope === 'input-safe' && matchesShortcut(id, event))
  )
}
