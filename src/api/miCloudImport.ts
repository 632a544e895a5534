/** Notes on their way from the cloud, as the server tells it. */
export interface MiCloudImportJob {
  id: string
  /** The first three: still at work. */
  status: 'queued' | 'running' | 'cancelling' | 'completed' | 'partial' | 'failed' | 'cancelled'
  processed: number
  total: number
  succeeded: number
  failed: number
  currentExternalId?: string
  errors: string[]
  error?: string
}
