/*
 * Puts a small shell script in the place of an agent program, so that a session runs in a terminal
 * without the real one. `startStandIn` registers the script, starts the session and reads back the
 * arguments and environment that the script noted. From these the two starters take what the
 * program would have been told: Claude Code's hook commands, or OpenCode's plugin. `write` only
 * touches the store, while `beginTurn` and `endTurn` only report, so the caller decides in which
 * order the two happen.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { appendFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { agentSettingKey } from '#contract/settings/agent-keys.ts'
import { projectFolder } from '#backend/agents/adapters/claude-code/transcripts/locate.ts'
import { waitUntil } from '../processes.ts'
import type { pageClient } from '../requests.ts'
import { openCodeStore, type OpenCodeStore } from './opencode-store.ts'

/** Tells its version where nobody watches. In a terminal it writes down what its hooks would need, and waits. */
const programOf = (version: string) => `#!/bin/sh
[ -t 0 ] || { echo ${version}; exit; }
env -0 > "$HOME/$ORVANE_HOOK_ORIGIN.env"; printf '%s\\n' "$@" > "$HOME/$ORVANE_HOOK_ORIGIN"; exec cat`

/** Stands in for an agent program in a terminal, and for the person in front of it. */
export interface TerminalStandIn {
  sessionId: string
  conversationId: string
  /** Writes it as the program's own store has it, and tells nobody. `output`: what a command put out before the answer. */
  write(...turns: [prompt: string, answer: string, output?: string][]): void
  beginTurn(): Promise<void>
  endTurn(): Promise<void>
}

interface Stage {
  client: ReturnType<typeof pageClient>
  home: string
  folder: string
}

async function startStandIn({ client, home, folder }: Stage, adapterId: string, version: string) {
  const program = join(home, `${adapterId}-program`)
  writeFileSync(program, programOf(version), { mode: 0o755 })
  // Has to be set before the session starts, as it names the program to run.
  await client.app.setSetting(agentSettingKey(adapterId, 'binaryPath'), JSON.stringify(program))
  const { sessionId } = await client.agent.startSession({ adapterId, strategy: 'terminal', worktreePath: folder })
  const notes = join(home, sessionId)
  // The script writes the environment first and the arguments last, so once this file has content
  // the other one is complete. An empty file is falsy and is waited on.
  const args = await waitUntil(() => existsSync(notes) && readFileSync(notes, 'utf8'), { what: `the ${adapterId}` })
  // Entries end in a zero byte, so values may hold line breaks. Only the first `=` splits: `A=b=c`
  // becomes `A` and `b=c`.
  const variables = readFileSync(`${notes}.env`, 'utf8')
    .split('\0')
    .filter(Boolean)
    .map((line) => [line.slice(0, line.indexOf('=')), line.slice(line.indexOf('=') + 1)])
  return { sessionId, args: args.split('\n'), env: Object.fromEntries(variables) as Record<string, string> }
}

/**
 * Settles when the child exits, whatever its exit code. A child that can't be spawned emits
 * `error`, on which `once` rejects.
 */
async function run(command: string, args: string[], options: { env: NodeJS.ProcessEnv; input: string; shell?: true }) {
  const child = spawn(command, args, { ...options, stdio: ['pipe', 'ignore', 'inherit'] })
  child.stdin!.end(options.input)
  await once(child, 'exit')
}

/**
 * The spread comes last, so a record with a `timestamp` of its own keeps it.
 */
const line = (record: object) => `${JSON.stringify({ timestamp: new Date().toISOString(), ...record })}\n`

/** A turn as Claude Code writes it. */
export function claudeTurn(prompt: string, answer: string, cwd: string, output?: string): string {
  const said = (type: 'user' | 'assistant', content: unknown) =>
    line({ type, cwd, message: { id: `m${answer.length}`, role: type, content } })
  // Call and result are paired by the id `c`. An undefined `output` leaves out both, an empty one
  // keeps them.
  const command = { type: 'tool_use', id: 'c', name: 'Bash', input: { command: 'ls' } }
  const result = { type: 'tool_result', tool_use_id: 'c', content: output }
  return [
    said('user', prompt),
    ...(output === undefined ? [] : [said('assistant', [command]), said('user', [result])]),
    said('assistant', [{ type: 'text', text: answer }]),
  ].join('')
}

