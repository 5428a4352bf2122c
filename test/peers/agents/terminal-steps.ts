import assert from 'node:assert/strict'
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { setTimeout as delay } from 'node:timers/promises'
import { stripVTControlCharacters } from 'node:util'
import type { SessionRecord } from '#common/session/record.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import {
  closingSentence,
  endlessWord,
  refusal,
  refuseWord,
  writeWord,
  writtenText,
  type ScriptedModel,
} from './model.ts'
import type { startOrvaneWith } from './orvane.ts'

export interface TerminalPeer {
  orvane: Awaited<ReturnType<typeof startOrvaneWith>>
  model: ScriptedModel
  adapterId: string
  /** The folder of a repository. */
  worktreePath: string
  /** The file that the model has written. */
  file: string
  /** The options with which the agent asks before it writes. */
  overrides?: LaunchOverrides
  /** Where its permission is answered: through Orvane, by these keys in its own dialog, or not at all. */
  permission: 'hook' | 'none' | { dialog: RegExp; keys: string }
  /** Neither the agent's hooks nor its transcript say that a turn has failed. */
  hidesFailures?: true
  /** The agent's model service leaves no turn without an answer, so there is none to stop. */
  alwaysAnswered?: true
}

/** A peer with a server, and as much of it as sessions need. */
export interface ServedPeer extends Pick<TerminalPeer, 'adapterId' | 'worktreePath' | 'overrides'> {
  orvane: Pick<TerminalPeer['orvane'], 'client'>
}

const patienceMs = 90_000

export function follow({ orvane }: ServedPeer, sessionId: string) {
  const { agent, terminal } = orvane.client
  const record = async () => (await agent.listSessions()).find(({ id }) => id === sessionId)!
  async function screen(): Promise<string> {
    const { terminalId } = await record()
    return terminalId ? stripVTControlCharacters(await terminal.getBuffer(terminalId).catch(() => '')) : ''
  }
  async function until(what: string, isSo: (session: SessionRecord) => unknown): Promise<SessionRecord> {
    for (const end = Date.now() + patienceMs; ; await delay(100)) {
      const session = await record()
      if (await isSo(session)) return session
      if (Date.now() > end || session.state === 'errored') {
        throw new Error(`Never came: ${what}\n${JSON.stringify(session)}\n${(await screen()).slice(-2000)}`)
      }
    }
  }
  /** Sends a prompt, and waits for the end of its turn. */
  async function ask(text: string): Promise<SessionRecord> {
    await agent.markSessionRead(sessionId)
    await agent.sendPrompt(sessionId, text)
    return until(`the answer to "${text}"`, ({ state }) => state === 'unread')
  }
  return { screen, until, ask }
}

/** Starts a session in a task: only those run in terminals. */
export async function startInTask(peer: ServedPeer, strategy: 'acp' | 'terminal', initialPrompt: string) {
  const { orvane, adapterId, worktreePath, overrides } = peer
  const { agent, app } = orvane.client
  const repo =
    (await app.getRepos()).find(({ path }) => path === worktreePath) ?? (await app.addRepo({ path: worktreePath }))
  const task = await app.createTask(`In a ${strategy}`, '')
  const place = { taskId: task.id, repoId: repo.id, worktreePath }
  return agent.startSession({ ...place, adapterId, strategy, overrides, initialPrompt })
}

const sawTogether = ({ model }: TerminalPeer, ...texts: string[]) =>
  model.requests.some(({ body }) => texts.every((text) => JSON.stringify(body).includes(text)))

