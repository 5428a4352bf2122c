import { removeProfileServer, type RemovalMode, type RemovalPorts, type ServerRemovalJob } from './remove-servers.ts'

export interface RemovalBudget {
  /** How long the caller waits; a job that takes longer goes on without it. */
  budgetMs: number
  onSettled: (key: string, removed: boolean) => void
}

/** Removes several at once, and answers which are gone when the time is over. */
export async function removeProfileServers(
  jobs: readonly ServerRemovalJob[],
  mode: RemovalMode,
  { budgetMs, onSettled, ...ports }: RemovalPorts & RemovalBudget,
): Promise<{ removed: string[]; left: string[] }> {
  const gone = new Set<string>()
  const all = Promise.all(
    jobs.map(async (job) => {
      const { key } = job
      const isRemoved = await removeProfileServer(job, mode, ports).then(
        ({ status }) => status === 'removed',
        (err: unknown) => {
          ports.log.warn('unable to remove a profile server folder', { key, err })
          return false
        },
      )
      if (isRemoved) gone.add(key)
      onSettled(key, isRemoved)
    }),
  )
  const { promise: isOver, resolve } = Promise.withResolvers<void>()
  const timer = setTimeout(resolve, budgetMs)
  await Promise.race([all, isOver])
  clearTimeout(timer)
  const keys = jobs.map(({ key }) => key)
  return { removed: keys.filter((key) => gone.has(key)), left: keys.filter((key) => !gone.has(key)) }
}
