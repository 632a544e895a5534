/*
 * Filters commands by a search text and arranges the matches by category. The categories come from
 * the caller's function, so one command can appear in several groups.
 */
import { getShortcutCategoryLabel, type ShortcutCategory, type ShortcutCommand, shortcutCategories } from './registry'

interface ShortcutGroup {
  category: ShortcutCategory
  label: string
  commands: readonly ShortcutCommand[]
}

export function groupShortcutCommands(
  commands: readonly ShortcutCommand[],
  query: string,
  getCategories: (command: ShortcutCommand) => readonly ShortcutCategory[],
): ShortcutGroup[] {
  const searchText = query.trim().toLowerCase()
  const matches = commands.filter((command) => {
    const texts = [command.label, command.description, ...getCategories(command).map(getShortcutCategoryLabel)]
    // A blank query becomes '', which each text includes, so all commands match.
    return texts.join(' ').toLowerCase().includes(searchText)
  })
  // Groups follow the order of `shortcutCategories`, commands keep their given order, and empty
  // groups are removed.
  return shortcutCategories
    .map((category) => ({
      category,
      label: getShortcutCategoryLabel(category),
      commands: matches.filter((command) => getCategories(command).includes(category)),
    }))
    .filter(({ commands }) => commands.length > 0)
}
