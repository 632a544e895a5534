import { formatBytes } from '@/lib/formatBytes'
import { type ContentProfile, profileContent } from './contentProfile'

export type EditorRuntimeReason =
  | 'serialized-size'
  | 'line-count'
  | 'long-line'
  | 'code-block-count'
  | 'node-count'
  | 'media-count'
  | 'runtime-long-task'
  | 'initialization-timeout'

/** Never changed once made: a change makes a new record. */
export interface EditorRuntimeDecision {
  readonly mode: EditorRuntimeMode
  readonly reasons: EditorRuntimeReason[]
  readonly disabledCapabilities: EditorCapability[]
  readonly capabilities: Readonly<EditorCapabilities>
  readonly profile: ContentProfile
}

/** How much an editor does for a note, from everything to showing it only. */
const editorRuntimeModes = ['normal', 'viewport-optimized', 'lightweight-edit', 'emergency-readonly'] as const
export type EditorRuntimeMode = (typeof editorRuntimeModes)[number]

/** Each capability, its public name, and the first mode that does without it. */
const capabilityTable = [
  ['editable', 'editable', 'emergency-readonly'],
  ['livePreview', 'live-preview', 'lightweight-edit'],
  ['syntaxHighlight', 'syntax-highlight', 'lightweight-edit'],
  ['eagerHeavyNodes', 'eager-heavy-nodes', 'viewport-optimized'],
  ['wholeDocumentAnalysis', 'whole-document-analysis', 'viewport-optimized'],
  ['realtimeDecorations', 'realtime-decorations', 'lightweight-edit'],
  ['collaboration', 'collaboration', 'emergency-readonly'],
  ['richNodeToolbars', 'rich-node-toolbars', 'lightweight-edit'],
] as const

type EditorCapability = (typeof capabilityTable)[number][1]
type EditorCapabilities = Record<(typeof capabilityTable)[number][0], boolean>

/** Reached from the figure on. Heavy nodes are media and code blocks; code blocks alone count from half of theirs on. */
export const EDITOR_RUNTIME_THRESHOLDS = {
  markdown: {
    viewport: { characters: 180_000, lines: 4000, longestLine: 3500, codeBlocks: 80 },
    lightweight: { characters: 750_000, lines: 20_000, longestLine: 8000 },
  },
  richText: {
    viewport: { characters: 100_000, nodes: 2500, mediaNodes: 8, heavyNodes: 40 },
    lightweight: { characters: 350_000, nodes: 8000, heavyNodes: 120 },
    /** Of what was written, whatever its blocks carry beside. */
    emergency: { characters: 1_000_000, nodes: 20_000 },
  },
} as const

export const modeRank = (mode: EditorRuntimeMode) => editorRuntimeModes.indexOf(mode)

/** Measures a note's stored text and says how to edit it. Changes nothing. */
export function decideEditorRuntime(note: {
  content?: string | null
  contentText?: string | null
  contentFormat?: string | null
}): EditorRuntimeDecision {
  return decideByProfile(profileContent(note.content || note.contentText || '', note.contentFormat))
}

function decideByProfile(profile: ContentProfile): EditorRuntimeDecision {
  return profile.contentFormat === 'markdown' ? decideMarkdownRuntime(profile) : decideRichTextRuntime(profile)
}

/** Even four times as much would be a normal note: where it is slow, something else is to blame. */
export const isFarBelowLimits = (profile: ContentProfile) => decideForTimes(4, profile).mode === 'normal'

/** Even half of it would be too much for an editor of this mode. */
export function isFarBeyondMode(mode: EditorRuntimeMode, profile: ContentProfile): boolean {
  return modeRank(decideForTimes(0.5, profile).mode) > modeRank(mode)
}

function decideForTimes(times: number, profile: ContentProfile): EditorRuntimeDecision {
  const figures = Object.entries(profile).map(([name, value]) => [
    name,
    typeof value === 'number' ? value * times : value,
  ])
  return decideByProfile(Object.fromEntries(figures))
}

