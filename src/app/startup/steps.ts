/*
 * Holds the ordered list of functions that prepare the application, and the small local ones among
 * them. A step takes no arguments and its result is ignored, so one that needs an argument is
 * wrapped in an arrow or a local function. The local steps either hand callbacks to other layers
 * or adjust the document to the device.
 */
import { getServerUrl } from '@/api/serverAddress'
import { registerApiServices } from '@/api/services'
import { startApi } from '@/api/start'
import { startEditorRuntime } from '@/content/runtime'
import { provideServerUrl } from '@/content/schema/isFrameableAddress'
import { startMoments } from '@/diary/moments/start'
import { startI18n } from '@/i18n'
import { clearMiCloudCookieOnUserChange } from '@/import/xiaomi/cookie'
import { startMindMaps } from '@/mindmap/start'
import { offlineServices, startOffline } from '@/offline'
import { startTypingBufferDelivery } from '@/pane/controller/typingBuffer'
import { getNativePlatform, isAndroidApp, isHarmonyOS } from '@/platform/nativeApp'
import { startComments } from '@/share/comments/start'
import { toast } from '@/shell/feedback'
import { provideMindMaps } from '@/shell/mindMaps'
import { initWorkspaceLayout } from '@/shell/workspaceLayout'
import { installTaskOfflineApi } from '@/tasks/offline/install'
import { installPolyfills } from './polyfills'

/** Run once, in this order, before the installers. Later steps may depend on earlier ones. */
export const startupSteps: readonly (() => void)[] = [
  installPolyfills,
  initWorkspaceLayout,
  registerServicesForApi,
  startOffline,
  startApi,
  startI18n,
  markNativePlatform,
  resizePageForKeyboard,
  startEditorRuntime,
  () => provideServerUrl(getServerUrl),
  registerMermaidImport,
  startMoments,
  startComments,
  startMindMaps,
  startTypingBufferDelivery,
  clearMiCloudCookieOnUserChange,
]

/** Passes functions of upper layers to `src/api`, which can't import them. */
function registerServicesForApi(): void {
  // The spread comes first, so a key written below it wins over one of the same name.
  registerApiServices({
    ...offlineServices,
    installTaskOfflineApi,
    // Outside the Android app this resolves without loading the module.
    async disableQuickLogin() {
      if (isAndroidApp()) await (await import('@/auth/quickLogin')).disableQuickLogin()
    },
    showError: (message) => toast.error(message),
  })
}

/**
 * The converter is imported when a Mermaid text is first converted, not at startup.
 */
function registerMermaidImport(): void {
  provideMindMaps(async (mermaid) => (await import('@/mindmap/import/fromMermaid')).createMapFromMermaid(mermaid))
}

function markNativePlatform(): void {
  // HarmonyOS is tested last, so 'harmony' replaces a value set just before. If no test holds, the
  // attribute isn't set.
  const platform = getNativePlatform()
  if (platform === 'android' || platform === 'ios') document.documentElement.dataset.native = platform
  if (isHarmonyOS()) document.documentElement.dataset.native = 'harmony'
}

/** Makes phone browsers shrink the page for the keyboard, instead of covering fields and buttons. */
function resizePageForKeyboard(): void {
  const viewport = document.querySelector<HTMLMetaElement>('meta[name="viewport"]')
  // Appending keeps the settings the tag already has. Without such a tag, nothing changes.
  if (viewport) viewport.content += ', interactive-widget=resizes-content'
}
