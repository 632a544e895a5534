/*
 * Defines the general entries of the slash menu and the search through them. The builder combines
 * translated texts, an icon and search words with a command from the formatting and insertion
 * modules, or with a callback of the caller for images, the library and the assistant. The filter
 * then narrows such a list by what was typed, without changing its order.
 */
import {
  Bold,
  CheckSquare,
  Code,
  FileSearch,
  Heading1,
  Heading2,
  Heading3,
  Heading4,
  Heading5,
  Heading6,
  Image,
  Italic,
  List,
  ListOrdered,
  type LucideIcon,
  Minus,
  Quote,
  Sparkles,
  Table,
} from 'lucide-react'
import type { DescribedTextIn, TextKey } from '@/i18n'
import {
  type MarkdownCommand,
  setHeadingPrefix,
  toggleBold,
  toggleCodeFence,
  toggleItalic,
  toggleMarkdownBlockquote,
  toggleMarkdownBulletList,
  toggleMarkdownOrderedList,
  toggleMarkdownTaskList,
} from './formatting'
import { insertHorizontalRule, insertTableTemplate } from './insertion'
import '@/editor/texts'

export interface MarkdownSlashItem {
  id: string
  label: string
  description: string
  icon: LucideIcon
  category: string
  /**
   * Searched along with `label` and `id`, but not shown by the code here.
   */
  keywords: string[]
  run: MarkdownCommand
}

/**
 * The second half of a text key: `catLists` is looked up as `slash.catLists`.
 */
type Category = 'catHeadings' | 'catLists' | 'catFormat' | 'catInline' | 'catInsert' | 'catAI'

export function buildMarkdownSlashItems(
  translate: (key: TextKey) => string,
  { onImageUpload, onLibrary, onAssistant }: { onImageUpload(): void; onLibrary(): void; onAssistant(): void },
): MarkdownSlashItem[] {
  // `text` yields two keys, such as `slash.heading1` for the label and `slash.heading1Desc` for
  // the description. `keywords` is split at single spaces, so a search word can't contain one.
  function item(
    id: string,
    text: DescribedTextIn<'slash'>,
    category: Category,
    icon: LucideIcon,
    keywords: string,
    run: MarkdownCommand,
  ): MarkdownSlashItem {
    return {
      id,
      label: translate(`slash.${text}`),
      description: translate(`slash.${text}Desc`),
      icon,
      category: translate(`slash.${category}`),
      keywords: keywords.split(' '),
      run,
    }
  }

  // Returns `false` because the command itself leaves the text unchanged and only calls the
  // callback. The same holds for the library and the assistant.
  const openImagePicker: MarkdownCommand = () => {
    onImageUpload()
    return false
  }

  const openLibrary: MarkdownCommand = () => {
    onLibrary()
    return false
  }

  const openAssistant: MarkdownCommand = () => {
    onAssistant()
    return false
  }
  // The order here is also the order of the search results. Keywords are in English and Chinese,
  // so both find an item whatever language the label has.
  return [
    item('h1', 'heading1', 'catHeadings', Heading1, 'h1 heading title 标题 一级', setHeadingPrefix(1)),
    item('h2', 'heading2', 'catHeadings', Heading2, 'h2 heading 标题 二级', setHeadingPrefix(2)),
    item('h3', 'heading3', 'catHeadings', Heading3, 'h3 heading 标题 三级', setHeadingPrefix(3)),
    item('h4', 'heading4', 'catHeadings', Heading4, 'h4 heading 标题 四级', setHeadingPrefix(4)),
    item('h5', 'heading5', 'catHeadings', Heading5, 'h5 heading 标题 五级', setHeadingPrefix(5)),
    item('h6', 'heading6', 'catHeadings', Heading6, 'h6 heading 标题 六级', setHeadingPrefix(6)),
    item('ul', 'bulletList', 'catLists', List, 'ul bullet list 无序 列表', toggleMarkdownBulletList),
    item('ol', 'orderedList', 'catLists', ListOrdered, 'ol ordered number 有序 编号 列表', toggleMarkdownOrderedList),
    item('todo', 'taskList', 'catLists', CheckSquare, 'todo task checkbox 待办 任务', toggleMarkdownTaskList),
    item('quote', 'blockquote', 'catFormat', Quote, 'quote blockquote 引用', toggleMarkdownBlockquote),
    item('code', 'codeBlock', 'catFormat', Code, 'code codeblock 代码 代码块', toggleCodeFence),
    item('hr', 'horizontalRule', 'catFormat', Minus, 'hr divider separator 分割线', insertHorizontalRule),
    item('bold', 'bold', 'catInline', Bold, 'bold strong 加粗 粗体', toggleBold),
    item('italic', 'italic', 'catInline', Italic, 'italic em 斜体', toggleItalic),
    item('image', 'image', 'catInsert', Image, 'image picture photo 图片 插图', openImagePicker),
    item(
      'attachmentLibrary',
      'attachmentLibrary',
      'catInsert',
      FileSearch,
      'fj attachment file library 附件 文件 文件管理',
      openLibrary,
    ),
    item('table', 'table', 'catInsert', Table, 'table grid 表格', insertTableTemplate),
    item('ai', 'ai', 'catAI', Sparkles, 'ai assistant write 写作 助手 智能', openAssistant),
  ]
}

export function filterSlashItems(items: readonly MarkdownSlashItem[], query: string): MarkdownSlashItem[] {
  const wanted = query.toLowerCase()
  // Matches anywhere within a word and ignores case: `HEAD` finds all six headings through
  // `heading`. An empty query matches everything, so a lone slash keeps the whole list.
  return items.filter(({ id, label, keywords }) =>
    [label, id, ...keywords].some((text) => text.toLowerCase().includes(wanted)),
  )
}
