/*
 * Starts the server as a separate process on a temporary folder, with a small script as the agent
 * program, and drives it through a page client. The data, the home and the program's notes lie in
 * that folder, so they outlast a kill and a restart. `start` opens a session and answers helpers
 * that poll its record and read what its processes noted. Dispose of the result, or the processes
 * and the folder stay behind.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { SessionRecord } from '#common/session/record.ts'
import type { StartSessionRequest } from '#common/session/start-request.ts'
import { agentSettingKey } from '#contract/settings/agent-keys.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { endProcessesNaming, startProgram, waitUntil } from '#test/kit/processes.ts'
import { pageClientAt } from '#test/kit/requests.ts'

const serverProgram = fileURLToPath(new URL('../../../../server/server.ts', import.meta.url))
const scriptedProgram = fileURLToPath(new URL('scripted-program.ts', import.meta.url))
/**
 * Bounds each single wait, for the server's address or for a session's state, not a whole test.
 */
const patienceMs = 60_000

/** A server that can be killed, whose Claude Code is the scripted program. */
export async function startTerminalServer() {
  const folder = temporaryFolder({ 'home/.gitconfig': '', 'work/readme.md': '' })
  const [home, program] = [join(folder.path, 'home'), join(folder.path, 'claude')]
  // `exec` replaces the shell, so the scripted program keeps the process id that was started.
  // `noted` relies on that when it compares ids.
  writeFileSync(program, `#!/bin/sh\nexec "${process.execPath}" "${scriptedProgram}" "$@"\n`, { mode: 0o755 })
  const startOn = async (port: string) => {
    const started = await startProgram({
      command: process.execPath,
      args: [serverProgram, '--data-dir', join(folder.path, 'data'), '--port', port],
      env: {
        HOME: home,
        CLAUDE_CONFIG_DIR: undefined,
        ORVANE_AGENTS: 'claude-code',
        ORVANE_ORBITER_RUNTIME_ROOT: join(folder.path, 'runtimes'),
      },
    })
    // The lookahead asks for whitespace after the address, so one that has been printed only in
    // part is not taken yet.
    const [address] = await started.waitForOutput(/http:\S+(?=\s)/, patienceMs)
    return { started, address }
  }
  // Port 0 lets the system pick a free one. `restart` reads the chosen port from the address and
  // asks for it again, so the client's address stays right.
  let server = await startOn('0')
  const client = await pageClientAt(server.address)
  const chooseProgram = (path: string) =>
    client.app.setSetting(agentSettingKey('claude-code', 'binaryPath'), JSON.stringify(path))
  await chooseProgram(program)
  await client.app.addTrustedFolder(join(folder.path, 'work'))

  async function start(request: Partial<StartSessionRequest> = {}) {
    const worktreePath = join(folder.path, 'work')
    const result = await client.agent.startSession({
      adapterId: 'claude-code',
      strategy: 'terminal',
      worktreePath,
      ...request,
    })
    const { sessionId: id } = result
    const record = async () => (await client.agent.listSessions()).find((session) => session.id === id)!
    // Collects every process id that `until` has seen, since a session may get a new process.
    // `noted` counts only notes of these, so wait with `until` before reading them.
    const pids = new Set<number | undefined>()

    async function until(isSo: SessionRecord['state'] | ((session: SessionRecord) => unknown)): Promise<SessionRecord> {
      let session = await record()
      const look = async () => {
        session = await record()
        pids.add(session.process?.pid)
        return typeof isSo === 'string' ? session.state === isSo : Boolean(isSo(session))
      }
      // The error shows the last record read, which tells more than the timeout alone; that is
      // kept as the cause.
      await waitUntil(look, { what: String(isSo), timeoutMs: patienceMs }).catch((err: unknown) => {
        throw new Error(`The session stayed ${JSON.stringify(session)}`, { cause: err })
      })
      return session
    }

    /** What the session's processes have noted of this kind. */
    function noted(kind: string): unknown[] {
      const path = join(home, 'program.jsonl')
      // The piece after the last line break is dropped: it is empty, or a line still being written
      // that would not parse. 'a\nb\n' gives 'a' and 'b'.
      const lines = existsSync(path) ? readFileSync(path, 'utf8').split('\n').slice(0, -1) : []
      const notes = lines.map((line) => JSON.parse(line) as { pid: number; kind: string; value: unknown })
      return notes.filter((note) => pids.has(note.pid) && note.kind === kind).map(({ value }) => value)
    }

    const type = async (keys: string) => client.terminal.sendInput((await record()).terminalId!, keys)
    /** Waits until the session's nth turn is over, and Orvane knows. */
    const rests = (turns: number) => until(({ state }) => noted('done').length === turns && state === 'unread')
    return { id, result, record, until, noted, type, rests }
  }

  return {
    ...client,
    home,
    program,
    chooseProgram,
    start,
    kill: () => server.started.kill(),
    async restart() {
      await server.started.kill()
      server = await startOn(new URL(server.address).port)
    },
    // The server goes first, so that it can't start further programs while the remaining ones are
    // ended; the folder they use goes last.
    async [Symbol.asyncDispose]() {
      await server.started.kill()
      endProcessesNaming(folder.path)
      folder.remove()
    },
  }
}
