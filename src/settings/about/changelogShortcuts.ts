import { getShortcutLabel } from '@/shell/shortcuts'

const placeholder = /`\{([\w-]+)\}`/g

/** Inserts the current shortcuts for `{new-note}` etc. Drops lines without a shortcut, and on phones all such lines. */
export function insertCurrentShortcuts(changelog: string, isPhone = false): string {
  return changelog
    .split('\n')
    .filter((line) => Array.from(line.matchAll(placeholder)).every(([, id = '']) => !isPhone && getShortcutLabel(id)))
    .map((line) => line.replace(placeholder, (_, id: string) => `\`${getShortcutLabel(id)}\``))
    .join('\n')
}
