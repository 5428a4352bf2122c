/*
 * Builds the operations that show files, folders and terminals of this computer in other programs.
 * Editors come from a detected list that the operations share; asking for the installed editors
 * detects them anew and replaces it. Each launch form gets its own arguments, then the program is
 * started detached and either watched for a short time or only until it has started. Other files
 * and folders go through the opener, after checks that keep programs from being run by opening
 * them.
 */
import { realpath, stat } from 'node:fs/promises'
import { basename, dirname, normalize } from 'node:path'
import { pathToFileURL } from 'node:url'
import { hasDangerousExtension } from '#common/files/dangerous-extensions.ts'
import type { EditorPosition } from '#contract/requests/host.ts'
import { fileRefusal } from '#backend/foundation/files/outside-files.ts'
import { toFileError } from '#backend/server/files/file-errors.ts'
import type { HostOperations } from '#backend/server/host/host-ports.ts'
import { runDesktopScript } from '../desktop/desktop-script.ts'
import { findProgram } from '../find-program.ts'
import type { Opener } from '../services.ts'
import { detectEditor, type DetectedEditor } from './detect-editor.ts'
import { editorArgsFromWsl, editorOpenArgs, findDefinition, positionSuffix } from './editor-arguments.ts'
import { editorDefinitions } from './editor-table.ts'
import { awaitLaunch, awaitStart, launchGraceMs, openFailure, startOutside } from './launch.ts'
import { readMachine, type Machine } from './machine.ts'

/** Debian and its family have the first, which is the person's choice. Elsewhere there are only the programs. */
const linuxTerminals = [
  'x-terminal-emulator',
  'ptyxis',
  'gnome-terminal',
  'kgx',
  'konsole',
  'xfce4-terminal',
  'foot',
  'alacritty',
  'kitty',
  'xterm',
] as const

export interface OutsideApps extends HostOperations {
  /** Opens a folder of another machine, which the editor reaches by itself under that authority, such as `wsl+Ubuntu`. */
  openInEditorRemote(editorId: string, authority: string, path: string, position?: EditorPosition): Promise<void>
}

