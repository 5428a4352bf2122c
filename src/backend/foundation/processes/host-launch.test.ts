import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, readFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { hostScopeCommand, hostScopeMarker, parseHostScopeMarker, wrapHostLaunch } from './host-launch.ts'
import { checkProcessLiveness } from './identity.ts'

function hostLaunch(forwardEnv: string[], command = 'sleep', ...args: string[]) {
  const wrapped = wrapHostLaunch(command, args, { forwardEnv, flatpak: true })
  return { argv: [wrapped.command, ...wrapped.args], env: { HOME: '/home/me' } }
}
const scope = { dir: '/run/scope' }
const systemdScope = { ...scope, base: 'orvane-1f', graceSeconds: 5 }

test.each([
  {
    name: 'without forwarded variables, one argument is inserted',
    launch: { ...hostLaunch([], 'agent', 'say hi'), freeTextArgv: [0, 5, 6] },
    scope,
    before: ['-env=TERM,ORVANE_HOST_SCOPE_DIR,ORVANE_HOST_SCOPE_MARKER'],
    freeTextArgv: [0, 6, 7],
  },
  {
    name: 'variables are named once, and nothing is inserted',
    launch: { ...hostLaunch(['TERM', 'ORVANE_HOST_SCOPE_DIR', '', 'TERM'], 'agent', 'say hi'), freeTextArgv: [7] },
    scope,
    before: ['-env=TERM,ORVANE_HOST_SCOPE_DIR,ORVANE_HOST_SCOPE_MARKER'],
    freeTextArgv: [7],
  },
  {
    name: 'a systemd scope comes right before the shell',
    launch: { ...hostLaunch(['LANG'], 'agent', 'say hi'), freeTextArgv: [1, 7] },
    scope: systemdScope,
    before: [
      '-env=LANG,ORVANE_HOST_SCOPE_DIR,ORVANE_HOST_SCOPE_MARKER',
      'systemd-run',
      '--user',
      '--scope',
      '--quiet',
      '--collect',
      '--unit=orvane-1f',
      '-p',
      'TimeoutStopSec=5',
    ],
    freeTextArgv: [1, 15],
  },
])('$name', ({ launch, scope: used, before, freeTextArgv }) => {
  const untouched = structuredClone(launch)
  const scoped = hostScopeCommand(launch, used)
  expect(scoped.argv.slice(0, scoped.argv.indexOf('/bin/sh'))).toEqual(['/app/bin/host-spawn', ...before])
  expect(scoped.argv.slice(-2)).toEqual(['agent', 'say hi'])
  expect(scoped.freeTextArgv).toEqual(freeTextArgv)
  expect(scoped.env).toMatchObject({ HOME: '/home/me', ORVANE_HOST_SCOPE_DIR: '/run/scope' })
  expect(launch).toEqual(untouched)
})

const launch = hostLaunch([])
const script = launch.argv[3]!
test.each([
  [launch, { ...systemdScope, base: '--user' }, 'Invalid host scope base'],
  [launch, { ...systemdScope, graceSeconds: 0.5 }, 'Invalid host scope grace period'],
  [{ ...launch, argv: ['sleep', '1'] }, scope, 'Unrecognised host launch; cannot scope it'],
  [{ ...launch, argv: [...launch.argv, script] }, scope, 'Unrecognised host launch; cannot scope it'],
])('a launch that cannot be scoped is refused %#', (refused, used, message) => {
  expect(() => hostScopeCommand(refused, used)).toThrow(message)
})

test.runIf(process.platform === 'linux')('a scoped program runs, and its marker leads to it', async () => {
  const dir = await mkdtemp(join(tmpdir(), 'orvane scope '))
  const scoped = hostScopeCommand(hostLaunch([], 'sh', '-c', 'echo "$1"; exec sleep 30', 'sh', "it's on"), { dir })
  const [program, ...args] = scoped.argv.slice(scoped.argv.indexOf('/bin/sh'))
  const child = spawn(program!, args, { env: { ...process.env, ...scoped.env } })
  try {
    expect(String((await once(child.stdout, 'data'))[0])).toBe("it's on\n")
    const marker = parseHostScopeMarker(await readFile(hostScopeMarker(dir), 'utf8'))
    expect(marker?.identity.pid).toBe(child.pid)
    expect(await checkProcessLiveness(marker!.identity)).toEqual({ liveness: 'alive' })
  } finally {
    child.kill()
  }
})
