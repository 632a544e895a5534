export {
  findShortcutCollisions,
  findShortcutConflicts,
  getDefaultShortcutBindings,
  getShortcutLabel,
  isShortcutAllowedHere,
  matchesShortcut,
} from './bindings'
export { type FormatAction, FormatShortcutInterceptor } from './FormatShortcutInterceptor'
export { fixedKeys, isApplicationKey, matchesFixedKey } from './fixedKeys'
export { groupShortcutCommands } from './groups'
export { withShortcutHint } from './hints'
export {
  type Chord,
  chordFromKeyEvent,
  detectShortcutPlatform,
  detectShortcutSurface,
  formatKeyCombo,
  platformNames,
  type ShortcutSurface,
} from './keyboard'
export {
  exportShortcutOverrides,
  hasShortcutOverride,
  importShortcutOverrides,
  removeShortcutOverride,
  resetShortcutOverrides,
  setShortcutOverride,
  setShortcutOverrides,
  validateShortcutChord,
} from './overrides'
export { getShortcutDefinition, type ShortcutCommand, shortcutCommands } from './registry'
export { useShortcutChanges } from './useShortcutChanges'
export { useShortcutKeys } from './useShortcutKeys'
