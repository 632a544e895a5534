import { getShortcutLabel } from '@/shell/shortcuts'

const namedCommand = /`\{([\w-]+)\}`/g

/**
 * News name commands, as in `{new-note}`; people read the keys that these have here and now. A line about keys that there
 * aren't, as on phones, is left out.
 */
export function withCurrentShortcuts(news: string): string {
  return news
    .split('\n')
    .filter((line) => Array.from(line.matchAll(namedCommand)).every(([, id = '']) => getShortcutLabel(id)))
    .map((line) => line.replace(namedCommand, (_, id: string) => `\`${getShortcutLabel(id)}\``))
    .join('\n')
}
