import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import ignore, { type Ignore } from 'ignore'
import { LruCache } from '#common/collections/lru-cache.ts'
import { readOutsideTextSync } from '#backend/foundation/files/outside-files.ts'
import { parseGitBoolean } from '../config/config-output.ts'
import type { IgnoreConfig } from '../config/types.ts'
import { ancestorsOf, resolvePath } from '../paths.ts'

/** Git's ignore rules for one worktree, applied without running git. It does not know which files are tracked. */
export interface IgnoreFilter {
  /** Until then, only the `.gitignore` files count. Never fails. */
  ready: Promise<void>
  /** A folder is asked with a trailing slash. */
  isIgnored(relativePath: string): boolean
  /** Reads the rules again. */
  refresh(): Promise<void>
}

export interface IgnoreSources {
  readConfig(): Promise<IgnoreConfig>
  readCommonGitDir(): Promise<string>
}

const maxRulesBytes = 1024 * 1024

export function createIgnoreFilter(repoPath: string, sources: IgnoreSources): IgnoreFilter {
  /**
   * The rules of each folder, which is named with a trailing slash. They are read when a path below it is first asked.
   */
  const gitignores = new LruCache<string, Ignore | null>({ maxEntries: 20_000 })
  let ignoreCase = false
  /** `info/exclude`, then the global file. */
  let excludes: (Ignore | null)[] = []

  function readRules(file: string): Ignore | null {
    try {
      // Most folders have none, and a failure costs more than a look.
      if (!existsSync(file)) return null
      return ignore({ ignoreCase, allowRelativePaths: true }).add(readOutsideTextSync(file, maxRulesBytes))
    } catch {
      // Git goes on without a file that it can't read, too.
      return null
    }
  }

  function rulesIn(folder: string): Ignore | null {
    if (!gitignores.has(folder)) gitignores.set(folder, readRules(`${repoPath}/${folder}.gitignore`))
    return gitignores.get(folder) ?? null
  }

  /** The nearest file with a rule for the path decides. */
  function matches(path: string): boolean {
    const folders = ['', ...Array.from(ancestorsOf(path.replace(/\/$/, '')), (folder) => `${folder}/`)].reverse()
    const candidates = [
      ...folders.map((folder) => [rulesIn(folder), path.slice(folder.length)] as const),
      ...excludes.map((rules) => [rules, path] as const),
    ]
    for (const [rules, relativePath] of candidates) {
      const result = rules?.test(relativePath)
      // The folders above were found not to be ignored, so a nearer file has taken back what this one says of them.
      const parent = /^.+\/(?=.)/s.exec(relativePath)?.[0]
      if (result?.ignored && parent && rules?.ignores(parent)) continue
      if (result?.ignored || result?.unignored) return result.ignored
    }
    return false
  }

  async function refresh() {
    gitignores.clear()
    const [config, gitDir] = await Promise.all([
      sources.readConfig().catch((): IgnoreConfig => ({})),
      sources.readCommonGitDir().catch(() => `${repoPath}/.git`),
    ])
    ignoreCase = parseGitBoolean(config.ignoreCase) ?? false
    gitignores.clear()
    excludes = [readRules(`${gitDir}/info/exclude`), readRules(globalExcludesFile(repoPath, config.excludesFile))]
  }

  return {
    ready: refresh(),
    refresh,
    // Nothing in an ignored folder can be included again.
    isIgnored: (path) => path !== '' && (ancestorsOf(path).some((folder) => matches(`${folder}/`)) || matches(path)),
  }
}

export function globalExcludesFile(repoPath: string, configured: string | undefined): string {
  if (configured) return resolvePath(repoPath, configured.replace(/^~(?=$|[\\/])/, homedir))
  return resolvePath(process.env.XDG_CONFIG_HOME || `${homedir()}/.config`, 'git/ignore')
}
