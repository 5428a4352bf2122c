/*
 * Checks what becomes of a prompt sent while the agent is still at work, once when the turn may
 * finish and once when it is stopped. Both cases begin with `sendWhileAtWork`, which relies on the
 * model holding back its answer to the slow word. The outcome is read from the session's updates
 * and from the requests that reached the model.
 */
import assert from 'node:assert/strict'
import { waitUntil } from '#test/kit/processes.ts'
import { slowWord, type ScriptedModel } from './model.ts'
import type { startOrvaneWith } from './orvane.ts'

type Orvane = Awaited<ReturnType<typeof startOrvaneWith>>

/** What the person sends while the agent works belongs to that turn, and is done once. */
export async function sendIntoRunningTurn(
  orvane: Orvane,
  model: ScriptedModel,
  adapterId: string,
  worktreePath: string,
): Promise<void> {
  const { agent } = orvane.client
  const sessionId = await sendWhileAtWork(orvane, model, adapterId, worktreePath, 'Follow-up question')
  await orvane.waitForUpdate(sessionId, 'turn_complete')
  const prompts = (await orvane.updatesOf(sessionId)).filter(({ type }) => type === 'user_prompt')
  // The empty object stands for the opening prompt, whose fields do not matter here.
  assert.partialDeepStrictEqual(prompts, [{}, { text: 'Follow-up question', steered: true }])
  await agent.stopSession(sessionId, { force: true })
  console.log('  takes a prompt into its running turn')
}

/** What it had not read when the person stopped it goes with their next prompt. */
export async function stopBeforeFollowUp(
  orvane: Orvane,
  model: ScriptedModel,
  adapterId: string,
  worktreePath: string,
): Promise<void> {
  const { agent } = orvane.client
  const sessionId = await sendWhileAtWork(orvane, model, adapterId, worktreePath, 'Unread question')
  // The cancel waits until the second prompt is in the history, or it could overtake the prompt it
  // is meant to hold back.
  await orvane.waitForUpdate(sessionId, 'user_prompt', 2)
  await agent.cancel(sessionId)
  await orvane.waitForUpdate(sessionId, 'prompts_held')
  await agent.sendPrompt(sessionId, 'Question after the stop')
  // Updates are counted from the start of the session, so a single earlier `turn_complete` does
  // not end this wait.
  await orvane.waitForUpdate(sessionId, 'turn_complete', 2)
  const isTold = ({ body }: ScriptedModel['requests'][number]) =>
    ['Unread question', 'Question after the stop'].every((text) => JSON.stringify(body).includes(text))
  assert(model.requests.some(isTold))
  await agent.stopSession(sessionId, { force: true })
  console.log('  is told what it had not read when it was stopped')
}

async function sendWhileAtWork(
  { client: { agent } }: Orvane,
  model: ScriptedModel,
  adapterId: string,
  worktreePath: string,
  text: string,
): Promise<string> {
  // The model may have served earlier sessions with the same slow word. With 7 requests so far,
  // the search begins at index 7.
  const before = model.requests.length
  const { sessionId } = await agent.startSession({ adapterId, worktreePath, initialPrompt: `${slowWord} question` })
  // Requests without tools do not count, as the model delays only those that offer some. It
  // records a request before its delay, so the next prompt is sent while the answer is still due.
  const isAsked = () =>
    model.requests.slice(before).some(({ body }) => body.tools && JSON.stringify(body).includes(slowWord))
  await waitUntil(isAsked, { what: 'the running turn' })
  await agent.sendPrompt(sessionId, text)
  return sessionId
}
