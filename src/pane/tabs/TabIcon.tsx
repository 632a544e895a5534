/*
 * Picks a tab's icon: a lock comes before the format, and formats other than Markdown get the text
 * file.
 */
import { FileText, Hash, Lock } from 'lucide-react'
import type { NoteTab } from '@/shell/store'

export function TabIcon({ tab }: { tab: NoteTab }) {
  const Icon = tab.isLocked ? Lock : tab.contentFormat === 'markdown' ? Hash : FileText
  return <Icon aria-hidden className="size-3.5 text-faint" />
}
