import { spawn } from 'node:child_process'
import { resolve } from 'node:path'
import { windowsSystemProgram } from '#backend/foundation/processes/windows-system-program.ts'
import type { Opener } from '../services.ts'
import { runDesktopScript } from './desktop-script.ts'
import { moveToTrash } from './trash.ts'

/** After this time an opener has surely succeeded. On some desktops it stays for as long as what it opened. */
const openerMs = 5_000

export function createOpener(): Opener {
  return {
    async external(url) {
      // A parsed address begins with its scheme, so no opener takes it for one of its options.
      const failure = await openWithDesktop(new URL(url).href)
      if (failure) throw new Error(failure)
    },
    path(given) {
      const path = resolve(given)
      return process.platform === 'win32' && /[^ -~]/.test(path) ? openByScript(path) : openWithDesktop(path)
    },
    trash: moveToTrash,
  }
}

/** `rundll32` hands a path on in the code page of Windows, which lacks the letters of other languages. */
async function openByScript(path: string): Promise<string> {
  const { exitCode, stderr } = await runDesktopScript('Invoke-Item -LiteralPath $given.path', { path })
  return exitCode === 0 ? '' : `${path} could not be opened: ${stderr.trim()}`
}

/** Answers '' or why it failed. What was opened outlives us. */
function openWithDesktop(what: string): Promise<string> {
  const [program, ...args] = desktopOpener(what)
  return new Promise((answer) => {
    const child = spawn(program, args, { stdio: 'ignore', detached: true })
    const isOpen = setTimeout(() => answer(''), openerMs)
    child.once('error', (err) => answer(`${what} could not be opened: ${err.message}`))
    child.once('exit', (code) => answer(code === 0 ? '' : `${program} could not open ${what} (code ${code})`))
    child.once('close', () => clearTimeout(isOpen))
    child.unref()
  })
}

function desktopOpener(what: string): [program: string, ...args: string[]] {
  if (process.platform === 'darwin') return ['/usr/bin/open', what]
  // No shell in between: it would read `&` in an address as the end of a command.
  if (process.platform === 'win32') return [windowsSystemProgram('rundll32.exe'), 'url.dll,FileProtocolHandler', what]
  return ['xdg-open', what]
}
