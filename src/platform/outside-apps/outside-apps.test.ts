/*
 * Checks the arguments for editors, their detection, and the opening of files, folders and
 * terminals. The desktop tests run only on Linux and start real shell scripts from a temporary
 * folder, which append their name and arguments to a file named `started`. Comparing that text
 * shows what was launched, in which order, and whether anything ran at all. The last test brings a
 * script of its own, because it needs a terminal that stays open until told to close.
 */
import { chmodSync, copyFileSync, existsSync, readFileSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { isProcessAlive, waitUntil } from '#test/kit/processes.ts'
import { createOpener } from '../desktop/opener.ts'
import { detectEditor } from './detect-editor.ts'
import { editorArgsFromWsl, editorOpenArgs } from './editor-arguments.ts'
import type { EditorDefinition } from './editor-table.ts'
import type { Machine } from './machine.ts'
import { createOutsideApps } from './outside-apps.ts'

/** A search path with programs that note what they were started with; each ends with its code. */
function openMachine(programs: Record<string, number>) {
  const { path: folder, ...temporary } = temporaryFolder()
  onTestFinished(() => temporary.remove())
  for (const [name, code] of Object.entries(programs)) {
    const file = join(folder, 'bin', name)
    // `printf` repeats its format for each argument, so a call of `code` with `-g` and `/a:7` is
    // noted as `code|-g|/a:7|`. The bars show where one argument ends, even if it holds spaces.
    const note = `printf '%s|' "$(basename "$0")" "$@" >> "${folder}/started"`
    writeFiles(folder, { [`bin/${name}`]: `#!/bin/sh\n${note}\nexit ${code}\n` })
    chmodSync(file, 0o755)
  }
  // The scripts need `basename` and the like, so the real search path stays behind the folder. The
  // machine below gets the folder alone, so editors installed on the computer that runs the tests
  // are not detected.
  vi.stubEnv('PATH', `${join(folder, 'bin')}${delimiter}${process.env.PATH}`)
  onTestFinished(() => void vi.unstubAllEnvs())
  const machine: Machine = {
    platform: 'linux',
    env: { PATH: join(folder, 'bin') },
    handlesScheme: async () => false,
    wsl: null,
  }
  return {
    folder,
    machine,
    apps: createOutsideApps(createOpener(), machine),
    started: () => (existsSync(join(folder, 'started')) ? readFileSync(join(folder, 'started'), 'utf8') : ''),
  }
}

// Nova has no position style and gets the path alone, and Xcode is given the line but not the
// column.
test.each([
  ['vscode', { line: 5, column: 2 }, ['-g', '/a b:5:2']],
  ['zed', { line: 5 }, ['/a b:5']],
  ['webstorm', { line: 5, column: 2 }, ['--line', '5', '--column', '2', '/a b']],
  ['webstorm', { line: 5 }, ['--line', '5', '/a b']],
  ['xcode', { line: 5, column: 2 }, ['--line', '5', '/a b']],
  ['nova', { line: 5 }, ['/a b']],
  ['vscode', undefined, ['/a b']],
] as const)('%s shows a file at %j', (editor, position, args) => {
  expect(editorOpenArgs(editor, '/a b', position)).toEqual(args)
})

test('an editor of Windows reaches into WSL by itself, or is given the path of Windows', async () => {
  const toWindowsPath = async (path: string) => (path === '/lost' ? undefined : `W:${path}`)
  const open = (editor: 'vscode' | 'zed', path: string, distro?: string) =>
    editorArgsFromWsl(editor, path, { line: 3 }, { distro, toWindowsPath })
  expect(await open('vscode', '/a', 'Ubuntu')).toEqual(['--remote', 'wsl+Ubuntu', '-g', '/a:3'])
  expect(await open('vscode', '/a')).toEqual(['-g', 'W:/a:3'])
  expect(await open('zed', '/a', 'Ubuntu')).toEqual(['W:/a:3'])
  await expect(open('vscode', '/lost')).rejects.toThrow('the WSL distro could not be determined')
  await expect(open('zed', '/lost', 'Ubuntu')).rejects.toThrow('its Windows path could not be determined')
})

describe.skipIf(process.platform !== 'linux')('on a desktop', () => {
  test('an editor is found by its own command, and not by that of another program', async () => {
    const { folder, machine } = openMachine({ code: 0, zed: 0 })
    // Nothing is called `none` here, so the search has to go on to the second command.
    const editor: EditorDefinition = { id: 'zed', name: 'Zed', commands: ['none', 'zed'] }
    const found = { id: 'zed', launch: 'command', command: join(folder, 'bin/zed'), viaWindows: false }
    expect(await detectEditor(editor, machine)).toMatchObject(found)
    // The real path of the script holds no `zed.app`, so the marker turns down the only match.
    expect(await detectEditor({ ...editor, pathShimMarker: /zed\.app/ }, machine)).toBeNull()
    // A protocol that nobody handles gives null although the command `zed` is there: the two ways
    // are not combined.
    expect(await detectEditor({ ...editor, protocol: 'zed://{path}' }, machine)).toBeNull()
    expect(
      await detectEditor({ ...editor, protocol: 'zed://{path}' }, { ...machine, handlesScheme: async () => true }),
    ).toMatchObject({ launch: 'protocol', protocolUrl: 'zed://{path}' })

    writeFiles(folder, { 'windows/Zed/Zed.exe': '' })
    const wsl = {
      distro: 'Ubuntu',
      isWindowsProgram: () => true,
      appFolders: async () => [join(folder, 'windows')],
      toWindowsPath: async () => undefined,
    }
    // Without commands the search gets as far as the folders of Windows, where `windows` and
    // `Zed/Zed.exe` join to the file written above.
    const inWindows = { ...editor, commands: [], wslLaunchers: ['Zed/Zed.exe'] }
    expect(await detectEditor(inWindows, { ...machine, wsl })).toMatchObject({ viaWindows: true })
  })

  test('a file opens in the editor at its line, whatever its name holds', async () => {
    const { folder, apps, started } = openMachine({ code: 0, subl: 3 })
    // The order is that of the table of definitions, not that in which the programs were created.
    expect(await apps.getInstalledEditors()).toMatchObject([{ id: 'vscode' }, { id: 'sublime-text' }])
    // A shell would split or expand this name; it has to arrive as one unchanged argument.
    const path = '/tmp/a & b/$(c) %TEMP%'
    await apps.openInEditor('vscode', path, { line: 7 })
    expect(started()).toBe(`code|-g|${path}:7|`)
    await apps.openInEditorRemote('vscode', 'wsl+Ubuntu', '/home/u')
    expect(started()).toContain('code|--remote|wsl+Ubuntu|/home/u|')

    // The script ends with 3 well within the grace time, so the launch counts as failed.
    await expect(apps.openInEditor('sublime-text', path)).rejects.toThrow(
      'Sublime Text exited with code 3 before opening.',
    )
    await expect(apps.openInEditor('zed', path)).rejects.toThrow('Editor "zed" is not installed or not detected')
    await expect(apps.openInEditorRemote('sublime-text', 'wsl+Ubuntu', path)).rejects.toThrow(
      'Editor "sublime-text" does not support opening "wsl+Ubuntu" folders',
    )

    // The copy is called `zeditor` because the marker for Zed accepts `zedit` in the path. It
    // appears after the first detection, so the list has to be asked for again before the editor
    // can be opened.
    copyFileSync(join(folder, 'bin/code'), join(folder, 'bin/zeditor'))
    expect(await apps.getInstalledEditors()).toContainEqual(expect.objectContaining({ id: 'zed' }))
    await apps.openInEditor('zed', path)
  })

  test('files open in their application, and programs never do', async () => {
    const { apps, folder, started } = openMachine({ 'xdg-open': 0 })
    writeFiles(folder, { 'files/notes.txt': '', 'files/run.desktop': '', 'files/tool': '' })
    const at = (name: string) => join(folder, 'files', name)
    chmodSync(at('tool'), 0o755)
    symlinkSync(at('run.desktop'), at('harmless.txt'))
    // Each name meets another check: its own extension, the extension of the file a link leads to,
    // the executable bit, and for the empty name the folder `files` itself.
    for (const name of ['run.desktop', 'harmless.txt', 'tool', '']) {
      await expect(apps.openFileWithDefaultApp(at(name))).rejects.toThrow('could run as a program')
    }
    await expect(apps.openInFileManager(at('notes.txt'))).rejects.toThrow('is not a folder')
    // A refusal has to come before the start, so nothing may have been noted yet.
    expect(started()).toBe('')

    await apps.openFileWithDefaultApp(at('notes.txt'))
    await apps.revealInFileManager(at('tool'))
    await apps.openInFileManager(folder)
    // Revealing `tool` opens the folder around it, so the program itself is not handed over.
    expect(started()).toBe([at('notes.txt'), join(folder, 'files'), folder].map((path) => `xdg-open|${path}|`).join(''))
  })

  test('a terminal opens in the folder, also one that has no option for it', async () => {
    const { apps, folder, started } = openMachine({ 'x-terminal-emulator': 1 })
    await apps.openInTerminal(folder)
    // The first start ends with 1 at once, which is taken for an unknown option, so the second
    // record has no arguments.
    await expect.poll(started).toBe(`x-terminal-emulator|--working-directory|${folder}|x-terminal-emulator|`)
    // The file stays executable but names an interpreter that doesn't exist, so the start itself
    // fails.
    writeFileSync(join(folder, 'bin/x-terminal-emulator'), '#!/nowhere')
    await expect(apps.openInTerminal(folder)).rejects.toThrow('Unable to start x-terminal-emulator')
  })

  test('a terminal also opens on a system that has no common name for them', async () => {
    const { apps, folder, started } = openMachine({ foot: 0, xterm: 0 })
    await apps.openInTerminal(folder)
    await expect.poll(started).toBe(`foot|--working-directory|${folder}|`)
  })

  test('a terminal that shows a folder only in a new window is asked for one, also by the common name', async () => {
    const { apps, folder, started } = openMachine({ ptyxis: 0 })
    // The link is started under its common name, while the program it leads to decides about
    // `--new-window`.
    symlinkSync('ptyxis', join(folder, 'bin/x-terminal-emulator'))
    await apps.openInTerminal(folder)
    await expect.poll(started).toBe(`x-terminal-emulator|--new-window|--working-directory|${folder}|`)
  })

  test('a terminal that its person closes stays closed, however its last command ended', async () => {
    const { apps, folder } = openMachine({ 'x-terminal-emulator': 0 })
    const started = () => readdirSync(folder).filter((name) => name.startsWith('terminal-'))
    const untilClosed = `while [ ! -e "${folder}/closed" ]; do sleep 0.02; done; exit 1`
    // The file name records the number of arguments and the process id. Once `closed` exists, a
    // new terminal ends at once with 0, and one that is waiting ends with 1.
    const script = `touch "${folder}/terminal-$#-$$"; [ -e "${folder}/closed" ] && exit; ${untilClosed}`
    writeFiles(folder, { 'bin/x-terminal-emulator': `#!/bin/sh\n${script}\n` })
    await apps.openInTerminal(folder)
    await expect.poll(started).toHaveLength(1)

    const later = performance.now() + 60_000
    // The start time was taken before this, so the exit seems to come a minute later, far beyond
    // the grace time, without a real wait.
    const clock = vi.spyOn(performance, 'now').mockImplementation(() => later)
    onTestFinished(() => clock.mockRestore())
    const pid = Number(started()[0]!.split('-')[2])
    writeFiles(folder, { closed: '' })
    await waitUntil(async () => !(await isProcessAlive(pid)), { what: 'the terminal to close' })
    // One that comes back is there before the next one.
    await apps.openInTerminal(folder)
    await expect.poll(() => started().length).toBeGreaterThan(1)
    // Both terminals had two arguments, the option and the folder. A restart of the closed one
    // would have none and show up as `0`.
    expect(started().map((name) => name.split('-')[1])).toEqual(['2', '2'])
  })
})
