import { createLogParserWithStats } from '#backend/git/parsers/log.ts'
import type { Git } from '#backend/git/process/git.ts'
import { logReadConfigs } from '#backend/git/process/read-configs.ts'
import type { GraphRow, RowStats } from './rows.ts'

export interface StatsLoad {
  /** Only when no load of the session is pending. */
  loaded(): boolean
  /** Ends with the load, and never fails. */
  completion: Promise<void>
}

const parser = createLogParserWithStats({ sha: '%H' })

/** Counts the changed files and lines of rows in the background. `prefetched` is what an earlier walk has counted. */
export function createRowStatsLoader(git: Git, repoPath: string, prefetched: RowStats | undefined) {
  const stats: RowStats = new Map()
  let pending = 0

  async function read(rows: readonly GraphRow[], ...options: string[]) {
    if (rows.length === 0) return
    const stdin = rows.map(({ sha }) => `${sha}\n`).join('')
    const run = { cwd: repoPath, configs: logReadConfigs, priority: 'background', stdin } as const
    const { stdout } = await git.run(run, 'log', '--no-walk', '--stdin', ...options, ...parser.arguments, '--')
    for (const record of parser.parse(stdout)) if (!stats.has(record.sha)) stats.set(record.sha, record.stats)
  }

  return {
    stats,
    load(rows: readonly GraphRow[]): StatsLoad {
      pending++
      for (const { sha } of rows) if (prefetched?.has(sha)) stats.set(sha, prefetched.get(sha)!)
      const unknown = rows.filter(({ sha }) => !stats.has(sha))
      const { commits = [], stashes = [] } = Object.groupBy(unknown, ({ type }) =>
        type === 'stash' ? 'stashes' : 'commits',
      )
      const completion = Promise.allSettled([read(commits), read(stashes, '-m', '--first-parent')]).then(() => {
        pending--
      })
      return { loaded: () => pending === 0, completion }
    },
  }
}
