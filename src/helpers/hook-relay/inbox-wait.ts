import { awaitAnswer, exchange, readOrigin } from './exchange.ts'

const path = '/agents/inbox-wait'

/** What the agent is to be woken with; undefined when another waiter took over, or the session has ended. */
export async function waitForInbox(): Promise<string | undefined> {
  const answer = await awaitAnswer(path, { origin: readOrigin(), via: 'hook' })
  return typeof answer?.text === 'string' ? answer.text : undefined
}

/** Hands Orvane's prompts to an extension until the session ends. It doesn't keep the program alive. */
export async function takePrompts(enter: (prompt: { text: string; asUser: boolean }) => unknown): Promise<void> {
  const origin = readOrigin()
  for (;;) {
    const { id, text, asUser } = (await awaitAnswer(path, { origin, via: 'extension' }, false)) ?? {}
    if (typeof text !== 'string') return
    const entered = await Promise.resolve()
      .then(() => enter({ text, asUser: asUser === true }))
      .catch(() => false)
    await exchange('/agents/inbox-receipt', { origin, id, entered: entered !== false })
  }
}
