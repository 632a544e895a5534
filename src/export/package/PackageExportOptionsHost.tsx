import { useSyncExternalStore } from 'react'
import { onFirstUse } from '@/ui/onFirstUse'
import { packageExportQuestions } from './packageExportQuestions'

const PackageExportOptionsDialog = onFirstUse(
  async () => (await import('./PackageExportOptionsDialog')).PackageExportOptionsDialog,
  { Waiting: () => null },
)

/** Where the question about a team's package opens, each with a box of its own. */
export function PackageExportOptionsHost() {
  const request = useSyncExternalStore(packageExportQuestions.subscribe, packageExportQuestions.first)
  return request && <PackageExportOptionsDialog key={request.id} onAnswer={request.answer} />
}
