/*
 * Finds out whether notifications are possible and shows them, preferring the desktop shell to the
 * browser's Notification API. Failures are logged and returned as false instead of being thrown.
 */
import { getDesktopBridge } from '@/platform/desktopBridge'

/**
 * False for "default" as well, when the user hasn't been asked yet.
 */
export const canNotify = () => ['desktop', 'granted'].includes(notificationState())

/** Shows a notification with the desktop shell or the browser. Resolves to false if neither is possible. */
export async function showTaskNotification(title: string, body: string): Promise<boolean> {
  const bridge = getDesktopBridge()
  try {
    if (bridge?.taskNotify) await bridge.taskNotify(title, body)
    else if (typeof Notification !== 'undefined' && Notification.permission === 'granted') {
      // Some mobile browsers throw here even with permission; the catch block turns that into
      // false.
      new Notification(title, { body })
    } else return false
    return true
  } catch (error) {
    console.warn('[tasks] notification not shown', error)
    return false
  }
}

type NotificationState = 'desktop' | 'unsupported' | NotificationPermission

/**
 * The typeof check avoids a ReferenceError where Notification doesn't exist.
 */
export function notificationState(): NotificationState {
  if (getDesktopBridge()?.taskNotify) return 'desktop'
  return typeof Notification === 'undefined' ? 'unsupported' : Notification.permission
}

export async function testTaskNotification(title: string, body: string): Promise<void> {
  // Asks only while the choice is open. If the user refuses, the call below shows nothing.
  if (notificationState() === 'default') await Notification.requestPermission()
  await showTaskNotification(title, body)
}
