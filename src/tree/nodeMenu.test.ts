/*
 * Checks which menu entries a node offers, depending on its kind, its capabilities, whether it is
 * shared and whether its note is loaded or locked. Each menu is turned into one line of ids, so a
 * case compares entries, order, separators and disabled state at once.
 */
import { expect, it } from 'vitest'
import type { Note } from '@/api/records'
import type { KnowledgeTreeNode, NodeCapabilities } from './model'
import { buildTreeNodeMenu } from './nodeMenu'

const all = {
  canCreate: true,
  canEdit: true,
  canMove: true,
  canDelete: true,
  canManageMembers: true,
  canReshare: true,
  canDownload: true,
}

/**
 * Holds just the fields that a case needs, hence the cast. A `sharedRootId` marks the node as
 * shared by someone else.
 */
const node = (resourceType: 'note' | 'notebook', capabilities: Partial<NodeCapabilities>, sharedRootId?: string) =>
  ({ resourceType, sharedRootId, access: { source: 'owner', capabilities } }) as KnowledgeTreeNode

/**
 * Unlocked unless a case says otherwise.
 */
const note = (more: Partial<Note>) => ({ isLocked: 0, ...more }) as Note

/** `-` is a separator, `(id)` a disabled entry. */
const shown = (target: KnowledgeTreeNode, loaded: Note | null) =>
  buildTreeNodeMenu(target, loaded)
    .map(({ id, separator, disabled }) => (separator ? '-' : disabled ? `(${id})` : id))
    .join(' ')

const open = 'open split_right split_down'
const flags = 'toggle_pin toggle_favorite toggle_lock'

// While a note is loading, `rename` is enabled but `delete` is not. The shared document lacks
// `move` and the flags despite full capabilities, since those need an own node. `leave` appears
// where the id equals `sharedRootId`.
it.each([
  [
    'own document',
    node('note', all),
    note({}),
    `${open} - create import - ${flags} convert_format - rename share_note move permissions - export_note - delete`,
  ],
  [
    'locked document',
    node('note', all),
    note({ isLocked: 1 }),
    `${open} - create import - ${flags} (convert_format) - (rename) share_note (move) permissions - export_note - (delete)`,
  ],
  [
    'document still loading',
    node('note', { canEdit: true, canDelete: true }),
    null,
    `${open} - (toggle_pin) (toggle_favorite) (toggle_lock) (convert_format) - rename - (delete)`,
  ],
  [
    'shared document',
    node('note', all, 'root'),
    note({}),
    `${open} - create import - rename share_note permissions - export_note - delete`,
  ],
  ['document to read', node('note', {}), note({}), open],
  ['folder that was shared', { ...node('notebook', {}, 'root'), id: 'root' }, null, 'leave'],
  [
    'own folder',
    node('notebook', all),
    null,
    'create import - change_icon folder_password rename share move permissions - export_folder - delete',
  ],
  ['folder to read', node('notebook', {}), null, ''],
])('offers for a(n) %s', (_, target, loaded, expected) => {
  expect(shown(target, loaded)).toBe(expected)
})
