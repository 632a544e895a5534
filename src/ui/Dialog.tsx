/*
 * Hands its props to the dialog that `useOverlays` returns, and renders nothing while there is
 * none.
 */
import type { DialogProps } from './overlays/Dialog'
import { useOverlays } from './useOverlays'

export type { DialogProps } from './overlays/Dialog'

export function Dialog(props: DialogProps) {
  const overlays = useOverlays(props.open, () => props.onOpenChange(false))
  return overlays ? <overlays.Dialog {...props} /> : null
}
