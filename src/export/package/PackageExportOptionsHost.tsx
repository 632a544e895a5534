import { useSyncExternalStore } from 'react'
import { lazyComponent } from '@/ui/lazyComponent'
import { packageExportQuestions } from './packageExportQuestions'

const PackageExportOptionsDialog = lazyComponent(
  async () => (await import('./PackageExportOptionsDialog')).PackageExportOptionsDialog,
  { Waiting: () => null },
)

/** Where the question about a team's package opens, each with a box of its own. */
export function PackageExportOptionsHost() {
  const request = useSyncExternalStore(packageExportQuestions.subscribe, packageExportQuestions.first)
  return request && <PackageExportOptionsDialog key={request.id} onAnswer={request.answer} />
}
