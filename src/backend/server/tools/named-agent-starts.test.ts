/*
 * Starts Cursor sessions on a real test server, with a scripted agent behind a small shell script
 * that takes the place of Cursor's binary. The tests steer it from outside: install stores the
 * script's path in the settings, and creating or removing the signedOut file changes what the
 * script says about the login. Results are read from two sides, the server's database and the log
 * of protocol messages that the scripted agent received. Order counts: a start before install
 * fails for want of a binary, which the last test uses on purpose.
 */
import { chmodSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { agentSettingKey } from '#contract/settings/agent-keys.ts'
import { scriptedAgent } from '#test/kit/scripted-agent.ts'
import { scriptedAdapterId, until } from '../handlers/tasks/testing/task-page.ts'
import { openAgentsOnTasks, rawOf } from './testing/agent-on-task.ts'
import { connectTools } from './testing/test-tools.ts'

const adapterId = 'cursor'
const availableModes = ['agent', 'plan', 'ask'].map((id) => ({ id, name: id }))

/** Opens a real server whose Cursor is the scripted agent. It starts in the mode with the most rights. */
async function openWithCursor() {
  vi.stubEnv('ORVANE_AGENTS', adapterId)
  onTestFinished(() => void vi.unstubAllEnvs())
  const cursor = scriptedAgent({ opened: [], session: { modes: { currentModeId: 'agent', availableModes } } })
  onTestFinished(() => cursor[Symbol.dispose]())
  const page = await openAgentsOnTasks()
  const [program, signedOut] = [join(cursor.folder, 'program'), join(cursor.folder, 'signed-out')]
  // Single quotes keep a path with spaces as one shell word. This holds as long as no word
  // contains a single quote itself.
  const start = [cursor.command, ...cursor.args].map((word) => `'${word}'`).join(' ')
  const status = `if [ -e '${signedOut}' ]; then echo 'Not logged in'; else echo 'Logged in'; fi`
  // With exec the scripted agent replaces the shell instead of running below it, so the process
  // that was spawned is the one that speaks the protocol. Any first argument other than acp and
  // status is answered with 1.0.0.
  writeFileSync(program, `#!/bin/sh\ncase $1 in acp) exec ${start};; status) ${status};; *) echo 1.0.0;; esac\n`)
  chmodSync(program, 0o755)
  // The path is encoded as JSON because that is the form in which this setting is stored.
  const install = () => page.app.setSetting(agentSettingKey(adapterId, 'binaryPath'), JSON.stringify(program))
  return { ...page, cursor, signedOut, install }
}

test('an agent starts none that is freer than itself, unless the person approves', async () => {
  const { root, cursor, install, prepare, approve } = await openWithCursor()
  await install()
  const { sessionId } = await prepare('Cart', { adapterId, prompt: 'say Planning', overrides: { modeId: 'plan' } })
  // The starter's own turn has to be over before it is used as a caller, and unread is the state
  // in which a finished turn leaves a session.
  await until(() => root.agent.findSessionRecord(sessionId!)?.state === 'unread')
  const me = await connectTools(root, sessionId!)
  const start = (args: object) => me.record('session_start', { prompt: 'say Started', ...args })
  /**
   * Waits for a prompt with this text. The starter gets a prompt, too, each time that one of its agents has ended a
   * turn.
   */
  const prompted = (text: string) =>
    cursor.received('session/prompt').filter(({ params }) => JSON.stringify(params.prompt).includes(`say ${text}`))
  /** The mode in which the process was when its first prompt came. */
  async function modeOf(child: Record<string, unknown>, text: string) {
    // Once the child's turn has ended, its prompt is sure to be in the log, so the lookup by text
    // finds an entry. The process id of that entry then separates the child's lines from those of
    // the starter, which write to the same log.
    await until(() => root.agent.findSessionRecord(rawOf(child.id))?.state === 'unread')
    const { pid } = prompted(text)[0]!
    const lines = cursor.log().filter((entry) => entry.pid === pid)
    const before = lines.slice(
      0,
      lines.findIndex(({ text }) => text.includes('"session/prompt"')),
    )
    // The last mode set before the prompt counts: after plan and then ask, the answer is ask.
    // Without such a message the result is undefined.
    return /"modeId":"(\w+)"/.exec(before.findLast(({ text }) => text.includes('session/set_mode'))?.text ?? '')?.[1]
  }

  // The starter is in plan and the call names no mode, so the child must be in plan too.
  expect(await modeOf(await start({ prompt: 'say Held' }), 'Held')).toBe('plan')

  // The preset asks for agent while its starter is in plan. The start goes ahead without approval
  // but with less than the preset wanted, and modeCapped tells the caller so.
  const preset = { id: 'free', name: 'Free', adapterId, options: { configOverrides: { mode: 'agent' } } }
  root.db.setSetting('agents.presets', JSON.stringify([preset]))
  const capped = await start({ preset: 'Free', prompt: 'say Capped' })
  expect(capped).toMatchObject({ modeCapped: true })
  expect(await modeOf(capped, 'Capped')).not.toMatch(/^agent$/)

  // Nothing holds back an agent without modes.
  expect(await start({ agentId: scriptedAdapterId })).toMatchObject({ status: 'awaiting-approval' })

  // A mode asked for outright is not lowered but put to the person. No prompt may go out while the
  // approval is open, and after it the session really runs in agent.
  const asked = await start({ mode: 'auto', prompt: 'say Approved' })
  expect(prompted('Approved')).toEqual([])
  const { id } = JSON.parse(String((await approve(asked)).result)) as { id: string }
  await until(() => root.agent.findSessionRecord(rawOf(id))?.state === 'unread')
  expect(root.agent.findSessionRecord(rawOf(id))).toMatchObject({ currentModeId: 'agent' })

  // The person was shown a start that only plans.
  const visit = await start({ taskId: (await prepare('Stranger')).taskId })
  // The starter's mode moves from plan to agent between the question and the answer. The approval
  // covered a start with fewer rights, so it must not start anything now.
  await root.agent.setSessionMode(sessionId!, 'agent')
  expect(await approve(visit)).toMatchObject({ status: 'changed', reason: expect.stringContaining('changed to edit') })
}, 300_000)

test('an agent that names the one it starts in a terminal learns that it was started', async () => {
  const { root, install, prepare } = await openWithCursor()
  await install()
  const { sessionId } = await prepare('Cart', { adapterId, prompt: 'say Planning' })
  await until(() => root.agent.findSessionRecord(sessionId!)?.state === 'unread')
  const me = await connectTools(root, sessionId!)
  // The metadata is looked up by the id in the tool's answer, so this also fails if the answer to
  // a terminal start carries no id.
  const started = await me.record('session_start', { strategy: 'terminal', name: 'Reviewer', prompt: 'Review it' })
  expect(root.db.getSessionMetadata(rawOf(started.id))).toMatchObject({ strategy: 'terminal' })
}, 300_000)

test('a program that is missing or signed out says what to do, and the prompt waits', async () => {
  const { root, connect, record, cursor, signedOut, install, prepare } = await openWithCursor()
  const failures = record('task-session-spawn-failed')
  // Starts a session that is bound to fail, waits for the failure event of its task and returns
  // it. The task must still hold its prompt at that point, or there would be nothing to send once
  // the cause is removed.
  const launch = async (name: string, input = {}) => {
    const { taskId } = await prepare(name, { adapterId, prompt: `say Kept for ${name}`, ...input })
    await until(() => failures.some((failure) => failure.taskId === taskId))
    expect(root.db.getTaskSummary(taskId)?.prompt).toBe(`say Kept for ${name}`)
    return failures.find((failure) => failure.taskId === taskId)!
  }
  const missing = { code: 'binary_missing', message: expect.stringMatching(/^Cursor was not found.* Install it/) }
  const chat = await launch('chat')
  expect(chat.error).toMatchObject(missing)
  expect((await launch('terminal', { strategy: 'terminal' })).error).toMatchObject(missing)

  await install()
  // The binary is found from here on, so the next launch gets as far as the login. The marker file
  // must exist before that launch.
  writeFileSync(signedOut, '')
  expect(await launch('login')).toMatchObject({ error: { code: 'auth_failed' }, awaitingSignIn: true })

  rmSync(signedOut)
  await connect('owner').agent.checkAdapterAuth(adapterId, null)
  await root.agent.reconnectSession(root.db.getSessionsForTask(chat.taskId)[0]!.id)
  // Only the chat session is reconnected by hand, yet two prompts are expected: the one kept for
  // login has to go out as well. The terminal launch adds none to this count.
  await until(() => cursor.received('session/prompt').length === 2)
  const prompts = JSON.stringify(cursor.received('session/prompt'))
  for (const name of ['chat', 'login']) expect(prompts).toContain(`Kept for ${name}`)
}, 300_000)
