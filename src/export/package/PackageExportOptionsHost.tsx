/*
 * Connects the queue of export questions to a dialog that loads on demand.
 */
import { useSyncExternalStore } from 'react'
import { lazyComponent } from '@/ui/lazyComponent'
import { packageExportQuestions } from './packageExportQuestions'

const PackageExportOptionsDialog = lazyComponent(
  async () => (await import('./PackageExportOptionsDialog')).PackageExportOptionsDialog,
  { Waiting: () => null },
)

/** Shows the queued questions about package exports, one at a time. */
export function PackageExportOptionsHost() {
  const request = useSyncExternalStore(packageExportQuestions.subscribe, packageExportQuestions.getCurrent)
  // The key gives each request a new dialog, so a box ticked for one question doesn't carry over
  // to the next.
  return request && <PackageExportOptionsDialog key={request.id} onAnswer={request.answer} />
}
