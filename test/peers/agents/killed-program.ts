/*
 * Runs one session through a first turn, a SIGKILL of its program and a second prompt, and takes
 * the proof from what the scripted model was sent.
 */
import { readProcessTable } from '#backend/foundation/processes/process-table.ts'
import { waitUntil } from '#test/kit/processes.ts'
import type { ScriptedModel } from './model.ts'
import type { startOrvaneWith } from './orvane.ts'

/** The program ends under its bridge, as for want of memory. The next prompt goes on with the conversation. */
export async function outlastKilledProgram(
  orvane: Awaited<ReturnType<typeof startOrvaneWith>>,
  model: ScriptedModel,
  adapterId: string,
  worktreePath: string,
): Promise<void> {
  const { agent } = orvane.client
  const { sessionId } = await agent.startSession({ adapterId, worktreePath, initialPrompt: 'Early question' })
  await orvane.waitForUpdate(sessionId, 'turn_complete')
  const { process: bridge } = (await agent.listSessions()).find(({ id }) => id === sessionId)!
  // The session tells the bridge's pid, and the program is the process whose parent that is.
  const program = (await readProcessTable()).find(({ ppid }) => ppid === bridge!.pid)!
  process.kill(program.pid, 'SIGKILL')
  const isReported = async () => (await orvane.updatesOf(sessionId)).some(({ type }) => type === 'error')
  await waitUntil(isReported, { what: 'the end of the program', timeoutMs: 60_000 })
  await agent.sendPrompt(sessionId, 'Late question')
  // One request must hold both questions, the early one first; a conversation begun afresh would
  // carry the late one alone. waitForUpdate would not do here, as it throws when the history holds
  // an error before the awaited update.
  const isHeard = () => model.requests.some(({ body }) => /Early question.*Late question/.test(JSON.stringify(body)))
  await waitUntil(isHeard, { what: 'the conversation to go on', timeoutMs: 60_000 })
  await agent.stopSession(sessionId, { force: true })
  console.log('  goes on after its program was killed')
}
