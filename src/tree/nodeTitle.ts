import { t } from '@/i18n'
import { getNodeAncestors, type KnowledgeTreeNode, type TreeIndex } from './model'

export const nodeTitle = ({ title }: Pick<KnowledgeTreeNode, 'title'>) => title.trim() || t('common.untitledNote')

/** The folders above a node. For roots, the name of their section. */
export function nodePath(node: KnowledgeTreeNode, nodes: readonly KnowledgeTreeNode[] | TreeIndex): string {
  const ancestors = getNodeAncestors(node, nodes)
  if (ancestors.length > 0) return ancestors.map(({ title }) => title).join(' / ')
  return t(node.sharedRootId ? 'tree.sharedWithMe' : 'tree.currentSpace')
}
