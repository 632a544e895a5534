/*
 * Builds the table of shortcut commands when the module loads and finds commands in it by id.
 * Small builder functions turn a key text such as 'Mod+B' into chords for the platforms and fill
 * in the usual values. Labels and descriptions are getters that translate when they are read, so
 * the table survives a change of language. The id map holds the same objects as the list, so both
 * views agree.
 */
import { type TextIn, t } from '@/i18n'
import { type Chord, type ShortcutPlatform, type ShortcutSurface, shortcutPlatforms } from './keyboard'

/** 'noneditable': not while typing. 'input-safe', 'global': also while typing. 'editor': only in an editor. */
export type ShortcutScope = 'noneditable' | 'input-safe' | 'editor' | 'global'

/**
 * The outer list holds alternatives, the inner one the keys of a single chord. An empty object
 * means that the command has no default keys.
 */
type PlatformChords = Partial<Record<ShortcutPlatform, readonly Chord[]>>

export interface ShortcutCommand {
  id: string
  /** In the current language. */
  readonly label: string
  readonly description: string
  category: ShortcutCategory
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

/**
 * `as const` keeps the literal names, from which the union type below is derived. A new name also
 * needs a text under shortcuts.groups.
 */
export const shortcutCategories = ['global', 'navigation', 'rich-text', 'markdown', 'desktop'] as const
export type ShortcutCategory = (typeof shortcutCategories)[number]

/**
 * Must stay above the table: the builders read it while the table is being created, and a later
 * `const` would throw a ReferenceError. The builders themselves are hoisted.
 */
const webAndDesktop: readonly ShortcutSurface[] = ['web', 'desktop']

/**
 * Two commands may share a chord if their scopes keep them apart: Mod+K is 'command-palette' while
 * not typing and 'link' in an editor.
 */
export const shortcutCommands: readonly ShortcutCommand[] = [
  command('new-note', 'global', 'noneditable', 'Mod+N', {
    customizable: true,
    surfaceKeys: { web: onAllPlatforms('Alt+N') },
  }),
  command('open-settings', 'global', 'noneditable', 'Mod+,', { availableIn: ['desktop'] }),
  command('global-search', 'global', 'noneditable', 'Mod+F', { availableIn: ['desktop'] }),
  command('command-palette', 'global', 'noneditable', 'Mod+K', { customizable: true }),
  command('shortcut-help', 'global', 'input-safe', 'Mod+Shift+/', { customizable: true }),
  command('print-note', 'global', 'input-safe', 'Mod+P'),
  command('toggle-editor-fullscreen', 'navigation', 'noneditable'),
  command('split-right', 'navigation', 'noneditable'),
  command('split-down', 'navigation', 'noneditable'),
  command('close-split', 'navigation', 'noneditable'),
  createEditorCommand('undo', 'Mod+Z', ['撤销', 'Undo']),
  createEditorCommand('redo', 'Mod+Shift+Z', ['重做', 'Redo']),
  ...[1, 2, 3, 4, 5, 6].map(createHeadingCommand),
  command('paragraph', 'rich-text', 'editor', 'Mod+Alt+0', {
    customizable: true,
    tooltipAliases: ['正文', 'Paragraph'],
  }),
  createEditorCommand('bold', 'Mod+B', ['加粗', '粗体', 'Bold'], true),
  createEditorCommand('italic', 'Mod+I', ['斜体', 'Italic'], true),
  command('underline', 'rich-text', 'editor', 'Mod+U', {
    customizable: true,
    tooltipAliases: ['下划线', 'Underline'],
  }),
  createEditorCommand('strikethrough', 'Mod+Shift+S', ['删除线', 'Strikethrough', 'Strike'], true),
  createEditorCommand('inline-code', 'Mod+E', ['行内代码', 'Inline code', 'Inline Code'], true),
  createEditorCommand('link', 'Mod+K', ['链接', '插入链接', '编辑链接', 'Link']),
  command('clear-format', 'rich-text', 'editor', 'Mod+Shift+X', {
    tooltipAliases: ['清除格式', 'Clear format', 'Clear Format'],
  }),
  createEditorCommand('editor-search', 'Mod+F', ['查找替换', '搜索替换', 'Search and replace', 'Search & replace']),
  createEditorCommand('bullet-list', undefined, ['无序列表', '项目符号列表', 'Bullet list', 'Bullet List']),
  createEditorCommand('ordered-list', undefined, ['有序列表', '编号列表', 'Ordered list', 'Ordered List']),
  createEditorCommand('task-list', undefined, ['任务列表', 'Task list', 'Task List']),
  createEditorCommand('blockquote', undefined, ['引用', '引用块', 'Blockquote']),
  createEditorCommand('code-block', undefined, ['代码块', 'Code block', 'Code Block']),
]

/**
 * If two entries had the same id, the later one would win here, while the list would still show
 * both.
 */
const commandsById = new Map(shortcutCommands.map((entry) => [entry.id, entry]))

export const getShortcutDefinition = (id: string) => commandsById.get(id)

export const getShortcutCategoryLabel = (category: ShortcutCategory) => t(`shortcuts.groups.${category}`)

/**
 * Inferring Name makes the condition run per text key: 'bold.label' gives 'bold',
 * 'bold.description' gives never. An id without a label text therefore doesn't compile in
 * command().
 */
type CommandId =
  TextIn<'shortcuts.commands'> extends infer Name ? (Name extends `${infer Id}.label` ? Id : never) : never

/**
 * The overrides are spread last and so win over the usual values, as with `availableIn:
 * ['desktop']`. Label and description are excluded because they come from the id.
 */
function command(
  id: CommandId,
  category: ShortcutCategory,
  scope: ShortcutScope,
  keys?: string,
  overrides: Partial<Omit<ShortcutCommand, 'label' | 'description'>> = {},
): ShortcutCommand {
  return {
    id,
    // Copying a command with a spread would call this getter once and freeze the text in the
    // language of that moment.
    get label() {
      return t(`shortcuts.commands.${id}.label`)
    },
    get description() {
      return t(`shortcuts.commands.${id}.description`)
    },
    category,
    scope,
    defaultKeys: keys ? onAllPlatforms(keys) : {},
    availableIn: webAndDesktop,
    ...overrides,
  }
}

/**
 * Lists the command under Markdown as well as rich text. Without the last argument the user can't
 * change its keys, as with 'undo'.
 */
function createEditorCommand(
  id: CommandId,
  keys: string | undefined,
  tooltipAliases: readonly string[],
  customizable = false,
): ShortcutCommand {
  return command(id, 'rich-text', 'editor', keys, {
    secondaryCategories: ['markdown'],
    tooltipAliases,
    customizable,
  })
}

/**
 * The six levels share one pair of texts, filled in with `n`. Level 2 becomes 'heading-2' with
 * Mod+Alt+2. These ids are not covered by CommandId.
 */
function createHeadingCommand(n: number): ShortcutCommand {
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
    availableIn: webAndDesktop,
    tooltipAliases: [`标题 ${n}`, `标题${n}`, `${n} 级标题`, `${n}级标题`, `Heading ${n}`],
  }
}

/**
 * 'Mod+Shift+/' becomes [['Mod', 'Shift', '/']], with a separate array for each platform. The plus
 * key itself can't be written this way, since 'Mod++' would split into 'Mod' and two empty texts.
 */
function onAllPlatforms(keys: string): PlatformChords {
  return Object.fromEntries(shortcutPlatforms.map((platform) => [platform, [keys.split('+')]]))
}
