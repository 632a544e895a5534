import { ThemeProvider as NextThemes } from 'next-themes'
import { type ReactNode, useEffect } from 'react'
import { applyStoredSkin } from './skins'

/** Sets the class "light" or "dark" on the root element. The choice is stored in this browser. */
export function ThemeProvider({ children }: { children: ReactNode }) {
  useEffect(applyStoredSkin, [])
  return (
    <NextThemes
      storageKey="sorna-note-theme"
      attribute="class"
      defaultTheme="light"
      enableSystem
      disableTransitionOnChange
      // The library adds a script for server-rendered pages. As JSON, React accepts it and it never runs.
      scriptProps={{ type: 'application/json' }}
    >
      {children}
    </NextThemes>
  )
}
