/*
 * Drives the scripted agent through a pseudo-terminal as a person would, while a local HTTP server
 * collects its hook events. One prompt is carried out with permission, a second is cancelled, and
 * then the agent is told to exit. The typing waits for signs of progress, and the events are
 * compared once the process has ended.
 */
import { createServer } from 'node:http'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { AddressInfo } from 'node:net'
import { stripVTControlCharacters } from 'node:util'
import { spawn } from '@lydell/node-pty'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from '../folders.ts'
import { waitUntil } from '../processes.ts'
import { scriptedAgent } from '../scripted-agent.ts'

test('a person talks to it in a terminal, and each step is posted as a hook event', async () => {
  const events: Record<string, unknown>[] = []
  const receiver = createServer(async (request, response) => {
    events.push(JSON.parse((await request.toArray()).join('')) as Record<string, unknown>)
    response.end()
  })
  // Port 0 lets the system choose a free one, so the address can be read only after listening has
  // begun.
  await new Promise<void>((resolve) => receiver.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void receiver.close())

  using scripted = scriptedAgent({ hook: { providerId: 'somebody' } })
  using folder = temporaryFolder({ 'notes.txt': 'one\n' })
  const url = `http://127.0.0.1:${(receiver.address() as AddressInfo).port}/hooks`
  const terminal = spawn(scripted.command, [...scripted.args, '--terminal'], {
    cwd: folder.path,
    env: { ...process.env, SCRIPTED_AGENT_HOOK_URL: url },
  })
  // Output is only ever appended, so a text to wait for must not have appeared earlier.
  let screen = ''
  terminal.onData((data) => (screen += stripVTControlCharacters(data)))
  const ended = new Promise((resolve) => terminal.onExit(resolve))
  const see = (text: string) => waitUntil(() => screen.includes(text), { what: () => `${text} in:\n${screen}` })

  await see('› ')
  terminal.write('ask to edit notes.txt\r')
  await see('Edit notes.txt? (1 Allow')
  terminal.write('1\r')
  await see('Your answer was allow.')
  terminal.write('hang\r')
  // `hang` prints nothing. The first turn leaves six events, so the seventh shows that the second
  // prompt has been taken and Ctrl+C will cancel it rather than close the program.
  await waitUntil(() => events.length === 7, { what: 'the second prompt' })
  terminal.write('\x03')
  await see('Cancelled')
  terminal.write('exit\r')
  // The agent waits for its `SessionEnd` post before it leaves, so after the exit no event is
  // outstanding.
  await ended

  expect(events.map(({ event }) => event)).toEqual([
    'SessionStart',
    'UserPromptSubmit',
    'PreToolUse',
    'Notification',
    'PostToolUse',
    'Stop',
    'UserPromptSubmit',
    'Stop',
    'SessionEnd',
  ])
  expect(events[1]).toMatchObject({ providerId: 'somebody', prompt: 'ask to edit notes.txt', cwd: folder.path })
  const [transcript] = readdirSync(join(scripted.folder, 'conversations'))
  expect(transcript).toBe(`${String(events[0]?.sessionId)}.jsonl`)
})
