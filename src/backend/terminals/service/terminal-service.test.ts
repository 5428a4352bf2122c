/*
 * Runs the terminal service against real shells and processes, mostly with Orbiters, and checks
 * what survives a close, a restart or a kill. Each service test makes its own set of terminals,
 * which `await using` disposes of at the end. `restart` gives the next back end over the same
 * stored data, so tests go on with the service it returns. The tests of folders and of
 * environments call plain functions and start nothing. Shell arithmetic in many commands tells
 * real output from the echo of what was typed.
 */
import { existsSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { isPidTaken } from '#backend/foundation/processes/is-pid-taken.ts'
import { isStopped } from '../orbiter-host/recovery-marks.ts'
import { TerminalOutputStore } from '../views/output-store.ts'
import { isProcessAlive, waitUntil } from '#test/kit/processes.ts'
import { writeFiles } from '#test/kit/folders.ts'
import type { TerminalPlace } from '#common/terminal/calls.ts'
import { OpenedOrbiter } from '../orbiter-host/opened-orbiter.ts'
import { environmentForContext } from './environment.ts'
import type { RecoveredCommandTerminal } from './persistent-shells.ts'
import { resolveTerminalFolder, type FolderSources } from './terminal-folder.ts'
import { createTestTerminals } from './testing/test-service.ts'

/**
 * The fixed prompt makes the screen predictable: an idle shell shows exactly '$ '.
 */
const shell = { command: 'sh', extraEnv: { PS1: '$ ', HISTFILE: undefined } }

test('a command of a task runs in a terminal that ends with it, and is known after a restart', async () => {
  await using terminals = createTestTerminals()
  const { db, service } = terminals
  const { path } = terminals.rig.runtime.folder
  db.createTask({ id: 'task', name: 'Task', prompt: '' })
  db.updateTask('task', { folderPath: path })
  // Without what somebody has their own shell do at its start.
  const extraEnv = { HOME: path, ZDOTDIR: path, ENV: '' }
  // Giving both a command and its id makes the shell run it and end, where the command alone would
  // be typed into a shell that stays.
  const start = (initialCommand: string) =>
    service.startTerminal({ taskId: 'task', initialCommand, commandId: 'c1', label: 'Build', extraEnv })
  // The apostrophe and the arithmetic show that the text reaches the shell unchanged: it must
  // print "it's 42", and 5 must come back as the exit code.
  const { terminalId } = await start('echo "it\'s $((6 * 7))"; exit 5')
  const { terminalId: running } = await start('sleep 300')
  expect(await service.waitForTerminalExit(terminalId)).toEqual({ exitCode: 5, signal: null, stopped: false })
  expect(service.getBuffer(terminalId)).toContain("it's 42")
  // The known exit does not yet mean that the screen is stored, and the restart below depends on
  // it.
  await waitUntil(() => db.getTerminalExitScreenBlobs(terminalId), { what: 'the kept screen' })

  const next = await terminals.restart()
  const recovered: RecoveredCommandTerminal[] = []
  next.onCommandTerminalRecovered((found) => void recovered.push(found))
  // One command ended before the restart and one still runs; both must be reported, with their
  // state.
  expect(recovered).toMatchObject([
    { terminalId, taskId: 'task', commandId: 'c1', label: 'Build', running: false },
    { terminalId: running, commandLine: 'sleep 300', running: true },
  ])
  const read = await next.readTerminalLines(terminalId, { lines: 10 })
  expect(read.lines).toContain("it's 42")
  // The terminal with the running command is busy because of that command; the ended one is not
  // busy.
  const ends = { busy: true, reason: 'foreground-job', command: 'sleep 300' }
  expect([await next.probeBusy(running), await next.probeBusy(terminalId)]).toMatchObject([ends, { busy: false }])
  await next.endTerminalProcess(running)
  // `stopped` tells an end on request from the first command's own exit, which had false.
  expect(await next.waitForTerminalExit(running)).toMatchObject({ stopped: true })
  // The later start comes first here, the other way round than among the recovered ones above.
  expect(next.listTerminals()).toMatchObject([
    { id: running, exited: true, stopped: true },
    { id: terminalId, exited: true, exitCode: 5 },
  ])
})

test('what an ended command has said outlasts a start without the drive of its folder, but not the folder', async () => {
  await using terminals = createTestTerminals()
  const { db, service } = terminals
  // The task's folder lies one level below the drive, so that the drive can vanish as a whole or
  // the folder alone.
  const drive = join(terminals.rig.runtime.folder.path, 'drive')
  writeFiles(drive, { 'task/file': '' })
  db.createTask({ id: 'task', name: 'Task', prompt: '' })
  db.updateTask('task', { folderPath: join(drive, 'task') })
  const { terminalId } = await service.startTerminal({ taskId: 'task', ...shell, args: ['-c', 'echo done'] })
  await waitUntil(() => db.getTerminalExitScreenBlobs(terminalId), { what: 'the kept screen' })
  // With the parent gone too, the folder may come back, so the terminal and its text must be kept.
  renameSync(drive, `${drive}-unplugged`)
  expect((await terminals.restart()).getBuffer(terminalId)).toContain('done')
  renameSync(`${drive}-unplugged`, drive)
  // Now the parent is there and only the folder is missing, which counts as deleted: the terminal
  // goes with it.
  rmSync(join(drive, 'task'), { recursive: true })
  expect((await terminals.restart()).listTerminals()).toEqual([])
})

test('whoever closes a terminal learns how it ended', async () => {
  await using terminals = createTestTerminals()
  const { service, db } = terminals
  const start = async (extra = {}) => (await service.startTerminal({ ...shell, ...extra })).terminalId
  const [graceful, forced, exits] = await Promise.all([start(), start(), start({ args: ['-c', 'exit 4'] })])
  // Read before the close, because afterwards the terminals are no longer listed.
  const pids = [graceful, forced].map((id) => service.getTerminalPid(id)!)
  // The close below must meet a terminal that has already ended, and still report its code 4.
  await service.waitForTerminalExit(exits)

  expect(await service.closeTerminalAndWait(graceful)).toMatchObject({ status: 'exited' })
  expect(await service.closeTerminalAndWait(forced, { force: true })).toMatchObject({ status: 'exited' })
  expect(await service.closeTerminalAndWait(exits)).toEqual({ status: 'exited', exitCode: 4, signal: null })
  expect(await Promise.all(pids.map(isProcessAlive))).toEqual([false, false])
  // Asked again, it is still known.
  expect(await service.closeTerminalAndWait(exits)).toMatchObject({ status: 'exited', exitCode: 4 })
  // An id that was never known gives an answer of its own and no error.
  expect(await service.closeTerminalAndWait('nobody')).toEqual({ status: 'already_absent' })
  expect(service.listTerminals()).toEqual([])
  // The rows may go only after the close has answered, so they are waited for.
  await waitUntil(() => db.getAllTerminalMetadata().length === 0, { what: 'the rows to go' })
  expect([graceful, forced, exits].map((id) => db.getOrbiterSession(id))).toEqual([undefined, undefined, undefined])
})

test.each([
  { name: 'a shell', request: shell },
  { name: 'the terminal of an agent', request: { ...shell, agentSessionId: 'session', worktreePath: '/' } },
])('$name that may have outlived its close is let go of, and ended by whoever insists', async ({ request }) => {
  await using terminals = createTestTerminals()
  const { service, events } = terminals
  const abandoned: unknown[] = []
  events.on('terminal-close-abandoned', (notice) => void abandoned.push(notice))
  // Each unforced close fails to learn whether the program ended. The mock stays in force to the
  // end of the test, so the forced close has to succeed without it.
  using _ = vi.spyOn(OpenedOrbiter.prototype, 'stop').mockRejectedValue(new Error('nobody can tell'))
  const { terminalId } = await service.startTerminal(request)
  const pid = service.getTerminalPid(terminalId)!
  expect(await service.closeTerminalAndWait(terminalId)).toEqual({ status: 'abandoned' })
  // Letting go means one notice with the process id, and no place in the list any more, although
  // the program still runs.
  expect([abandoned, service.listTerminals()]).toEqual([[expect.objectContaining({ terminalId, pid })], []])
  // Asking again without force changes nothing: the answer is the same and the process lives on.
  expect(await service.closeTerminalAndWait(terminalId)).toEqual({ status: 'abandoned' })
  expect(await isProcessAlive(pid)).toBe(true)

  expect(await service.closeTerminalAndWait(terminalId, { force: true })).toMatchObject({ status: 'exited' })
  expect(await isProcessAlive(pid)).toBe(false)
  // Once the forced close has ended it, even an unforced one can tell that it exited.
  expect(await service.closeTerminalAndWait(terminalId)).toMatchObject({ status: 'exited' })
})

test("of a closed shell's jobs only those live on that were meant to", async () => {
  await using terminals = createTestTerminals()
  const { service } = terminals
  // An interactive bash has job control and so runs each background job in a process group of its
  // own; `--norc` leaves out the user's setup.
  const bash = { command: 'bash', args: ['--norc', '-i'], extraEnv: { HISTFILE: '' } }
  const { terminalId } = await service.startTerminal(bash)
  // The first one tells its number itself, once `nohup` protects it.
  const protectedJob = `nohup sh -c 'echo "<kept $$>" >/dev/tty; exec sleep 321' >/dev/null 2>&1`
  // `$$` is the id of the inner shell, and `exec` lets `sleep 321` take over that same id. It is
  // written to the terminal device because the job's own output is discarded. `$!` is the id of
  // `sleep 322`.
  service.sendInput(terminalId, `${protectedJob} & sleep 322 & echo "<ended $!>"\n`)
  // Only digits match, so the echo of the typed line, which still holds `$$` and `$!`, is passed
  // over. Until the number appears the result is NaN, which is falsy and keeps the wait going.
  const findJob = (name: string) =>
    waitUntil(() => Number(new RegExp(`<${name} (\\d+)>`).exec(service.getBuffer(terminalId))?.[1]), { what: name })
  const [kept, ended] = [await findJob('kept'), await findJob('ended')]
  // This job is meant to outlive its terminal, so the test has to end it itself.
  onTestFinished(() => void process.kill(kept, 'SIGKILL'))
  await service.closeTerminal(terminalId)
  await waitUntil(async () => !(await isProcessAlive(ended)), { what: 'the other job to end' })
  expect(await isProcessAlive(kept)).toBe(true)
})

test('nothing is left of a closed terminal whose Orbiter was killed', async () => {
  await using terminals = createTestTerminals()
  const { service, db } = terminals
  const { terminalId } = await service.startTerminal(shell)
  const { orbiter, agent } = db.getOrbiterSession(terminalId)!
  // Killing both leaves nobody who could report how the program ended.
  for (const { pid } of [agent!, orbiter]) process.kill(pid, 'SIGKILL')
  // The exit is noticed all the same, with neither a code nor a signal, although the test knows it
  // was SIGKILL.
  expect(await service.waitForTerminalExit(terminalId)).toMatchObject({ exitCode: null, signal: null })
  await service.closeTerminal(terminalId)
  await waitUntil(() => db.getAllTerminalMetadata().length === 0, { what: 'the row to go' })
  expect(db.getOrbiterSession(terminalId)).toBeUndefined()
})

test('a shell whose Orbiter has died loses its tab with the next back end', async () => {
  await using terminals = createTestTerminals()
  const { service, db } = terminals
  const { terminalId: lost } = await service.startTerminal(shell)
  const { terminalId: kept } = await service.startTerminal(shell)
  const { orbiter, agent } = db.getOrbiterSession(lost)!
  // The back end goes first, so that the deaths happen while it isn't looking and the next one
  // must discover them.
  await service.disposeTerminals()
  const pids = [orbiter.pid, agent!.pid]
  // At once: a shell soon ends by itself when its Orbiter is gone.
  for (const pid of pids) process.kill(pid, 'SIGKILL')
  // A signal takes effect some time after it is sent; a restart before that could still find the
  // processes.
  for (const pid of pids) await waitUntil(async () => !(await isProcessAlive(pid)), { what: `${pid} to end` })
  const next = await terminals.restart()
  // The second shell shows that only the lost one is dropped, and that its neighbour is connected
  // again.
  expect(next.listTerminals()).toMatchObject([{ id: kept, reconnecting: false, exited: false }])
  await waitUntil(() => db.getAllTerminalMetadata().length === 1, { what: 'the row to go' })
})

test('with its worktree all that runs there ends', async () => {
  await using terminals = createTestTerminals()
  const { service, lines, rig } = terminals
  const { path: worktreePath } = rig.runtime.folder
  const { terminalId } = await service.startTerminal({ ...shell, worktreePath })
  const pid = service.getTerminalPid(terminalId)!
  // Names no place, so it opens in the home folder and must survive the close of the worktree.
  const { terminalId: elsewhere } = await service.startTerminal(shell)
  await service.closeTerminalsForWorktree(worktreePath, 'test')
  expect([await isProcessAlive(pid), service.listTerminals().map(({ id }) => id)]).toEqual([false, [elsewhere]])
  // The count covers the terminal in the worktree and not the one elsewhere.
  const fields = { worktreePath, origin: 'test', terminatedTerminals: 1 }
  expect(lines).toContainEqual(expect.objectContaining({ message: 'terminated terminals for gone worktree', fields }))
})

test('what runs in a worktree that was moved ends with it, also after a restart', async () => {
  await using terminals = createTestTerminals()
  const { service, rig } = terminals
  const { path: worktreePath } = rig.runtime.folder
  const { terminalId } = await service.startTerminal({ ...shell, worktreeId: 'w', repoId: 'r', worktreePath })
  // This folder is never created: following a worktree changes what is recorded of the terminal,
  // while its program runs on.
  const now = { id: 'moved', path: join(worktreePath, 'moved') }
  service.followWorktree('w', now)
  const next = await terminals.restart()
  // After a restart the new id and path can only come from what was stored.
  expect(next.listTerminals()).toMatchObject([{ id: terminalId, worktreeId: now.id, worktreePath: now.path }])
  // Closing by the new path must find the terminal, though it was started under the old one.
  await next.closeTerminalsForWorktree(now.path, 'test')
  expect(next.listTerminals()).toEqual([])
})

test('programs of other services run in terminals that end with the back end', async () => {
  await using terminals = createTestTerminals()
  const { service } = terminals
  let output = ''
  const program = { label: 'Sign in', command: 'sh', args: ['-c', 'read LINE; echo "got $LINE"; exit 2'] }
  const hidden = service.spawnPrivatePty(program, (data) => (output += data))
  hidden.write('a code\n')
  expect(await hidden.exited).toEqual({ exitCode: 2, signal: null })
  // The terminal echoes 'a code' by itself; only the word 'got' before it proves that the program
  // read the line.
  expect(output).toContain('got a code')

  const told: string[] = []
  const { terminalId } = await service.startStandaloneTerminal(
    { ...program, filterOutput: (data) => data.replaceAll('got', 'GOT') },
    {
      // A terminal ends its lines with '\r\n', and one piece of output may hold several lines.
      onOutput: (data) => void told.push(...data.trim().split('\r\n')),
      onEnd: (reason) => void told.push(reason),
      onDispose: () => void told.push('disposed'),
    },
  )
  // Started without a folder, it is listed under the home folder.
  expect(service.listTerminals()).toMatchObject([{ id: terminalId, label: 'Sign in', worktreePath: homedir() }])
  service.sendInput(terminalId, 'it\n')
  await service.waitForTerminalExit(terminalId)
  await service.closeTerminalIfExited(terminalId)
  // The first 'it' is the echo of the input, and 'GOT it' is the program's answer after the
  // filter. The end is told before the disposal.
  expect(told).toEqual(['it', 'GOT it', 'exited', 'disposed'])
  expect(service.listTerminals()).toEqual([])
})

test('files are typed as the shell takes their paths, and lie where the next back end finds them', async () => {
  await using terminals = createTestTerminals()
  const { service, rig, db } = terminals
  const { path: folder } = rig.runtime.folder
  // One name for each case of quoting: one that needs none, one with a quote and spaces, and one
  // with a line break that no quoting can carry.
  writeFiles(folder, { 'plain.txt': '1', "it's here.txt": '2', 'two\nlines.txt': '3' })
  const attach = (name: string) => ({ name, mimeType: 'text/plain', path: `${folder}/${name}` })
  const { terminalId } = await service.startTerminal(shell)
  expect(await service.stageAttachments(terminalId, [])).toEqual({ text: '' })
  // The quote within the name becomes '\'' and each path is followed by a space, so that typing
  // can go on after it.
  expect(await service.stageAttachments(terminalId, [attach('plain.txt'), attach("it's here.txt")])).toEqual({
    text: `${folder}/plain.txt '${folder}/it'\\''s here.txt' `,
  })
  // A line's end would run the command before it is complete.
  const { text } = await service.stageAttachments(terminalId, [attach('two\nlines.txt')])
  // The text is a usable path as it stands, without quotes, and leads to the same content as the
  // file with the line break in its name.
  expect(readFileSync(text.trim(), 'utf8')).toBe('3')
  await expect(service.stageAttachments(terminalId, [attach('missing')])).rejects.toThrow('does not exist')
  await expect(service.stageAttachments('nobody', [])).rejects.toThrow('No such terminal: nobody')

  const next = await terminals.restart()
  // While the terminal lives on, its file must outlast a restart.
  expect(existsSync(text.trim())).toBe(true)
  await next.closeTerminal(terminalId)
  await terminals.restart()
  // With the terminal closed, the next start clears away both the file and the setting that names
  // its folder.
  expect([existsSync(text.trim()), db.getSetting('terminals.attachment-root')]).toEqual([false, undefined])
})

test('whoever waits for a terminal hears of the first thing that happens', async () => {
  await using terminals = createTestTerminals()
  const { service } = terminals
  const { terminalId } = await service.startTerminal(shell)
  const wait = (until: string, more = {}) => service.waitForTerminal(terminalId, { until, timeoutMs: 10_000, ...more })
  expect(await wait('prompt')).toBe('prompt')
  // The wait begins before the input is sent. The typed line holds `$((6 * 7))`, so only the real
  // output matches 'all 42 done'.
  const matched = wait('match', { match: 'all 42 done' })
  service.sendInput(terminalId, 'sleep 0.2; echo "all $((6 * 7)) done"\n')
  expect(await matched).toBe('matched')
  const { nextLine } = await service.readTerminalLines(terminalId, { lines: 5 })
  service.sendInput(terminalId, 'echo "and $((6 * 8))"\n')
  // `afterLine` limits the search to what came after the earlier reading, even if the output is
  // there before the wait begins.
  expect(await wait('match', { match: 'and 48', afterLine: nextLine })).toBe('matched')
  expect(await service.readTerminalLines(terminalId, { lines: 5, afterLine: nextLine })).toMatchObject({
    lines: expect.arrayContaining(['and 48']),
    truncated: false,
    source: 'orbiter',
  })
  expect(await wait('quiet', { quietMs: 100 })).toBe('quiet')
  // The shell is still running, so 10 ms pass without an exit.
  expect(await wait('exit', { timeoutMs: 10 })).toBe('timedOut')
  service.sendInput(terminalId, 'exit\n')
  // The end of the shell also ends a wait for text that can no longer come, well before its ten
  // seconds are over.
  expect(await wait('match', { match: 'never' })).toBe('exited')
})

test('where nothing outlives the back end, terminals run in it', async () => {
  // Without Orbiters the service takes the local branch of the start.
  await using terminals = createTestTerminals({ orbiters: undefined })
  const { service } = terminals
  const { terminalId } = await service.startTerminal(shell)
  // The empty trap makes the shell ignore both signals, and `sleep` inherits that, so only SIGKILL
  // can end it.
  const { terminalId: stubborn } = await service.startTerminal({
    command: 'sh',
    args: ['-c', 'trap "" HUP TERM; sleep 300 & wait'],
  })
  const pid = service.getTerminalPid(stubborn)!
  service.sendInput(terminalId, 'echo "<$((6 * 7))>"; exit\n')
  expect(await service.waitForTerminal(terminalId, { until: 'match', match: '<42>', timeoutMs: 5000 })).toBe('matched')
  expect(await service.waitForTerminalExit(terminalId)).toEqual({ exitCode: 0, signal: null, stopped: false })
  expect(await service.closeTerminalAndWait(stubborn, { force: true })).toMatchObject({ signal: 'SIGKILL' })
  // A shell that ended by itself stays listed until somebody closes it, while the closed one is
  // gone.
  expect(service.listTerminals()).toMatchObject([{ id: terminalId, exited: true }])
  expect(await isProcessAlive(pid)).toBe(false)
})

test('a shell knows nothing of how Orvane was started', () => {
  // The two `node_modules` folders in the path and the last two variables stand for what a start
  // through npm and the app leaves behind.
  const env = {
    PATH: ['/work/node_modules/.bin', '/usr/bin', '/a/node_modules/node/bin'].join(':'),
    HOME: '/home/ada',
    SHLVL: '3',
    npm_config_user_agent: 'npm',
    ORVANE_PAGES_SERVER: 'http://localhost',
  }
  expect(environmentForContext('shell', env)).toEqual({ PATH: '/usr/bin', HOME: '/home/ada' })
  // The level of nested shells is kept for an agent's program and dropped only for a shell.
  expect(environmentForContext('agent-cli', env)).toEqual({ PATH: '/usr/bin', HOME: '/home/ada', SHLVL: '3' })
})

test.each<[string, TerminalPlace, string]>([
  ['home', {}, homedir()],
  ['a worktree', { worktreeId: 'w', repoId: 'r' }, '/worktrees/w'],
  ['the folder of a task', { taskId: 't' }, '/tasks/t'],
  ['a worktree of a task', { taskId: 't', worktreeId: 'w', repoId: 'r' }, '/worktrees/w'],
  ['a plain folder of a task', { taskId: 't', worktreeId: 'direct:f', repoId: 'f' }, '/folders/f'],
])('a terminal opens in %s', (_, place, expected) => {
  // `places` is declared further down, which works because test bodies run only after the whole
  // module has been evaluated.
  expect(resolveTerminalFolder(places, place)).toBe(expected)
})

// Each row stops at a different check, and the message shows which one it was.
test.each<[TerminalPlace, string]>([
  [{ worktreeId: 'w' }, 'A terminal without a task must name both a worktree and a repo, or neither'],
  [{ taskId: 'x' }, 'No task: x'],
  [{ taskId: 'bare' }, 'Task bare has no folder path; cannot open a folder terminal'],
  [{ taskId: 't', worktreeId: 'direct:g', repoId: 'g' }, 'Folder g does not belong to task t'],
  [{ taskId: 't', worktreeId: 'direct:gone', repoId: 'gone' }, 'No fs resource: gone'],
  [
    { taskId: 't', worktreeId: 'direct:file', repoId: 'file' },
    'fs resource file is a file, not a folder — it cannot host a terminal',
  ],
  [{ taskId: 't', worktreeId: 'v', repoId: 'r' }, 'Worktree v (repo r) does not belong to task t'],
])('no terminal opens in %o', (place, message) => {
  expect(() => resolveTerminalFolder(places, place)).toThrow(message)
})

/**
 * 'gone' and 'file' are listed for the task so that they pass the check of belonging and fail at
 * the later ones; 'g' is left out to fail at the first.
 */
const tasks: Record<string, unknown> = {
  t: {
    folderPath: '/tasks/t',
    worktreeEntries: [{ worktreeId: 'w', repoId: 'r' }],
    fsResourceIds: ['f', 'gone', 'file'],
  },
  bare: { folderPath: null },
}
const resources: Record<string, unknown> = {
  f: { kind: 'folder', path: '/folders/f' },
  file: { kind: 'file', path: '/files/file' },
}
/**
 * The cast is needed because the records hold just the fields that the function reads.
 */
const places = {
  db: { getTask: (id: string) => tasks[id], getFsResource: (id: string) => resources[id] },
  places: { worktreePathOf: (_repoId: string, worktreeId: string) => `/worktrees/${worktreeId}` },
} as FolderSources

test('a shell that is ended is still known when the back end dies before it has stored the exit', async () => {
  await using terminals = createTestTerminals()
  const { db, service } = terminals
  const { path } = terminals.rig.runtime.folder
  db.createTask({ id: 'task', name: 'Task', prompt: '' })
  db.updateTask('task', { folderPath: path })
  const { terminalId } = await service.startTerminal({ taskId: 'task', ...shell })
  // Waiting for the prompt makes sure that '$ ' is on the screen before the shell is ended.
  await waitUntil(() => service.getBuffer(terminalId), { what: 'the prompt of the shell' })
  const { pid } = db.getOrbiterSession(terminalId)!.orbiter
  // Taken before the spy replaces the method, so that the mock can still do the real save.
  const save = db.saveTerminalExitScreen.bind(db)
  vi.spyOn(db, 'saveTerminalExitScreen').mockImplementation((...args) => {
    // Drops each save that comes once the Orbiter's process is gone or the session is marked as
    // stopped, as if the back end had died just then. What the next one knows must have been
    // stored earlier.
    if (isPidTaken(pid) && !isStopped(db.getOrbiterSession(terminalId)!)) save(...args)
  })
  await service.endTerminalProcess(terminalId)
  await service.waitForTerminalExit(terminalId)
  const next = await terminals.restart()
  expect(next.listTerminals()).toMatchObject([{ id: terminalId, exited: true, stopped: true }])
  expect(next.getBuffer(terminalId)).toBe('$ ')
})

test.each([
  { printed: 3, truncated: false },
  { printed: 30_000, truncated: true },
])('the exit text of $printed lines says truncated: $truncated', async ({ printed, truncated }) => {
  await using terminals = createTestTerminals()
  const { db, service } = terminals
  db.createTask({ id: 'task', name: 'Task', prompt: '' })
  db.updateTask('task', { folderPath: terminals.rig.runtime.folder.path })
  // The spy still calls the real method, and being on the prototype it sees the stores of both
  // back ends.
  const freeze = vi.spyOn(TerminalOutputStore.prototype, 'freezeMirror')
  onTestFinished(() => freeze.mockRestore())
  const { terminalId } = await service.startTerminal({ taskId: 'task', ...shell, args: ['-c', `seq ${printed}`] })
  await waitUntil(() => db.getTerminalExitScreenBlobs(terminalId), { what: 'the kept screen' })
  await (await terminals.restart()).readTerminalLines(terminalId, { lines: 1 })
  // Exactly two calls are expected over both back ends, and the one after the restart must agree
  // with the first: false for 3 lines, true for 30,000.
  expect(freeze.mock.calls.map(([exit]) => exit?.text?.truncated)).toEqual([truncated, truncated])
})
