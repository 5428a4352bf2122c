/*
 * Runs a trigger by hand while the server may be killed, then checks that its prompt was delivered
 * once. The rounds share one repository, but each creates its own trigger and finds its prompts
 * and tasks by a word of its own. `finish` comes after the restart and removes both trigger and
 * tasks.
 */
import { deepStrictEqual } from 'node:assert'
import { countPrompts, waitPatiently, type KilledWork } from './world.ts'

/** A run's prompt reaches one agent of one task once, or the run says that it was never launched. */
export const automation: KilledWork = async (world) => {
  const { adapterId, requests } = world
  const { agent, aiTriggers, app } = requests
  const repository = await world.addRepository()
  return async (round) => {
    // The closing x keeps round 1 apart from round 10: "automation10" includes "automation1", but
    // "automation10x" does not include "automation1x".
    const word = `automation${round}x`
    const { id } = await aiTriggers.createTrigger({
      name: word,
      provider: 'schedule',
      prompt: `say ${word}`,
      agentConfig: { adapterId },
      rootFolder: repository.path,
      scheduleRRule: 'FREQ=DAILY;BYHOUR=3;BYMINUTE=0',
      scheduleTimezone: 'Europe/Madrid',
      scheduleStartDate: '2099-01-01',
    })
    const runs = async () => (await aiTriggers.listTriggerRuns(id, null, 10)).runs
    // An empty list counts as settled, which is the case when the kill came before a run was
    // recorded.
    const settled = () =>
      waitPatiently(
        async () => (await runs()).every(({ finishedAt }) => finishedAt !== undefined),
        `the runs of ${word}`,
      )
    const isDone = async () => (await runs()).some(({ status }) => status === 'done')
    return {
      async start() {
        await aiTriggers.runTriggerNow(id)
        await settled()
      },
      async finish() {
        await settled()
        // Asked only once the runs have settled, since a run still under way could end as done
        // beside a second one.
        if (!(await isDone())) {
          await aiTriggers.runTriggerNow(id)
          await settled()
        }
        const tasks = (await app.listTasks()).filter(({ prompt }) => prompt.includes(word)).map((task) => task.id)
        const sessions = await Promise.all(tasks.map((task) => agent.listTaskSessions(task)))
        deepStrictEqual(
          {
            done: (await runs()).filter(({ status }) => status === 'done').length,
            prompts: countPrompts(world, word),
            sessions: sessions.map(({ length }) => length),
          },
          { done: 1, prompts: 1, sessions: [1] },
        )
        await aiTriggers.deleteTrigger(id)
        await app.deleteTasks(tasks, { deleteWorktrees: true, deleteBranches: true, confirmed: true })
      },
    }
  }
}
