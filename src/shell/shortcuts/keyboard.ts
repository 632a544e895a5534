/*
 * Translates between key events, chords and text. `chordFromKeyEvent` records a key press as a
 * chord, `matchesKeyCombo` compares a later press with one, and `normalizeShortcutChord` checks
 * chords from stored or imported data. These functions have to agree on key names, so a name
 * changed in one place must change in the others. Chords hold 'Mod' rather than Ctrl or Command,
 * and the platform argument resolves it when a chord is compared or shown.
 */
import { isComposing } from '@/lib/isComposing'
import { getPhysicalCharacter, isNonLatinKey } from '@/lib/shortcutKey'
import { isDesktopApp } from '@/platform/desktopBridge'

export type ShortcutSurface = 'web' | 'desktop' | 'android'

/** Modifiers and one main key. `Mod` is Command on macOS, Ctrl elsewhere. */
export type Chord = readonly string[]

export const shortcutPlatforms = ['macos', 'windows', 'linux'] as const
export type ShortcutPlatform = (typeof shortcutPlatforms)[number]
export const platformNames: Record<ShortcutPlatform, string> = {
  macos: 'macOS',
  windows: 'Windows',
  linux: 'Linux',
}

const modifiers = ['Mod', 'Alt', 'Shift']

/**
 * Key names longer than one character that may be a main key. Recording and validation refuse
 * other long names.
 */
const namedKeys = new Set([
  'Enter',
  'Escape',
  'Backspace',
  'Delete',
  'Tab',
  'Space',
  'ArrowUp',
  'ArrowDown',
  'ArrowLeft',
  'ArrowRight',
  'Home',
  'End',
  'PageUp',
  'PageDown',
  ...Array.from({ length: 12 }, (_, index) => `F${index + 1}`),
])

const macSymbols: Record<string, string> = { Mod: '⌘', Alt: '⌥', Shift: '⇧', Enter: '↩', Backspace: '⌫' }

export function detectShortcutPlatform(): ShortcutPlatform {
  const platform = navigator.platform.toLowerCase()
  const agent = navigator.userAgent.toLowerCase()
  // Comes first, so an agent that contains "Mac OS" gives 'macos' whatever the later tests would
  // find. Anything unrecognized counts as Linux.
  if (platform.includes('mac') || agent.includes('mac os')) return 'macos'
  if (platform.includes('win') || agent.includes('windows')) return 'windows'
  return 'linux'
}

/** 'android' includes all phones and tablets. */
export function detectShortcutSurface(): ShortcutSurface {
  const agent = navigator.userAgent.toLowerCase()
  // Tested before the desktop check, so a phone or tablet agent decides the surface by itself.
  if (/android|iphone|ipad/.test(agent)) return 'android'
  return agent.includes('electron') || isDesktopApp() ? 'desktop' : 'web'
}

/**
 * Gives undefined if the chord has modifiers alone. The position of the main key doesn't matter.
 */
export const getMainKey = (chord: Chord) => chord.find((key) => !modifiers.includes(key))

/**
 * Keeps the order of the chord: ['Mod', 'Shift', 'K'] gives "⌘⇧K" on macOS and "Ctrl+Shift+K"
 * elsewhere.
 */
export function formatKeyCombo(chord: Chord, platform: ShortcutPlatform = detectShortcutPlatform()): string {
  const isMac = platform === 'macos'
  const names = chord.map((key) => {
    if (key === 'Escape') return 'Esc'
    if (isMac && macSymbols[key]) return macSymbols[key]
    if (key === 'Mod') return 'Ctrl'
    return key.length === 1 ? key.toUpperCase() : key
  })
  return names.join(isMac ? '' : '+')
}

/**
 * The modifiers must match exactly, so Ctrl+Shift+K doesn't trigger a chord of Ctrl+K. On macOS a
 * pressed Ctrl prevents a match, elsewhere a pressed Meta key does.
 */
