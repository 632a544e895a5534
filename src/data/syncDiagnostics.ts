import { saveBlobLocally } from '@/files/download'
import { messageOf } from '@/lib/errors'
import { exportQueueDiagnostics } from '@/offline'
import { toast } from '@/shell/feedback'

/** Downloads all unsent changes with their texts, and the trace of the notes' last texts. */
export async function downloadSyncDiagnostics(): Promise<void> {
  try {
    const blob = new Blob([await exportQueueDiagnostics()], { type: 'application/json;charset=utf-8' })
    await saveBlobLocally(blob, `sorna-sync-diagnostics-${new Date().toISOString().replace(/[:.]/g, '-')}.json`)
  } catch (error) {
    toast.error(messageOf(error))
  }
}
