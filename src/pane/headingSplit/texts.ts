/*
 * Holds the Chinese and English wording of the split dialog and registers both when the module is
 * imported. The dialog therefore imports it for its side effect alone, and the type declaration at
 * the end makes the keys known to the typed translation function. A new text needs its base key in
 * both objects.
 */
import { addTexts } from '@/i18n/texts'

/**
 * Chinese has a single plural form, so no key here needs an `_one` variant. Placeholder names must
 * match what the components pass: `selected` takes `chosen` and `count`, for instance, and
 * `levelOption` takes `level` and `count`. A misspelt name would leave its number out of the
 * sentence.
 */
const zhCN = {
  noteSplit: {
    title: '按标题拆分笔记',
    richTextHint: '富文本按顶层标题切分，嵌套标题不会成为边界。',
    markdownHint: '勾选要独立成篇的章节；未选择章节继续保留在原笔记中。',
    loading: '正在保存并读取最新内容…',
    unsupported: '当前笔记格式不支持按标题拆分',
    loadFailed: '无法读取最新笔记内容',
    notSaved: '刚输入的内容尚未保存到服务器，请在连接恢复后重试',
    level: '标题级别',
    levelOption: 'H{{level}} · {{count}} 节',
    notebook: '章节笔记本',
    keepPreamble: '在原笔记中保留首个标题前的前言',
    preambleHint: '前言不会复制到章节笔记，避免内容重复。',
    tooFew: '当前 H{{level}} 只有 {{count}} 个可拆分标题，至少需要两个。',
    selected: '已选择 {{chosen}}/{{count}} 篇',
    retained: '，保留 {{count}} 篇在原笔记',
    all: '，全部拆分',
    selectAll: '全选',
    invert: '反选',
    sections: '章节',
    characters: '{{formatted}} 字符',
    untitled: '第 {{number}} 节',
    noneSelected: '请至少选择一个要拆分的章节。',
    blockLinks: '检测到 {{count}} 个外部 Block 引用',
    blockLinksRichText:
      '所选富文本章节被其他笔记通过块链接引用。拆分后旧链接仍指向原笔记，可能无法定位到已迁移块。再次点击确认表示接受该风险。',
    blockLinksMarkdown:
      '所选章节被其他笔记通过块链接引用。拆分后旧链接仍指向原笔记，可能无法定位到已迁移块。再次点击确认表示接受该风险。',
    acceptRisk: '确认风险并继续',
    apply: '拆分所选 {{count}} 篇',
    failed: '拆分失败，原笔记未被修改',
    done: '拆分完成',
    created: '已创建 {{count}} 篇章节笔记。',
    alsoRetained: '另有 {{count}} 个章节继续保留在原笔记中。',
    isDirectory: '原笔记已转换为目录页。',
    acceptedLinks: '本次拆分包含 {{count}} 个已确认的外部 Block 引用。旧链接仍指向原笔记，后续可从新章节重新复制链接。',
    undoHint:
      '只有原笔记和新章节都未继续编辑、且章节没有新增附件时，才能自动撤销。原始正文始终保存在版本历史和拆分记录中。',
    finish: '完成',
    undo: '撤销拆分',
    undoFailed: '撤销失败',
  },
}

/**
 * i18next picks a variant by `count`: for 1 it takes the key with `_one`, and for other numbers, 0
 * included, it falls back to the plain key. So `apply` gives "Split off 1 note" but "Split off 3
 * notes". The texts `retained` and `all` begin with a comma because the section list appends them
 * directly to `selected`, as in "2 of 5 selected, 3 stay in this note".
 */
const en = {
  noteSplit: {
    title: 'Split note by headings',
    richTextHint: 'Rich text is cut at its top-level headings. Nested headings are no boundaries.',
    markdownHint: 'Choose the sections that become notes of their own. The others stay in this note.',
    loading: 'Saving, and reading the latest text…',
    unsupported: "Notes of this format can't be split by headings",
    loadFailed: 'The latest text of this note could not be read',
    notSaved: 'What you just wrote has not reached the server yet. Try again once it is saved.',
    level: 'Heading level',
    levelOption: 'H{{level}} · {{count}} sections',
    levelOption_one: 'H{{level}} · {{count}} section',
    notebook: 'Folder for the new notes',
    keepPreamble: 'Keep the text before the first heading in this note',
    preambleHint: "It isn't copied into the new notes.",
    tooFew: 'There are only {{count}} H{{level}} headings to split at. It takes two at least.',
    tooFew_one: 'There is only {{count}} H{{level}} heading to split at. It takes two at least.',
    selected: '{{chosen}} of {{count}} selected',
    retained: ', {{count}} stay in this note',
    retained_one: ', {{count}} stays in this note',
    all: ', all are split off',
    selectAll: 'Select all',
    invert: 'Invert',
    sections: 'Sections',
    characters: '{{formatted|character|characters}}',
    untitled: 'Section {{number}}',
    noneSelected: 'Choose at least one section to split off.',
    blockLinks: '{{count}} links from other notes lead to these blocks',
    blockLinks_one: '{{count}} link from another note leads to these blocks',
    blockLinksRichText:
      'Other notes link to blocks in the selected sections. These links will still lead to this note, where the blocks no longer are. Press again to accept that.',
    blockLinksMarkdown:
      'Other notes link to blocks in the selected sections. These links will still lead to this note, where the blocks no longer are. Press again to accept that.',
    acceptRisk: 'Accept and continue',
    apply: 'Split off {{count}} notes',
    apply_one: 'Split off {{count}} note',
    failed: 'Splitting failed. The note is unchanged.',
    done: 'The note was split',
    created: '{{count}} notes were made.',
    created_one: '{{count}} note was made.',
    alsoRetained: '{{count}} sections stay in the original note.',
    alsoRetained_one: '{{count}} section stays in the original note.',
    isDirectory: 'The original note is now a page of links to them.',
    acceptedLinks:
      '{{count}} links from other notes still lead to the original note. You can copy new ones from the new notes.',
    acceptedLinks_one:
      '{{count}} link from another note still leads to the original note. You can copy a new one from the new notes.',
    undoHint:
      'This can be undone as long as neither the original nor the new notes are edited and no files are added to the new ones. The original text always stays in the version history and in the record of this split.',
    finish: 'Done',
    undo: 'Undo split',
    undoFailed: 'Undoing failed',
  },
}

// Runs once, on first import. The texts have to be registered before a component asks for them,
// which the import at the top of the dialog ensures.
addTexts({ 'zh-CN': zhCN, en })

/**
 * Merges into the existing interface instead of replacing it, so texts declared by other modules
 * stay valid. This affects type checking only and does nothing at run time.
 */
declare module '@/i18n/keys' {
  interface TextSources {
    /**
     * The English object is the source of the key types: a key added only to the Chinese one would
     * be unknown to the compiler.
     */
    noteSplit: typeof en
  }
}
