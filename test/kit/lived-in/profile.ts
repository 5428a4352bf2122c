import type { BackendRoot } from '#backend/server/backend-root.ts'
import { addAutomations } from './automations.ts'
import { addRepositories } from './repositories.ts'
import { welcomedSettings } from '../welcomed-profile.ts'
import { addSessions } from './sessions.ts'
import { addTasks } from './tasks.ts'

/** `small` fits on a screen and shows every state once. `large` is what a heavy user has after a year. */
const sizes = {
  small: { repositories: 2, tasks: 12, storedSessions: 6 },
  large: { repositories: 12, tasks: 2_000, storedSessions: 3_000 },
}

export type ProfileSize = keyof typeof sizes

/**
 * Fills an empty back end as if somebody had worked with it: for `npm run dev`, screenshots and benchmarks. Whoever builds
 * a new kind of thing adds some of it here. Repositories and agents go with the scope that holds the answer, after the back
 * end's shutdown.
 */
export async function furnishProfile(root: BackendRoot, size: ProfileSize = 'small') {
  using made = new DisposableStack()
  for (const [key, value] of Object.entries(welcomedSettings)) root.db.setSetting(key, value)
  const counts = sizes[size]
  const places = await addRepositories(root, counts.repositories, made)
  const tasks = addTasks(root, places, counts.tasks)
  const sessions = await addSessions(root, tasks, counts.storedSessions, made)
  addAutomations(root, tasks)
  return Object.assign(made.move(), { places, tasks, sessions })
}
