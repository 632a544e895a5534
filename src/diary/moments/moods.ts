/*
 * Holds the fixed list of moods and looks entries up by their stored value. The list is constant,
 * so its order is the same for every reader.
 */
import type { TextKey } from '@/i18n'
import '../texts'

export const MOMENT_MOODS = [
  { value: 'happy', emoji: '😊', labelKey: 'diary.moodHappy' },
  { value: 'excited', emoji: '🥳', labelKey: 'diary.moodExcited' },
  { value: 'peaceful', emoji: '😌', labelKey: 'diary.moodPeaceful' },
  { value: 'thinking', emoji: '🤔', labelKey: 'diary.moodThinking' },
  { value: 'tired', emoji: '😴', labelKey: 'diary.moodTired' },
  { value: 'sad', emoji: '😢', labelKey: 'diary.moodSad' },
  { value: 'angry', emoji: '😤', labelKey: 'diary.moodAngry' },
  { value: 'sick', emoji: '🤒', labelKey: 'diary.moodSick' },
  { value: 'love', emoji: '🥰', labelKey: 'diary.moodLove' },
  { value: 'cool', emoji: '😎', labelKey: 'diary.moodCool' },
  { value: 'laugh', emoji: '🤣', labelKey: 'diary.moodLaugh' },
  { value: 'shock', emoji: '😱', labelKey: 'diary.moodShock' },
] as const satisfies readonly { value: string; emoji: string; labelKey: TextKey }[]

/**
 * Gives `undefined` for a value outside the list, which callers have to handle.
 */
export const findMood = (value: string) => MOMENT_MOODS.find((mood) => mood.value === value)

/**
 * An unknown mood such as 'bored' shows no emoji instead of failing.
 */
export const momentMoodEmoji = (value: string) => findMood(value)?.emoji ?? ''
