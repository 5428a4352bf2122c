import type { BackendRoot } from '#backend/server/backend-root.ts'
import type { Place } from './repositories.ts'

export interface PlacedTask extends Place {
  taskId: string
  name: string
}

const names = [
  'Fix the total of a cart with discounts',
  'Let people pay with gift cards',
  'Find out why the checkout is slow on phones',
  'Upgrade the test runner, and everything that it drags along, without changing what any of the tests assert',
  'Write the release notes',
  'Retry failed webhooks',
  'Remove the old search',
]
const stages = ['exploration', 'development', 'review', 'on-hold', 'later', 'done'] as const

/** Tasks in every stage by turns. */
export function addTasks({ db }: BackendRoot, places: Place[], count: number): PlacedTask[] {
  return db.transaction(() =>
    Array.from({ length: count }, (_, index) => {
      const place = places[index % places.length]!
      const round = Math.floor(index / names.length)
      const name = names[index % names.length]! + (round > 0 ? ` (${round + 1})` : '')
      const { repoId, worktreeId, branch } = place
      const { id: taskId } = db.createTask({ name, prompt: `${name}.`, worktrees: [{ repoId, worktreeId, branch }] })

      const stage = stages[index % stages.length]!
      if (stage === 'on-hold' || stage === 'later') {
        db.setTaskStatus(taskId, 'on-hold', { kind: stage, source: 'user', setAt: new Date().toISOString() })
      } else {
        db.setExplicitTaskStage(taskId, { stage, source: 'user', sessionId: null, evidenceStage: null })
      }
      if (stage === 'done') db.archiveTask(taskId)
      return { ...place, taskId, name }
    }),
  )
}
