import { stat } from 'node:fs/promises'
import { devNull } from 'node:os'
import { LruCache } from '#common/collections/lru-cache.ts'
import { parseCommandOptions, words, type GitCommandLine } from '#backend/git/process/command-line.ts'
import { commonGitDirOf, resolveGitDirUris } from '#backend/git/process/git-dir-files.ts'
import { checkoutOf } from '../checkout/replica-places.ts'
import type { PlaceTrust, Provenance } from './provenance.ts'

/** What their hooks check or send along would be missed, so whoever wants them is asked. */
const verbsOfHooks = words('am cherry-pick commit merge pull push rebase revert')

const addFlags = words(
  '-f --force -d --detach --checkout --no-checkout --lock --track --no-track --guess-remote -q --quiet',
)
const addValues = words('-b -B --reason')

/**
 * Keeps hooks from running in a place that holds a stranger's code: they may lie in the tree, or start what lies there.
 * Answers what git is to be told in its environment.
 */
export function createHookGuard({
  placeTrust: { provenanceOf, assertMayRun },
  isForkTrusted,
}: {
  placeTrust: Pick<PlaceTrust, 'assertMayRun' | 'provenanceOf'>
  isForkTrusted: (repoId: string, fork: string) => boolean
}) {
  /** Many writes follow one another between two moves of a checkout's head. */
  const known = new LruCache<string, { state: string; provenance: Promise<Provenance> }>({ maxEntries: 200 })

  async function provenanceAt(folder: string): Promise<Provenance> {
    const state = await readState(folder)
    const earlier = known.get(folder)
    if (state !== undefined && earlier?.state === state) {
      const provenance = await earlier.provenance
      // The person may have answered since, or taken their answer back.
      const isCurrent =
        provenance.is === 'own' ||
        (provenance.is === 'foreign' && provenance.trusted === isForkTrusted(provenance.repoId, provenance.fork))
      if (isCurrent) return provenance
    }
    const provenance = provenanceOf(folder)
    if (state !== undefined) known.set(folder, { state, provenance })
    return provenance
  }

  return async (place: string, { verb, rest, configs = [], bringing }: GitCommandLine): Promise<NodeJS.ProcessEnv> => {
    const folder = checkoutOf(place)
    if (verb === 'clone' || verb === 'init' || configs.some((config) => /^core\.hookspath=/i.test(config))) return {}
    const added =
      verb === 'worktree' && rest[0] === 'add' ? parseCommandOptions(rest.slice(1), addFlags, addValues) : undefined
    // The hooks of a new worktree run there.
    const [, revision] = added?.positionals ?? []
    const isNewBranch = added?.options.some(([name]) => /^-b$/i.test(name))
    const asked = revision === undefined ? bringing : { revision, branch: isNewBranch ? undefined : revision }
    const provenance = await (asked ? provenanceOf(folder, asked) : provenanceAt(folder))
    if (provenance.is === 'own' || (provenance.is === 'foreign' && provenance.trusted)) return {}
    if (verbsOfHooks.has(verb)) await assertMayRun([folder])
    const held = process.env.GIT_CONFIG_PARAMETERS
    return { GIT_CONFIG_PARAMETERS: `${held ? `${held} ` : ''}'core.hooksPath=${devNull}'` }
  }
}

/** Changes with whatever decides whose code a checkout holds. Undefined below the root of one. */
async function readState(folder: string): Promise<string | undefined> {
  const gitDir = await resolveGitDirUris(folder).catch(() => undefined)
  if (!gitDir) return undefined
  const commonDir = commonGitDirOf(gitDir)
  const files = ['HEAD', 'logs/HEAD', 'reftable/tables.list'].map((name) => `${gitDir.uri}/${name}`)
  files.push(`${commonDir}/config`, `${commonDir}/reftable/tables.list`)
  const stamps = files.map((file) =>
    stat(file).then(
      ({ mtimeMs, size }) => `${mtimeMs} ${size}`,
      () => '',
    ),
  )
  return (await Promise.all(stamps)).join('\n')
}
