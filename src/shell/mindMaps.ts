type MakeMindMap = (mermaid: string) => Promise<string>

/** Provided by the mind map feature for lower folders. null until then. */
export let makeMindMap: MakeMindMap | null = null

export function provideMindMaps(own: MakeMindMap): void {
  makeMindMap = own
}
