/**
 * Chinese texts for the Markdown source, preview and split views.
 */
export const markdown = {
  view: {
    source: '源码',
    preview: '预览',
    split: '分屏',
    resizeSplit: '拖拽调整分屏宽度',
  },
  preview: {
    imageLoadFailed: '图片加载失败',
    empty: '暂无内容',
  },
}
