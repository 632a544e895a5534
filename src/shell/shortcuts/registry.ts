import { type TextIn, t } from '@/i18n'
import { type Chord, type ShortcutPlatform, type ShortcutSurface, shortcutPlatforms } from './keyboard'

/** 'noneditable': not while typing. 'input-safe', 'global': also while typing. 'editor': only in an editor. */
export type ShortcutScope = 'noneditable' | 'input-safe' | 'editor' | 'global'

type PlatformChords = Partial<Record<ShortcutPlatform, readonly Chord[]>>

export interface ShortcutCommand {
  id: string
  /** In the current language. */
  readonly label: string
  readonly description: string
  category: ShortcutCategory
  /** Further categories in the shortcut help. */
  secondaryCategories?: readonly ShortcutCategory[]
  scope: ShortcutScope
  customizable?: boolean
  defaultKeys: PlatformChords
  /** Replaces `defaultKeys` on that surface. */
  surfaceKeys?: Partial<Record<ShortcutSurface, PlatformChords>>
  availableIn: readonly ShortcutSurface[]
  /** Titles of buttons for the same command, which get its shortcut as a hint. */
  tooltipAliases?: readonly string[]
}

export const shortcutCategories = ['global', 'navigation', 'rich-text', 'markdown', 'desktop'] as const
export type ShortcutCategory = (typeof shortcutCategories)[number]

const everywhere: readonly ShortcutSurface[] = ['web', 'desktop']

export const shortcutCommands: readonly ShortcutCommand[] = [
  command('new-note', 'global', 'noneditable', 'Mod+N', {
    customizable: true,
    surfaceKeys: { web: onAllPlatforms('Alt+N') },
  }),
  command('open-settings', 'global', 'noneditable', 'Mod+,', { availableIn: ['desktop'] }),
  command('global-search', 'global', 'noneditable', 'Mod+F', { availableIn: ['desktop'] }),
  command('command-palette', 'global', 'noneditable', 'Mod+K', { customizable: true }),
  command('shortcut-help', 'global', 'input-safe', 'Mod+Shift+/', { customizable: true }),
  command('toggle-editor-fullscreen', 'navigation', 'noneditable'),
  command('split-right', 'navigation', 'noneditable'),
  command('split-down', 'navigation', 'noneditable'),
  command('close-split', 'navigation', 'noneditable'),
  inBothEditors('undo', 'Mod+Z', ['撤销', 'Undo']),
  inBothEditors('redo', 'Mod+Shift+Z', ['重做', 'Redo']),
  ...[1, 2, 3, 4, 5, 6].map(heading),
  command('paragraph', 'rich-text', 'editor', 'Mod+Alt+0', {
    customizable: true,
    tooltipAliases: ['正文', 'Paragraph'],
  }),
  inBothEditors('bold', 'Mod+B', ['加粗', '粗体', 'Bold'], true),
  inBothEditors('italic', 'Mod+I', ['斜体', 'Italic'], true),
  command('underline', 'rich-text', 'editor', 'Mod+U', {
    customizable: true,
    tooltipAliases: ['下划线', 'Underline'],
  }),
  inBothEditors('strikethrough', 'Mod+Shift+S', ['删除线', 'Strikethrough', 'Strike'], true),
  inBothEditors('inline-code', 'Mod+E', ['行内代码', 'Inline code', 'Inline Code'], true),
  inBothEditors('link', 'Mod+K', ['链接', '插入链接', '编辑链接', 'Link']),
  command('clear-format', 'rich-text', 'editor', 'Mod+Shift+X', {
    tooltipAliases: ['清除格式', 'Clear format', 'Clear Format'],
  }),
  inBothEditors('editor-search', 'Mod+F', ['查找替换', '搜索替换', 'Search and replace', 'Search & replace']),
  inBothEditors('bullet-list', undefined, ['无序列表', '项目符号列表', 'Bullet list', 'Bullet List']),
  inBothEditors('ordered-list', undefined, ['有序列表', '编号列表', 'Ordered list', 'Ordered List']),
  inBothEditors('task-list', undefined, ['任务列表', 'Task list', 'Task List']),
  inBothEditors('blockquote', undefined, ['引用', '引用块', 'Blockquote']),
  inBothEditors('code-block', undefined, ['代码块', 'Code block', 'Code Block']),
]

const commandsById = new Map(shortcutCommands.map((entry) => [entry.id, entry]))

export const getShortcutDefinition = (id: string) => commandsById.get(id)

export const shortcutCategoryLabelOf = (category: ShortcutCategory) => t(`shortcuts.groups.${category}`)

type NamedId = TextIn<'shortcuts.commands'> extends infer Name ? (Name extends `${infer Id}.label` ? Id : never) : never

function command(
  id: NamedId,
  category: ShortcutCategory,
  scope: ShortcutScope,
  keys?: string,
  more: Partial<Omit<ShortcutCommand, 'label' | 'description'>> = {},
): ShortcutCommand {
  return {
    id,
    get label() {
      return t(`shortcuts.commands.${id}.label`)
    },
    get description() {
      return t(`shortcuts.commands.${id}.description`)
    },
    category,
    scope,
    defaultKeys: keys ? onAllPlatforms(keys) : {},
    availableIn: everywhere,
    ...more,
  }
}

function inBothEditors(
  id: NamedId,
  keys: string | undefined,
  tooltipAliases: readonly string[],
  customizable = false,
): ShortcutCommand {
  return command(id, 'rich-text', 'editor', keys, { secondaryCategories: ['markdown'], tooltipAliases, customizable })
}

function heading(n: number): ShortcutCommand {
  return {
    id: `heading-${n}`,
    get label() {
      return t('shortcuts.commands.heading.label', { n })
    },
    get description() {
      return t('shortcuts.commands.heading.description', { n })
    },
    category: 'rich-text',
    scope: 'editor',
    customizable: true,
    defaultKeys: onAllPlatforms(`Mod+Alt+${n}`),
    availableIn: everywhere,
    tooltipAliases: [`标题 ${n}`, `标题${n}`, `${n} 级标题`, `${n}级标题`, `Heading ${n}`],
  }
}

function onAllPlatforms(keys: string): PlatformChords {
  return Object.fromEntries(shortcutPlatforms.map((platform) => [platform, [keys.split('+')]]))
}
