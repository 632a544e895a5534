/*
 * Holds the fixed list of rail entries and turns it into the groups to draw. The feature switches
 * of a workspace first filter the list, then the remaining items are split by group. Within a
 * group, items keep the order of the list.
 */
import {
  CalendarDays,
  Folder,
  type LucideIcon,
  Network,
  Share2,
  Sparkles,
  SquareCheck,
  Star,
  Trash2,
} from 'lucide-react'
import type { WorkspaceFeatures } from '@/api/routes/accounts'
import type { TextKey } from '@/i18n'
import type { ViewMode } from '@/shell/store'

interface RailItem {
  icon: LucideIcon
  labelKey: TextKey
  mode: ViewMode
  /**
   * Items without it can't be hidden by a switch.
   */
  feature?: keyof WorkspaceFeatures
  /** Disabled if notes are switched off. */
  isNotesFeature?: true
  group: 'workspace' | 'modules' | 'tools'
}

export const RAIL_ITEMS: readonly RailItem[] = [
  {
    mode: 'favorites',
    group: 'workspace',
    feature: 'favorites',
    isNotesFeature: true,
    labelKey: 'sidebar.favorites',
    icon: Star,
  },
  { mode: 'files', group: 'workspace', feature: 'files', labelKey: 'sidebar.fileManager', icon: Folder },
  { mode: 'trash', group: 'workspace', isNotesFeature: true, labelKey: 'sidebar.trash', icon: Trash2 },
  { mode: 'diary', group: 'modules', feature: 'diaries', labelKey: 'sidebar.dailyRecords', icon: CalendarDays },
  { mode: 'tasks', group: 'modules', feature: 'tasks', labelKey: 'sidebar.tasks', icon: SquareCheck },
  { mode: 'mindmaps', group: 'modules', feature: 'mindmaps', labelKey: 'sidebar.mindMaps', icon: Network },
  { mode: 'ai-chat', group: 'tools', isNotesFeature: true, labelKey: 'sidebar.aiChat', icon: Sparkles },
  { mode: 'shares', group: 'tools', labelKey: 'sidebar.shareManagement', icon: Share2 },
]

/** Visible items by group, without empty groups. null: all features are on. */
export function groupRailItems(features: Partial<WorkspaceFeatures> | null): RailItem[][] {
  // Only an explicit false hides an item; a missing key counts as on. Items marked
  // `isNotesFeature` are not filtered here.
  const shown = RAIL_ITEMS.filter(({ feature }) => !feature || !features || features[feature] !== false)
  // This array sets the order of the groups. An item whose group is missing from it would be
  // dropped without a type error.
  const groups = ['workspace', 'modules', 'tools'].map((group) => shown.filter((item) => item.group === group))
  return groups.filter((group) => group.length > 0)
}