/** A little more, and this rich text could only be read. */
export function isNearlyTooLong({ writtenCharacters, approximateNodes }: ContentProfile): boolean {
  const { characters, nodes } = EDITOR_RUNTIME_THRESHOLDS.richText.emergency
  return writtenCharacters >= characters * 0.9 || approximateNodes >= nodes * 0.9
}

type Check = [reason: EditorRuntimeReason, reached: boolean]

function decideMarkdownRuntime(profile: ContentProfile): EditorRuntimeDecision {
  const { viewport, lightweight } = EDITOR_RUNTIME_THRESHOLDS.markdown
  function sizes(tier: { characters: number; lines: number; longestLine: number }): Check[] {
    return [
      ['serialized-size', profile.characters >= tier.characters],
      ['line-count', profile.lines >= tier.lines],
      ['long-line', profile.longestLine >= tier.longestLine],
    ]
  }
  return decideByTiers(profile, [
    ['lightweight-edit', sizes(lightweight)],
    ['viewport-optimized', [...sizes(viewport), ['code-block-count', profile.codeBlockCount >= viewport.codeBlocks]]],
  ])
}

function decideRichTextRuntime(profile: ContentProfile): EditorRuntimeDecision {
  const { viewport, lightweight, emergency } = EDITOR_RUNTIME_THRESHOLDS.richText
  const mediaNodes = profile.imageCount + profile.attachmentCount + profile.embedCount + profile.tableCount
  const heavyNodes = mediaNodes + profile.codeBlockCount

  function sizes(tier: { characters: number; nodes: number }, characters = profile.characters): Check[] {
    return [
      ['serialized-size', characters >= tier.characters],
      ['node-count', profile.approximateNodes >= tier.nodes],
    ]
  }

  function manyCodeBlocks(tier: { heavyNodes: number }): Check {
    return ['code-block-count', profile.codeBlockCount >= Math.ceil(tier.heavyNodes / 2)]
  }

  return decideByTiers(profile, [
    ['emergency-readonly', sizes(emergency, profile.writtenCharacters)],
    [
      'lightweight-edit',
      [...sizes(lightweight), ['media-count', heavyNodes >= lightweight.heavyNodes], manyCodeBlocks(lightweight)],
    ],
    [
      'viewport-optimized',
      [
        ...sizes(viewport),
        ['media-count', mediaNodes >= viewport.mediaNodes || heavyNodes >= viewport.heavyNodes],
        manyCodeBlocks(viewport),
      ],
    ],
  ])
}

/** The most restrictive tier that finds a reason decides. */
function decideByTiers(
  profile: ContentProfile,
  tiers: readonly [EditorRuntimeMode, readonly Check[]][],
): EditorRuntimeDecision {
  for (const [mode, checks] of tiers) {
    const reasons = checks.filter(([, isReached]) => isReached).map(([reason]) => reason)
    if (reasons.length > 0) return buildEditorRuntimeDecision(mode, reasons, profile)
  }
  return buildEditorRuntimeDecision('normal', [], profile)
}

export function buildEditorRuntimeDecision(
  mode: EditorRuntimeMode,
  reasons: readonly EditorRuntimeReason[],
  profile: ContentProfile,
): EditorRuntimeDecision {
  const isOn = (firstWithout: EditorRuntimeMode) => modeRank(mode) < modeRank(firstWithout)
  return {
    mode,
    reasons: [...new Set(reasons)],
    disabledCapabilities: capabilityTable.filter(([, , without]) => !isOn(without)).map(([, name]) => name),
    capabilities: Object.fromEntries(
      capabilityTable.map(([capability, , without]) => [capability, isOn(without)]),
    ) as EditorCapabilities,
    profile,
  }
}

/** A size for readers: "1023 B", "1.5 KB", "1.0 MB". */
export const formatDocumentSize = (bytes: number) => formatBytes(bytes, { largestUnit: 'MB' })