export async function startClaudeCode(stage: Stage): Promise<TerminalStandIn & { path: string }> {
  const { sessionId, args, env } = await startStandIn(stage, 'claude-code', '2.1.358')
  // The option must be present: `indexOf` gives -1 for a missing one, which would yield the first
  // argument.
  const valueOf = (option: string) => args[args.indexOf(option) + 1]!
  const { hooks } = JSON.parse(valueOf('--settings')) as { hooks: Record<string, { hooks: { command: string }[] }[]> }
  const conversationId = valueOf('--session-id')
  const path = join(projectFolder(join(stage.home, '.claude'), stage.folder), `${conversationId}.jsonl`)
  const report = (event: string) => {
    const input = { session_id: conversationId, cwd: stage.folder, transcript_path: path, prompt: 'Go on' }
    // The event's first command runs in the environment that the script was given, through a shell
    // because it is a whole command line.
    return run(hooks[event]![0]!.hooks[0]!.command, [], { env, input: JSON.stringify(input), shell: true })
  }
  return {
    sessionId,
    conversationId,
    path,
    write(...turns) {
      mkdirSync(dirname(path), { recursive: true })
      for (const [prompt, answer, output] of turns) {
        appendFileSync(path, claudeTurn(prompt, answer, stage.folder, output))
      }
    },
    beginTurn: () => report('UserPromptSubmit'),
    endTurn: () => report('Stop'),
  }
}

/** Calls its plugin as OpenCode does, all in one process, until its input ends. */
const pluginHost = `const [url, id, directory] = process.argv.slice(1)
const { Orvane } = await import(url)
const plugin = await Orvane({ directory })
for await (const chunk of process.stdin) {
  const name = String(chunk).trim()
  if (name === 'idle') await plugin.event({ event: { type: 'session.idle', properties: { sessionID: id } } })
  else await plugin['chat.message']({ sessionID: id }, { message: {}, parts: [{ type: 'text', text: 'Go on' }] })
}`

export async function startOpenCode(stage: Stage): Promise<TerminalStandIn & { store: OpenCodeStore }> {
  const { sessionId, env } = await startStandIn(stage, 'opencode', '1.19.5')
  const config = JSON.parse(env.OPENCODE_CONFIG_CONTENT!) as { plugin: string[] }
  const conversationId = `ses_${sessionId.replaceAll('-', '')}`
  const store = openCodeStore(join(stage.home, '.local/share/opencode/opencode.db'))
  store.addSession(conversationId, stage.folder)
  // After `-e` and its code, `process.argv` holds the last three from index 1 on, which is where
  // `pluginHost` starts to read.
  const args = ['--input-type=module', '-e', pluginHost, config.plugin.at(-1)!, conversationId, stage.folder]
  const host = spawn(process.execPath, args, { env, stdio: ['pipe', 'ignore', 'inherit'] })
  const call = async (name: string, state: string) => {
    // The host takes a whole chunk as one name, so `prompt` and `idle` arriving together would
    // count as a prompt. Waiting for the state keeps awaited calls apart, and it replaces an
    // answer, as the host's output is ignored.
    host.stdin.write(`${name}\n`)
    const isThere = async () =>
      (await stage.client.agent.listSessions()).some((session) => session.id === sessionId && session.state === state)
    await waitUntil(isThere, { what: `OpenCode to be ${state}` })
  }
  return {
    sessionId,
    conversationId,
    store,
    write(...turns) {
      // Other connections see none of the turns until `COMMIT`, then all of them.
      store.db.exec('BEGIN')
      for (const [prompt, answer, output] of turns) {
        store.say(conversationId, 'user', prompt)
        const message = store.begin(conversationId, 'assistant')
        const state = { status: 'completed', input: { command: 'ls' }, output }
        if (output !== undefined) message.write({ type: 'tool', tool: 'bash', callID: message.id, state })
        message.write({ type: 'text', text: answer })
        message.complete()
      }
      store.db.exec('COMMIT')
    },
    beginTurn: () => call('prompt', 'running'),
    endTurn: () => call('idle', 'unread'),
  }
}
