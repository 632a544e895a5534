/**
 * English texts for adding, creating and colouring tags; `createTag` shows the typed name
 * unchanged.
 */
export const tags = {
  addTagPlaceholder: 'Add tag...',
  createTag: 'Create tag "{{name}}"',
  changeColor: 'Change color',
  tagColor: 'Tag color',
}
