import { getShortcutLabel } from '@/shell/shortcuts'

const namedCommand = /`\{([\w-]+)\}`/g

/**
 * Replaces commands such as `{new-note}` with their current shortcuts. Removes lines whose commands have no shortcut;
 * on phones, all lines with commands.
 */
export function withCurrentShortcuts(news: string, isPhone = false): string {
  return news
    .split('\n')
    .filter((line) => Array.from(line.matchAll(namedCommand)).every(([, id = '']) => !isPhone && getShortcutLabel(id)))
    .map((line) => line.replace(namedCommand, (_, id: string) => `\`${getShortcutLabel(id)}\``))
    .join('\n')
}
