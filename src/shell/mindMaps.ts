type MakeMindMap = (mermaid: string) => Promise<string>

/** Creates a mind map and returns its id. null until the mind map feature provides it. */
export let makeMindMap: MakeMindMap | null = null

export function provideMindMaps(own: MakeMindMap): void {
  makeMindMap = own
}
