/*
 * Holds the wording of the folder sync settings and the small functions that turn stored values
 * into it. Texts sit in one table keyed by name, and the label functions build a key from a value,
 * such as `status.synced` or `schedule30`, and hand it to the caller's `text` function. Values
 * without a key fall back to a general label or to the value itself, so unfamiliar data still
 * shows something. The choices for schedules and file types are plain constants, and sizes are
 * formatted without any text lookup.
 */
import type { useInlineTexts } from '@/i18n/inlineTexts'

/**
 * Each entry is a pair, Chinese first and English second; nothing but the order marks the
 * language. Words in braces, such as {imported} or {count}, are places for values and must be
 * spelled alike in both halves. Keys such as `status.error` and `schedule60` are put together at
 * run time, so a search for the full key does not find their use. `as const` keeps keys and texts
 * as literal types, from which FolderSyncText is derived.
 */
export const folderSyncTexts = {
  heading: ['本地文件夹同步', 'Folders of this computer'],
  intro: [
    '把本地或已挂载目录安全地单向投影到个人空间或工作区笔记本。支持增量扫描、重命名识别、排除规则、删除策略和编辑冲突保护。',
    'Files of a folder become notes in a notebook of yours or of a workspace, and later changes follow. Nothing is ever written back to the folder.',
  ],
  add: ['添加文件夹', 'Add folder'],
  safety: [
    '安全边界：拒绝系统根目录、用户主目录、符号链接/目录联接和越界路径；单文件最多 50MB，单轮最多 10,000 个文件、累计读取最多 1GB。达到限制时会停止本轮并保留旧索引，不会误判大批文件已删除。',
    'System and home folders, and links that lead elsewhere, are refused. A file may have 50 MB, a run 10,000 files and 1 GB. Beyond that a run stops and changes nothing; no file counts as deleted by mistake.',
  ],
  loading: ['正在加载同步配置…', 'Loading…'],
  empty: ['尚未配置同步文件夹', 'No folder is synced yet'],
  emptyHint: [
    '添加后默认关闭自动同步，确认目标与安全策略后再启用。',
    'A new folder waits until you have checked where its notes go and how they are treated.',
  ],
  desktopOnly: ['文件夹同步仅支持 Electron 桌面端', 'Folders can only be synced in the desktop app'],
  desktopOnlyHint: [
    'Web 与移动端不会获得本机文件系统访问权限。',
    'Browsers and phones are given no access to the files of the computer.',
  ],
  noNotebook: ['请先创建一个有写入权限的笔记本', 'Create a notebook first that you may write in'],
  known: ['该文件夹已经配置过同步', 'This folder is synced already'],
  createFailed: ['创建同步配置失败', 'The folder could not be added'],
  added: ['已添加同步文件夹，请确认策略后启用', 'Folder added. Check its settings, then turn it on'],
  syncFailed: ['同步失败', 'Sync failed'],
  done: [
    '同步完成：新增 {imported}，更新 {updated}，删除处理 {deleted}，停止跟踪 {detached}，跳过 {skipped}，冲突 {conflicts}，失败 {failed}',
    'Synced: {imported} new, {updated} updated, {deleted} deleted, {detached} no longer followed, {skipped} skipped, {conflicts} conflicts, {failed} failed',
  ],
  saveFailed: ['保存失败', 'The settings could not be saved'],
  saved: ['同步策略已保存', 'Settings saved'],
  removeTitle: ['移除该同步文件夹？', 'Stop syncing this folder?'],
  removeText: [
    '只删除本机同步配置和索引，不会删除本地文件，也不会自动删除已导入的 Sorna 笔记。',
    'Only the settings on this computer go. Your files and the notes made of them stay.',
  ],
  removed: ['同步配置已移除', 'The folder is no longer synced'],
  removeFailed: ['移除失败', 'The folder could not be removed'],

  personal: ['个人空间', 'Personal'],
  currentSpace: ['当前空间', 'Current space'],

  target: ['目标：', 'To: '],
  noTarget: ['未选择', 'not chosen'],
  on: ['已启用', 'On'],
  off: ['已停用', 'Off'],
  conflictBadge: ['冲突：', 'Edited: '],
  deletionBadge: ['删除：', 'Deleted: '],
  run: ['立即扫描并同步', 'Scan and sync now'],
  edit: ['编辑配置', 'Edit settings'],
  remove: ['移除同步目录', 'Stop syncing this folder'],
  otherAccount: [
    '此文件夹由其他账号设置，只有该账号会同步它。',
    'Another account set this folder up. Only that one syncs it.',
  ],
  unknownAccount: [
    '此设备不再记得该文件夹由谁设置。保存策略或手动同步后，将由当前账号同步。',
    'This device has forgotten who set the folder up. Sync it or save its settings, and it is yours.',
  ],
  scanned: ['扫描：', 'Scanned: '],
  synced: ['同步：', 'Synced: '],
  total: ['文件', 'Files'],
  addedCount: ['新增', 'New'],
  changedCount: ['变更', 'Changed'],
  deletedCount: ['删除', 'Deleted'],
  skippedCount: ['跳过', 'Skipped'],
  errors: ['错误', 'Errors'],
  openReport: ['查看扫描报告与错误', 'Show report and errors'],
  closeReport: ['收起扫描报告', 'Hide report'],

  oneWay: ['单向同步与冲突保护', 'One way, and no edit is lost'],
  oneWayHint: [
    '本地文件夹是数据源。Sorna 不会反向修改本地文件；检测到同步笔记在 Sorna 内被编辑时，默认停止覆盖并在报告中标记冲突。',
    'The folder is the source, and its files are never changed. When a note was edited in Sorna, its file no longer replaces it unless you say so, and the report shows the conflict.',
  ],
  targetField: ['目标空间 / 笔记本', 'Space / notebook'],
  chooseTarget: ['请选择目标笔记本', 'Choose a notebook'],
  schedule: ['扫描频率', 'How often'],
  conflictField: ['Sorna 编辑冲突', 'When a note was edited in Sorna'],
  deletionField: ['源文件删除后', 'When a file is deleted'],
  subfolders: ['扫描子文件夹', 'Include subfolders'],
  extract: ['提取 PDF / DOCX 文本用于搜索', 'Find PDF and Word files by their text'],
  automatic: ['启用自动同步', 'Sync automatically'],
  fileTypes: ['文件类型', 'Kinds of files'],
  exclusions: ['排除规则', 'Left out'],
  exclusionsPlaceholder: [
    '每行一条，例如：\n**/draft/**\n*.tmp\nprivate-*',
    'One a line, for example:\n**/draft/**\n*.tmp\nprivate-*',
  ],
  exclusionsHint: [
    '支持 *、**、?；也可在同步根目录创建 .sornaignore。最多 10 条自定义规则。选择“停止跟踪”后，发生冲突的精确路径会自动加入此列表。',
    '*, ** and ? stand for other characters. A file .sornaignore in the folder works, too. Up to 10 rules. Files that notes no longer follow after a conflict are added here.',
  ],
  save: ['保存同步策略', 'Save'],

  schedule0: ['仅手动', 'Only by hand'],
  schedule10: ['每 10 分钟', 'Every 10 minutes'],
  schedule30: ['每 30 分钟', 'Every 30 minutes'],
  schedule60: ['每小时', 'Every hour'],
  schedule360: ['每 6 小时', 'Every 6 hours'],
  schedule1440: ['每天', 'Every day'],
  scheduleOther: ['自定义', 'Custom'],

  'conflict.protect': ['停止覆盖并提示（推荐）', 'Keep it and tell me (recommended)'],
  'conflict.copy': ['先保留 Sorna 副本，再用源文件更新', 'Keep a copy, then update from the file'],
  'conflict.overwrite': ['始终由源文件覆盖', 'Always update from the file'],
  'conflict.detach': ['保留 Sorna 编辑，并停止跟踪该文件', 'Keep it and no longer follow the file'],
  'conflictShort.protect': ['停止覆盖', 'kept'],
  'conflictShort.copy': ['保留副本', 'copied'],
  'conflictShort.overwrite': ['源文件覆盖', 'replaced'],
  'conflictShort.detach': ['保留编辑并停止跟踪', 'no longer followed'],
  'deletion.keep': ['保留 Sorna 笔记', 'Keep the note'],
  'deletion.trash': ['移入 Sorna 回收站', 'Move the note to the trash'],
  'deletion.detach': ['保留内容并停止跟踪', 'Keep the note and no longer follow the file'],
  'deletionShort.keep': ['保留笔记', 'note kept'],
  'deletionShort.trash': ['移入回收站', 'to the trash'],
  'deletionShort.detach': ['停止跟踪', 'no longer followed'],

  loadingReport: ['正在加载扫描报告…', 'Loading the report…'],
  files: ['文件状态（{count}）', 'Files ({count})'],
  all: ['全部', 'All'],
  noFiles: ['暂无匹配记录', 'No such files'],
  openNote: ['打开对应笔记', 'Open the note'],
  lastLog: ['最近日志', 'Latest entries'],
  noLog: ['暂无日志', 'Nothing has happened yet'],
  'status.new': ['新增', 'New'],
  'status.changed': ['变更', 'Changed'],
  'status.renamed': ['重命名', 'Renamed'],
  'status.synced': ['已同步', 'Synced'],
  'status.unchanged': ['未变化', 'Unchanged'],
  'status.deleted': ['源文件已删除', 'File deleted'],
  'status.skipped': ['已跳过', 'Skipped'],
  'status.error': ['失败', 'Failed'],
  'status.conflict': ['冲突保护', 'Conflict'],
} as const

