/*
 * Defines the starting maps a user can choose from and turns them into documents. Each outline
 * holds both languages side by side, and `createTemplateDocument` picks one while it walks the
 * tree, so the created map contains plain text in a single language. The blank template has no
 * outline, which both functions below treat as a case of its own.
 */
import { type TextKey, t } from '@/i18n'
import type { MindMapDocument, MindMapNode } from './document'
import './texts'

/** A text in both languages, followed by its children. */
type Outline = readonly [zh: string, en: string, ...below: Outline[]]

export interface MindMapTemplate {
  nameKey: TextKey
  icon: string
  /** Omitted for an empty map, which the server creates. */
  root?: Outline
}

export const mindMapTemplates: readonly MindMapTemplate[] = [
  { nameKey: 'mindMap.templateBlank', icon: '📜' },
  {
    nameKey: 'mindMap.templateProject',
    icon: '💻',
    root: [
      '项目计划',
      'Project Plan',
      ['目标', 'Goals', ['核心目标', 'Main goal'], ['关键指标', 'Key figures']],
      ['任务', 'Tasks', ['待办', 'To do'], ['进行中', 'In progress'], ['已完成', 'Done']],
      ['时间线', 'Timeline', ['Q1', 'Q1'], ['Q2', 'Q2']],
    ],
  },
  {
    nameKey: 'mindMap.templateMeeting',
    icon: '📝',
    root: [
      '会议纪要',
      'Meeting Notes',
      ['参会人', 'Participants'],
      ['议题', 'Topics', ['议题 1', 'Topic 1', ['结论', 'Conclusion'], ['待跟进', 'To follow up']]],
      ['行动项', 'Actions', ['负责人 | 截止日期', 'Owner | Due date']],
    ],
  },
  {
    nameKey: 'mindMap.templateReading',
    icon: '📚',
    root: [
      '读书笔记',
      'Reading Notes',
      ['书名 / 作者', 'Title / Author'],
      ['核心观点', 'Main ideas', ['观点 1', 'Idea 1'], ['观点 2', 'Idea 2']],
      ['重要摘录', 'Quotes'],
      ['我的思考', 'My thoughts'],
    ],
  },
  {
    nameKey: 'mindMap.templateAnalysis',
    icon: '🔍',
    root: [
      '问题分析',
      'Problem Analysis',
      ['问题描述', 'The problem'],
      ['原因分析', 'Causes', ['根因 1', 'Cause 1'], ['根因 2', 'Cause 2']],
      ['解决方案', 'Solutions', ['方案 A', 'Solution A'], ['方案 B', 'Solution B']],
      ['行动计划', 'Plan of action'],
    ],
  },
]

/** Creates the map of a template. Ids reflect the position: n1, n1a, n1a1. */
export function createTemplateDocument({ root }: MindMapTemplate, isChinese: boolean): MindMapDocument | null {
  // Null tells the caller that there is no local document to start from.
  if (!root) return null
  function createNode([zh, en, ...subtopics]: Outline, id: string, depth: number): MindMapNode {
    return {
      id,
      text: isChinese ? zh : en,
      children: subtopics.map((child, index) => {
        // Even depths count with digits from 1 and odd depths with letters from a, so neighbouring
        // levels stay distinct without a separator. In the meeting template, Topics is n2, its
        // child is n2a, and To follow up is n2a2. The letters reach z at the 26th subtopic.
        const suffix = depth % 2 === 0 ? String(index + 1) : String.fromCharCode(97 + index)
        return createNode(child, depth === 0 ? `n${suffix}` : id + suffix, depth + 1)
      }),
    }
  }
  return { root: createNode(root, 'root', 0) }
}

/**
 * A blank map gets the general untitled name, not the name of its template.
 */
export const getTemplateTitle = ({ nameKey, root }: MindMapTemplate) => t(root ? nameKey : 'mindMap.untitled')
