/*
 * Determines which chords a command has and where it may run. Matching, labels, conflicts and
 * collisions take their chords from `resolveShortcutBindings`, which prefers the user's chords to
 * the defaults of the registry. `matchesShortcut` compares keys without looking at the scope, so a
 * caller must check the scope separately, for example with `isShortcutAllowedHere`. Overrides are
 * read again on each call, so a change takes effect without any cache to clear.
 */
import {
  type Chord,
  comboConflictKey,
  detectShortcutPlatform,
  detectShortcutSurface,
  formatKeyCombo,
  matchesKeyCombo,
  type ShortcutPlatform,
  type ShortcutSurface,
  shortcutPlatforms,
} from './keyboard'
import { getShortcutOverride } from './overrides'
import { getShortcutDefinition, type ShortcutCommand, type ShortcutScope, shortcutCommands } from './registry'

const editorSelector = '.ProseMirror, .cm-editor, [data-editor-root]'

/**
 * Ignores the user's changes, which lets callers recognize a default chord that has been replaced.
 * An unknown id gives an empty list.
 */
export function getDefaultShortcutBindings(
  id: string,
  platform: ShortcutPlatform = detectShortcutPlatform(),
  surface: ShortcutSurface = detectShortcutSurface(),
): readonly Chord[] {
  const command = getShortcutDefinition(id)
  return command ? getDefaults(command, platform, surface) : []
}

/** The first shortcut of the command as text, or ''. */
export function getShortcutLabel(
  id: string,
  platform: ShortcutPlatform = detectShortcutPlatform(),
  surface?: ShortcutSurface,
): string {
  const [first] = getShortcutBindings(id, platform, surface)
  return first ? formatKeyCombo(first, platform) : ''
}

/**
 * An omitted platform or surface is passed on as undefined, which makes `resolveShortcutBindings`
 * detect it.
 */
function getShortcutBindings(id: string, platform?: ShortcutPlatform, surface?: ShortcutSurface): readonly Chord[] {
  const command = getShortcutDefinition(id)
  return command ? resolveShortcutBindings(command, platform, surface) : []
}

function resolveShortcutBindings(
  command: ShortcutCommand,
  platform: ShortcutPlatform = detectShortcutPlatform(),
  surface: ShortcutSurface = detectShortcutSurface(),
): readonly Chord[] {
  if (!command.availableIn.includes(surface)) return []
  // An override stored for a command that isn't customizable has no effect.
  const override = command.customizable ? getShortcutOverride(command.id, platform) : undefined
  // `??` keeps an empty override, which disables the shortcut; `||` would keep it too, but only
  // undefined may lead to the defaults.
  return override ?? getDefaults(command, platform, surface)
}

export function matchesShortcut(
  id: string,
  event: KeyboardEvent,
  platform: ShortcutPlatform = detectShortcutPlatform(),
  surface?: ShortcutSurface,
): boolean {
  return getShortcutBindings(id, platform, surface).some((chord) => matchesKeyCombo(chord, event, platform))
}

/** Whether the command is allowed for the focused element. */
export function isShortcutAllowedHere(id: string, target: EventTarget | null): boolean {
  const scope = getShortcutDefinition(id)?.scope
  // An unknown command is refused rather than treated as global.
  if (!scope) return false
  if (scope === 'global' || scope === 'input-safe') return true
  const element = target instanceof Element ? target : null
  const editable = element?.closest('[contenteditable]')
  // The nearest element with the attribute decides, so a part with contenteditable="false" inside
  // an editor isn't editable. An empty attribute value counts as editable.
  const isEditable = !!editable && editable.getAttribute('contenteditable') !== 'false'
  // The selector also accepts parts of an editor that aren't editable themselves.
  if (scope === 'editor') return isEditable || !!element?.closest(editorSelector)
  // The remaining scopes apply outside text fields. A target that is null or not an element counts
  // as outside.
  return !isEditable && !element?.matches('input, textarea')
}

interface ShortcutConflict {
  surface: ShortcutSurface
  commandId: string
  customizable: boolean
}

/**
 * Finds the commands that a new chord for `id` would clash with. The command itself is left out,
 * so its present chord can be chosen again. A command that clashes on both surfaces appears twice,
 * once for each.
 */
export function findShortcutConflicts(id: string, chord: Chord, platform: ShortcutPlatform): ShortcutConflict[] {
  const command = getShortcutDefinition(id)
  if (!command) return []
  const key = comboConflictKey(chord, platform)
  return (['web', 'desktop'] as const)
    .filter((surface) => command.availableIn.includes(surface))
    .flatMap((surface) =>
      shortcutCommands
        .filter((other) => other !== command && shortcutScopesOverlap(other.scope, command.scope))
        .filter((other) =>
          resolveShortcutBindings(other, platform, surface).some((taken) => comboConflictKey(taken, platform) === key),
        )
        .map((other) => ({ surface, commandId: other.id, customizable: !!other.customizable })),
    )
}

/**
 * Two different scopes overlap if at least one is 'global' or 'input-safe', since those apply at
 * any focused element. Otherwise the same chord can serve both.
 */
function shortcutScopesOverlap(one: ShortcutScope, other: ShortcutScope): boolean {
  return one === other || [one, other].some((scope) => scope === 'input-safe' || scope === 'global')
}

interface ShortcutCollision {
  surface: ShortcutSurface
  platform: ShortcutPlatform
  chord: string
  commandIds: string[]
}

/** Chords that several commands use in the same scope. The defaults have none. */
export function findShortcutCollisions(commands: readonly ShortcutCommand[] = shortcutCommands): ShortcutCollision[] {
  return (['web', 'desktop', 'android'] as const).flatMap((surface) =>
    shortcutPlatforms.flatMap((platform) => {
      // The groups start anew for each surface and platform, because the same command can have
      // different chords there.
      const groups = new Map<string, { chord: Chord; members: ShortcutCommand[] }>()
      for (const command of commands) {
        for (const chord of resolveShortcutBindings(command, platform, surface)) {
          // Chords written in a different order share a key. The first one found supplies the text
          // for the result.
          const key = comboConflictKey(chord, platform)
          const group = groups.get(key) ?? { chord, members: [] }
          group.members.push(command)
          groups.set(key, group)
        }
      }
      return [...groups.values()].flatMap(({ chord, members }) => {
        // Sharing a chord isn't enough: a member stays only if its scope overlaps that of another
        // member. Comparing the objects prevents a command with a repeated chord from colliding
        // with itself.
        const colliding = members.filter((one) =>
          members.some((other) => other !== one && shortcutScopesOverlap(one.scope, other.scope)),
        )
        // A command listed twice in the group counts once, and sorting makes the result
        // independent of the command order.
        const commandIds = [...new Set(colliding.map(({ id }) => id))].sort()
        return commandIds.length > 1 ? [{ surface, platform, chord: formatKeyCombo(chord, platform), commandIds }] : []
      })
    }),
  )
}

function getDefaults(command: ShortcutCommand, platform: ShortcutPlatform, surface: ShortcutSurface): readonly Chord[] {
  // Needed here as well, since `getDefaultShortcutBindings` doesn't go through
  // `resolveShortcutBindings`.
  if (!command.availableIn.includes(surface)) return []
  // Keys for the surface replace the general ones instead of adding to them. An empty list for the
  // surface therefore leaves the command without a default there.
  return command.surfaceKeys?.[surface]?.[platform] ?? command.defaultKeys[platform] ?? []
}
