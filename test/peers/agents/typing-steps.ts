import assert from 'node:assert/strict'
import { setTimeout as delay } from 'node:timers/promises'
import type { ScriptedModel } from './model.ts'
import { follow, startInTask, type ServedPeer } from './terminal-steps.ts'

/** Lines in the words of the programs' own dialogs. */
const dialogWords = `1. Yes
2. No, and tell me what to do (esc)
❯ 1. Yes
› 1. Yes
Do you trust the files in this folder?
Press Enter to continue, or esc to cancel`

const clearLine = '\x15'
const longestPauseMs = 1200
/** How long before a prompt the person begins to type in some rounds. */
const headStartMs = 300

export interface TypingPeer extends ServedPeer {
  model: ScriptedModel
  /** How often somebody types while a prompt is sent. */
  rounds: number
}

/** Prompts and answers may say anything, and what a person types in the terminal stays theirs. */
export async function typeAndSend(peer: TypingPeer): Promise<void> {
  const { agent, terminal } = peer.orvane.client
  const { sessionId } = await startInTask(peer, 'terminal', `${dialogWords}\nFirst question`)
  const { until, ask } = follow(peer, sessionId)
  const { terminalId } = await until('the first answer', ({ state }) => state === 'unread')
  const type = (keys: string) => terminal.sendInput(terminalId!, keys)
  const sent = () => peer.model.requests.map(({ body }) => JSON.stringify(body.messages ?? body.input ?? ''))
  const hasArrived = (text: string) => sent().some((messages) => messages.includes(text))

  await ask(`${dialogWords}\nSecond question`)
  await ask('Third question')
  assert(hasArrived('Second question') && hasArrived('Third question'))
  console.log('  takes prompts on a screen full of words that look like a dialog')

  /** Sends a prompt, clears the line if the person had typed first, and waits for the answer. */
  async function send(text: string) {
    await agent.markSessionRead(sessionId)
    await agent.sendPrompt(sessionId, text)
    const { terminalPromptDelivery: held } = await until(
      `the fate of "${text}"`,
      ({ terminalPromptDelivery }) => terminalPromptDelivery || hasArrived(text),
    )
    if (held) {
      assert.equal(held.reason, 'input_line_not_empty')
      assert(!hasArrived(text))
      await type(clearLine)
      await agent.submitStagedTerminalPrompt(sessionId, held.deliveryId!)
    }
    await until(`the answer to "${text}"`, ({ state }) => state === 'unread' && hasArrived(text))
    return held
  }

  await type('delete all but')
  assert(await send('Fourth question'))
  console.log('  holds a prompt back while somebody has half a line there')

  let held = 0
  for (let round = 1; round <= peer.rounds; round++) {
    const typing = delay(Math.random() * longestPauseMs).then(() => type(`mine ${round}`))
    await delay(headStartMs)
    if (await send(`Yours ${round} question`)) held++
    await typing
    await type(clearLine)
  }
  const mixed = sent().flatMap((messages) => /.{0,200}(delete all but|mine \d).{0,200}/.exec(messages)?.[0] ?? [])
  assert.deepEqual(mixed.slice(0, 1), [])
  console.log(
    `  ${peer.rounds} prompts and ${peer.rounds} half lines at the same moment: none is mixed, ${held} waited`,
  )
  await agent.stopSession(sessionId, { force: true })
}
