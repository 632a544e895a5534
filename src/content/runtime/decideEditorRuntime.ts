/*
 * Decides how much of the editor runs for a note, based on the profile of its content. Markdown
 * has its own limits, and other formats, HTML included, use those for rich text. Limits are
 * grouped in tiers, and the strictest tier with a reached limit gives the mode, whose rank then
 * switches each capability on or off. The functions keep no state, so the same profile gives the
 * same decision. Two helpers use this to decide again for a scaled profile.
 */
import { formatBytes } from '@/lib/formatBytes'
import { type ContentProfile, profileContent } from './contentProfile'

/**
 * The last two reasons don't come from the profile. They are added while the note is open, by
 * recordLongTasks and useEditorReadyWatchdog.
 */
export type EditorRuntimeReason =
  | 'serialized-size'
  | 'line-count'
  | 'long-line'
  | 'code-block-count'
  | 'node-count'
  | 'media-count'
  | 'runtime-long-task'
  | 'initialization-timeout'

/**
 * The two capability fields hold the same facts under different names, so create decisions with
 * buildEditorRuntimeDecision, which derives both from the mode.
 */
export interface EditorRuntimeDecision {
  readonly mode: EditorRuntimeMode
  readonly reasons: EditorRuntimeReason[]
  readonly disabledCapabilities: EditorCapability[]
  readonly capabilities: Readonly<EditorCapabilities>
  readonly profile: ContentProfile
}

/** From all features to read-only. */
const editorRuntimeModes = ['normal', 'viewport-optimized', 'lightweight-edit', 'emergency-readonly'] as const
export type EditorRuntimeMode = (typeof editorRuntimeModes)[number]

/** Property name, public name, and the first mode without the capability. */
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

/**
 * Both types are derived from the table, so a new row extends them.
 */
type EditorCapability = (typeof capabilityTable)[number][1]
type EditorCapabilities = Record<(typeof capabilityTable)[number][0], boolean>

/** Minimum values for each mode. `codeBlocks`, or half of `heavyNodes`, is the limit for code blocks alone. */
export const EDITOR_RUNTIME_THRESHOLDS = {
  markdown: {
    viewport: { characters: 180_000, lines: 4000, longestLine: 3500, codeBlocks: 80 },
    lightweight: { characters: 750_000, lines: 20_000, longestLine: 8000 },
  },
  richText: {
    viewport: { characters: 100_000, nodes: 2500, mediaNodes: 8, heavyNodes: 40 },
    lightweight: { characters: 350_000, nodes: 8000, heavyNodes: 120 },
    /** Compared with `writtenCharacters`, which excludes block ids and default attributes. */
    emergency: { characters: 1_000_000, nodes: 20_000 },
  },
} as const

/**
 * Ranges from 0 for normal to 3 for emergency-readonly. Comparisons of modes rely on the order of
 * the list, so a new mode must be inserted according to how much it restricts.
 */
export const modeRank = (mode: EditorRuntimeMode) => editorRuntimeModes.indexOf(mode)

export function decideEditorRuntime(note: {
  content?: string | null
  contentText?: string | null
  contentFormat?: string | null
}): EditorRuntimeDecision {
  // With || rather than ??, an empty content also falls back to contentText.
  return decideByProfile(profileContent(note.content || note.contentText || '', note.contentFormat))
}

function decideByProfile(profile: ContentProfile): EditorRuntimeDecision {
  return profile.contentFormat === 'markdown' ? decideMarkdownRuntime(profile) : decideRichTextRuntime(profile)
}

/** Whether a note four times as large would still be normal. If it is slow, the note isn't the reason. */
export const isFarBelowLimits = (profile: ContentProfile) => decideForScaledProfile(4, profile).mode === 'normal'

/** Whether half of this content would already exceed the mode. */
export function isFarBeyondMode(mode: EditorRuntimeMode, profile: ContentProfile): boolean {
  // For example, 400,000 characters of rich text are far beyond normal, since 200,000 already give
  // viewport-optimized. By length, they would have to reach 700,000 to be far beyond
  // viewport-optimized.
  return modeRank(decideForScaledProfile(0.5, profile).mode) > modeRank(mode)
}

/**
 * Only numbers are scaled; the format and countsCapped stay as they are. Fractions such as 3.5
 * images do no harm, as the checks only compare. The returned decision contains the scaled
 * profile, so callers should use nothing but its mode.
 */
function decideForScaledProfile(factor: number, profile: ContentProfile): EditorRuntimeDecision {
  const scaled = Object.entries(profile).map(([name, value]) => [
    name,
    typeof value === 'number' ? value * factor : value,
  ])
  return decideByProfile(Object.fromEntries(scaled))
}

