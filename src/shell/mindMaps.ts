type CreateMindMap = (mermaid: string) => Promise<string>

/** Creates a mind map and returns its id. null until the mind map feature provides it. */
export let createMindMap: CreateMindMap | null = null

export function provideMindMaps(implementation: CreateMindMap): void {
  createMindMap = implementation
}