/** A turn in the agent's own program whose permission outlives a kill -9 of the server; a typed prompt; a resume. */
export async function workInTerminal(peer: TerminalPeer): Promise<void> {
  const { orvane, file, permission } = peer
  const { agent, terminal } = orvane.client
  rmSync(file, { force: true })
  const { sessionId, promptDelivered, promptRetained } = await startInTask(
    peer,
    'terminal',
    `${writeWord} in a terminal`,
  )
  assert(promptDelivered ?? promptRetained)
  const { screen, until, ask } = follow(peer, sessionId)

  if (permission === 'hook') {
    const offersAnswer = ({ pendingRequests }: SessionRecord) => pendingRequests?.[0]?.options?.length
    const before = await until('a permission', offersAnswer)
    assert.equal(before.state, 'waiting')
    await orvane.server.restart()
    const after = await until('the permission, after a restart', offersAnswer)
    assert.deepEqual([after.state, after.process], ['waiting', before.process])
    assert(!existsSync(file))
    const { requestId, options } = after.pendingRequests![0]!
    await agent.answerRequest(sessionId, requestId, { kind: 'permission', optionId: options![0]!.optionId })
  } else if (permission !== 'none') {
    const { terminalId } = await until('its dialog', async () => permission.dialog.test(await screen()))
    await until('the wait for an answer', ({ state }) => state === 'waiting')
    await orvane.server.restart()
    await until('the wait, after a restart', ({ state }) => state === 'waiting')
    assert(!existsSync(file))
    await terminal.sendInput(terminalId!, permission.keys)
  }
  const done = await until('the end of the turn', ({ state, conversationId }) => state === 'unread' && conversationId)
  assert.equal(readFileSync(file, 'utf8'), writtenText)
  assert.equal(done.terminalPromptDelivery, undefined)
  await until('its transcript', async () => JSON.stringify(await orvane.updatesOf(sessionId)).includes(closingSentence))
  console.log(`  works in a terminal${permission === 'none' ? '' : ', and its permission outlives the server'}`)

  await ask('Typed question\nin two lines')
  assert(sawTogether(peer, writeWord, String.raw`Typed question\nin two lines`))
  await agent.stopSession(sessionId, {})
  await agent.reconnectSession(sessionId)
  assert.equal((await ask('Resumed question')).conversationId, done.conversationId)
  assert(sawTogether(peer, 'Typed question', 'Resumed question'))
  console.log('  takes a typed prompt, and resumes in a terminal')

  if (!peer.hidesFailures) {
    await ask(refuseWord)
    await until('the reason of the failure', ({ lastError }) => lastError?.message.includes(refusal))
    await ask('Last question')
    // Some programs say once more that the failed turn is over, which looks like the answer.
    await until('the end of the failure', ({ lastError }) => !lastError)
    console.log('  tells why a turn failed')
  }
  if (!peer.alwaysAnswered) await stopTurn(peer, sessionId)
  await agent.stopSession(sessionId, {})
}

/** The model never answers the stopped turn, so only a program that has given it up gets to the next prompt. */
async function stopTurn(peer: TerminalPeer, sessionId: string): Promise<void> {
  const { agent } = peer.orvane.client
  const { until, ask } = follow(peer, sessionId)
  await agent.sendPrompt(sessionId, `${endlessWord}\nsecond\nthird`)
  await until('the running turn', ({ state }) => state === 'running' && sawTogether(peer, endlessWord))
  await agent.cancel(sessionId)
  await until('the end of the stopped turn', ({ state }) => state === 'idle')
  await ask('Next question')
  const sent = JSON.stringify(peer.model.requests.map(({ body }) => body))
  // Some programs put the stopped prompt back on their line.
  assert(sent.includes('Next question') && !/(second(\\n)?|third)Next question/.test(sent))
  console.log('  stops a turn in a terminal')
}

export async function goFromChatToTerminalAndBack(peer: TerminalPeer): Promise<void> {
  const { agent } = peer.orvane.client
  const questions = ['First, in the chat', 'Second, in the terminal', 'Third, in the chat again'] as const
  const { sessionId } = await startInTask(peer, 'acp', questions[0])
  const { until, ask } = follow(peer, sessionId)
  const { conversationId } = await until('the first answer', ({ state }) => state === 'unread')

  await agent.switchSessionStrategy(sessionId, 'terminal')
  assert.partialDeepStrictEqual(await ask(questions[1]), { strategy: 'terminal', conversationId })
  await agent.switchSessionStrategy(sessionId, 'acp')
  assert.partialDeepStrictEqual(await ask(questions[2]), { strategy: 'acp', conversationId })

  assert(sawTogether(peer, ...questions))
  const shown = JSON.stringify(await peer.orvane.updatesOf(sessionId))
  // The first one also stands there as it waited for its agent.
  for (const text of questions) assert(shown.includes(`"text":"${text}"`), `${text} is missing in ${shown}`)
  await agent.stopSession(sessionId, {})
  console.log('  goes from a chat to a terminal and back, as one conversation')
  await takeUpAgain(peer, sessionId, conversationId, questions[1])
}

/** Once its session is deleted, a conversation is like one that was begun elsewhere. */
async function takeUpAgain(peer: TerminalPeer, sessionId: string, conversationId: string | undefined, said: string) {
  const { agent, app } = peer.orvane.client
  await agent.deleteSession(sessionId)
  await app.setSetting('externalSessions.enabled', 'true')
  const { sessions } = await agent.listDiscoveredSessions(peer.worktreePath, true)
  const found = sessions.find((stored) => stored.sessionId === conversationId)
  assert(found, JSON.stringify(sessions))
  assert(JSON.stringify((await agent.getDiscoveredSessionHistory(found)).updates).includes(said))
  const { id } = await agent.resumeDiscoveredSession(found)
  await follow(peer, id).ask('After its discovery')
  assert(sawTogether(peer, said, 'After its discovery'))
  await agent.stopSession(id, { force: true })
  console.log('  is discovered, previewed and continued')
}