/** Whether the text has reached 90% of the length at which rich text becomes read-only. */
export function isNearlyTooLong({ writtenCharacters, approximateNodes }: ContentProfile): boolean {
  // That is 900,000 written characters or 18,000 nodes. The result only has meaning for rich text,
  // as Markdown has no read-only tier.
  const { characters, nodes } = EDITOR_RUNTIME_THRESHOLDS.richText.emergency
  return writtenCharacters >= characters * 0.9 || approximateNodes >= nodes * 0.9
}

type Check = [reason: EditorRuntimeReason, reached: boolean]

/**
 * There is no emergency tier, so size never makes Markdown read-only: 2,000,000 characters still
 * give lightweight-edit.
 */
function decideMarkdownRuntime(profile: ContentProfile): EditorRuntimeDecision {
  const { viewport, lightweight } = EDITOR_RUNTIME_THRESHOLDS.markdown
  function checks(tier: { characters: number; lines: number; longestLine: number }): Check[] {
    return [
      ['serialized-size', profile.characters >= tier.characters],
      ['line-count', profile.lines >= tier.lines],
      ['long-line', profile.longestLine >= tier.longestLine],
    ]
  }
  return decideByTiers(profile, [
    ['lightweight-edit', checks(lightweight)],
    ['viewport-optimized', [...checks(viewport), ['code-block-count', profile.codeBlockCount >= viewport.codeBlocks]]],
  ])
}

function decideRichTextRuntime(profile: ContentProfile): EditorRuntimeDecision {
  const { viewport, lightweight, emergency } = EDITOR_RUNTIME_THRESHOLDS.richText
  // Code blocks are kept apart because they weigh less in the viewport tier: 8 images reach it,
  // but it takes 20 code blocks. In the lightweight tier, 70 tables and 50 code blocks reach the
  // limit of 120 together.
  const mediaNodes = profile.imageCount + profile.attachmentCount + profile.embedCount + profile.tableCount
  const heavyNodes = mediaNodes + profile.codeBlockCount

  // The emergency tier passes writtenCharacters instead, so that block ids and default attributes
  // can't make a note read-only.
  function checks(tier: { characters: number; nodes: number }, characters = profile.characters): Check[] {
    return [
      ['serialized-size', characters >= tier.characters],
      ['node-count', profile.approximateNodes >= tier.nodes],
    ]
  }

  function codeBlockCheck(tier: { heavyNodes: number }): Check {
    // With the current limits, this is 20 code blocks for the viewport tier and 60 for the
    // lightweight tier.
    return ['code-block-count', profile.codeBlockCount >= Math.ceil(tier.heavyNodes / 2)]
  }

  return decideByTiers(profile, [
    ['emergency-readonly', checks(emergency, profile.writtenCharacters)],
    [
      'lightweight-edit',
      [...checks(lightweight), ['media-count', heavyNodes >= lightweight.heavyNodes], codeBlockCheck(lightweight)],
    ],
    [
      'viewport-optimized',
      [
        ...checks(viewport),
        ['media-count', mediaNodes >= viewport.mediaNodes || heavyNodes >= viewport.heavyNodes],
        codeBlockCheck(viewport),
      ],
    ],
  ])
}

/** `tiers` starts with the most restrictive mode. The first one with a reason is chosen. */
function decideByTiers(
  profile: ContentProfile,
  tiers: readonly [EditorRuntimeMode, readonly Check[]][],
): EditorRuntimeDecision {
  for (const [mode, checks] of tiers) {
    // All reached limits of the chosen tier are reported, but none of the milder tiers: 350,000
    // characters of rich text give serialized-size once.
    const reasons = checks.filter(([, isReached]) => isReached).map(([reason]) => reason)
    if (reasons.length > 0) return buildEditorRuntimeDecision(mode, reasons, profile)
  }
  return buildEditorRuntimeDecision('normal', [], profile)
}

/**
 * Also used when a slow page raises the mode, so the mode may be stricter than the profile
 * demands. Repeated escalations append the same reason again, which the Set removes while keeping
 * the order.
 */
export function buildEditorRuntimeDecision(
  mode: EditorRuntimeMode,
  reasons: readonly EditorRuntimeReason[],
  profile: ContentProfile,
): EditorRuntimeDecision {
  // In viewport-optimized, livePreview is still on, as it ends at lightweight-edit (1 < 2), while
  // eagerHeavyNodes is off (1 < 1 is false).
  const isOn = (disabledFrom: EditorRuntimeMode) => modeRank(mode) < modeRank(disabledFrom)
  return {
    mode,
    reasons: [...new Set(reasons)],
    disabledCapabilities: capabilityTable.filter(([, , disabledFrom]) => !isOn(disabledFrom)).map(([, name]) => name),
    capabilities: Object.fromEntries(
      capabilityTable.map(([capability, , disabledFrom]) => [capability, isOn(disabledFrom)]),
    ) as EditorCapabilities,
    profile,
  }
}

/** "1023 B", "1.5 KB", "1.0 MB". */
export const formatDocumentSize = (bytes: number) => formatBytes(bytes, { largestUnit: 'MB' })
