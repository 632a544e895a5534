/*
 * Registers the Chinese and English wording for journals as a side effect of being imported.
 * Modules that show these texts import it for that effect alone, which puts the registration
 * before their own code runs. The blocks with a label and a description belong to slash menu
 * entries, whose keys are put together at run time from the entry's `text`. Searching for a full
 * key such as `journal.today.label` therefore finds no use, although the text is needed.
 */
import { addTexts } from '@/i18n/texts'

/**
 * Keys and `{{date}}` placeholders have to match the English object, because the same lookup with
 * the same values serves both languages.
 */
const zhCN = {
  journal: {
    scope: {
      personal: '个人日记',
      workspace: '工作区日记',
    },
    category: '日期与日记',
    now: {
      label: '现在',
      description: '插入当前本地日期和时间',
    },
    yesterday: {
      label: '昨天',
      description: '创建或复用昨日日记并插入链接',
    },
    today: {
      label: '今天',
      description: '创建或复用今日日记并插入链接',
    },
    tomorrow: {
      label: '明天',
      description: '创建或复用明日日记并插入链接',
    },
    dayAfterTomorrow: {
      label: '后天',
      description: '创建或复用后天日记并插入链接',
    },
    thisMonday: {
      label: '本周一',
      description: '创建或复用本周一的日记并插入链接',
    },
    nextMonday: {
      label: '下周一',
      description: '创建或复用下周一的日记并插入链接',
    },
    pickDate: {
      label: '选择日期',
      description: '选择日期并插入对应日记链接',
    },
    prompt: {
      title: '选择日记日期',
      description: '选择日期后，会在当前空间创建或复用对应日记，并在光标位置插入内部链接。',
      confirm: '插入链接',
      invalid: '请选择有效日期',
    },
    invalidDate: '日期格式无效',
    linked: '已链接 {{date}} 日记',
    createdAndLinked: '已创建并链接 {{date}} 日记',
    linkedWorkspace: '已链接工作区 {{date}} 日记',
    madeForWorkspace: '已创建并链接工作区 {{date}} 日记',
    failed: '创建日期日记失败',
  },
}

/**
 * The type of this object also feeds the declaration at the end, so adding or renaming a key here
 * changes the text keys known to the type checker.
 */
const en = {
  journal: {
    scope: {
      personal: 'Personal journal',
      workspace: 'Workspace journal',
    },
    category: 'Dates & journals',
    now: {
      label: 'Now',
      description: 'Insert the current local date and time',
    },
    yesterday: {
      label: 'Yesterday',
      description: "Link yesterday's journal, creating it if needed",
    },
    today: {
      label: 'Today',
      description: "Link today's journal, creating it if needed",
    },
    tomorrow: {
      label: 'Tomorrow',
      description: "Link tomorrow's journal, creating it if needed",
    },
    dayAfterTomorrow: {
      label: 'Day after tomorrow',
      description: 'Link the journal of the day after tomorrow, creating it if needed',
    },
    thisMonday: {
      label: 'This Monday',
      description: "Link this Monday's journal, creating it if needed",
    },
    nextMonday: {
      label: 'Next Monday',
      description: "Link next Monday's journal, creating it if needed",
    },
    pickDate: {
      label: 'Pick a date',
      description: 'Pick a date and link its journal',
    },
    prompt: {
      title: 'Choose the journal date',
      description: 'The journal of that date is found or created in the current space, and linked at the caret.',
      confirm: 'Insert link',
      invalid: 'Please choose a valid date',
    },
    invalidDate: 'Invalid date',
    linked: 'Linked the journal of {{date}}',
    createdAndLinked: 'Created and linked the journal of {{date}}',
    linkedWorkspace: 'Linked the workspace journal of {{date}}',
    madeForWorkspace: 'Created and linked the workspace journal of {{date}}',
    failed: 'Failed to create the journal',
  },
}

addTexts({ 'zh-CN': zhCN, en })

/**
 * Interface merging adds these keys to the ones declared elsewhere, so the property needs a name
 * of its own. That name, `journals`, isn't part of a key: lookups start with `journal`, the top
 * level of the object.
 */
declare module '@/i18n/keys' {
  interface TextSources {
    journals: typeof en
  }
}
