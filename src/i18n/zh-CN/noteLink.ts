/**
 * Chinese texts for finding a note and inserting a link to it.
 */
export const noteLink = {
  searchPlaceholder: '搜索笔记...',
  noResults: '没有找到匹配的笔记',
  linkCreated: '笔记引用已插入',
}
