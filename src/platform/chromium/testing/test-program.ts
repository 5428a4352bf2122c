/*
 * Opens one window and then obeys commands from stdin, printing events for the test that started
 * it. The instance is claimed before the shell starts, so a second start exits without opening a
 * window. Commands are read only after `open` has been printed.
 */
import { createInterface } from 'node:readline'
import { createChromiumShell } from '../chromium-shell.ts'
import { createTestLogger, evaluate } from './test-shell.ts'

/** A small desktop program for tests: one window, one instance; every line that it prints is an event as JSON. */
const tell = (event: string, detail: unknown = null) => console.log(JSON.stringify({ event, detail }))

const shell = createChromiumShell({
  version: '1.0.0',
  logger: createTestLogger(),
  servePage: async (_pathname, response) =>
    void response.writeHead(200, { 'Content-Type': 'text/html' }).end(`<title>Program</title><script>
      addEventListener('pagehide', () => (localStorage.lastWords = 'Good night'))
    </script>`),
})
const claim = await shell.app.claimInstance((argv, cwd) => {
  // The first two entries are the Node executable and the script.
  tell('second start', { argv: argv.slice(2), cwd })
})
if (claim.is !== 'ours') {
  tell('handed over')
  process.exit()
}

await shell.start()
const window = shell.createWindow()
await window.page.loadFile('index.html')
shell.onAllWindowsClosed(() => shell.app.quit())
const processes = (await shell.gpu?.processes()) ?? []
// Without a browser process the pid is undefined, which the default of `tell` turns into null.
tell('open', processes.find(({ type }) => type === 'browser')?.pid)

let mayQuit = true
shell.app.onBeforeQuit((event) => {
  tell('asked to quit')
  if (!mayQuit) event.preventDefault()
  // Reset after each question, so one `refuse` stops one quit.
  mayQuit = true
})

createInterface(process.stdin).on('line', (command) => {
  // What the close button of the window does.
  if (command === 'close') void window.page.devtools.send('Page.close').catch(() => {})
  if (command === 'read') void evaluate(window.page, 'localStorage.lastWords').then((words) => tell('read', words))
  if (command === 'refuse') mayQuit = false
  if (command === 'quit') shell.app.quit()
  // The rest of the line becomes the code of the new process, spaces included.
  if (command.startsWith('relaunch ')) shell.app.relaunch({ args: ['--eval', command.slice('relaunch '.length)] })
})
