import '@/ui/styles.css'
import '@/app/layout/window.css'
import { preloadLoginPage } from '@/app/AuthGate'
import { renderRoot } from '@/app/Root'
import { checkStorage } from '@/app/startup/blockedStorage'
import { installers } from '@/app/startup/installers'
import { startupSteps } from '@/app/startup/steps'
import { loadTexts } from '@/i18n'
import { recoverFromDisk } from '@/offline'

void start()

/** A function instead of top-level `await`: Safari runs modules that import a waiting one before it is complete. */
async function start(): Promise<void> {
  preloadLoginPage()
  await loadTexts()
  if (!checkStorage()) return
  for (const step of startupSteps) step()
  for (const install of installers) install()
  // Restores local storage that the browser lost in a crash, before the first render reads it.
  await recoverFromDisk()
  renderRoot()
}
