/*
 * Measures a launch and a rename in back ends that hold different numbers of tasks over one
 * repository. The launch is held against its bare parts, a git worktree and a session, in the same
 * back end with 2,000 tasks. The rename is held against the same rename among 20 tasks. Both pairs
 * are timed in turns.
 */
import { execFile } from 'node:child_process'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import type { BackendRoot } from '#backend/server/backend-root.ts'
import { createRepository } from '../kit/repositories.ts'
import { scriptedAgent } from '../kit/scripted-agent.ts'
import type { Bench } from './bench.ts'
import { inTurns, openProfile } from './many-tasks.ts'

const launches = 7
const renames = 500
const adapterId = 'custom:a'

/** Neither a launch nor a change of one task may depend on how many tasks there are. */
const bench: Bench = async () => {
  using agent = scriptedAgent({ opened: [] })
  // Spreads 5,000 small files over 100 folders, so that file 4321 lies in `part-21`. Every
  // worktree has to check them all out, in the launch as in its yardstick.
  using repository = await createRepository(
    Object.fromEntries(
      Array.from({ length: 5000 }, (_, at) => [`part-${at % 100}/file-${at}.ts`, `export const value = ${at}\n`]),
    ),
  )
  await using many = openProfile(2000, repository.path)
  await using few = openProfile(20, repository.path)
  const { root, repoId, folder } = many
  const { command, args } = agent
  // Both sides start their sessions with `custom:a`, so the agent with the id `a` must be in the
  // settings before the first round.
  root.settingsWriter.set(
    customAgentsKey,
    JSON.stringify([{ id: 'a', name: 'Scripted', command, args, env: {}, kind: 'acp' }]),
  )

  const launch = await inTurns(launches, {
    async ours(round) {
      const repos = [{ strategy: 'new-branch', repoId, repoPath: repository.path } as const]
      const { session } = await root.launcher.launch({ adapterId, prompt: `Task ${round}`, repos })
      // The launch hands back its session as a promise of its own, and the time runs until that
      // settles. A launch that ended in another way could look fast, so it stops the measurement.
      const { kind } = await session
      if (kind !== 'started') throw new Error(`The launch ended as ${kind}`)
    },
    async yardstick(round) {
      const worktreePath = join(folder, `bare-${round}`)
      // Git refuses to create a branch that exists, so each round has its own branch and folder.
      await promisify(execFile)('git', ['worktree', 'add', '-q', '-b', `bare-${round}`, worktreePath], {
        cwd: repository.path,
      })
      await root.agent.startSession({ adapterId, worktreePath, initialPrompt: `Task ${round}` })
    },
  })
  const rename = await inTurns(renames, {
    ours: (round) => renameTask(many.root, round),
    yardstick: (round) => renameTask(few.root, round),
  })
  return [
    {
      what: 'a launch until its session runs, against a bare worktree and session',
      ...launch,
      unit: 'ms',
      wanted: { atMost: 1.3 },
    },
    { what: 'a rename to its event among 2,000 tasks, against 20', ...rename, unit: 'ms', wanted: { atMost: 1.5 } },
  ]
}

export default bench

async function renameTask({ events, tasks }: BackendRoot, round: number): Promise<void> {
  const { promise: announced, resolve } = Promise.withResolvers<unknown>()
  // Listens before the update is sent, since the event may come before the update's own promise
  // settles. Both are awaited, and the listener is taken off again so that 500 rounds do not pile
  // up listeners that each later event would have to call.
  events.on('task-rows-changed', resolve)
  await Promise.all([tasks.updateTask('task-7', { name: `Name ${round}` }), announced])
  events.off('task-rows-changed', resolve)
  // What the event sets off belongs to its cost.
  await new Promise(setImmediate)
}
