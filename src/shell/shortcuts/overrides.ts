/*
 * Keeps the user's shortcut changes in local storage as one JSON value, arranged by platform and
 * command id. Each change loads the whole value, alters it, writes it back and announces an event,
 * while changes that find nothing to remove skip the write. Loading and importing treat errors
 * differently: loading drops invalid entries silently, so the rest remains usable, but importing
 * throws at the first one. A missing entry means the default shortcut, whereas an empty list means
 * none.
 */
import { type TextIn, t } from '@/i18n'
import { announce } from '@/lib/events'
import { isRecord } from '@/lib/isRecord'
import { readLocalStorage } from '@/lib/localStorage'
import { type Chord, getMainKey, normalizeShortcutChord, type ShortcutPlatform, shortcutPlatforms } from './keyboard'

const storageKey = 'sorna-shortcut-overrides:v1'

export function getShortcutOverride(id: string, platform: ShortcutPlatform): readonly Chord[] | undefined {
  const commands = loadShortcutOverrides().platforms[platform]
  // `Object.hasOwn` prevents an id such as "toString" from finding an inherited member of the
  // object.
  return commands && Object.hasOwn(commands, id) ? commands[id] : undefined
}

/** The user's shortcuts, stored in this browser. An empty list disables the shortcut. */
interface ShortcutOverrides {
  version: 1
  platforms: Partial<Record<ShortcutPlatform, Record<string, readonly Chord[]>>>
}

/** Read from storage each time, so that changes apply at once in all windows. */
function loadShortcutOverrides(): ShortcutOverrides {
  try {
    // Without a stored value, 'null' is parsed, which leads to empty overrides.
    return normalizeShortcutOverrides(JSON.parse(readLocalStorage(storageKey) ?? 'null'))
  } catch {
    // Invalid data: use the defaults.
    return emptyShortcutOverrides()
  }
}

const emptyShortcutOverrides = (): ShortcutOverrides => ({ version: 1, platforms: {} })

/**
 * Builds a new object from the parts that are valid. Another version or a wrong outer shape gives
 * empty overrides; a wrong platform or command is left out by itself.
 */
function normalizeShortcutOverrides(value: unknown): ShortcutOverrides {
  const result = emptyShortcutOverrides()
  if (!isRecord(value) || value.version !== 1 || !isRecord(value.platforms)) return result
  for (const platform of shortcutPlatforms) {
    const commands = value.platforms[platform]
    if (!isRecord(commands)) continue
    const validOverrides: [string, Chord[]][] = []
    for (const [id, chords] of Object.entries(commands)) {
      if (!Array.isArray(chords)) continue
      const validChords = chords.map(normalizeShortcutChord).filter((chord) => chord !== undefined)
      // A command is kept only if all its chords are valid: with one bad chord of two, 1 differs
      // from 2 and the default applies. An empty list passes as 0 equals 0 and goes on disabling
      // the shortcut.
      if (validChords.length === chords.length) validOverrides.push([id, validChords])
    }
    if (validOverrides.length > 0) result.platforms[platform] = Object.fromEntries(validOverrides)
  }
  return result
}

export function hasShortcutOverride(id: string, platform: ShortcutPlatform): boolean {
  return getShortcutOverride(id, platform) !== undefined
}

export function setShortcutOverride(id: string, platform: ShortcutPlatform, chords: readonly Chord[]): void {
  setShortcutOverrides(platform, { [id]: chords })
}

/** Saves all or none: throws if storage is full. */
export function setShortcutOverrides(platform: ShortcutPlatform, chords: Record<string, readonly Chord[]>): void {
  const overrides = loadShortcutOverrides()
  // The new lists replace those of the same commands without merging chords. Other commands of the
  // platform keep theirs.
  overrides.platforms[platform] = { ...overrides.platforms[platform], ...chords }
  saveShortcutOverrides(overrides)
}

function saveShortcutOverrides(overrides: ShortcutOverrides): void {
  // Writes directly, so a failure throws to the caller. The event then isn't sent, and the stored
  // value is still the previous one.
  localStorage.setItem(storageKey, JSON.stringify(overrides))
  announce('sorna:shortcut-overrides-changed')
}

export function removeShortcutOverride(id: string, platform: ShortcutPlatform): void {
  const overrides = loadShortcutOverrides()
  const commands = overrides.platforms[platform]
  // Nothing to remove, so there is no write and no event.
  if (!commands || !Object.hasOwn(commands, id)) return
  // Changes the object in place, which affects no one else: each load builds a new one.
  delete commands[id]
  // An empty platform is removed, since `resetShortcutOverrides` takes its presence to mean that
  // there is something to reset.
  if (Object.keys(commands).length === 0) delete overrides.platforms[platform]
  saveShortcutOverrides(overrides)
}

/**
 * Without a platform, clears all of them and announces the change even if nothing was stored.
 */
