/*
 * Tests the run store through a started hook server and, in most cases, a forked program that
 * posts with the real relay module. `launch` prepares the run and starts that program, but leaves
 * it to the test to tell the store which process it is. The cases cover a restart with lost
 * events, senders that are refused, secrecy of the key, and a launch that is rolled back.
 */
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { probeProcessIdentity } from '#backend/foundation/processes/identity.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { openHookGround } from '../testing/test-hook-server.ts'
import { digestOf } from './envelope-codec.ts'

const input = { runId: 'run', sessionId: 'session', adapterId: 'agent', accountId: null, originalLaunchProof: 'build' }

/** A program that was launched with a prepared run. */
async function launch() {
  const ground = openHookGround({ hooks: { resolveProcessIdentity: () => undefined } })
  ground.addSessions('session')
  const started = await ground.start()
  const runs = started.server.ownedNativeHooks
  const prepared = runs.prepareRun(input)
  const script = join(ground.folder, 'program.mjs')
  writeFileSync(
    script,
    `import { sendSealedEvent } from ${JSON.stringify(prepared.relayModuleUrl)}
     process.on('message', ({ run, event }) =>
       sendSealedEvent(run, { event, hookInput: { session_id: 'c' } }).then(() => process.send('sent')))`,
  )
  // A fork inherits the parent's Node flags by default; the empty list keeps those of the test
  // runner out.
  const child = fork(script, { execArgv: [] })
  onTestFinished(() => void child.kill())
  // The listener is added in the same tick as the send, so the answer cannot be missed.
  const send = (event: string, run = prepared) => (child.send({ run, event }), once(child, 'message'))
  return { ...ground, ...started, runs, prepared, send, pid: child.pid! }
}

test('a run outlives the back end, tells of what was lost meanwhile, and is certain again at the next boundary', async () => {
  const { runs, prepared, send, pid, heard, server, start, db } = await launch()
  await runs.observeRoot('run', pid, { orbiterIncarnation: 'one' })
  await send('UserPromptSubmit')
  expect(heard.events).toMatchObject([{ type: 'prompt_submitted', pid, nativeRunId: 'run', holdable: false }])
  // With the server gone the next event cannot be delivered, and has to turn up later as a loss.
  await server.stop()
  await send('PreToolUse')

  db.setSetting('hooks.port', '0')
  const next = await start()
  const restored = next.server.ownedNativeHooks
  const probe = await probeProcessIdentity(pid)
  if (probe.status !== 'found') throw new Error('The program has ended')
  const original = { ...input, epoch: prepared.epoch, rootIdentity: probe.identity, orbiterIncarnation: 'one' }
  // Each case alters one fact of an otherwise right description. The right one still works
  // afterwards, so a refused attempt leaves the run as it was.
  for (const wrong of [
    { epoch: 'other' },
    { orbiterIncarnation: 'two' },
    { rootIdentity: { pid, startIdentity: 'other' } },
  ]) {
    await expect(restored.restoreOriginalRun('run', { ...original, ...wrong })).rejects.toThrow('could not be restored')
  }
  await restored.restoreOriginalRun('run', original)
  // Restoring reports activity once before it reads the loss file, so the first report may not
  // show the loss yet.
  await waitUntil(() => next.heard.activity.at(-1)?.unconfirmed, { what: 'the loss' })

  await send('Stop')
  const stop = next.heard.events[0]!
  // The delivery counts by object identity, so an equal copy is refused. The refused calls come
  // first because an admitted boundary would be refused a second time whatever else was wrong.
  expect(restored.admitBoundary({ ...stop, delivery: { ...stop.delivery! } }, 'session', () => true)).toBe(false)
  expect(restored.admitBoundary(stop, 'other', () => true)).toBe(false)
  expect(restored.admitBoundary(stop, 'session', () => true)).toBe(true)
  // The number of `Stop` lies above the end of the loss, so confirming it ends the uncertainty.
  expect(next.heard.activity.at(-1)).toMatchObject({ hostPid: pid, unconfirmed: false })
})

test('nothing is heard of another process, another token, or a sealed run', async () => {
  const { runs, prepared, send, pid, heard, post } = await launch()
  const other = runs.prepareRun({ ...input, runId: 'other' })
  // The other run belongs to the test's own process, so what the child sends under it comes from
  // the wrong pid.
  await runs.observeRoot('other', process.pid)
  await runs.observeRoot('run', pid)
  // The run's root is already the child, and a second process cannot take its place.
  await expect(runs.observeRoot('run', process.pid)).rejects.toThrow('Native hook root could not be observed')
  await send('Stop', other)
  const payload = JSON.stringify({ kind: 'event', seq: 9, hostPid: pid, event: 'Stop', hookInput: { session_id: 'c' } })
  // The payload is well formed and its number unused, so the wrong seal is what stops it.
  expect((await post({ runId: 'run', payload, mac: digestOf('guess') }, '', '/agents/native-hooks')).status).toBe(204)
  runs.seal('run')
  await send('Stop')
  expect(heard.events).toEqual([])
  expect(existsSync(prepared.endpointFile)).toBe(false)
})

test("what opens a run's requests stands in no descriptor, log or list of settings", async () => {
  const { prepared, db, lines } = await launch()
  // The digest is looked for as well as the token, since the digest is the key of the seals. It is
  // stored with the run, so the list of settings has to leave that entry out.
  const seen = JSON.stringify([readFileSync(prepared.endpointFile, 'utf8'), lines, db.getSettings()])
  expect(seen).not.toContain(prepared.token)
  expect(seen).not.toContain(digestOf(prepared.token))
})

test('a run that was prepared in a transaction which fails is dropped', async () => {
  const { start, db } = openHookGround()
  const runs = (await start()).server.ownedNativeHooks
  let endpointFile = ''
  // The throw undoes the stored setting, but not the descriptor file or the entry in memory.
  const prepare = () => {
    ;({ endpointFile } = runs.prepareRun(input))
    throw new Error('rolled back')
  }
  expect(() => db.transaction(prepare)).toThrow('rolled back')
  // The store looks for the rollback in a microtask, after the transaction has returned.
  await waitUntil(() => !existsSync(endpointFile), { what: 'the descriptor to go' })
  await expect(runs.observeRoot('run', process.pid)).rejects.toThrow('Native hook run is inactive')
})
