/*
 * Reads the configuration and records that decide whether an optimization may be applied, without
 * changing either. Each probe fetches all its keys with a single query and turns the raw text into
 * plain answers, filling in defaults for what is unset. The answers are a snapshot, so callers
 * that go on to write a setting have to probe again under the marker lock.
 */
import { parseConfigValues, parseGitBoolean } from '#backend/git/config/config-output.ts'
import { localize } from '#backend/git/errors/messages.ts'
import type { MaintainedRepository } from './maintained-repository.ts'
import { appliedKey, repositoryKeys } from '#backend/git/records/qm-keys.ts'

/**
 * Used when the threshold is unset or does not start with a number.
 */
const defaultIncrementalRepackThreshold = 10
const probedKeys = String.raw`^(core\.fsmonitor|core\.untrackedcache|core\.commitgraph|core\.multipackindex|core\.sparsecheckout|core\.sparsecheckoutcone|core\.splitindex|extensions\.refstorage|feature\.manyfiles|index\.sparse|maintenance\.incremental-repack\.auto)$`

/** What git's configuration says, over all scopes. */
export async function probeConfig(repo: MaintainedRepository) {
  const describeFailure = (code: number) => localize('Unable to read git config (git exited {0})', code)
  // Git prints section and variable names in small letters, hence the spelling of the keys below.
  // A key that is read below but absent from the pattern would look unset.
  const values = parseConfigValues(await repo.readConfig(['--null', '--get-regexp', probedKeys], describeFailure))
  // Has three outcomes: true, false, or neither for a key that is unset or no boolean. The
  // comparisons below decide which way that third case falls.
  const flag = (key: string) => parseGitBoolean(values.get(key))
  // '25' gives 25, and an unset key gives NaN and so 10. Since only NaN falls back, a configured 0
  // or negative number is kept.
  const threshold = Number.parseInt(values.get('maintenance.incremental-repack.auto') ?? '', 10)
  // A repository without this extension stores its refs as files. A format other than the two
  // known ones is reported as unknown instead of being taken for files.
  const refStorage = values.get('extensions.refstorage') ?? 'files'
  return {
    // What is no boolean names a monitor program of the person's own.
    fsmonitor: flag('core.fsmonitor') ?? values.has('core.fsmonitor'),
    untrackedCache: flag('core.untrackedcache') === true,
    untrackedCacheConfigured: values.has('core.untrackedcache'),
    manyFiles: flag('feature.manyfiles') === true,
    commitGraphReadDisabled: flag('core.commitgraph') === false,
    multiPackIndexEnabled: values.has('core.multipackindex') ? flag('core.multipackindex') : true,
    incrementalRepackAutoThreshold: Number.isNaN(threshold) ? defaultIncrementalRepackThreshold : threshold,
    refFormat: refStorage === 'files' || refStorage === 'reftable' ? refStorage : ('unknown' as const),
    sparseCheckout: flag('core.sparsecheckout') === true,
    sparseCheckoutCone: flag('core.sparsecheckoutcone') === true,
    sparseIndex: flag('index.sparse') === true,
    splitIndex: flag('core.splitindex') === true,
  }
}

/** What Orvane has recorded about the repository. */
export async function probeQmMarkers({ context, path }: MaintainedRepository) {
  const markers = await context.provider.config.getQmConfigRegex(path, String.raw`^qm\.`)
  // Git answers with keys in small letters.
  const valueOf = (key: string) => markers.get(key.toLowerCase())
  // The record's existence counts, whatever its value, unlike the flags below, which must be
  // exactly 'true'.
  const isApplied = (name: string) => valueOf(appliedKey(name)) !== undefined
  return {
    fsmonitorNotApplicable: valueOf(repositoryKeys.fsmonitorNotApplicable) === 'true',
    untrackedCacheNotApplicable: valueOf(repositoryKeys.untrackedCacheNotApplicable) === 'true',
    commitGraphDisabled: valueOf(repositoryKeys.commitGraphDisabled) === 'true',
    applied: {
      untrackedCache: isApplied('untrackedCache'),
      fsmonitor: isApplied('fsmonitor'),
      manyFiles: isApplied('manyFiles'),
      backgroundMaintenance: isApplied('backgroundMaintenance'),
      /** The sparse index belongs to one worktree, so files in that one's git directory tell. */
      sparseIndex: false,
    },
  }
}

export async function isPartialClone(repo: MaintainedRepository): Promise<boolean> {
  const output = await repo.readConfig(
    ['--local', '--null', '--get-regexp', String.raw`^(extensions\.partialclone|remote\..*\.promisor)$`],
    (code) => localize('Unable to detect a partial clone (git exited {0})', code),
  )
  // `extensions.partialclone` holds a remote's name, so its presence is enough, while a promisor
  // entry must be true: `remote.origin.promisor=false` alone does not make a partial clone.
  return [...parseConfigValues(output)].some(
    ([key, value]) => key === 'extensions.partialclone' || parseGitBoolean(value),
  )
}
