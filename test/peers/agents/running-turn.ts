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
  const { sessionId } = await agent.startSession({ adapterId, worktreePath, initialPrompt: `${slowWord} question` })
  const isAsked = () => model.requests.some(({ body }) => body.tools && JSON.stringify(body).includes(slowWord))
  await waitUntil(isAsked, { what: 'the running turn' })
  await agent.sendPrompt(sessionId, 'Follow-up question')
  await orvane.waitForUpdate(sessionId, 'turn_complete')
  const prompts = (await orvane.updatesOf(sessionId)).filter(({ type }) => type === 'user_prompt')
  assert.partialDeepStrictEqual(prompts, [{}, { text: 'Follow-up question', steered: true }])
  await agent.stopSession(sessionId, { force: true })
  console.log('  takes a prompt into its running turn')
}
