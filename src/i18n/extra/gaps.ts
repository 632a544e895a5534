import type { TextTree } from '../resources'

// Texts that screens ask for and the dictionaries lack, so that no language shows another one's text or a bare key.
export const zhCNGaps: TextTree = {}

export const enGaps: TextTree = {}
