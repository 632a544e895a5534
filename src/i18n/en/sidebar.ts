/**
 * English texts for the sidebar: navigation labels, switching the rail's display, and the
 * questions asked before deleting or leaving cloud mode. Deleting a notebook or note is described
 * as a move to trash, while a deleted tag is removed from all notes, so the questions are not
 * interchangeable. Leaving cloud mode has two versions; the one ending in `WithQueue` warns that
 * pending offline changes will be discarded and belongs where such changes exist.
 */
export const sidebar = {
  importUrlPrompt: 'Paste a WeChat article URL (https://mp.weixin.qq.com/s/...)',
  railMode: {
    switchTo: {
      icon: 'Switch to: icons only',
      label: 'Switch to: icons + labels',
      hidden: 'Switch to: hide nav rail',
    },
  },
  moveCannotSelf: 'Cannot move a notebook into itself or its descendants',
  moveFailed: 'Move failed',
  tasks: 'Tasks',
  mindMaps: 'Mind Maps',
  aiChat: 'AI Chat',
  diary: 'Diary',
  fileManager: 'Files',
  shareManagement: 'Share management',
  favorites: 'Favorites',
  trash: 'Trash',
  settings: 'Settings',
  logout: 'Logout',
  switchToLocal: 'Switch back to local offline mode',
  switchToLocalShort: 'Local',
  switchToLocalConfirm:
    'Switch back to local offline mode? Cloud data will not be deleted, and local data will remain available.',
  switchToLocalConfirmWithQueue:
    'Switch back to local offline mode? This cloud account still has pending offline changes; switching will discard those pending changes. Cloud data will not be deleted.',
  deleteNotebookConfirm:
    'Are you sure you want to delete "{{name}}"? All notes in this notebook and its sub-notebooks will be moved to Trash. You can restore them or delete permanently from there.',
  deleteNoteConfirm: 'Are you sure you want to delete this note? It will be moved to trash.',
  confirmDeleteTag: 'Are you sure you want to delete the tag "{{name}}"? It will be removed from all notes.',
  taskCount: '{{count}} task',
  taskCount_plural: '{{count}} tasks',
}
