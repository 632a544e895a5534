/*
 * Passes each reported step of an import to the subscribed listeners, so that the reporting code
 * needs no reference to them.
 */
import { createListeners } from '@/lib/listeners'
import type { TransferProgress } from '@/lib/transferProgress'

export type SiyuanImportStep =
  | { step: 'sending' }
  | { step: 'storing'; progress?: TransferProgress }
  | { step: 'done' }
  | { step: 'failed'; error: unknown }

const listeners = createListeners<[step: SiyuanImportStep]>()
export const onSiyuanImport = listeners.add

export function reportSiyuanImport(step: SiyuanImportStep): void {
  listeners.notify(step)
}
