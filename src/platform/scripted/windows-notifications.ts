/*
 * Shows a notification by handing a PowerShell script and a set of values to `runDesktopScript`.
 * The options become toast XML, which travels with an app id and a fresh tag. Closing runs a
 * second script with the same values, so it finds the toast that it belongs to. The answer is null
 * without a link, or when the script exits with a code other than 0.
 */
import { randomUUID } from 'node:crypto'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { runDesktopScript } from '../desktop/desktop-script.ts'
import type { NotificationOptions, Shell } from '../shell.ts'

/**
 * Windows passes the click on a notification of our browser to the person's own, which knows nothing of it. So what leads
 * somewhere is shown in Orvane's name, and Windows opens its link.
 */
export const createWindowsNotifications =
  (logger: ScopedLogger): NonNullable<Shell['notify']> =>
  async (options) => {
    if (!options.link) return null
    const given = { app: 'dev.orvane.desktop', tag: randomUUID(), toast: describeToast(options) }
    const { exitCode, stderr } = await runDesktopScript(`${start}${show}`, given)
    if (exitCode !== 0) {
      logger.warn('Windows did not take a notification', { complaint: stderr.trim() })
      return null
    }
    return {
      // `onClose` runs before the removal starts, and nothing waits for that script or looks at
      // its exit code.
      close() {
        options.onClose?.()
        void runDesktopScript(`${start}${remove}`, given)
      },
    }
  }

const start = `$null = [Windows.UI.Notifications.ToastNotificationManager, Windows.UI.Notifications, ContentType = WindowsRuntime]
`
/**
 * The template literal turns each double backslash into one and leaves `$(...)` to PowerShell.
 * Title and link are read from `$given`, not spliced into the script.
 */
const show = `$null = [Windows.UI.Notifications.ToastNotification, Windows.UI.Notifications, ContentType = WindowsRuntime]
$null = [Windows.Data.Xml.Dom.XmlDocument, Windows.Data.Xml.Dom.XmlDocument, ContentType = WindowsRuntime]
$key = "HKCU:\\Software\\Classes\\AppUserModelId\\$($given.app)"
if (-not (Test-Path $key)) { $null = New-Item $key -Force }
Set-ItemProperty $key DisplayName 'Orvane'
$document = New-Object Windows.Data.Xml.Dom.XmlDocument
$document.LoadXml($given.toast)
$toast = New-Object Windows.UI.Notifications.ToastNotification $document
$toast.Tag = $given.tag
$toast.Group = $given.app
[Windows.UI.Notifications.ToastNotificationManager]::CreateToastNotifier($given.app).Show($toast)`
/**
 * Takes tag, group and app id: the app id stands twice because `show` also uses it as the group.
 */
const remove = `[Windows.UI.Notifications.ToastNotificationManager]::History.Remove($given.tag, $given.app, $given.app)`

function describeToast({ title, subtitle, body, silent = false, link = '' }: NotificationOptions): string {
  // A subtitle 'B' without a body makes the second text 'B'; both together share it on two lines,
  // and with neither it stays empty.
  const texts = [title, [subtitle, body].filter(Boolean).join('\n')].map((text) => `<text>${escapeXml(text)}</text>`)
  return `<toast activationType="protocol" launch="${escapeXml(link)}"><visual><binding template="ToastGeneric">${texts.join('')}</binding></visual><audio silent="${silent}"/></toast>`
}

/** Some characters can't stand in XML in any form. */
const escapeXml = (text: string) =>
  text
    .replace(/[^\t\n\r\u0020-\uD7FF\uE000-\uFFFD\u{10000}-\u{10FFFF}]/gu, '')
    .replace(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`)
