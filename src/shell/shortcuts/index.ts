export {
  findShortcutCollisions,
  findShortcutConflicts,
  getDefaultShortcutBindings,
  getShortcutBindings,
  getShortcutLabel,
  isShortcutAllowedHere,
  matchesShortcut,
} from './bindings'
export { type FormatAction, FormatShortcutInterceptor } from './FormatShortcutInterceptor'
export { groupShortcutCommands } from './groups'
export { findShortcutByLabel, withShortcutHint } from './hints'
export {
  type Chord,
  chordFromKeyEvent,
  detectShortcutPlatform,
  detectShortcutSurface,
  formatKeyCombo,
  platformNames,
  type ShortcutPlatform,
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
  shortcutOverridesChangedEvent,
  validateShortcutChord,
} from './overrides'
export {
  getShortcutCategoryLabel,
  getShortcutDefinition,
  type ShortcutCategory,
  type ShortcutCommand,
  shortcutCategories,
  shortcutCommands,
} from './registry'
export { useShortcutChanges } from './useShortcutChanges'
export { useShortcutKeys } from './useShortcutKeys'
