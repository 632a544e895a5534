import { getShortcutLabel } from './bindings'
import type { ShortcutPlatform, ShortcutSurface } from './keyboard'
import { shortcutCommands } from './registry'

const trailingHint = /\s*\(\s*(?:ctrl|cmd|command|⌘|alt|option|⌥|shift|⇧)[^()]*\)\s*$/i

const idsByAlias = new Map(
  shortcutCommands.flatMap((command) => (command.tooltipAliases ?? []).map((alias) => [normalize(alias), command.id])),
)

/** Adds the current shortcut to a button title: "Bold" becomes "Bold (Ctrl+B)". */
export function withShortcutHint(label: string, platform?: ShortcutPlatform, surface?: ShortcutSurface): string {
  const id = findShortcutByLabel(label)
  const keys = id && getShortcutLabel(id, platform, surface)
  return keys ? `${label.replace(trailingHint, '').trim()} (${keys})` : label
}

const findShortcutByLabel = (label: string) => idsByAlias.get(normalize(label))

/** A function declaration, since `idsByAlias` calls it while the module loads. */
function normalize(label: string): string {
  return label.replace(trailingHint, '').replace(/\s+/g, ' ').trim().toLowerCase()
}
