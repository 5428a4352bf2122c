import type { ShownTarget } from '#contract/desktop-channels/host-bridge.ts'
import type { SystemNotification } from '#contract/requests/host.ts'
import type { NotificationChannels } from '#common/settings/notification-preferences.ts'
import { showToast, toast } from '#ui/components/toasts/toast.tsx'
import type { ToastAction, ToastOptions, ToastVariant } from '#ui/components/toasts/toast-options.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'

export interface NotificationRequest extends Omit<SystemNotification, 'id'> {
  onClick?: () => void
  /** Where a click on the desktop's notification leads, in the window that suits it. */
  target?: ShownTarget
  channels?: NotificationChannels
  toast?: Partial<ToastOptions> & { variant?: ToastVariant }
  /** Buttons of the desktop's notification. */
  osActions?: readonly { label: string; run: () => void }[]
  /** False once the matter is dealt with: the notice is not shown then, or goes at once. */
  stillWanted?: () => boolean
  onOsShown?: () => void
}

/** A notification may lie in the desktop's list for long, but nobody goes back to it the next day. */
const clickLifeMs = 12 * 60 * 60 * 1000

interface Answers {
  onClick: (() => void) | undefined
  actions: readonly { run: () => void }[]
  expiry: ReturnType<typeof setTimeout>
}
const answers = new Map<string, Answers>()

function forget(id: string): void {
  clearTimeout(answers.get(id)?.expiry)
  answers.delete(id)
}

/** The person has clicked on a notification of the desktop, or on its button `action`. */
export function answerNotification(id: string, action?: number): void {
  const known = answers.get(id)
  if (!known) return
  forget(id)
  if (action === undefined) known.onClick?.()
  else known.actions[action]?.run()
}

let client: Pick<BackendClient, 'app'> | undefined

export const connectNotifications = (connected: Pick<BackendClient, 'app'>): void => void (client = connected)

/** One window shows it: the one that the person is in. Without desktop notifications, every visible one. */
const mayShowToasts = () => !document.hidden && (document.hasFocus() || !getHostBridge()?.notifications)

/** Tells the person something, by the desktop or in the window. Settles when that is handed over, and never rejects. */
export async function showNotification(request: NotificationRequest): Promise<void> {
  const { onClick, osActions = [], channels = { inApp: true, desktop: true }, force = false, stillWanted } = request
  const id = crypto.randomUUID()
  if (onClick || osActions.length > 0) {
    answers.set(id, { onClick, actions: osActions, expiry: setTimeout(forget, clickLifeMs, id) })
  }
  const showInApp = () => {
    const isOn = force || (channels.inApp && mayShowToasts())
    if (isOn && stillWanted?.() !== false) showAsToast(request)
    forget(id)
  }

  const wantsDesktop = channels.desktop || force
  if (!client && wantsDesktop) {
    const message = 'an OS notification showed as an in-app toast'
    pageLog('notifications', 'notification transport', { message }, 'warn')
  }
  if (!client || !wantsDesktop) return showInApp()
  const isShown = await showOnDesktop(client, id, request)
  if (!isShown) return showInApp()
  request.onOsShown?.()
  if (stillWanted?.() === false && request.groupKey) withdrawNotification(request.groupKey)
}

async function showOnDesktop(
  { app }: Pick<BackendClient, 'app'>,
  id: string,
  { title, body, subtitle, groupKey, eventKey, force = false, silent = false, target, osActions }: NotificationRequest,
): Promise<boolean> {
  const texts = Object.entries({ body, subtitle, groupKey, eventKey }).filter(([, text]) => text !== undefined)
  const payload: SystemNotification = { id, title, ...Object.fromEntries(texts), force, silent }
  const host = getHostBridge()?.notifications
  try {
    if (!host?.show) return (await app.showSystemNotification(payload)).shown
    const actions = host.onActioned && osActions?.map(({ label }) => label)
    return (await host.show({ ...payload, ...(target && { target }), ...(actions && { actions }) })).shown
  } catch {
    return false
  }
}

function showAsToast({ title, body, groupKey, onClick, toast: given }: NotificationRequest): void {
  const { variant = 'info', ...options } = given ?? {}
  const view: ToastAction[] = onClick ? [{ label: translate('common.view'), effect: 'leaves', onClick }] : []
  showToast(variant, { title, message: body, actions: view, ...(groupKey && { id: groupKey }), ...options })
}

/** Takes away what was shown under that key, wherever it was shown. */
export function withdrawNotification(groupKey: string): void {
  toast.dismiss(groupKey)
  getHostBridge()
    ?.notifications?.withdraw?.(groupKey)
    .catch(() => {})
}
