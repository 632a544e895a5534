/*
 * Tells listeners, such as useEmbeddingSettings, that the AI providers have changed and which one
 * is active, or null if the caller doesn't say.
 */
import { announce } from '@/lib/events'

export function notifyAiProfilesChanged(activeProfileId: string | null = null): void {
  announce('sorna:ai-profiles-changed', { activeProfileId })
}
