/*
 * Exercises the hook server from outside: over HTTP with its token, and through the real relay
 * commands that a launch hands to an agent. Most relay tests launch first, run a hook as a child
 * process, and compare what it prints with what the receiver heard. Restarts within one data
 * folder show what outlives a back end: the port, undelivered events and waiting hooks. The relay
 * tests are skipped on Windows.
 */
import { once } from 'node:events'
import { statSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { describe, expect, onTestFinished, test } from 'vitest'
import { waitUntil } from '#test/kit/processes.ts'
import { shellWord } from './relay-files.ts'
import { openHookGround } from './testing/test-hook-server.ts'

/**
 * What a hook must leave behind when it has nothing to say: no output and exit code 0, so the
 * agent carries on as if there were no hook.
 */
const silent = { stdout: '', stderr: '', code: 0 }
const write = { tool_name: 'Write', tool_input: { file_path: 'ä.txt' } }
const until = <Value>(check: () => Value) => waitUntil(check, { what: 'the hook server' })

/**
 * Waits for the nth event, counted from 0, and gives its request id. The events arrive from
 * another process, so they can't be read straight away.
 */
async function requestOf({ events }: { events: object[] }, nth = 0) {
  return ((await until(() => events[nth])) as { requestId: string }).requestId
}

/** Lets somebody else listen where the back end did, and say yes to everything. */
async function occupy(port: number) {
  const stranger = createServer((_request, response) => response.end('{"behavior":"allow"}')).listen(port, '127.0.0.1')
  // Closed when the test finishes, or the port would stay taken for later tests.
  onTestFinished(() => void stranger.close())
  await once(stranger, 'listening')
}

// None of these is a port from 1 to 65535: the empty string and `abc` parse to NaN, -5 is too low
// and 70000 too high. All end up as 0, for which the system picks a free port.
test.each(['', '0', 'abc', '-5', '70000'])(
  'a stored port of "%s" gives way to a free one, which is stored',
  async (stored) => {
    const { db, start } = openHookGround()
    db.setSetting('hooks.port', stored)
    const { port } = await start()
    expect(db.getSetting('hooks.port')).toBe(String(port))
  },
)

// A restart keeps the port but draws a new token, so a program that still holds the first token is
// refused with 401 and its event is never routed.
test('only the current token is let in, and only its owner can read it', async () => {
  const { start, dataDir } = openHookGround()
  const first = await start()
  await first.server.stop()
  const { post, port, heard } = await start()
  const event = { providerId: 'agent', event: 'Stop', sessionId: 'c', origin: { originId: 'session' } }
  expect(port).toBe(first.port)
  expect((await post(event, first.token)).status).toBe(401)
  expect(heard.events).toEqual([])
  expect((await post(event)).status).toBe(204)
  expect(heard.events).toMatchObject([{ type: 'idle' }])
  const { mode } = statSync(join(dataDir, 'hooks/endpoint.json'))
  // Windows has no such permission bits, so there the check passes without looking at the mode.
  expect(process.platform === 'win32' || (mode & 0o777) === 0o600).toBe(true)
})

// The launch still succeeds, with empty settings and no status line, and its refusal names the
// policy's source.
test('managed settings that forbid hooks leave the launch without them, and say why', async () => {
  const { start } = openHookGround({
    readSideLoadPolicy: async () => ({ refusedBy: 'registry', hooks: false, plugins: false }),
  })
  const launch = await (await start()).launch()
  expect(launch).toMatchObject({ hooked: false, settings: {}, refusal: expect.stringContaining('(registry)') })
  expect(launch.statusLineCommand).toBeUndefined()
})

test('on Windows a path is one word for both kinds of shells', () => {
  expect(shellWord('C:\\Program Files\\node.exe', 'win32')).toBe('"C:/Program Files/node.exe"')
})

describe.skipIf(process.platform === 'win32')('the relay', () => {
  // Covers the path of an event that finds no server: the hook stays silent, the event is kept,
  // and the run's return replays it.
  test('events that nobody heard are replayed in order after a restart on another port, and later ones arrive', async () => {
    const { start, hook } = openHookGround()
    const first = await start()
    await first.launch()
    expect(await hook('UserPromptSubmit', { prompt: 'Grüße', transcript_path: '/t.jsonl' }).done).toEqual(silent)
    const origin = { originId: 'session', clientRunId: 'run' }
    expect(first.heard.events).toMatchObject([
      { type: 'prompt_submitted', prompt: 'Grüße', transcriptPath: '/t.jsonl', origin },
    ])
    await first.server.stop()
    for (const event of ['PostToolUse', 'Stop', 'Notification']) expect(await hook(event).done).toEqual(silent)

    // With its stored port taken, the second back end has to fall back to another one, and the
    // hooks must find it there.
    await occupy(first.port)
    const second = await start()
    expect(second.port).not.toBe(first.port)
    second.server.rejoinTerminalRun('session', 'run')
    // Rejoining twice must not replay twice: the first call has already taken the kept events, so
    // the list below holds each of them once.
    second.server.rejoinTerminalRun('session', 'run')
    await hook('SessionEnd').done
    // The three kept events come in their original order and marked as seeded; SessionEnd was sent
    // after the restart and is therefore live.
    expect(second.heard.events.map(({ type, seeded }) => [type, seeded])).toEqual([
      ['activity', true],
      ['idle', true],
      ['heartbeat', true],
      ['session_end', false],
    ])
  })

  test('a stranger on the port of a killed back end cannot allow anything', async () => {
    const { start, hook, dataDir } = openHookGround()
    const { server, launch, port, token } = await start()
    await launch()
    await server.stop()
    // Stopping removed the endpoint file, so it is written back as a killed back end would leave
    // it. The relay then finds a listener on that port, but one that doesn't return the proof.
    writeFileSync(join(dataDir, 'hooks/endpoint.json'), JSON.stringify({ port, token, proof: 'kept' }))
    await occupy(port)
    // The stranger's `allow` must not reach the agent, so the hook prints nothing.
    expect(await hook('PermissionRequest', write).done).toEqual(silent)
  })

  // The hook process started here is the same one throughout. It loses its first back end, asks
  // the second, is put off until the session is back, and then prints the answer.
  test('a held permission outlives the back end, waits for its session, and prints the decision', async () => {
    const { start, hook } = openHookGround()
    const first = await start()
    await first.launch()
    const { done } = hook('PermissionRequest', write)
    const requestId = await requestOf(first.heard)
    await first.server.stop()

    let asked = 0
    // Reports the session as recovering at each call and counts the calls, so a count above zero
    // proves that the hook has asked the new back end.
    const { server, heard } = await start({ isRecovering: () => ++asked > 0 })
    await until(() => asked)
    // The hook has asked, but its event is not passed on before the session has rejoined.
    expect(heard.events).toEqual([])
    server.rejoinTerminalRun('session', 'run')
    // The id is unchanged after the restart, so the receiver can recognise the request as the one
    // it already knew.
    expect(await requestOf(heard)).toBe(requestId)
    expect(heard.events).toMatchObject([{ holdable: true, seeded: false, toolInput: write.tool_input }])
    // Another session can't decide this request, and the failed attempt leaves it waiting for the
    // right one.
    expect(server.answerHeldRequest('other', requestId, { kind: 'permission', allow: true })).toBe(false)
    expect(server.answerHeldRequest('session', requestId, { kind: 'permission', allow: true })).toBe(true)
    expect(JSON.parse((await done).stdout).hookSpecificOutput.decision).toEqual({ behavior: 'allow' })
    // The first answer removed the request, so a second one finds nothing and can't reverse the
    // decision.
    expect(server.answerHeldRequest('session', requestId, { kind: 'permission', allow: false })).toBe(false)
  })

  test('a held hook ends by a typed key where it hides the dialog, or by its program', async () => {
    const { start, hook } = openHookGround({ hooks: { heldResponses: { hidesDialog: true } } })
    const { server, heard, launch } = await start()
    await launch()
    const { done } = hook('PermissionRequest', write)
    const released = await requestOf(heard)
    expect(server.releaseHiddenDialogs('session')).toEqual([released])
    // Released without a decision: the hook prints an empty object.
    expect((await done).stdout).toBe('{}')

    const { child } = hook('PermissionRequest', write)
    const ended = await requestOf(heard, 1)
    // Killing the hook closes its connection before a reply was sent, which is how the server
    // learns that nobody waits any more.
    child.kill()
    expect(await until(() => heard.hungUp[0])).toBe(ended)
  })

  test("the forwarder prints the person's own status line, and only the accepted run's reading counts", async () => {
    const { start, run } = openHookGround()
    const { server, heard, launch } = await start()
    // The person's own command is passed as one base64url argument, so its quotes and spaces need
    // no escaping for the shell.
    const command = `${(await launch()).statusLineCommand} ${Buffer.from(`grep -o 'opus'`).toString('base64url')}`
    const input = { model: { id: 'opus' } }
    expect((await run(command, input).done).stdout).toBe('opus\n')
    await until(() => heard.readings[0])
    // This run is not the accepted one of the session, so its reading is dropped.
    await run(command, input, 'an earlier run').done
    // After this even the run that was accepted counts no longer. Of the three readings sent, one
    // remains.
    server.revokeStatusLineCredential('session')
    await run(command, input).done
    expect(heard.readings).toEqual([{ modelId: 'opus' }])
  })

  // A session has one waiter at a time. The older one is sent away empty when the newer arrives,
  // so a wake reaches a single process.
  test('the newest inbox waiter wakes its agent, and the one before it ends in silence', async () => {
    const { start, run } = openHookGround()
    const { server, launch } = await start()
    const command = (await launch()).inboxWaitCommand!
    // Nobody waits yet, so the wake is not released and the caller learns that it had no effect.
    expect(await server.releaseInboxWake('session', { count: 2 })).toMatchObject({ released: false })
    const older = run(command, {})
    await until(() => server.inboxWakeArmed('session'))
    const newer = run(command, {})
    expect(await older.done).toEqual(silent)
    expect(await server.releaseInboxWake('session', { count: 2 })).toMatchObject({ released: true })
    // The wake shows as exit code 2 with its text on stderr, unlike the silent end of the replaced
    // waiter.
    expect(await newer.done).toMatchObject({ code: 2, stderr: expect.stringContaining('2 unread items') })
  })

  test("an extension reports with the program's process, and takes prompts", async () => {
    const { start, run, relay, folder } = openHookGround()
    const { server, heard, launch } = await start()
    await launch()
    const script = join(folder, 'extension.mjs')
    // The interval keeps the script's process alive while it waits for prompts. It answers each
    // prompt by reporting it as submitted and then stopping, so both directions can be checked.
    writeFileSync(
      script,
      `import { reportHookEvent, takePrompts } from ${JSON.stringify(relay().moduleUrl)}
       setInterval(() => {}, 1000)
       void takePrompts(({ text }) => {
         void reportHookEvent({ providerId: 'agent', event: 'UserPromptSubmit', sessionId: 'c', prompt: text })
         void reportHookEvent({ providerId: 'agent', event: 'Stop', sessionId: 'c' })
       })`,
    )
    const prompt = { id: '1', text: 'Go on', asUser: true }
    // Before the extension has connected there is nobody to hand the prompt to.
    expect(await server.sendInboxPrompt('session', prompt)).toBe('not-sent')
    const { child } = run(`${shellWord(process.execPath)} ${script}`, {})
    await until(() => server.takesInboxPrompts('session'))
    // `entered` comes back because the script reports the prompt's text as submitted.
    expect(await server.sendInboxPrompt('session', prompt)).toBe('entered')
    await until(() => heard.events[1])
    // The reported process is the extension's own host, not a helper started to send the event.
    expect(heard.events).toMatchObject([{ prompt: 'Go on', pid: child.pid }, { type: 'idle' }])
  })
})
