/**
 * The shape of a progress report, and the callback that receives it.
 */
export interface TransferProgress {
  phase: string
  current: number
  total: number
  message: string
}

export type OnProgress = (progress: TransferProgress) => void
