/*
 * Saves a Mermaid diagram as a new map and returns its id; text that can't be parsed or sanitized
 * gives one translated error, while errors of the API call reach the caller unchanged.
 */
import { api } from '@/api'
import { t } from '@/i18n'
import { sliceText } from '@/lib/sliceText'
import type { MindMapDocument } from '../document'
import { parseMermaidMindmap } from './mermaid'
import { sanitizeMindMapTree } from './sanitize'
import '../texts'

export async function createMapFromMermaid(mermaid: string): Promise<string> {
  let document: MindMapDocument
  try {
    document = sanitizeMindMapTree(parseMermaidMindmap(mermaid))
  } catch (error) {
    console.error('Save mindmap error:', error)
    throw new Error(t('mindMapImport.unsuitable'))
  }
  const title = sliceText(document.root.text, 0, 50) || t('mindMap.untitled')
  return (await api.createMindMap({ title, data: JSON.stringify(document) })).id
}
