/*
 * Holds the colors and markers that a mind map can use. Two schemes by depth exist side by side:
 * `mindMapDepthStyle` picks from four fixed styles, while a theme has three levels. The helpers
 * `swatch` and `level` build the same color type, with a derived or an explicit border.
 */
import type { TextKey } from '@/i18n'
import type { MindMapColors } from './document'
import './texts'

interface DepthStyle {
  bg: string
  text: string
  border: string
}

interface MindMapTheme {
  name: string
  nameKey: TextKey
  /** Colors of the root, its children, and all deeper levels. */
  levels: readonly [MindMapColors, MindMapColors, MindMapColors]
}

/** Colors by depth for exported files. On the screen, design tokens are used. */
const depthStyles: readonly DepthStyle[] = [
  { bg: 'rgb(99,102,241)', text: '#fff', border: 'rgb(99,102,241)' },
  { bg: '#f0f4ff', text: 'rgb(55,65,81)', border: '#dbeafe' },
  { bg: '#f8fafc', text: 'rgb(55,65,81)', border: '#e2e8f0' },
  { bg: '#fafafa', text: 'rgb(55,65,81)', border: '#e5e7eb' },
]

/** Colors assigned in turn to frames around several nodes. */
export const boundaryColors = ['#6366f1', '#22c55e', '#f59e0b', '#ef4444', '#8b5cf6', '#06b6d4'] as const

/**
 * `as const` keeps the keys as literal types, while `satisfies` still checks that each `labelKey`
 * is a known text.
 */
export const mindMapMarkers = [
  { key: 'done', labelKey: 'mindMap.markerDone' },
  { key: 'todo', labelKey: 'mindMap.markerTodo' },
  { key: 'priority-high', labelKey: 'mindMap.markerPriorityHigh' },
  { key: 'warning', labelKey: 'mindMap.markerWarning' },
  { key: 'idea', labelKey: 'mindMap.markerIdea' },
  { key: 'pin', labelKey: 'mindMap.markerPin' },
] as const satisfies readonly { key: string; labelKey: TextKey }[]

/**
 * Depths beyond the table share its last style: depth 7 gives index min(7, 3) = 3. The depth must
 * not be negative, because the cast hides the `undefined` that would result.
 */
export const mindMapDepthStyle = (depth: number) => depthStyles[Math.min(depth, depthStyles.length - 1)] as DepthStyle

/**
 * The border repeats the background, so a swatch has no visible outline.
 */
const swatch = (bg: string, color = '#fff'): MindMapColors => ({ bg, color, border: bg })

/**
 * Strong backgrounds use the default white text, pale ones a dark gray. `swatch` is wrapped in a
 * function because `map` would otherwise pass the index as `color`.
 */
export const mindMapSwatches: readonly MindMapColors[] = [
  ...['#6366f1', '#3b82f6', '#22c55e', '#f59e0b', '#ef4444', '#8b5cf6', '#ec4899', '#06b6d4'].map((bg) => swatch(bg)),
  ...['#f0fdf4', '#fff7ed', '#faf5ff', '#fef2f2'].map((bg) => swatch(bg, '#374151')),
]

/**
 * Takes the border separately, since the themes use one that differs from the background.
 */
const level = (bg: string, color: string, border: string): MindMapColors => ({ bg, color, border })

export const mindMapThemes: readonly MindMapTheme[] = [
  {
    name: 'Indigo',
    nameKey: 'mindMap.themeIndigo',
    levels: [
      level('#6366f1', '#fff', '#4f46e5'),
      level('#eef2ff', '#374151', '#c7d2fe'),
      level('#e0e7ff', '#374151', '#a5b4fc'),
    ],
  },
  {
    name: 'Emerald',
    nameKey: 'mindMap.themeEmerald',
    levels: [
      level('#10b981', '#fff', '#059669'),
      level('#ecfdf5', '#374151', '#a7f3d0'),
      level('#d1fae5', '#374151', '#6ee7b7'),
    ],
  },
  {
    name: 'Sunset',
    nameKey: 'mindMap.themeSunset',
    levels: [
      level('#f97316', '#fff', '#ea580c'),
      level('#fff7ed', '#374151', '#fed7aa'),
      level('#ffedd5', '#374151', '#fdba74'),
    ],
  },
  {
    name: 'Rose',
    nameKey: 'mindMap.themeRose',
    levels: [
      level('#f43f5e', '#fff', '#e11d48'),
      level('#fff1f2', '#374151', '#fecdd3'),
      level('#ffe4e6', '#374151', '#fda4af'),
    ],
  },
  {
    name: 'Dark',
    nameKey: 'mindMap.themeDark',
    levels: [
      level('#18181b', '#fafafa', '#3f3f46'),
      level('#27272a', '#e4e4e7', '#3f3f46'),
      level('#3f3f46', '#fafafa', '#52525b'),
    ],
  },
]
