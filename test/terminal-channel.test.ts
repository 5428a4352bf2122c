/*
 * Types into the page's ordered input channel and checks what reaches a terminal when messages,
 * answers or the terminal's writes fail. The channel talks to the back end's real protocol state
 * through a small client made here, which drops requests and answers by seeded chance. Text runs
 * from writeInput through sendTerminalAction and applyAction into received, and what the channel
 * gives up is counted in dropped. Where text is to arrive, the tests await drain before they
 * compare.
 */
import { expect, test } from 'vitest'
import type { TerminalActionReceipt, TerminalActionRequest } from '#common/terminal/actions.ts'
import { createTerminalProtocolState } from '#backend/terminals/views/protocol-state.ts'
import type { ViewedTerminal } from '#backend/terminals/views/terminal.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { OrderedTerminalChannel } from '#ui/session/terminal/channel/ordered-channel.ts'

/** Random numbers that are the same each time. */
function createDice(seed: number) {
  // The seed must not be 0, or the state stays 0 for good. Seed 1 gives 48271 and so about
  // 0.0000225; the products stay far below 2^53, so no digits are lost.
  let state = seed
  return () => {
    state = (state * 48_271) % 2_147_483_647
    return state / 2_147_483_647
  }
}

/** A terminal of the back end behind a connection that loses what it likes, and a program that refuses some of it. */
function openBadRoad({ seed, losses, refusals }: { seed: number; losses: number; refusals: number }) {
  const dice = createDice(seed)
  let received = ''
  const terminal: ViewedTerminal = {
    id: 't',
    incarnation: 'i',
    cols: 80,
    rows: 24,
    exited: false,
    supportsOrderedActions: true,
    applyOrderedAction({ seq, action }, settle) {
      const finish = (): TerminalActionReceipt => {
        if (dice() < refusals) return { status: 'rejected', seq, code: 'write-failed' }
        if (action.kind === 'input') received += action.data
        return { status: 'applied', seq }
      }
      // About seven in ten actions are settled at once. The others are pending first and settle 2
      // ms later, so both ways of answering are exercised.
      if (dice() < 0.7) return finish()
      setTimeout(() => settle?.(finish()), 2)
      return { status: 'pending', seq }
    },
  }
  const state = createTerminalProtocolState({ getTerminal: () => terminal })
  state.registerTerminal(terminal)
  const context = { connectionId: 'c', principal: 'p' }
  const { binding } = state.openAttachView('t', { viewId: 'v' }, context).serve()
  /** Carries messages as the page's socket does: what arrives keeps its order. */
  let turns = Promise.resolve()
  const client = {
    sendTerminalAction: (action: TerminalActionRequest) => {
      if (dice() < losses) return Promise.reject(new Error('lost on the way'))
      const answer = turns.then(
        () =>
          new Promise<TerminalActionReceipt>((resolve) => {
            const receipt = state.applyAction(action, context, resolve)
            if (receipt.status !== 'pending') resolve(receipt)
          }),
      )
      turns = answer.then(() => {})
      // Here the action still gets its turn although the caller sees a failure, perhaps before it
      // is applied. Sending it again as new input would double the text.
      return dice() < losses ? Promise.reject(new Error('the answer was lost')) : answer
    },
    terminal: {
      reconcileAction: async (request: TerminalActionRequest) => {
        if (dice() < losses) throw new Error('lost')
        return state.reconcileAction(request, context)
      },
      resumeProducer: async (_view: unknown, nextSeq: number) => {
        if (dice() < losses) throw new Error('lost')
        state.resumeProducer(binding, nextSeq, context)
      },
    },
  } as unknown as BackendClient
  let dropped = 0
  const channel = new OrderedTerminalChannel(client, {
    binding,
    onStatusChange() {},
    onInputDropped: ({ chars }) => void (dropped += chars),
  })
  return { channel, received: () => received, dropped: () => dropped }
}

test.each([
  { what: 'over a good road', seed: 1, losses: 0, refusals: 0 },
  { what: 'over a bad road', seed: 2, losses: 0.1, refusals: 0 },
  { what: 'over a worse one', seed: 3, losses: 0.3, refusals: 0 },
])('what is typed $what arrives whole', async ({ seed, losses, refusals }) => {
  const { channel, received, dropped } = openBadRoad({ seed, losses, refusals })
  let typed = ''
  for (let line = 0; line < 300; line++) {
    const text = `${line} `
    typed += text
    channel.writeInput(text)
    if (line % 7 === 0) channel.resize(80 + (line % 5), 24)
    // Giving way at every third line lets text be written both in bursts and after a pause.
    if (line % 3 === 0) await new Promise((resolve) => setTimeout(resolve))
  }
  await channel.drain()
  expect([received(), dropped()]).toEqual([typed, 0])
})

test('after a refusal nothing runs whose beginning is missing, and all that is missing is told', async () => {
  const { channel, received, dropped } = openBadRoad({ seed: 5, losses: 0.05, refusals: 0.05 })
  let typed = 0
  for (let line = 0; line < 200; line++) {
    const text = `<${line}>`
    typed += text.length
    for (const character of text) {
      channel.writeInput(character)
      await new Promise((resolve) => setTimeout(resolve))
    }
    // The person looks up.
    if (line % 10 === 9) await new Promise((resolve) => setTimeout(resolve, 400))
  }
  await channel.drain()
  const text = received()
  // The two counts must add up: if one of the three characters of <0> was received, two have to be
  // reported.
  expect(typed - text.length).toBe(dropped())
  expect(dropped()).toBeGreaterThan(0)
  const lines = text.split('<').slice(1)
  // A piece may break off, as 12 does from 12>, but nothing may follow a gap. After <11>, a line
  // <12> that lost its < would leave the piece 11>12>, which fails the pattern.
  expect(lines.filter((line) => !/^\d*>?$/.test(line))).toEqual([])
  expect(lines.filter((line) => line.endsWith('>')).length).toBeGreaterThan(10)
})

test('a view that does not control its terminal keeps what was typed, and drops what the terminal answered', async () => {
  const { channel, received } = openBadRoad({ seed: 7, losses: 0, refusals: 0 })
  channel.suspend('passive')
  channel.writeInput('typed ')
  channel.writeInput('\x1b[1;1R', false)
  // Only the six characters of 'typed ' wait; the cursor report, marked with false as not typed,
  // is gone.
  expect(channel.pendingInput()).toBe(6)
  await channel.resume()
  channel.writeInput(`${'😀'.repeat(40_000)}end`)
  await channel.drain()
  expect(received()).toBe(`typed ${'😀'.repeat(40_000)}end`)
})

test.each([
  { what: 'that was held', held: true },
  { what: 'whose answers were lost', held: false },
])('text $what is told when its view goes', async ({ held }) => {
  // The dice stay below 1, so with losses at 1 each call of the client fails.
  const { channel, dropped } = openBadRoad({ seed: 9, losses: 1, refusals: 0 })
  if (held) channel.suspend('offline')
  channel.writeInput('make test')
  await new Promise((resolve) => setTimeout(resolve))
  channel.dispose()
  expect(dropped()).toBe(9)
  channel.dispose()
  // A second dispose must not report the nine characters again.
  expect(dropped()).toBe(9)
})
