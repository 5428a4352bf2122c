import { execFile } from 'node:child_process'
import { mkdtemp, readdir, rm, stat, symlink, writeFile } from 'node:fs/promises'
import { existsSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { shellQuote } from '#common/text/shell-quote.ts'
import { entryFile } from '#backend/foundation/entries.ts'
import { isPidTaken } from '#backend/foundation/processes/is-pid-taken.ts'

export interface AskpassFolder {
  /** The folder, which only its owner may enter. */
  dir: string
  /** The folder above it, in which other processes have theirs. */
  shared: boolean
  /** What makes ssh ask our program. */
  env: { SSH_ASKPASS: string; SSH_ASKPASS_REQUIRE: 'force' }
  platform: NodeJS.Platform
}

const folderPrefix = 'orvane-askpass-'
const staleAfterMs = 24 * 60 * 60_000
const readyFlag = '--orvane-ready'

let current: Promise<AskpassFolder | undefined> | undefined

/** The askpass folder of this process. Nothing where ssh has no way to ask us. */
export async function findAskpassFolder(): Promise<AskpassFolder | undefined> {
  const folder = await (current ??= chooseAskpassDir())
  // Systems tidy their temporary folders up, and an Orvane may run for weeks.
  if (!folder || existsSync(folder.env.SSH_ASKPASS)) return folder
  current = undefined
  return findAskpassFolder()
}

/** Makes a folder for our askpass program and its sockets, in the first place that lets programs run. */
export async function chooseAskpassDir(
  platform: NodeJS.Platform = process.platform,
): Promise<AskpassFolder | undefined> {
  // A script there runs through `cmd.exe`, which would read commands out of a question that the server has worded.
  if (platform === 'win32') return undefined
  const { XDG_RUNTIME_DIR: own } = process.env
  const parents = [...(own ? [{ path: own, shared: false }] : []), { path: tmpdir(), shared: platform !== 'darwin' }]
  for (const { path, shared } of parents) {
    const dir = await createFolder(path).catch(() => undefined)
    if (dir === undefined) continue
    const script = join(dir, 'askpass.sh')
    return { dir, shared, env: { SSH_ASKPASS: script, SSH_ASKPASS_REQUIRE: 'force' }, platform }
  }
  return undefined
}

async function createFolder(parent: string): Promise<string> {
  await sweepStaleAskpassDirs(parent)
  const dir = await mkdtemp(join(parent, `${folderPrefix}${process.pid}-`))
  process.on('exit', () => rmSync(dir, { recursive: true, force: true }))
  // Under the application's own path, each question would put a second icon into the Dock.
  const runtime = process.platform === 'darwin' ? join(dir, 'node') : process.execPath
  if (runtime !== process.execPath) await symlink(process.execPath, runtime)
  const script = join(dir, 'askpass.sh')
  // The program takes the script's place, so that its parent is ssh.
  const lines = [
    '#!/bin/sh',
    `[ "$1" = ${readyFlag} ] && exit 0`,
    `NODE_OPTIONS= exec ${shellQuote(runtime)} ${shellQuote(entryFile('askpass'))} "$@"`,
  ]
  await writeFile(script, `${lines.join('\n')}\n`, { mode: 0o700 })
  try {
    await promisify(execFile)(script, [readyFlag])
  } catch (err) {
    await rm(dir, { recursive: true, force: true })
    throw err
  }
  return dir
}

/** Removes the folders of Orvane processes that were killed. */
export async function sweepStaleAskpassDirs(parent: string): Promise<void> {
  const names = (await readdir(parent)).filter((name) => name.startsWith(folderPrefix))
  for (const name of names) {
    const pid = Number(/^(\d+)-/.exec(name.slice(folderPrefix.length))?.[1])
    if (pid && isPidTaken(pid)) continue
    const path = join(parent, name)
    const stats = await stat(path).catch(() => undefined)
    if (!stats?.isDirectory() || stats.uid !== process.getuid?.()) continue
    // Somebody else may have removed it meanwhile.
    if (Date.now() - stats.mtimeMs > staleAfterMs) await rm(path, { recursive: true, force: true }).catch(() => {})
  }
}
