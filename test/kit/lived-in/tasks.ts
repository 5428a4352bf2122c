/*
 * Creates the tasks in one transaction and gives the first five their extras in a second one.
 * Names, places and stages are each taken by turns from lists of their own length, so they combine
 * differently as the count grows. Each task is returned with its place and name, and the order
 * matters: `furnishTasks` and `addAutomations` pick their tasks by position.
 */
import type { BackendRoot } from '#backend/server/backend-root.ts'
import type { Place } from './repositories.ts'

export interface PlacedTask extends Place {
  taskId: string
  name: string
}

/**
 * The first five stand in the order in which `furnishTasks` names them: cart, cards, slow,
 * upgrade, notes. Moving one gives its extras to another task.
 */
const names = [
  'Fix the total of a cart with discounts',
  'Let people pay with gift cards',
  'Find out why the checkout is slow on phones',
  'Upgrade the test runner, and everything that it drags along, without changing what any of the tests assert',
  'Write the release notes',
  'Retry failed webhooks',
  'Remove the old search',
]
/**
 * Six stages against seven names, so a name that comes round again gets the next stage: task 0 is
 * in `exploration`, task 7, of the same name, in `development`.
 */
const stages = ['exploration', 'development', 'review', 'on-hold', 'later', 'done'] as const

/** Tasks in every stage by turns. The first few have groups, notes, links, a sub-task and planned places. */
export function addTasks(root: BackendRoot, places: Place[], count: number): PlacedTask[] {
  const { db, taskContext } = root
  const tasks = db.transaction(() =>
    Array.from({ length: count }, (_, index) => {
      const place = places[index % places.length]!
      const round = Math.floor(index / names.length)
      // From the second round on a number keeps names apart: task 7 is the first name with ` (2)`.
      const name = names[index % names.length]! + (round > 0 ? ` (${round + 1})` : '')
      const { repoId, worktreeId, branch } = place
      const { id: taskId } = db.createTask({ name, prompt: `${name}.`, worktrees: [{ repoId, worktreeId, branch }] })
      taskContext.seedPromptItem(taskId, `${name}.`)

      const stage = stages[index % stages.length]!
      // `on-hold` and `later` share the status `on-hold` and differ in its `kind`. The other four
      // are set as explicit stages.
      if (stage === 'on-hold' || stage === 'later') {
        db.setTaskStatus(taskId, 'on-hold', { kind: stage, source: 'user', setAt: new Date().toISOString() })
      } else {
        db.setExplicitTaskStage(taskId, { stage, source: 'user', sessionId: null, evidenceStage: null })
      }
      // Archiving comes on top of the stage, so a task that is done has both.
      if (stage === 'done') db.archiveTask(taskId)
      return { ...place, taskId, name }
    }),
  )
  db.transaction(() => furnishTasks(root, tasks))
  return tasks
}

function furnishTasks({ db, taskContext, taskGroups }: BackendRoot, [cart, cards, slow, upgrade, notes]: PlacedTask[]) {
  // With fewer than five tasks none gets extras, not even the ones that are there.
  if (!cart || !cards || !slow || !upgrade || !notes) return
  taskGroups.createTaskGroup({ name: 'Checkout', color: 'blue', taskIds: [cart.taskId, cards.taskId, slow.taskId] })
  taskGroups.createTaskGroup({ name: 'Housekeeping', color: 'grey', taskIds: [upgrade.taskId] })
  // The project is created while the argument is built, so its id exists when the task is updated.
  db.updateTask(cart.taskId, { starred: true, projectId: db.createProject('Web shop', [cart.repoId]).id })
  taskContext.addItem(cart.taskId, {
    title: 'Plan',
    content: '- [x] Find where it rounds\n- [ ] Round once, at the end',
  })

  const shop = 'https://github.com/example/shop'
  const issue = { identifier: '41', title: 'The total is off by a cent', state: 'opened' }
  db.attachTaskLink(cart.taskId, { url: `${shop}/issues/41`, kind: 'issue', provider: 'github', snapshot: issue })
  // Takes title and branch from the task itself, so the linked pull request fits the worktree that
  // the task is in.
  const pullRequest = {
    identifier: '57',
    title: slow.name,
    state: 'open',
    headBranch: slow.branch,
    checks: 'failure',
  } as const
  db.attachTaskLink(slow.taskId, { url: `${shop}/pull/57`, kind: 'pr', provider: 'github', snapshot: pullRequest })

  const made = { reason: null, creatorId: null, addedBy: 'user', sessionId: null }
  db.taskRelationships.insert({ fromId: cards.taskId, toId: notes.taskId, kind: 'subtask', ...made })
  // Plans a place only in a repository that the task isn't in yet. With two repositories there are
  // six places: task 0 is in the first repository and task 4 in the second, so it applies. With a
  // single repository it is skipped.
  if (notes.repoId !== cart.repoId)
    db.saveTaskPlannedPlace(notes.taskId, cart.repoId, { branchName: 'docs/release-notes' })
}
