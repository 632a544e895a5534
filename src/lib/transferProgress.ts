/** How far an import, an export or a backup has come. Each names its own phases. */
export interface TransferProgress {
  phase: string
  current: number
  total: number
  message: string
}

export type OnProgress = (progress: TransferProgress) => void
