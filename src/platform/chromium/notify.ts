import { localOrigin, type NotificationOptions, type ShownNotification } from '../shell.ts'
import type { ChromiumPage } from './chromium-page.ts'

/** Notifications are shown by the browser in the name of a local page. Without one there is nobody to speak for us. */
export async function showNotification(
  pages: Iterable<ChromiumPage>,
  { title, subtitle, body, silent = false, onClick, onClose }: NotificationOptions,
): Promise<ShownNotification | null> {
  const page = [...pages].find((each) => each.url.startsWith(`${localOrigin}/`) && !each.crashed)
  if (!page) return null

  const text = [subtitle, body].filter(Boolean).join('\n')
  type Answer<Value> = { result: { objectId?: string; value?: Value } }
  const shown = (await page.devtools.send('Runtime.evaluate', {
    expression: `new Promise((shown, failed) => {
      const one = new Notification(${JSON.stringify(title)}, ${JSON.stringify({ body: text, silent })})
      one.ending = new Promise((end) => { one.onclick = () => end('click'); one.onclose = () => end('close') })
      one.onshow = () => shown(one)
      one.onerror = failed
    })`,
    awaitPromise: true,
  })) as Answer<never> & { exceptionDetails?: unknown }
  const { objectId } = shown.result
  if (shown.exceptionDetails || !objectId) return null

  const call = (functionDeclaration: string) =>
    page.devtools.send('Runtime.callFunctionOn', {
      objectId,
      functionDeclaration,
      awaitPromise: true,
      returnByValue: true,
    })
  const close = () => void call('function () { this.close() }').catch(() => {})
  void call('function () { return this.ending }')
    // When the page goes, nobody hears of its notifications any more.
    .catch((): Answer<string> => ({ result: {} }))
    .then((answer) => {
      if ((answer as Answer<string>).result.value === 'click') {
        onClick?.()
        close()
      }
      onClose?.()
    })
  return { close }
}
