import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { extname, join } from 'node:path'
import { replaceFile } from '#backend/foundation/files/replace-file.ts'
import { spawnCapture } from '#backend/foundation/processes/run-program.ts'
import { programId, waylandId } from '../program-id.ts'
import type { ProgramStart } from '../shell.ts'

/**
 * Puts this program among those of the desktop, with its icon, and gives it the addresses of the scheme. Files that are
 * right already are left alone, since desktops read everything anew after each change.
 */
export async function claimLinuxScheme(scheme: string, program: ProgramStart, env = process.env): Promise<void> {
  const folder = env.XDG_DATA_HOME || join(env.HOME || homedir(), '.local/share')
  const iconFile = join(folder, 'icons/hicolor/scalable/apps', `${programId}${extname(program.icon)}`)
  await replaceWhenDifferent(iconFile, await readFile(program.icon, 'utf8'))
  const entryFile = join(folder, 'applications', `${programId}.desktop`)
  const isNew = await replaceWhenDifferent(
    entryFile,
    writeDesktopEntry(scheme, program, env.WAYLAND_DISPLAY ? waylandId : programId),
  )

  const type = `x-scheme-handler/${scheme}`
  const xdgMime = async (...args: string[]) => {
    const outcome = await spawnCapture('xdg-mime', args, 0, { env })
    if (outcome.kind === 'enoent') throw outcome.spawnError
    return outcome.result.stdout.trim()
  }
  const entryName = `${programId}.desktop`
  // The query may find an entry that nobody has chosen yet, and most desktops ask for the choice.
  if (isNew || (await xdgMime('query', 'default', type)) !== entryName) await xdgMime('default', entryName, type)
}

async function replaceWhenDifferent(file: string, content: string): Promise<boolean> {
  const isDifferent = (await readFile(file, 'utf8').catch(() => null)) !== content
  if (isDifferent) await replaceFile(file, content)
  return isDifferent
}

function writeDesktopEntry(scheme: string, { path, args }: ProgramStart, windowId: string): string {
  // Behind the dashes nothing in an address can be taken for a switch.
  const command = [path, ...args, '--'].map(quoteArgument).join(' ')
  return `[Desktop Entry]
Type=Application
Name=Orvane
Exec=${command} %u
Icon=${programId}
Terminal=false
Categories=Development;
MimeType=x-scheme-handler/${scheme};
StartupWMClass=${windowId}
`
}

/**
 * Quotes an argument for a desktop entry: as in a shell, with percent signs doubled, and backslashes escaped once more
 * as in every value.
 */
const quoteArgument = (argument: string): string =>
  /^[\w./:=@+,-]+$/.test(argument)
    ? argument
    : `"${argument
        .replace(/["`$\\]/g, '\\$&')
        .replaceAll('%', '%%')
        .replaceAll('\\', '\\\\')}"`
