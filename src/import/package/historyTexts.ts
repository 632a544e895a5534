/*
 * Maps import modes and batch statuses to translation keys; the Record types make the compiler
 * demand a text for each new value.
 */
import type { ImportBatch, PackageImportMode } from '@/api/routes/packageImports'
import type { TextIn } from '@/i18n'

type Text = TextIn<'importHistory'>

export const modeTexts: Record<PackageImportMode, Text> = {
  sync: 'sync',
  merge: 'merge',
  'into-target': 'intoTarget',
  'new-root': 'newRoot',
}

export const statusTexts: Record<ImportBatch['status'], Text> = {
  completed: 'completed',
  undone: 'isUndone',
  failed: 'failed',
  running: 'running',
}
