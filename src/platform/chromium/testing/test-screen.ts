import { spawn } from 'node:child_process'
import { join } from 'node:path'
import type { Readable } from 'node:stream'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { missingProgram } from '#test/kit/system-programs.ts'
import { hasSystemProgram } from '../../../../scripts/setup/system-programs.ts'

/** Why windows cannot be tested on this machine; nothing when they can. */
export const noWindows = missingProgram('Xvfb')

/** Configures a bus that starts no services by itself: a test meets what it started, and nothing else. */
const busConfig = (socket: string) => `<busconfig>
  <type>session</type>
  <listen>unix:path=${socket}</listen>
  <auth>EXTERNAL</auth>
  <policy context="default">
    <allow send_destination="*" eavesdrop="true"/>
    <allow eavesdrop="true"/>
    <allow own="*"/>
  </policy>
</busconfig>`

/**
 * Gives this process, and what it starts, a desktop of its own: an invisible screen, a session bus and a home. A test grabs
 * keys and claims addresses there, and the person's own desktop never hears of it. Answers how to end it.
 */
export async function openTestScreen(): Promise<() => void> {
  if (process.platform !== 'linux') return () => {}
  const home = temporaryFolder()
  const runtime = join(home.path, 'runtime')
  writeFiles(runtime, { 'bus.conf': busConfig(join(runtime, 'bus')) })
  const screen = await startServer('Xvfb', ['-displayfd', '3', '-screen', '0', '1280x800x24', '-nolisten', 'tcp'])
  const bus = hasSystemProgram('dbus-daemon')
    ? await startServer('dbus-daemon', [`--config-file=${join(runtime, 'bus.conf')}`, '--nofork', '--print-address=3'])
    : null

  const before = { ...process.env }
  for (const name of Object.keys(before)) {
    if (/^(XDG_|WAYLAND_|XAUTHORITY$|DESKTOP_SESSION$)/.test(name)) delete process.env[name]
  }
  Object.assign(process.env, {
    DISPLAY: `:${screen.announced}`,
    DBUS_SESSION_BUS_ADDRESS: bus?.announced ?? '',
    HOME: home.path,
    XDG_RUNTIME_DIR: runtime,
  })
  return () => {
    for (const name of Object.keys(process.env)) if (!(name in before)) delete process.env[name]
    Object.assign(process.env, before)
    bus?.end()
    screen.end()
    home.remove()
  }
}

/** Starts a server that announces itself on its fourth stream. */
async function startServer(program: string, args: string[]): Promise<{ announced: string; end: () => void }> {
  const server = spawn(program, args, { stdio: ['ignore', 'ignore', 'ignore', 'pipe'] })
  process.once('exit', () => server.kill())
  const announced = await new Promise<string>((resolve, reject) => {
    ;(server.stdio[3] as Readable).once('data', (line: Buffer) => resolve(line.toString().trim()))
    server.once('error', reject)
    server.once('exit', (code) => reject(new Error(`${program} ended with code ${code}`)))
  })
  return { announced, end: () => void server.kill() }
}
