import { ThemeProvider as NextThemes } from 'next-themes'
import { type ReactNode, useEffect } from 'react'
import { followSkin } from './skins'

/** Puts "light" or "dark" on the root element as its class; the choice belongs to this browser. */
export function ThemeProvider({ children }: { children: ReactNode }) {
  useEffect(followSkin, [])
  return (
    <NextThemes
      storageKey="sorna-note-theme"
      attribute="class"
      defaultTheme="light"
      enableSystem
      disableTransitionOnChange
      // The library's own script is for pages drawn by a server; as plain data React leaves it in peace.
      scriptProps={{ type: 'application/json' }}
    >
      {children}
    </NextThemes>
  )
}
