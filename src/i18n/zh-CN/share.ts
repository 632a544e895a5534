/**
 * Chinese texts for the outline beside shared content.
 */
export const share = {
  outline: {
    title: '大纲',
    empty: '当前分享内容暂无大纲',
    open: '打开大纲',
    close: '关闭大纲',
  },
}
