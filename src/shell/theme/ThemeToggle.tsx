/*
 * Offers the light, dark and system themes as three buttons, shows the current one as pressed and
 * leaves storing and applying the choice to next-themes.
 */
import { Monitor, Moon, Sun } from 'lucide-react'
import { useTheme } from 'next-themes'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { IconButton } from '@/ui/IconButton'

const themes = [
  { theme: 'light', Icon: Sun },
  { theme: 'dark', Icon: Moon },
  { theme: 'system', Icon: Monitor },
] as const

export function ThemeToggle() {
  const { t } = useTranslation()
  const { theme: current, setTheme } = useTheme()
  const [isMounted, setMounted] = useState(false)
  useEffect(() => setMounted(true), [])
  // The stored theme is known only in the browser. Waiting for the mount avoids markup that
  // differs from a server's.
  if (!isMounted) return null
  return (
    <div className="inline-flex gap-0.5 rounded-card border border-line bg-surface p-0.5">
      {themes.map(({ theme, Icon }) => (
        <IconButton
          key={theme}
          label={t(`theme.${theme}`)}
          pressed={theme === current}
          onClick={() => theme !== current && setTheme(theme)}
        >
          <Icon />
        </IconButton>
      ))}
    </div>
  )
}
