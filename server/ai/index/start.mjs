// The other thread of vectorIndex.ts.
import { tsImport } from 'tsx/esm/api'

await tsImport('./indexer.ts', import.meta.url)
