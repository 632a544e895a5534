import { onFirstUse } from '@/ui/onFirstUse'

/** For both editors. The panel opens as soon as its code is there. */
export const AiAssistOnFirstUse = onFirstUse(async () => (await import('./AiAssistPanel')).AiAssistPanel, {
  Waiting: () => null,
})
