/*
 * Describes the AI providers offered in the settings and compares addresses by origin. Choosing a
 * provider looks up its preset by id, which supplies the address and the model for the form.
 * hasSameOrigin is used by both settings forms to decide whether a stored key still belongs to the
 * typed address.
 */
import type { AiProfileForm } from '@/api/records'
import type { TextKey } from '@/i18n'
import type { BadgeProps } from '@/ui/Badge'
import '../texts'

/**
 * Name and description are text keys, to be translated where they are shown. If needsKey is false,
 * models are loaded even without a key.
 */
interface AiProviderPreset {
  id: string
  name: TextKey
  description: TextKey
  url: string
  defaultModel: string
  needsKey: boolean
  tone: BadgeProps['tone']
}

/**
 * Has its own constant because findPreset falls back to it. Choosing it empties address and model.
 */
const custom: AiProviderPreset = {
  id: 'custom',
  name: 'aiProviders.customApi',
  description: 'aiProviders.anyOpenaiCompatibleService',
  url: '',
  defaultModel: '',
  needsKey: true,
  tone: 'plain',
}

/**
 * Has its own constant because the default profile and openaiUrl take their values from it.
 */
const openai: AiProviderPreset = {
  id: 'openai',
  name: 'aiProviders.openai',
  description: 'aiProviders.officialOpenaiApi',
  url: 'https://api.openai.com/v1',
  defaultModel: 'gpt-4o-mini',
  needsKey: true,
  tone: 'success',
}

/** Presets in the order of the list. All providers have an OpenAI-compatible API. */
export const AI_PROVIDER_PRESETS: readonly AiProviderPreset[] = [
  {
    id: 'qwen',
    name: 'aiProviders.qwen',
    description: 'aiProviders.dashscopesOpenaiCompatibleApi',
    url: 'https://dashscope.aliyuncs.com/compatible-mode/v1',
    defaultModel: 'qwen-plus',
    needsKey: true,
    tone: 'accent',
  },
  openai,
  {
    id: 'gemini',
    name: 'aiProviders.googleGemini',
    description: 'aiProviders.geminisOpenaiCompatibleApi',
    url: 'https://generativelanguage.googleapis.com/v1beta/openai',
    defaultModel: 'gemini-2.0-flash',
    needsKey: true,
    tone: 'accent',
  },
  {
    id: 'deepseek',
    name: 'aiProviders.deepseek',
    description: 'aiProviders.officialDeepseekApi',
    url: 'https://api.deepseek.com/v1',
    defaultModel: 'deepseek-chat',
    needsKey: true,
    tone: 'accent',
  },
  {
    id: 'doubao',
    name: 'aiProviders.doubaoVolcanoEngine',
    description: 'aiProviders.volcanoArk',
    url: 'https://ark.cn-beijing.volces.com/api/v3',
    defaultModel: 'doubao-1.5-pro-32k',
    needsKey: true,
    tone: 'accent',
  },
  {
    id: 'ollama',
    name: 'aiProviders.ollama',
    description: 'aiProviders.local',
    url: 'http://127.0.0.1:11434/v1',
    defaultModel: 'qwen2.5:7b',
    needsKey: false,
    tone: 'warning',
  },
  custom,
]

/**
 * Unknown ids give the custom preset, so callers needn't handle a missing one.
 */
export const findPreset = (provider: string) => AI_PROVIDER_PRESETS.find(({ id }) => id === provider) ?? custom

export const openaiUrl = openai.url

export const DEFAULT_AI_PROFILE: AiProfileForm = {
  name: '',
  provider: openai.id,
  apiUrl: openai.url,
  apiKey: '',
  model: openai.defaultModel,
}

/** Whether two addresses have the same origin. Keys are only sent to the origin for which they were entered. */
export function hasSameOrigin(one: string, other: string): boolean {
  const [a, b] = [one.trim(), other.trim()]
  if (!URL.canParse(a) || !URL.canParse(b)) return a === b
  return new URL(a).origin === new URL(b).origin
}
