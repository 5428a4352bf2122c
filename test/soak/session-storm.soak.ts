/*
 * Fires 40 random actions at one session of a scripted agent, often without waiting for the one
 * before, and checks what is left once they have settled. Rounds alternate between two roads, and
 * each opens a manager of its own. The agent's log tells what it heard and which processes
 * started, the database what the session recorded, and both are held against the prompts that were
 * accepted. A timer looks for two living agents meanwhile, and what it found is thrown at the end.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import {
  openScriptedManager,
  scripted,
  type TestManager,
} from '#backend/agents/sessions/manager/testing/scripted-manager.ts'
import { isProcessAlive, waitUntil } from '#test/kit/processes.ts'
import type { ScriptedAgent } from '#test/kit/scripted-agent.ts'
import type { Soak } from './soak.ts'

const steps = 40

export default {
  what: 'a session that is prompted, stopped, restarted and moved all at once',
  rounds: 40,
  async run(rounds) {
    for (let round = 0; round < rounds; round += 1) await storm(round % 2 === 0 ? 'child' : 'Orbiter')
  },
} satisfies Soak

async function storm(road: 'child' | 'Orbiter'): Promise<void> {
  // Collects the ends that the manager hands over and runs them in reverse order after the storm,
  // also when it throws.
  await using ends = new AsyncDisposableStack()
  const accounts = ['home', 'work'].map((id) => ({ id, label: id, isReady: true }))
  const opened = openScriptedManager(
    {
      road,
      adapter: { supportsMultiAccount: true },
      options: { accounts: { list: () => accounts, async readLogin() {}, noteMove() {} } },
    },
    (end) => ends.defer(async () => end()),
  )
  const { manager, context, agent, folder } = opened
  const logins = context.launching.accounts
  context.launching.accounts = context.chat.accounts = {
    ...logins,
    owned: (_, id) => accounts.find((account) => account.id === id),
    effectiveAccount: (_, id) => id,
  }
  const { sessionId: id } = await manager.startSession({ adapterId: scripted, worktreePath: folder })

  const accepted: string[] = []
  const done: string[] = []
  let count = 0
  /** Sends a prompt with another word each time, which is its id, too. */
  const prompt = async (send: (text: string, promptId: string) => Promise<unknown>) => {
    // The closing x keeps one word from standing within another: word1 would also be found in
    // word12x, word1x is not.
    const word = `word${(count += 1)}x`
    await send(`say ${word}`, word)
    // A refused send throws before this, so only prompts that were taken must show up in the log.
    accepted.push(word)
  }
  const send = (text: string, promptId: string) => manager.sendPrompt(id, { text, promptId })
  const actions: Record<string, () => Promise<unknown>> = {
    send: () => prompt((...sent) => send(...sent)),
    'send twice': () => prompt((...sent) => Promise.all([send(...sent), send(...sent)])),
    interrupt: () => prompt((text, promptId) => manager.interruptAndSend(id, { text, promptId })),
    stop: () => manager.stopSession(id, { force: Math.random() < 0.5 }),
    sleep: () => context.stopping.stop(id, { sleeping: true }),
    reconnect: () => manager.reconnectSession(id),
    restart: () => manager.restartSession(id),
    move: () => manager.continueSessionAs(id, pickOne(accounts).id, { stopLiveWork: true }),
    wait: () => sleep(Math.random() * 60),
  }
  using watch = watchForTwins(agent)
  const running: Promise<unknown>[] = []
  for (let step = 0; step < steps; step += 1) {
    const [name, act] = pickOne(Object.entries(actions))
    done.push(name)
    // What comes too late or in the way of another is refused, and that is well.
    const outcome = act().catch((err: unknown) => done.push(`${name}: ${String(err)}`))
    // About seven of ten actions run on beside the next ones.
    if (Math.random() < 0.7) running.push(outcome)
    else await outcome
  }
  try {
    await within(60_000, Promise.all(running))
    // The storm may leave the session stopped or asleep, so it is connected again before the last
    // prompt.
    await manager.reconnectSession(id)
    await manager.sendPrompt(id, { text: 'say last' })
    await waitUntil(() => wordsIn(agent, 'last') === 1, { what: 'the last prompt', timeoutMs: 20_000 })
    checkPrompts(opened, id, agent, accepted)

    // These three are started but not awaited, so that the stop meets them under way. In whatever
    // order they finish, no agent may be left.
    const others = ['restart', 'move', 'reconnect'].map((name) => actions[name]!().catch(() => {}))
    await manager.stopSession(id)
    await within(30_000, Promise.all(others))
    if ((await runningAgents(agent)).length > 0) throw new Error('An agent runs although its session was stopped last')
    watch.check()
  } catch (err) {
    throw new Error(`On the road "${road}", after:\n${done.join('\n')}`, { cause: err })
  }
}

const pickOne = <T>(list: readonly T[]) => list[Math.floor(Math.random() * list.length)]!

/**
 * The timer is not referenced, so it doesn't keep the process alive once the work has won. Work
 * that loses is not cancelled.
 */
const within = <T>(ms: number, work: Promise<T>) =>
  Promise.race([work, sleep(ms, undefined, { ref: false }).then(() => Promise.reject(new Error('Something hangs')))])

const wordsIn = (agent: ScriptedAgent, word: string) =>
  agent.received('session/prompt').filter(({ params }) => JSON.stringify(params.prompt).includes(word)).length

/** Throws unless nothing was said twice, and whatever was accepted was sent, or is told to have been given up. */
function checkPrompts({ db }: TestManager, id: string, agent: ScriptedAgent, accepted: readonly string[]): void {
  const log = db.getSessionUpdates(id).map(({ update }) => update)
  // Words from the log are added, so that a prompt that got through although its send was refused
  // is also checked for doubles.
  const words = new Set([...accepted, ...log.flatMap((update) => JSON.stringify(update).match(/word\d+x/g) ?? [])])
  for (const word of words) {
    if (wordsIn(agent, word) > 1) throw new Error(`The agent heard "${word}" ${wordsIn(agent, word)} times`)
  }
  for (const word of accepted) {
    const isTold = log.some(
      (update) =>
        (update.type === 'user_prompt' && update.text.includes(word)) ||
        (update.type === 'prompt_dropped' && update.promptId === word),
    )
    if (!isTold) throw new Error(`"${word}" was accepted and lost`)
  }
}

async function runningAgents(agent: ScriptedAgent): Promise<number[]> {
  // The log also holds the starts of agents that have ended since, hence the look at which are
  // alive.
  const pids = agent.log().flatMap(({ kind, pid }) => (kind === 'start' ? pid : []))
  const alive = await Promise.all(pids.map(isProcessAlive))
  return pids.filter((_, index) => alive[index])
}

/** Looks all the time whether two agents of the session run at once. */
function watchForTwins(agent: ScriptedAgent): Disposable & { check(): void } {
  let fault: Error | undefined
  const look = async () => {
    const pids = await runningAgents(agent)
    // Only the first fault is kept. Thrown here it would reject a promise that nobody awaits, so
    // check() throws it later.
    if (pids.length > 1) fault ??= new Error(`Two agents run at once: ${pids.join(' and ')}`)
  }
  const timer = setInterval(() => void look(), 30)
  return {
    check() {
      if (fault) throw fault
    },
    [Symbol.dispose]: () => clearInterval(timer),
  }
}
