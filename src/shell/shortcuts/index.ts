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
export { findShortcutByLabel, withShortcutHint } from './hints'
export {
  type Chord,
  chordFromKeyEvent,
  detectShortcutPlatform,
  detectShortcutSurface,
  formatKeyCombo,
  type ShortcutPlatform,
  type ShortcutSurface,
} from './keyboard'
export {
  exportShortcutOverrides,
  hasShortcutOverride,
  importShortcutOverrides,
  removeShortcutOverride,
  resetShortcutOverrides,
  SHORTCUT_OVERRIDES_CHANGED_EVENT,
  setShortcutOverride,
  validateShortcutChord,
} from './overrides'
export { useShortcutKeys } from './useShortcutKeys'
export {
  getShortcutCategoryLabel,
  getShortcutDefinition,
  type ShortcutCategory,
  type ShortcutCommand,
  shortcutCategories,
  shortcutCommands,
} from './registry'
