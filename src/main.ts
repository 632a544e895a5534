import '@/ui/styles.css'
import '@/app/layout/window.css'
import { renderRoot } from '@/app/Root'
import { installers } from '@/app/startup/installers'
import { startupSteps } from '@/app/startup/steps'

for (const step of startupSteps) step()
for (const install of installers) install()
renderRoot()
