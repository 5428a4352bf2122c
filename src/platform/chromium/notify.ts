/*
 * Makes a `Notification` inside the speaker over DevTools, keeps a handle to it there, and brings
 * its click or close back to the callbacks.
 */
import type { Page } from '../page.ts'
import type { NotificationOptions, ShownNotification } from '../shell.ts'

/** The browser shows notifications in the name of `speaker`: a local page, or what stands in for one. */
export async function showNotification(
  speaker: Pick<Page['devtools'], 'send'>,
  { title, subtitle, body, silent = false, onClick, onClose }: NotificationOptions,
): Promise<ShownNotification | null> {
  // An empty part leaves no blank line: without a subtitle the text is just the body.
  const text = [subtitle, body].filter(Boolean).join('\n')
  type Answer<Value> = { result: { objectId?: string; value?: Value } }
  // Answers once the notice is shown. `ending` is set before that, so an early click is kept until
  // somebody asks for it.
  const shown = (await speaker.send('Runtime.evaluate', {
    expression: `new Promise((shown, failed) => {
      const one = new Notification(${JSON.stringify(title)}, ${JSON.stringify({ body: text, silent })})
      one.ending = new Promise((end) => { one.onclick = () => end('click'); one.onclose = () => end('close') })
      one.onshow = () => shown(one)
      one.onerror = failed
    })`,
    awaitPromise: true,
  })) as Answer<never> & { exceptionDetails?: unknown }
  const { objectId } = shown.result
  // A notice that could not be shown gives null, and neither callback runs.
  if (shown.exceptionDetails || !objectId) return null

  const call = (functionDeclaration: string) =>
    speaker.send('Runtime.callFunctionOn', {
      objectId,
      functionDeclaration,
      awaitPromise: true,
      returnByValue: true,
    })
  // Closing settles `ending` as 'close', which leads to `onClose` below.
  const close = () => void call('function () { this.close() }').catch(() => {})
  void call('function () { return this.ending }')
    // When the speaker goes, nobody hears of its notifications any more.
    .catch((): Answer<string> => ({ result: {} }))
    .then((answer) => {
      if ((answer as Answer<string>).result.value === 'click') {
        onClick?.()
        // `ending` is already settled as 'click', so this close does not bring a second round of
        // callbacks.
        close()
      }
      // Reached after a click too, and when the speaker has gone.
      onClose?.()
    })
  return { close }
}
