import { getShortcutLabel } from '@/shell/shortcuts'

const commandPlaceholder = /`\{([\w-]+)\}`/g

/**
 * Replaces commands such as `{new-note}` with their current shortcuts. Removes lines whose commands have no shortcut;
 * on phones, all lines with commands.
 */
export function insertCurrentShortcuts(changelog: string, isPhone = false): string {
  return changelog
    .split('\n')
    .filter((line) =>
      Array.from(line.matchAll(commandPlaceholder)).every(([, id = '']) => !isPhone && getShortcutLabel(id)),
    )
    .map((line) => line.replace(commandPlaceholder, (_, id: string) => `\`${getShortcutLabel(id)}\``))
    .join('\n')
}
