import { chmod, mkdir, readdir, stat, writeFile } from 'node:fs/promises'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { lastValues, normalizeConfigKey } from '#backend/git/config/config-output.ts'
import { resolvePath } from '#backend/git/paths.ts'
import type { CliGitProvider } from '#backend/git/providers/cli-git-provider.ts'
import type { RunGit } from './ref-moves.ts'

type Setting = readonly [key: string, value: string]

const quote = (text: string) => `'${text.replaceAll("'", String.raw`'\''`)}'`

/** What may hold for one worktree, its folder or its branch alone. */
const ownSettings = String.raw`^(includeif\..*|extensions\.worktreeconfig)$`
/** Where a checkout lies, and which files it has. */
const settingsOfPlace = /^(core\.(bare|worktree|sparsecheckout|sparsecheckoutcone)|index\.sparse)$/

/**
 * Settings that git finds in a checkout, but not in its replica: who commits there, for example. `given` are those of the
 * replica itself.
 */
export async function readOwnSettings(
  { config }: CliGitProvider,
  root: string,
  replica: string,
  given: readonly Setting[],
): Promise<Setting[]> {
  if ((await config.getConfigRegexAll(root, ownSettings)).size === 0) return []
  const [wanted, found] = await Promise.all([root, replica].map((path) => config.getConfigRegexCore(path, '.')))
  const settled = new Set(given.map(([key]) => normalizeConfigKey(key)))
  return [...wanted!].filter(
    ([key, value]) => found!.get(key) !== value && !settled.has(key) && !settingsOfPlace.test(key),
  )
}

/** The person's filters run in the checkout, where their scripts may lie. Elsewhere, files would come unfiltered. */
export async function readFilters({ config }: CliGitProvider, root: string): Promise<Setting[]> {
  const filters = String.raw`^filter\..*\.(clean|smudge|process)$`
  const hasOwn = (await config.getConfigRegexAll(root, ownSettings)).size > 0
  const commands = hasOwn
    ? await config.getConfigRegexCore(root, filters)
    : lastValues(await config.getConfigRegexAll(root, filters))
  return [...commands].flatMap(([name, command]) =>
    command ? [[name, `cd ${quote(root)} && ${command}`] as const] : [],
  )
}

const findHooks = async (git: RunGit, root: string) =>
  resolvePath(root, (await git(['rev-parse', '--git-path', 'hooks'])).replace(/\r?\n$/, ''))

/**
 * Lets the person's hooks run, whose tools may lie among the files that git doesn't track. Those that only tell of what
 * was done run once that has come into the checkout.
 */
export async function writeHooks(git: RunGit, root: string, folder: string): Promise<Setting> {
  const hooks = await findHooks(git, root)
  await mkdir(folder, { recursive: true })
  for (const name of (await unlessMissing(readdir(hooks))) ?? []) {
    const { mode } = await stat(`${hooks}/${name}`)
    const isOff = name.includes('.') || (process.platform !== 'win32' && (mode & 0o111) === 0)
    if (isOff || name.startsWith('post-')) continue
    const script = `#!/bin/sh\nexport GIT_WORK_TREE="$PWD"\ncd ${quote(root)} && exec ${quote(`${hooks}/${name}`)} "$@"\n`
    await writeFile(`${folder}/${name}`, script)
    await chmod(`${folder}/${name}`, 0o755)
  }
  return ['core.hooksPath', folder]
}

export type CheckoutHook = 'post-checkout' | 'post-merge'

async function runHook(git: RunGit, root: string, hook: CheckoutHook, from: string, to: string): Promise<void> {
  const found = await unlessMissing(stat(`${await findHooks(git, root)}/${hook}`))
  if (!found) return
  // Older gits have no command for it. An alias runs at the root, by git's own shell.
  const script = `!f() { hook=$(git rev-parse --git-path hooks/${hook}); if [ -x "$hook" ]; then "$hook" "$@"; fi; }; f`
  const args = hook === 'post-merge' ? ['0'] : [from, to, '1']
  await git(['-c', `alias.orvane-hook=${script}`, 'orvane-hook', ...args])
}

/** Runs the person's hook, if there is one, for a checkout that has changed. What it answers changes nothing. */
export const tellHook = (...given: Parameters<typeof runHook>): Promise<void> => runHook(...given).catch(() => {})
