import assert from 'node:assert/strict'
import { rmSync, writeFileSync } from 'node:fs'
import { isToolUpdate } from '#common/session/acp.ts'
import { readOverwriteMark } from '#common/session/overwrite-mark.ts'
import { writeWord, writtenText } from './model.ts'
import type { startOrvaneWith } from './orvane.ts'

interface AnswerPeer {
  orvane: Awaited<ReturnType<typeof startOrvaneWith>>
  adapterId: string
  worktreePath: string
  /** The file that the model has written. */
  file: string
  /** The mode in which the agent asks. */
  modeId?: string
  /** The mode to which the widest answer leads. */
  answeredModeId?: string
  /** The tool that writes refuses a file that is there. */
  onlyCreates?: boolean
}

/** The person sees what an edit does, allows it for the session, and is asked no more until they want to be. */
export async function allowForSession(peer: AnswerPeer): Promise<void> {
  const { orvane, adapterId, worktreePath, file, modeId, answeredModeId, onlyCreates = false } = peer
  const { agent } = orvane.client
  const oldText = 'one\ntwo\n'
  const prepareFile = () => (onlyCreates ? rmSync(file, { force: true }) : writeFileSync(file, oldText))
  const modeOf = async (id: string) => (await agent.listSessions()).find((session) => session.id === id)?.currentModeId
  const countRequests = async (id: string) =>
    (await orvane.updatesOf(id)).filter(({ type }) => type === 'permission_request').length

  prepareFile()
  const initialPrompt = `${writeWord} first question`
  const { sessionId } = await agent.startSession({ adapterId, worktreePath, overrides: { modeId }, initialPrompt })
  const { requestId, options, toolCall } = await orvane.waitForUpdate(sessionId, 'permission_request')
  const change = { type: 'diff', oldText: onlyCreates ? null : oldText, newText: writtenText }
  assert.partialDeepStrictEqual(toolCall.content, [change], JSON.stringify(toolCall))
  const { optionId } = options.find(({ kind }) => kind === 'allow_always')!
  await agent.answerRequest(sessionId, requestId, { kind: 'permission', optionId })
  await orvane.waitForUpdate(sessionId, 'turn_complete')

  await agent.stopSession(sessionId, { force: true })
  await orvane.server.restart()
  await agent.reconnectSession(sessionId)
  prepareFile()
  await agent.sendPrompt(sessionId, `${writeWord} second question`)
  await orvane.waitForUpdate(sessionId, 'turn_complete', 2)
  assert.equal(await countRequests(sessionId), 1)
  const diffs = (await orvane.updatesOf(sessionId)).flatMap((each) =>
    each.type === 'session_update' && isToolUpdate(each.update)
      ? (each.update.content ?? []).filter(({ type }) => type === 'diff')
      : [],
  )
  // Nobody was asked about the last one.
  assert.equal(readOverwriteMark(diffs.at(-1)?._meta) === 'nothing', onlyCreates, JSON.stringify(diffs.at(-1)))
  console.log('  shows what an edit does, and keeps what was allowed for the session')

  if (modeId && answeredModeId) {
    assert.equal(await modeOf(sessionId), answeredModeId)
    await agent.setSessionMode(sessionId, modeId)
    prepareFile()
    await agent.sendPrompt(sessionId, `${writeWord} third question`)
    await orvane.waitForUpdate(sessionId, 'permission_request', 2)
    console.log('  asks again in the mode that asks')
  }
  await agent.stopSession(sessionId, { force: true })
}
