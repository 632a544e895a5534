/**
 * Chinese texts for the changelog, its current version and its full history.
 */
export const whatsNew = {
  title: '更新日志',
  currentVersion: '当前版本',
  newBadge: '本次更新',
  empty: '暂无更新记录',
  loadFailed: '更新日志加载失败',
  viewAll: '查看完整历史',
  gotIt: '我知道了',
}
