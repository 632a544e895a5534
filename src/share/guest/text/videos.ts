import { resolveVideoEmbed } from '@/content/schema/resolveVideoEmbed'

/** The player of a known site of videos. null: nothing that guests get to see in a frame. */
export function playerAddress(address: string): string | null {
  const embed = resolveVideoEmbed(address)
  return embed?.kind === 'iframe' ? embed.embedUrl : null
}
