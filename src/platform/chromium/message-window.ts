/*
 * Asks the person a question in a small window and resolves to the index of the chosen button. The
 * page is written as one HTML string, served under a random name for as long as the window is
 * needed, and loaded there. The window then takes the height of its content, and a promise inside
 * the page is awaited over DevTools until a click or Escape settles it. However that ends, the
 * serving stops and the window is destroyed.
 */
import { randomUUID } from 'node:crypto'
import type { MessageOptions } from '../dialogs.ts'
import { servedOrigin, type Session } from '../shell.ts'
import type { Rectangle, ShellWindow, WindowOptions } from '../window.ts'

export interface MessageWindowOptions extends Pick<Session, 'serve'> {
  /** A window that is not among the program's own. */
  createWindow: (options: WindowOptions) => ShellWindow
  workArea: () => Rectangle
}

const width = 480
/**
 * The page's script declares a global of this name and `ask` evaluates it, so both must use the
 * same one.
 */
const answerName = 'answer'

/** A message with buttons, where the desktop has no program for dialogs. It needs no back end and no built pages. */
export function showMessageWindow(
  { createWindow, serve, workArea }: MessageWindowOptions,
  parent: ShellWindow | null,
  message: MessageOptions,
): Promise<number> {
  // Without a `cancelId` the last button counts as cancel: index 2 of three.
  const { buttons, cancelId = buttons.length - 1 } = message
  const centred = (height: number) => {
    // A third of the free height goes above the window: 220 high in an area of 1000 from y 0, it
    // stands at y 260.
    const area = parent && !parent.destroyed && !parent.maximized ? parent.normalBounds() : workArea()
    return { x: area.x + (area.width - width) / 2, y: area.y + (area.height - height) / 3, width, height }
  }
  // Other programs of this machine can reach the address, if they know it.
  const name = `message-${randomUUID()}`
  const html = writeMessagePage(message, cancelId)
  const stopServing = serve(name, () => new Response(html, { headers: { 'Content-Type': 'text/html; charset=utf-8' } }))
  // The height of 220 only serves until the page can be measured.
  const window = createWindow({ bounds: () => centred(220) })

  const evaluate = async (expression: string) => {
    const answer = await window.page.devtools.send('Runtime.evaluate', { expression, awaitPromise: true })
    return (answer as { result: { value?: unknown } }).result.value
  }
  const ask = async () => {
    // Outside the `try`, so a window that fails to open rejects the result instead of counting as
    // cancelled.
    await window.opened
    try {
      await window.page.loadUrl(`${servedOrigin(name)}/`)
      // The window's own frame plus the content: 30 and 250 make 280. The body has no margin, so
      // its `offsetHeight` misses nothing.
      const height = Number(await evaluate('outerHeight - innerHeight + document.body.offsetHeight'))
      window.setBounds(centred(Math.min(height, workArea().height)))
      window.focus()
      // Stays pending until the person answers, because `evaluate` awaits the promise it finds.
      const chosen = await evaluate(answerName)
      return typeof chosen === 'number' ? chosen : cancelId
    } catch {
      // The person closed the window.
      return cancelId
    }
  }
  return ask().finally(() => {
    stopServing()
    window.destroy()
  })
}

const escapeHtml = (text: string) => text.replace(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`)

function writeMessagePage(
  { title, message, detail, buttons, defaultId = 0 }: MessageOptions,
  cancelId: number,
): string {
  // With no buttons given there is still one to press, with index 0.
  const controls = (buttons.length > 0 ? buttons : ['OK']).map(
    (label, index) =>
      `<button value="${index}"${index === defaultId ? ' autofocus' : ''}>${escapeHtml(label)}</button>`,
  )
  return `<!doctype html><title>${escapeHtml(title ?? 'Orvane')}</title>
<meta name="color-scheme" content="light dark">
<style>
  body { margin: 0; padding: 24px; font: 14px/1.45 system-ui, sans-serif; overflow-wrap: anywhere }
  h1, p { margin: 0 0 8px; white-space: pre-line }
  h1 { font-size: 15px }
  p { opacity: 0.75 }
  footer { display: flex; flex-wrap: wrap; justify-content: end; gap: 8px; margin-top: 20px }
  button { padding: 6px 14px; border: 1px solid #8886; border-radius: 6px; background: #8882; font: inherit }
  button:hover { background: #8884 }
  button:focus { outline: 2px solid light-dark(#3b62d9, #8aa6ff); outline-offset: 1px }
</style>
<body role="alertdialog" aria-labelledby="message">
<h1 id="message">${escapeHtml(message)}</h1>${detail ? `<p>${escapeHtml(detail)}</p>` : ''}
<footer>${controls.join('')}</footer>
<script>
  var ${answerName} = new Promise((choose) => {
    addEventListener('click', ({ target }) => target.localName === 'button' && choose(Number(target.value)))
    addEventListener('keydown', ({ key }) => key === 'Escape' && choose(${Math.max(0, cancelId)}))
  })
</script>`
}
