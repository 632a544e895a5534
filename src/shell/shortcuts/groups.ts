import { type ShortcutCategory, type ShortcutCommand, shortcutCategories, shortcutCategoryLabelOf } from './registry'

interface ShortcutGroup {
  category: ShortcutCategory
  label: string
  commands: readonly ShortcutCommand[]
}

/** Groups commands by category. `query` is searched in their texts and category names. */
export function groupShortcutCommands(
  commands: readonly ShortcutCommand[],
  query: string,
  categoriesOf: (command: ShortcutCommand) => readonly ShortcutCategory[],
): ShortcutGroup[] {
  const wanted = query.trim().toLowerCase()
  const found = commands.filter((command) => {
    const texts = [command.label, command.description, ...categoriesOf(command).map(shortcutCategoryLabelOf)]
    return texts.join(' ').toLowerCase().includes(wanted)
  })
  return shortcutCategories
    .map((category) => ({
      category,
      label: shortcutCategoryLabelOf(category),
      commands: found.filter((command) => categoriesOf(command).includes(category)),
    }))
    .filter(({ commands }) => commands.length > 0)
}
