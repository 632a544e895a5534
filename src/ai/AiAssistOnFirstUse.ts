import { dialogOnFirstUse } from '@/ui/onFirstUse'

/** For both editors. The panel opens as soon as its code is there. */
export const AiAssistOnFirstUse = dialogOnFirstUse(async () => (await import('./AiAssistPanel')).AiAssistPanel)