/**
 * Derived from the hook's own signature for this table, so it follows changes to either. The
 * import above is type-only, so this module does not load the hook at run time.
 */
export type FolderSyncText = ReturnType<typeof useInlineTexts<typeof folderSyncTexts>>['text']

/**
 * Minutes between runs; null means only by hand, and the scheduler skips folders without an
 * interval. A number added here needs an entry in the table named `schedule` plus that number, as
 * 360 has `schedule360`.
 */
export const folderSyncScheduleOptions = [null, 10, 30, 60, 360, 1440] as const

export function scheduleLabel(minutes: number | null, text: FolderSyncText): string {
  // Zero is treated as null, and null is a real match for `find`, so only undefined means that no
  // option fits. 30 gives `schedule30`, 0 and null give `schedule0`, and 45 gives `scheduleOther`.
  const known = folderSyncScheduleOptions.find((option) => option === (minutes || null))
  return text(known === undefined ? 'scheduleOther' : `schedule${known ?? 0}`)
}

export const folderSyncFileTypes = ['.md', '.markdown', '.txt', '.html', '.htm', '.pdf', '.docx'] as const

/** Shells may know further words. */
export function folderSyncStatusLabel(status: string, text: FolderSyncText): string {
  const key = `status.${status}`
  // A status without an entry is shown as it came: `synced` gives the text of `status.synced`,
  // while `queued` stays `queued`. The cast is needed because `in` does not narrow a string to the
  // keys of the table.
  return key in folderSyncTexts ? text(key as keyof typeof folderSyncTexts) : status
}

/**
 * Works in steps of 1024 and stops at MB: 500 gives `500 B`, 2048 gives `2 KB`, 1,572,864 gives
 * `1.5 MB`, and three times 1024 MB gives `3072.0 MB`. Missing, zero, negative and non-finite
 * sizes become `0 B`, so neither NaN nor a minus sign reaches the page.
 */
export function formatFolderSyncSize(size: number | undefined): string {
  if (!size || !Number.isFinite(size) || size < 0) return '0 B'
  if (size < 1024) return `${size} B`
  return size < 1024 ** 2 ? `${(size / 1024).toFixed(0)} KB` : `${(size / 1024 ** 2).toFixed(1)} MB`
}
