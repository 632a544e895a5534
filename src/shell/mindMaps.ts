/** Makes a mind map of a diagram's source, and gives its id. */
type MakeMindMap = (mermaid: string) => Promise<string>

/** What the mind maps lend to the features below them. null: there are none. */
export let makeMindMap: MakeMindMap | null = null

export function provideMindMaps(own: MakeMindMap): void {
  makeMindMap = own
}
