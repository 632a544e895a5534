/**
 * Chinese texts for opening or creating the journal entry of today.
 */
export const journal = {
  created: '今日日记已创建',
  opened: '已打开今日日记',
  error: '打开今日日记失败',
  todayJournal: '今日日记',
  noJournals: '暂无日记',
  createToday: '创建今日日记',
}