export function resetShortcutOverrides(platform?: ShortcutPlatform): void {
  if (!platform) {
    saveShortcutOverrides(emptyShortcutOverrides())
    return
  }
  const overrides = loadShortcutOverrides()
  if (!overrides.platforms[platform]) return
  delete overrides.platforms[platform]
  saveShortcutOverrides(overrides)
}

/**
 * Contains what loading accepts, so invalid stored entries are missing from the export. The
 * indented text has the shape that `importShortcutOverrides` reads.
 */
export const exportShortcutOverrides = () => JSON.stringify(loadShortcutOverrides(), null, 2)

/**
 * What an import may contain, supplied by the caller. `ids` and `customizableIds` are separate so
 * that an unknown command and a fixed one give different messages. `validate` returns the reason
 * for a refusal, or undefined to accept.
 */
interface ShortcutImportRules {
  ids: ReadonlySet<string>
  customizableIds: ReadonlySet<string>
  validate(chord: Chord, platform: ShortcutPlatform, id: string): string | undefined
}

/** Replaces all overrides by those of a file. Returns their number. Throws at the first error and changes nothing. */
export function importShortcutOverrides(text: string, rules: ShortcutImportRules): number {
  // The checks go from the outside in, so that the message names the outermost problem.
  const value = parseJson(text)
  if (!isRecord(value)) throw importError('badFormat')
  if (value.version !== 1) throw importError('badVersion')
  if (!isRecord(value.platforms)) throw importError('noPlatforms')
  const result = emptyShortcutOverrides()
  let count = 0
  for (const [key, commands] of Object.entries(value.platforms)) {
    // Finding the key in the list also gives it the platform type. An unknown platform is an error
    // here, while loading ignores it.
    const platform = shortcutPlatforms.find((known) => known === key)
    if (!platform) throw importError('unknownPlatform', { platform: key })
    if (!isRecord(commands)) throw importError('badPlatform', { platform: key })
    const imported = Object.entries(commands).map(([id, chords]) => [id, parse(id, chords, platform, rules)])
    if (imported.length > 0) result.platforms[platform] = Object.fromEntries(imported)
    // Counts commands for each platform: one command changed on macOS and Windows adds 2. Disabled
    // commands count too.
    count += imported.length
  }
  // The only write, after all entries have passed. An error thrown earlier leaves the stored
  // overrides as they were.
  saveShortcutOverrides(result)
  return count
}

function parse(id: string, chords: unknown, platform: ShortcutPlatform, rules: ShortcutImportRules): readonly Chord[] {
  if (!rules.ids.has(id)) throw importError('unknownCommand', { command: id })
  if (!rules.customizableIds.has(id)) throw importError('fixedCommand', { command: id })
  // At most one chord is accepted for a command. An empty list passes and imports the command as
  // disabled.
  if (!Array.isArray(chords) || chords.length > 1) throw importError('oneChord', { command: id })
  return chords.map((value) => {
    const chord = normalizeShortcutChord(value)
    if (!chord) throw importError('badChord', { command: id })
    // Runs on the normalized chord, so the rules can compare upper-case letters and known key
    // names.
    const reason = rules.validate(chord, platform, id)
    if (reason) throw new Error(t('app.labelled', { label: id, value: reason }))
    return chord
  })
}

/** Returns the reason why a chord isn't allowed, for any command and platform. */
export function validateShortcutChord(chord: Chord): string | undefined {
  const main = getMainKey(chord)
  const has = (key: string) => chord.includes(key)
  const isMainKey = (...keys: string[]) => main !== undefined && keys.includes(main)
  // The order matters, because the first rule that applies supplies the message. F5 alone gives
  // 'noModifier', and Mod+F5 gives 'browserKey'. Mod+Shift+C fits both 'clipboard' and 'devTools'
  // and gives 'clipboard'. Shift alone doesn't satisfy the modifier rule.
  const reasons: [boolean, TextIn<'shortcuts.refused'>][] = [
    [!main, 'noMainKey'],
    [!has('Mod') && !has('Alt'), 'noModifier'],
    [isMainKey('F5', 'F12'), 'browserKey'],
    [has('Alt') && isMainKey('F4'), 'closeWindow'],
    [has('Mod') && isMainKey('A', 'C', 'V', 'X', 'Z'), 'clipboard'],
    [has('Mod') && has('Shift') && isMainKey('I', 'J', 'C'), 'devTools'],
    [has('Mod') && isMainKey('R', 'W', 'Q'), 'systemKey'],
  ]
  const reason = reasons.find(([applies]) => applies)?.[1]
  // Without a matching rule, `reason` is undefined and is returned as such, which means the chord
  // is allowed.
  return reason && t(`shortcuts.refused.${reason}`)
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    // Replaces the parser's own error by a translated message that can be shown to the user.
    throw importError('notJson')
  }
}

function importError(reason: TextIn<'shortcuts.import'>, values?: Record<string, string>): Error {
  return new Error(t(`shortcuts.import.${reason}`, values))
}
