/*
 * Connects the app's views to the phone's back button, status bar and keyboard, and adds the
 * selection toolbar and the share import on Android. The hooks come before the Android check,
 * since React needs them in every render.
 */
import { AndroidShareImport } from '@/import/androidShare/AndroidShareImport'
import { isAndroidApp } from '@/platform/nativeApp'
import { useNativeKeyboardInsets } from '@/platform/useNativeKeyboardInsets'
import { useNativeStatusBar } from '@/platform/useNativeStatusBar'
import { isPageViewMode, useAppActions, useAppValue } from '@/shell/store'
import { AndroidSelectionToolbar } from './AndroidSelectionToolbar'
import { useAndroidBackButton } from './useAndroidBackButton'

/** Integration with the phone app. Only loaded there. */
export function PhoneShell() {
  const { setViewMode, setMobileView } = useAppActions()
  const { mobileView, isPage } = useAppValue((state) => ({
    mobileView: state.mobileView,
    isPage: isPageViewMode(state.viewMode),
  }))
  // A page counts as the editor, whatever `mobileView` says, so that back leads from it to the
  // list of all notes.
  useAndroidBackButton({
    mobileView: isPage ? 'editor' : mobileView,
    onBackToList: () => {
      if (isPage) setViewMode('all')
      setMobileView('list')
    },
  })
  useNativeStatusBar()
  useNativeKeyboardInsets()
  if (!isAndroidApp()) return null
  return (
    <>
      <AndroidSelectionToolbar />
      <AndroidShareImport />
    </>
  )
}
