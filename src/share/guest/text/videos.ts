/*
 * Returns the player address of embeds shown in an iframe, otherwise null.
 */
import { resolveVideoEmbed } from '@/content/schema/resolveVideoEmbed'

export function getPlayerUrl(address: string): string | null {
  const embed = resolveVideoEmbed(address)
  return embed?.kind === 'iframe' ? embed.embedUrl : null
}
