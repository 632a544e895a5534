import { onFirstUse } from '@/ui/onFirstUse'

const Nothing = () => null

/** Until it is there, the source is. */
export const LivePreviewOnFirstUse = onFirstUse(async () => (await import('./LivePreview')).LivePreview, {
  Waiting: Nothing,
})
