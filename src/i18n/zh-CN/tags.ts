/**
 * Chinese texts for adding, creating and colouring tags; `{{name}}` takes the tag's name.
 */
export const tags = {
  addTagPlaceholder: '添加标签...',
  createTag: '创建标签 "{{name}}"',
  changeColor: '更换颜色',
  tagColor: '标签颜色',
}
