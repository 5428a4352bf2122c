import { deepStrictEqual } from 'node:assert'
import { waitUntil } from '#test/kit/processes.ts'
import { countPrompts, type KilledWork } from './world.ts'

/** A run's prompt reaches one agent once, or the run says that it didn't. */
export const automation: KilledWork = async (world) => {
  const { adapterId, requests } = world
  const { aiTriggers, app } = requests
  const repository = await world.addRepository()
  return async (round) => {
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
    return {
      start: () => aiTriggers.runTriggerNow(id),
      async finish() {
        const settled = () =>
          waitUntil(async () => (await runs()).every(({ finishedAt }) => finishedAt), { what: `the runs of ${word}` })
        await settled()
        if (!(await runs()).some(({ status }) => status === 'done')) {
          await aiTriggers.runTriggerNow(id)
          await settled()
        }
        await waitUntil(() => countPrompts(world, word) > 0, {
          what: () => `the prompt of ${word}`,
        })
        deepStrictEqual(
          { done: (await runs()).filter(({ status }) => status === 'done').length, prompts: countPrompts(world, word) },
          { done: 1, prompts: 1 },
        )
        // One that was cut off stays with its prompt, for the person to start.
        const tasks = (await app.listTasks()).filter(({ prompt }) => prompt.includes(word))
        await aiTriggers.deleteTrigger(id)
        const all = { deleteWorktrees: true, deleteBranches: true, confirmed: true }
        await app.deleteTasks(
          tasks.map((task) => task.id),
          all,
        )
      },
    }
  }
}
