/*
 * Runs the cleanup scripts through `sh` on a host with a home folder of its own, and checks both
 * the reported results and what is left of files and processes. A small Node server, written into
 * the server folder and started there, answers the usage request, stays silent, or plays agents
 * that refuse to end, as each test needs. The last test starts nothing and feeds made-up output to
 * the parser and the outcome functions.
 */
import { spawn } from 'node:child_process'
import { chmodSync, existsSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { defaultServerDirName, serverFiles } from '#common/remote/server-files.ts'
import { startRemoteDaemon } from '#backend/remote/uncalled/server-control.ts'
import { openLocalHost, type LocalHost } from '#backend/remote/testing/local-host.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { isProcessAlive } from '#test/kit/processes.ts'
import { keyCommentOf } from '../keys/generated-keys.ts'
import { parseCleanupOutput, uninstallOutcome, usageProbeOutcome } from './cleanup-output.ts'
import { buildAuthorizedKeysRemovalScript, buildCombinedCleanupScript } from './cleanup-scripts.ts'
import { createHostCleanup } from './host-cleanup.ts'

const skip = process.platform === 'win32'
const joinHost = async () => undefined
/**
 * Has every text field filled in, since the reader would turn an absent one into an empty string
 * and the comparisons with the original object would fail.
 */
const session = { id: 's', label: 'Fix it', adapterName: 'Codex', worktreePath: '/w', createdAt: 5, taskId: 't' }

/** Lets the desktop `desk` read what it runs; without `usage` it never answers. */
async function startServer({ home, executor }: LocalHost, usage?: object) {
  // An absolute path, because the server file that imports it is written into the host's folder,
  // away from this one.
  const hostFiles = join(import.meta.dirname, '../../../../server/host-files.ts')
  // The inner `stringify` makes the response body, the outer one turns it into a string literal
  // for the generated source. With no usage the branch is empty: the response stays open and the
  // script's own timer has to end the request.
  const answer = usage ? `response.end(${JSON.stringify(JSON.stringify(usage))})` : ''
  writeFiles(join(home, defaultServerDirName), {
    'bin/node': `#!/bin/sh\nexec '${process.execPath}' "$@"\n`,
    'server/package.json': '{"type":"module"}',
    'server/index.js': `
import { createServer } from 'node:http'
import { existsSync, writeFileSync } from 'node:fs'
import { openHostFiles } from ${JSON.stringify(hostFiles)}
if (process.argv.includes('--end-agents')) {
  writeFileSync(process.env.HOME + '/ended', '')
  process.exit(existsSync(process.env.HOME + '/stays-at-work') ? 3 : 0)
}
const files = openHostFiles(import.meta.dirname + '/../data', 3)
process.on('SIGTERM', () => process.exit())
const server = createServer(({ url, headers }, response) => {
  const isAllowed = headers.authorization === 'Bearer secret' && headers['x-orvane-desktop'] === 'desk'
  if (url !== '/api/usage' || !isAllowed) response.writeHead(403).end()
  else { ${answer} }
})
server.listen(0, '127.0.0.1', () => files.announce({ port: server.address().port, token: 'secret', host: '' }))`,
  })
  // The scripts check the runtime with `-x`. Without this bit the probe would clear the port and
  // the call with `--end-agents` would be skipped.
  chmodSync(join(home, defaultServerDirName, 'bin/node'), 0o755)
  return startRemoteDaemon(executor)
}

const clean = { server: 'gone', data: 'gone', processes: 'gone', key: 'gone' }
const uninstall = { authorizedKeys: false, uninstall: true, forceUninstall: false }

// The steps share one host and build on each other: in use, forced with an agent that stays,
// forced again, then a fresh server with a resting session.
test.skipIf(skip)('an idle server is stopped and its folder goes; one in use stays until it is forced', async () => {
  using host = openLocalHost()
  const cleanup = createHostCleanup({ desktopId: 'desk', joinHost, openWsl: () => host.executor })
  const wsl = { id: 'w', name: 'W', type: 'wsl', wslDistro: 'Debian' } as const
  const root = join(host.home, defaultServerDirName)

  const busy = await startServer(host, { agentSessions: [session], connectedClients: [] })
  const usage = { agentSessions: [session], connectedClients: [] }
  expect(await cleanup.probeRemoteDaemonUsage(wsl)).toEqual({ usage })
  const warning = expect.stringContaining('reports active sessions') as string
  // The session has no `isResting`, so the probe counts 1 + 0 + 0 users and leaves the marker file
  // that makes the uninstall step skip.
  expect(await cleanup.runCleanup(wsl, uninstall)).toEqual({
    usage: { value: usage },
    uninstall: { status: 'skipped', warning },
    remains: { server: 'there', data: 'there', processes: 'there', key: 'gone' },
  })
  expect(await isProcessAlive(busy.pid)).toBe(true)
  // An agent that doesn't end would be out of everybody's reach once its data is gone.
  writeFiles(host.home, { 'stays-at-work': '' })
  // Force leaves out the check for use, but the exit code for agents that are left still stops the
  // step before `rm`. The marker it sets makes the look step report processes as there, even once
  // the server itself is stopped.
  expect(await cleanup.runCleanup(wsl, { ...uninstall, forceUninstall: true })).toMatchObject({
    uninstall: { status: 'failed' },
    remains: { data: 'there', processes: 'there' },
  })
  rmSync(join(host.home, 'stays-at-work'))
  // A forced run has no usage in its result, unlike the runs above and below.
  expect(await cleanup.runCleanup(wsl, { ...uninstall, forceUninstall: true })).toEqual({
    uninstall: { status: 'ok' },
    remains: clean,
  })
  expect(await isProcessAlive(busy.pid)).toBe(false)
  // The file `ended` lies in the home folder and not below the root, so it outlives the removal
  // and proves that the agents were told to end.
  expect([existsSync(root), existsSync(join(host.home, 'ended'))]).toEqual([false, true])

  // An agent that waits for its next prompt keeps nothing from going.
  const resting = { agentSessions: [{ ...session, isResting: true }], connectedClients: [] }
  // The removal took the whole folder, so the server is written and started anew.
  await startServer(host, resting)
  expect(await cleanup.look(wsl)).toEqual({ ...clean, server: 'there', data: 'there', processes: 'there' })
  // The resting session is filtered out, which leaves 0 + 0 + 0 users: no marker is written, and
  // the uninstall goes through without force.
  expect(await cleanup.runCleanup(wsl, uninstall)).toEqual({
    usage: { value: resting },
    uninstall: { status: 'ok' },
    remains: clean,
  })
  expect(existsSync(root)).toBe(false)
  expect(await cleanup.probeRemoteDaemonUsage(wsl)).toEqual({ usage: null })
})

test.skipIf(skip)('a server that runs and does not answer counts as used', async () => {
  using host = openLocalHost()
  const cleanup = createHostCleanup({ desktopId: 'desk', joinHost, openWsl: () => host.executor })
  const { pid } = await startServer(host)
  // Each probe has to wait for the 5000 ms timer of its request, so the two run side by side. They
  // can share the server because the skipped uninstall leaves it running.
  const [run, probe] = await Promise.all([
    cleanup.runWslCleanup(host.executor, uninstall),
    cleanup.probeRemoteDaemonUsage({ id: 'w', name: '', type: 'wsl', wslDistro: 'Debian' }),
  ])
  const warning = expect.stringContaining('did not answer') as string
  // The probe step ends as unavailable, which carries no warning. The text comes from the marker
  // file, which the uninstall step copies to its error output.
  expect(run).toMatchObject({ usage: { value: null }, uninstall: { status: 'skipped', warning } })
  expect(probe).toEqual({ usage: null, isUnanswered: true, warning })
  expect(await isProcessAlive(pid)).toBe(true)
})

test.skipIf(skip)('a process that is not the server gets no signal, and the folder goes all the same', async () => {
  using host = openLocalHost()
  // The spread copies the pid but no methods of the prototype, so `using` needs a dispose method
  // here. It does nothing; the test ends the process itself below.
  using other = { ...spawn('sleep', ['60']), [Symbol.dispose]() {} }
  // The pid file names a live process that isn't the server, as happens when a pid is used again
  // after a crash.
  writeFiles(join(host.home, defaultServerDirName), { [serverFiles.pid]: String(other.pid), VERSION: 'x' })
  const cleanup = createHostCleanup({ desktopId: 'desk', joinHost })
  expect(await cleanup.runWslCleanup(host.executor, uninstall)).toMatchObject({ uninstall: { status: 'ok' } })
  expect(await isProcessAlive(other.pid!)).toBe(true)
  process.kill(other.pid!)
  // An empty home folder also shows that the script left no temporary folder there.
  expect(readdirSync(host.home)).toEqual([])
})

test.skipIf(skip)("only this desktop's key leaves the host, and all other lines stay as they are", async () => {
  const account = { sshHost: 'Box', sshUser: "o'neil", sshPort: 2222 }
  const comment = keyCommentOf(account, 'desk-a')
  // Lines that come close to a match: another desktop's comment, a word too many between key and
  // comment, a leading `#`, a longer comment. The double space would show a line that was put
  // together again from its fields, and the empty last entry gives the file its final newline.
  const kept = [
    '# my keys',
    `ssh-ed25519 AAAA ${keyCommentOf(account, 'desk-b')}`,
    `ssh-ed25519 AAAA note ${comment}`,
    `#ssh-ed25519 AAAA ${comment}`,
    `ssh-ed25519 AAAA ${comment}x`,
    'command="echo  a" ssh-rsa AAAA someone@else',
    '',
  ]
  // In the second line an option stands before the key type. It still matches, because the type is
  // looked for two words before the end and not at the start.
  const own = [`ssh-ed25519 AAAA ${comment}`, `no-pty ssh-ed25519 BBBB ${comment}`]
  const combined = buildCombinedCleanupScript({
    keyComment: comment,
    authorizedKeys: { comment },
    probeUsage: false,
    uninstall: null,
    desktopId: 'desk-a',
  })
  const statusOf = (output: string) => parseCleanupOutput(output).ops.get('authorized_keys')?.status

  // Both scripts share the removal code and differ in how they print the status, so the same
  // expectations hold for both.
  for (const [script, readStatus] of [
    [combined, statusOf],
    [buildAuthorizedKeysRemovalScript(comment), (output: string) => output.trim().replace('ORVANE_STATUS=', '')],
  ] as const) {
    using host = openLocalHost()
    const run = async () => readStatus((await host.executor.execFile('sh', ['-c', script])).stdout)
    // At this point there is no `.ssh` folder yet, which counts as not found and not as a failure.
    expect(await run()).toBe('not-found')
    writeFiles(host.home, {
      '.ssh/authorized_keys': [own[0], ...kept.slice(0, 3), own[1], ...kept.slice(3)].join('\n'),
      '.ssh/authorized_keys.orvane-removed-1': '',
    })
    // The entries are awaited in order, so the second run sees the file that the first one
    // replaced.
    expect([await run(), await run()]).toEqual(['ok', 'not-found'])
    expect(readFileSync(join(host.home, '.ssh/authorized_keys'), 'utf8')).toBe(kept.join('\n'))
    // Neither the old leftover nor the temporary copy of the replacement may remain.
    expect(readdirSync(join(host.home, '.ssh'))).toEqual(['authorized_keys'])
  }
})

test('output that is cut, mixed up or from a shell of its own never reports a success', () => {
  // A differing `end` makes a blob whose markers don't belong together.
  const blob = (tag: string, text: string, end = tag) =>
    `ORVANE_BLOB_BEGIN tag=${tag}\r\n${Buffer.from(text).toString('base64')}\r\nORVANE_BLOB_END tag=${end}\r\n`
  const parse = (...parts: string[]) => parseCleanupOutput(`welcome\nORVANE_PROTO v1\r\n${parts.join('')}`)
  const skipped = 'ORVANE_OP op=uninstall status=skipped reason=daemon_in_use\r\n'

  // Without a status line, the warning of the run itself is what is left to show.
  expect(uninstallOutcome(parse(), { warning: 'cut' }, false)).toEqual({ status: 'failed', warning: 'cut' })
  expect(uninstallOutcome(parse('ORVANE_OP op=uninstall\n'), {}, false)).toEqual({
    status: 'failed',
    warning: 'uninstall reported status=failed',
  })
  expect(uninstallOutcome(parse(skipped, blob('warn_uninstall', ' why \n')), {}, false).warning).toBe('why')
  // The mismatched end drops the blob, so the standard sentence for a server in use takes its
  // place.
  const dropped = parse(skipped, blob('warn_uninstall', 'why', 'other'))
  expect(uninstallOutcome(dropped, {}, false).warning).toContain('reports active sessions')
  const unavailable = parse('ORVANE_OP op=probe_usage status=unavailable\n', blob('warn_probe_usage', 'noise'))
  expect(usageProbeOutcome(unavailable)).toEqual({ value: null })
  // A lone `{` is no complete JSON; the error has to come back as a warning and not be thrown.
  const broken = parse('ORVANE_OP op=probe_usage status=ok\n', blob('usage_json', '{'))
  expect(usageProbeOutcome(broken).warning).toContain('Failed to parse daemon usage response')
})
