/*
 * Kills the agent of an answered session, sends the session a second prompt while the server may
 * be killed, and checks that agents received that prompt exactly once. Everything up to the
 * agent's end is prepared before the attempt is returned, so a kill during the attempt meets only
 * the second prompt. Both halves share the prompt's id and the note whether it was taken.
 */
import { deepStrictEqual } from 'node:assert'
import { randomUUID } from 'node:crypto'
import { countPrompts, waitPatiently, type KilledWork } from './world.ts'

/** A prompt for a session whose agent is gone reaches a new one once, without anybody who opens the session. */
export const prompt: KilledWork = async (world) => {
  const { adapterId, requests, scripted } = world
  const { agent, app } = requests
  return async (round) => {
    const word = `prompt${round}x`
    const { task } = await app.launchTask({ taskName: word, prompt: `say first${word}`, adapterId, repos: [] })
    const state = async () => (await agent.listTaskSessions(task.id))[0]?.state
    await waitPatiently(async () => (await state()) === 'unread', `the first answer of ${word}`)
    const [session] = await agent.listTaskSessions(task.id)
    // The round's word stands in the first prompt alone so far, so this record names the process
    // that serves this session.
    const first = scripted.received('session/prompt').find(({ params }) => JSON.stringify(params).includes(word))
    process.kill(first!.pid, 'SIGKILL')
    await waitPatiently(async () => (await state()) === 'errored', `the end of the agent of ${word}`)

    const promptId = randomUUID()
    let isTaken = false
    // Both sends carry the same id, which marks the second as a repetition and not as a new
    // prompt.
    const send = () => agent.sendPrompt(session!.id, `say second${word}`, undefined, promptId)
    const hasAnswer = () =>
      waitPatiently(
        async () => countPrompts(world, `second${word}`) > 0 && (await state()) === 'unread',
        `the answer to ${word}`,
      )
    return {
      async start() {
        await send()
        isTaken = true
        await hasAnswer()
      },
      async finish() {
        // A page that got no answer sends the same prompt again.
        if (!isTaken) await send()
        await hasAnswer()
        deepStrictEqual(countPrompts(world, `second${word}`), 1)
        await app.deleteTask(task.id, { deleteWorktrees: true, deleteBranches: true, confirmed: true })
      },
    }
  }
}