export function matchesKeyCombo(
  chord: Chord,
  event: KeyboardEvent,
  platform: ShortcutPlatform = detectShortcutPlatform(),
): boolean {
  // Upper case on both sides, because the event reports "k" or "K" depending on Shift and Caps
  // Lock.
  const main = getMainKey(chord)?.toUpperCase()
  if (!main) return false
  const isMac = platform === 'macos'
  const hasMod = chord.includes('Mod')
  return (
    event.metaKey === (hasMod && isMac) &&
    event.ctrlKey === (hasMod && !isMac) &&
    event.altKey === chord.includes('Alt') &&
    event.shiftKey === chord.includes('Shift') &&
    (normalizeKeyName(event.key).toUpperCase() === main || getPhysicalKey(event, platform) === main)
  )
}

/** The chord of a key press. undefined for a modifier alone and during IME composition. */
export function chordFromKeyEvent(event: KeyboardEvent, platform: ShortcutPlatform): Chord | undefined {
  if (isComposing(event)) return undefined
  // The physical key goes first: with Option on macOS, the typed character would be a special sign
  // instead of the letter on the key.
  const key = getPhysicalKey(event, platform) ?? normalizeShortcutKey(normalizeKeyName(event.key))
  // Pressing Shift gives the name 'Shift', which is a modifier. 'Control' and 'Meta' are no known
  // names and already gave undefined.
  if (!key || modifiers.includes(key)) return undefined
  const hasMod = platform === 'macos' ? event.metaKey : event.ctrlKey
  return [...(hasMod ? ['Mod'] : []), ...(event.altKey ? ['Alt'] : []), ...(event.shiftKey ? ['Shift'] : []), key]
}

/** Equal for chords that conflict. */
export function comboConflictKey(chord: Chord, platform: ShortcutPlatform): string {
  // Sorting removes the order: ['Mod', 'Shift', 'K'] and ['Shift', 'Mod', 'K'] both give
  // "ctrl+k+shift" on Windows.
  return chord
    .map((key) => (key === 'Mod' ? (platform === 'macos' ? 'Meta' : 'Ctrl') : key).toLowerCase())
    .sort()
    .join('+')
}

function normalizeShortcutKey(name: string): string | undefined {
  if (modifiers.includes(name) || namedKeys.has(name)) return name
  // Spreading counts code points, so a character made of two UTF-16 units still has length 1. A
  // blank character is refused; the space key has the name 'Space'.
  return [...name].length === 1 && name.trim() ? name.toUpperCase() : undefined
}

/**
 * Accepts unknown data and returns a chord in its given order, or undefined if anything is wrong
 * with it. The limit of 4 is the three modifiers plus one main key.
 */
export function normalizeShortcutChord(value: unknown): Chord | undefined {
  if (!Array.isArray(value) || value.length === 0 || value.length > 4) return undefined
  const keys = value.map((key) => (typeof key === 'string' ? normalizeShortcutKey(key) : undefined))
  const chord = keys.filter((key) => key !== undefined)
  // Invalid keys were filtered out, so a shorter list reveals them. The set reveals duplicates,
  // including "k" and "K", which are both 'K' by now.
  const hasValidKeys = chord.length === keys.length && new Set(chord).size === chord.length
  return hasValidKeys && chord.filter((key) => !modifiers.includes(key)).length === 1 ? chord : undefined
}

function normalizeKeyName(key: string): string {
  // Shift turns "/" into "?" on many layouts. With this, a chord of Mod, Shift and "/" matches
  // that press.
  if (key === '?') return '/'
  if (key === ' ') return 'Space'
  return key === 'Esc' ? 'Escape' : key
}

/**
 * The character at the key's place, if the key itself types another script. Also with Option on macOS, which changes the
 * typed character. Elsewhere, AltGr is needed for typing.
 */
function getPhysicalKey({ key, code, altKey }: KeyboardEvent, platform: ShortcutPlatform): string | undefined {
  return isNonLatinKey(key) || (platform === 'macos' && altKey) ? getPhysicalCharacter(code) : undefined
}
