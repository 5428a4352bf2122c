/*
 * Measures how long an agent's hook command takes to show up as a state change on a page's socket.
 * A shell script in place of the agent records the run id and arguments it is started with. The
 * bench reads the hook commands from that record and runs them itself, while a socket listens for
 * the resulting frames. After each hook it times a small Node script that posts the same kind of
 * body to an empty HTTP server, so both series meet the same load on the machine.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { WebSocket } from 'ws'
import { writeSocketQuery } from '#common/server/socket.ts'
import { agentSettingKey } from '#contract/settings/agent-keys.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { pageClient } from '#test/kit/requests.ts'
import { startServer } from '#test/kit/server.ts'
import type { Bench } from './bench.ts'

const liveSessions = 20
const turns = 20

/** Stands in for Claude Code: it writes down what its hooks would need, and waits. */
const program = `#!/bin/sh
[ -t 0 ] || { echo 2.1.358; exit; }
printf '%s\\n' "$ORVANE_HOOK_RUN" "$@" > "$HOME/$ORVANE_HOOK_ORIGIN"; echo ready; exec cat`

/**
 * Reads all of standard input before it posts, as descriptor 0 is read to its end. The answer is
 * drained so that the connection can finish and the process can exit.
 */
const barePost = `import { request } from 'node:http'
import { readFileSync } from 'node:fs'
request({ port: process.argv[2], host: '127.0.0.1', method: 'POST' }, (answer) => answer.resume()).end(readFileSync(0))`

const bench: Bench = async () => {
  using folder = temporaryFolder({ 'post.mjs': barePost })
  writeFileSync(join(folder.path, 'claude'), program, { mode: 0o755 })
  await using server = await startServer({ env: { ORVANE_AGENTS: 'claude-code', CLAUDE_CONFIG_DIR: undefined } })
  const body = JSON.stringify({ bootstrap: new URL(server.signInAddress).searchParams.get('bootstrap') })
  const { token } = (await (await fetch(`${server.origin}/api/auth/exchange`, { method: 'POST', body })).json()) as {
    token: string
  }
  const { agent, app } = pageClient(server.origin, token)
  await app.setSetting(agentSettingKey('claude-code', 'binaryPath'), JSON.stringify(join(folder.path, 'claude')))
  await app.addTrustedFolder(folder.path)
  let sessionId = ''
  // Each start overwrites the id, so the session measured below is the last of the 20 and the
  // other 19 are just load.
  for (let started = 0; started < liveSessions; started++) {
    ;({ sessionId } = await agent.startSession({
      adapterId: 'claude-code',
      strategy: 'terminal',
      worktreePath: folder.path,
    }))
  }
  const notes = join(server.home, sessionId)
  // The shell creates the file before it prints into it. An empty text is falsy, so the wait goes
  // on until there is something to read.
  const written = await waitUntil(() => existsSync(notes) && readFileSync(notes, 'utf8'), { what: 'the last program' })
  // The script prints one value to a line, run id first, so an option's value is the line after
  // the option. This holds as long as no argument contains a line break.
  const [runId, ...args] = written.split('\n')
  const valueOf = (option: string) => args[args.indexOf(option) + 1]!
  const { hooks } = JSON.parse(valueOf('--settings')) as { hooks: Record<string, { hooks: { command: string }[] }[]> }

  const page = { clientId: 'bench', deliveryGeneration: 1, countsEvents: true, scopesSessionStreams: true }
  const query = writeSocketQuery({ ...page, token, offersViewRequests: false, legacyOutputScoped: true })
  const socket = new WebSocket(`${server.origin.replace('http', 'ws')}/ws?${query}`)
  await once(socket, 'open')
  // Resolves on the first frame that holds the event name, this session's id and the wanted state.
  // Frames about the other sessions fail the test and leave the listener in place; a match removes
  // it, so listeners do not pile up over 40 waits.
  const stateComes = (state: string) =>
    new Promise<void>((resolve) => {
      socket.on('message', function hear(frame: Buffer) {
        if (!['"state-changed"', sessionId, `"state":"${state}"`].every((part) => frame.includes(part))) return
        socket.off('message', hear)
        resolve()
      })
    })
  await using bare = createServer((request, response) => request.resume().on('end', () => response.end()))
  await once(bare.listen(0, '127.0.0.1'), 'listening')

  async function timeUntil(arrival: Promise<unknown>, command: string): Promise<number> {
    const start = performance.now()
    const env = { ORVANE_HOOK_ORIGIN: sessionId, ORVANE_HOOK_RUN: runId }
    const child = spawn(command, { shell: true, env, stdio: ['pipe', 'ignore', 'inherit'] })
    child.stdin.end(JSON.stringify({ session_id: valueOf('--session-id'), cwd: folder.path, prompt: 'Go on' }))
    // The clock is read when the arrival resolves, so the child's own ending does not count.
    // Waiting for the exit as well keeps one command from running into the next measurement.
    const [ms] = await Promise.all([arrival.then(() => performance.now() - start), once(child, 'exit')])
    return ms
  }

  const [ours, yardstick]: [number[], number[]] = [[], []]
  for (let turn = 0; turn < turns; turn++) {
    for (const [event, state] of [
      ['UserPromptSubmit', 'running'],
      ['Stop', 'unread'],
    ] as const) {
      // The argument is evaluated before the call, so the listener is in place before the command
      // starts. Running and unread alternate, which gives each hook a state to change.
      ours.push(await timeUntil(stateComes(state), hooks[event]![0]!.hooks[0]!.command))
      const { port } = bare.address() as AddressInfo
      yardstick.push(await timeUntil(once(bare, 'request'), `"${process.execPath}" "${folder.path}/post.mjs" ${port}`))
    }
  }
  socket.terminate()
  // With 20 turns of two events there are 40 times, and index 20 is the upper of the two middle
  // ones. The count has to stay even, since half of an odd count is no index.
  const median = (times: number[]) => times.toSorted((a, b) => a - b)[times.length / 2]!
  const what = `from the relay's start to state-changed with ${liveSessions} terminal sessions, against a bare Node process that posts to a bare server`
  return [{ what, ours: median(ours), yardstick: median(yardstick), unit: 'ms', wanted: { atMost: 1.5 } }]
}

export default bench
