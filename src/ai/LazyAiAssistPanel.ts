import { lazyDialog } from '@/ui/lazyComponent'

/** For both editors. The panel opens as soon as its code is there. */
export const LazyAiAssistPanel = lazyDialog(async () => (await import('./AiAssistPanel')).AiAssistPanel)