/** Shows files and folders of this computer in its other programs. Paths are absolute. */
export function createOutsideApps(
  opener: Pick<Opener, 'external' | 'path'>,
  machine: Machine = readMachine(),
): OutsideApps {
  const { platform } = machine
  let detection: Promise<DetectedEditor[]> | undefined
  // The promise is kept rather than its result, so an editor opened while detection is still
  // running waits for that one and starts no second.
  const detectEditors = () =>
    (detection = Promise.all(editorDefinitions.map((definition) => detectEditor(definition, machine))).then((found) =>
      found.filter((editor) => editor !== null),
    ))

  const findEditor = async (editorId: string) => {
    const editor = (await (detection ?? detectEditors())).find(({ id }) => id === editorId)
    if (!editor) throw openFailure(`Editor "${editorId}" is not installed or not detected`)
    return editor
  }
  const openPath = async (path: string) => {
    // The opener reports a failure as text instead of throwing, and an empty answer means success.
    const failure = await opener.path(path)
    if (failure) throw openFailure(failure)
  }
  const reveal = (path: string) => {
    const shown = normalize(path)
    if (platform === 'darwin') return awaitStart(startOutside('/usr/bin/open', ['-R', shown]), 'Finder')
    // Here the parent folder is opened and the file is not selected: `/tmp/a.txt` shows `/tmp`.
    if (platform !== 'win32') return openPath(dirname(shown))
    // It reads its command line by rules of its own.
    const explorer = startOutside('explorer.exe', [`/select,"${shown}"`], { windowsVerbatimArguments: true })
    // Only the start is awaited, because Explorer commonly ends with code 1 even when it has shown
    // the file.
    return awaitStart(explorer, 'Explorer')
  }

  return {
    // Somebody may have installed one since.
    getInstalledEditors: detectEditors,

    async openInEditor(editorId, path, position) {
      const editor = await findEditor(editorId)
      const { id, name } = editor
      const launch = (program: string, args: string[]) => awaitLaunch(startOutside(program, args), name)
      switch (editor.launch) {
        case 'command': {
          const { wsl } = machine
          const args =
            editor.viaWindows && wsl
              ? await editorArgsFromWsl(id, path, position, wsl)
              : editorOpenArgs(id, path, position)
          return launch(editor.command, args)
        }
        case 'mac-open': {
          const takesAddress = position && (id === 'vscode' || id === 'vscode-insiders')
          return takesAddress
            ? launch('/usr/bin/open', [`${id}://file${toAddressPath(path)}${positionSuffix(position)}`])
            : launch('/usr/bin/open', ['-a', editor.appName, path])
        }
        case 'win-path':
          return launch(editor.exePath, editorOpenArgs(id, path, position))
        case 'protocol':
          // The replacement is a function because in a plain string `$&` or `$'` from a path would
          // be read as a pattern. The position is not passed on.
          return opener.external(editor.protocolUrl.replace('{path}', () => toAddressPath(path)))
      }
    },

    async openInEditorRemote(editorId, authority, path, position) {
      const editor = await findEditor(editorId)
      // Any authority that doesn't begin with `wsl+` is treated as one of SSH.
      const kind = authority.startsWith('wsl+') ? 'wsl' : 'ssh'
      if (!findDefinition(editorId)?.remoteKinds?.includes(kind))
        throw openFailure(`Editor "${editorId}" does not support opening "${authority}" folders`)
      if (editor.launch === 'protocol')
        throw openFailure(`Editor "${editorId}" cannot be launched with a remote authority`)
      // The `-g` form can be fixed here, since the definitions that have remote kinds all use the
      // `vscode` position style.
      const place = position ? ['-g', path + positionSuffix(position)] : [path]
      const args = ['--remote', authority, ...place]
      // On macOS `-n` asks for a new instance, as one that already runs would not receive what
      // follows `--args`.
      const child =
        editor.launch === 'mac-open'
          ? startOutside('/usr/bin/open', ['-n', '-a', editor.appName, '--args', ...args])
          : startOutside(editor.launch === 'command' ? editor.command : editor.exePath, args)
      return awaitLaunch(child, editor.name)
    },

    async openInFileManager(folder) {
      if (!(await stat(folder).catch(refuseMissing)).isDirectory()) throw fileRefusal(`${folder} is not a folder.`)
      // On a Mac, applications are folders, and would start.
      return hasDangerousExtension(folder) ? reveal(folder) : openPath(folder)
    },

    async openInTerminal(folder) {
      if (platform === 'darwin') {
        return awaitStart(startOutside('/usr/bin/open', ['-a', 'Terminal', folder]), 'Terminal')
      }
      if (platform === 'win32') return openWindowsTerminal(folder)
      // With none of them found the first name is tried anyway, so the person gets an error that
      // names it.
      const emulator = findProgram(linuxTerminals, machine) ?? linuxTerminals[0]
      // `x-terminal-emulator` is usually a link, so the real name tells which program will run. If
      // it can't be resolved, the name itself is used.
      const program = basename(await realpath(emulator).catch(() => emulator))
      // This one passes over the folder, unless a new window is asked for.
      const newWindow = program === 'ptyxis' ? ['--new-window'] : []
      const terminal = startOutside(emulator, [...newWindow, '--working-directory', folder], { cwd: folder })
      await awaitStart(terminal, basename(emulator))
      const startedAt = performance.now()
      // Not every emulator knows that option; all of them begin where they are started. Later it ends as its last command did.
      terminal.once('exit', (code) => {
        // A code of 0, or null after a signal, means no second try. An exit with 1 after 50 ms
        // starts the emulator again without options; the same exit after a minute does not.
        if (!code || performance.now() - startedAt > launchGraceMs) return
        // The caller has its answer by now, and an `error` event without a listener would be
        // thrown in our own process.
        startOutside(emulator, [], { cwd: folder }).on('error', () => {})
      })
    },

    revealInFileManager: reveal,

    async openFileWithDefaultApp(path) {
      const found = await stat(path).catch(refuseMissing)
      // Any of the three execute bits counts: `0o755` is refused, `0o644` passes. On Windows the
      // mode says nothing about this, so the extension decides there.
      const isProgram = found.isFile() && platform !== 'win32' && (found.mode & 0o111) !== 0
      // `stat` has followed links already, so the mode is that of the target. The extension is
      // checked on both names, because `harmless.txt` may lead to `run.desktop`.
      if (
        found.isDirectory() ||
        isProgram ||
        hasDangerousExtension(path) ||
        hasDangerousExtension(await realpath(path))
      )
        throw fileRefusal(`${basename(path)} could run as a program, so Orvane does not open it.`)
      return openPath(path)
    },
  }
}

/**
 * It always throws, so a `catch` with it leaves the type of the awaited value as it was.
 */
const refuseMissing = (err: unknown) => {
  throw toFileError(err)
}

/** A path as part of an address. Each part is encoded, so that it can't end the address, or add to what that asks. */
function toAddressPath(path: string): string {
  // This encodes spaces, `?`, `#` and `%`, but leaves `&` and `+`, which mean something within a
  // query. `/a & b+c` ends up as `/a%20%26%20b%2Bc`.
  const { pathname } = pathToFileURL(path)
  return pathname.replaceAll('&', '%26').replaceAll('+', '%2B')
}

async function openWindowsTerminal(folder: string): Promise<void> {
  const program = findProgram(['pwsh', 'powershell']) ?? process.env.ComSpec ?? 'cmd.exe'
  // Program and folder are handed over as data in `$given`, so quotes or a `$` in a folder name
  // don't become part of the script.
  const script = `$start = New-Object Diagnostics.ProcessStartInfo $given.program
$start.WorkingDirectory = $given.folder
$start.UseShellExecute = $true
[void][Diagnostics.Process]::Start($start)`
  const { exitCode, stderr } = await runDesktopScript(script, { program, folder })
  if (exitCode !== 0) throw openFailure(`Unable to start ${basename(program)}: ${stderr.trim()}`)
}
