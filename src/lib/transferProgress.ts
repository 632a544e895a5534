/** Progress of an import, export or backup. Each has its own phases. */
export interface TransferProgress {
  phase: string
  current: number
  total: number
  message: string
}

export type OnProgress = (progress: TransferProgress) => void
