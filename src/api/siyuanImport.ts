import type { TransferProgress } from '@/lib/transferProgress'

/** How far an archive on its way to the server has come. */
export type SiyuanImportStep =
  | { step: 'sending' }
  | { step: 'storing'; progress?: TransferProgress }
  | { step: 'done' }
  | { step: 'failed'; error: unknown }

const listeners = new Set<(step: SiyuanImportStep) => void>()

export function onSiyuanImport(listener: (step: SiyuanImportStep) => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

export function reportSiyuanImport(step: SiyuanImportStep): void {
  for (const listener of listeners) listener(step)
}
