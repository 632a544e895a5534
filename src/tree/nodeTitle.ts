import { t } from '@/i18n'
import type { KnowledgeTreeNode } from './model'

/** What a node is called wherever it is shown or named. */
export const nodeTitle = ({ title }: Pick<KnowledgeTreeNode, 'title'>) => title || t('common.untitledNote')
