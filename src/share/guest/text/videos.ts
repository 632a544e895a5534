import { resolveVideoEmbed } from '@/content/schema/resolveVideoEmbed'

/** URL of the player for a video on a known site. null for all other addresses. */
export function getPlayerUrl(address: string): string | null {
  const embed = resolveVideoEmbed(address)
  return embed?.kind === 'iframe' ? embed.embedUrl : null
}
