/*
 * Runs the keep-awake code against real child processes, with short Node scripts or shell stubs
 * playing the system's inhibitor. The first test sends session, tunnel and settings events through
 * `createKeepAwake` and checks the sequence of reported states. The others check how an ended
 * program is classified, and what the Linux command line really runs.
 */
import { execFileSync } from 'node:child_process'
import { chmodSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { TunnelState } from '#common/remote-access/tunnel.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { isPidTaken } from '#backend/foundation/processes/is-pid-taken.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { sleepInhibitorCommand } from './inhibitor-command.ts'
import { createKeepAwake } from './keep-awake.ts'
import { createSleepInhibitor } from './sleep-inhibitor.ts'

/** Opens an inhibitor as on Linux, with this script in place of the system's program. */
function openInhibitor(script: string, command = process.execPath) {
  const states: string[] = []
  // Only the program and its arguments differ from the Linux command, so standard input is still a
  // pipe and `deniedPattern` still applies.
  const inhibitor = createSleepInhibitor({
    command: { ...sleepInhibitorCommand('linux', 1)!, command, args: ['-e', script] },
    onStatus: ({ state }) => states.push(state),
    logger: createRecordingLogger().logger,
  })
  onTestFinished(() => inhibitor.dispose())
  const reach = (state: string) => vi.waitFor(() => expect(inhibitor.getStatus().state).toBe(state), 60_000)
  return { inhibitor, states, reach }
}

test('one program holds for as long as an agent works or the tunnel is up, unless the person says no', async () => {
  using folder = temporaryFolder({ pid: '' })
  const pidFile = join(folder.path, 'pid')
  const script = `fs.writeFileSync(${JSON.stringify(pidFile)}, String(process.pid)); process.stdin.resume()`
  const { inhibitor, states, reach } = openInhibitor(script)
  const events = new BackendEventEmitter()
  const session = (id: string, state: string) => ({ id, state }) as SessionRecord
  let tunnel: TunnelState = { status: 'off' }
  let isEnabled = true
  createKeepAwake({
    events,
    inhibitor,
    listSessions: () => [session('a', 'running')],
    getTunnelState: () => tunnel,
    isEnabled: () => isEnabled,
  })
  // The file starts out empty and `Number('')` is 0, so this polls until the script has written
  // its process id.
  const pid = await vi.waitUntil(() => Number(readFileSync(pidFile, 'utf8')), 60_000)
  events.emit('state-changed', session('b', 'running'))
  events.emit('state-changed', session('a', 'waiting'))
  // Session b took over before a began to wait, so the active set was never empty and the held
  // program was kept.
  expect(states).toEqual(['blocking'])
  events.emit('sessions-changed', [])
  await vi.waitUntil(() => !isPidTaken(pid), 60_000)

  // `release` lets go of the program before it closes, so its end doesn't count as a failure and
  // the next start needn't wait out the 60 seconds.
  tunnel = { status: 'active' }
  events.emit('tunnel-state-changed', tunnel)
  await reach('blocking')
  isEnabled = false
  events.emit('settings-changed', [])
  expect(states).toEqual(['blocking', 'idle', 'blocking', 'idle'])
})

test.each([
  { state: 'denied', script: 'console.error("Failed to inhibit: Access denied")' },
  { state: 'failed', script: 'process.exit(1)' },
  { state: 'unsupported', script: '', command: 'no-such-inhibitor' },
])('a program that ends is $state, and is not started again at once', async ({ state, script, command }) => {
  const { inhibitor, reach } = openInhibitor(script, command)
  inhibitor.acquire()
  await reach(state)
  // The retry delay holds back a refused or failed program, the 'unsupported' state a missing one.
  // A wrong start could report 'blocking' during the next turn of the event loop.
  inhibitor.acquire()
  await new Promise(setImmediate)
  expect(inhibitor.getStatus().state).toBe(state)
})

test.skipIf(process.platform === 'win32')('GNOME is asked as well, and where it refuses, systemd still holds', () => {
  // Each stub drops four arguments and runs the rest: systemd's options from `--what` to `--mode`,
  // then GNOME's `--inhibit suspend --reason` and its text. That leaves `cat`, which echoes its
  // input.
  using folder = temporaryFolder({
    'systemd-inhibit': '#!/bin/sh\nshift 4\nexec "$@"\n',
    'gnome-session-inhibit': '#!/bin/sh\n[ "$REFUSES" ] && exit 1\necho "$1 $2"\nshift 4\nexec "$@"\n',
  })
  for (const name of ['systemd-inhibit', 'gnome-session-inhibit']) chmodSync(join(folder.path, name), 0o755)
  const { command, args } = sleepInhibitorCommand('linux', 1, { XDG_CURRENT_DESKTOP: 'ubuntu:GNOME' })!
  const hold = (more: NodeJS.ProcessEnv = {}) => {
    const env = { PATH: `${folder.path}:${process.env.PATH}`, ...more }
    return execFileSync(command, args, { input: 'held', encoding: 'utf8', env })
  }
  expect(hold()).toBe('--inhibit suspend\nheld')
  expect(hold({ REFUSES: 'yes' })).toBe('held')
})
