/*
 * Stages a pasted link in two steps. `stagePaste` records the link with a provisional place, and
 * `settlePaste` puts in the final one, either at once when enough is known or later by the
 * record's id. Along the way a record's `owns` notes which chip or clone the link brought or
 * changed; removal relies on that to undo it.
 */
import type { ProviderPullRequest } from '#common/providers/rows.ts'
import {
  recordPastedLink,
  settlePastedRecord,
  stagePastedRecord,
  type PasteStage,
} from '#ui/tasks/launch/links/paste-records.ts'
import { classifyPastedRepo, resolvePastedLaunchTarget, type LaunchRepoState } from '#ui/work/launch/pasted-repo.ts'
import type { Paste, PasteOwnership, PasteRecord, PasteTarget } from '#ui/work/composer/paste-record.ts'
import type { RepoStrategyValue, StagedResources } from '#ui/work/composer/staged-resources.ts'
import { yieldToChoice } from './stage-repo.ts'

const toStage = ({ repos, pendingClones, pasteRecords }: StagedResources): PasteStage => ({
  repos,
  clones: pendingClones,
  records: pasteRecords,
})

interface PasteContext {
  state: LaunchRepoState
  /** As far as it was read already. */
  pullRequest: ProviderPullRequest | undefined
  /** What was chosen for the repository, for links that have no branch of their own. */
  strategy: RepoStrategyValue | undefined
}

/** Keeps a pasted link, and gives it its place as far as that is known by now. */
export function stagePaste(before: StagedResources, paste: Paste, context: PasteContext): StagedResources {
  // A link that is already staged changes nothing, and the same object comes back.
  if (before.links.some(({ url }) => url === paste.link.url)) return before
  const { state, pullRequest, strategy } = context
  const recorded = recordPastedLink(before.pasteRecords, paste, strategy)
  const links = [...before.links, paste.link]
  // No record is made here, so this link has no `recordId` and no place of its own.
  if (recorded.kind === 'link-only') return { ...before, links, pastedLinks: [...before.pastedLinks, { paste }] }

  const found = classifyPastedRepo(paste, state)
  // A guessed repository gives way when the link leads to a known repository or a clone. If the
  // guess is that very repository, it stays.
  const staged =
    found.kind === 'repo' || found.kind === 'clone'
      ? yieldToChoice(before, found.kind === 'repo' ? found.repoId : undefined)
      : before
  const kept = staged.pasteRecords.filter((record) => !recorded.supersedes.includes(record))
  const asStaged = stagePastedRecord({ ...toStage(staged), records: kept }, recorded.record, state)
  // A superseded record may own a place already. Its ownership passes to the new record if staging
  // gave none, or else removing the link would leave that place behind.
  const inherited = recorded.supersedes.find(({ owns }) => owns && owns.kind !== 'resolving')?.owns
  const owns = asStaged.owns ?? inherited
  const record: PasteRecord = { ...recorded.record, ...(owns && { owns }) }
  const next: StagedResources = {
    ...staged,
    repos: asStaged.stage.repos,
    pendingClones: asStaged.stage.clones,
    pasteRecords: [...kept, record],
    links,
    pastedLinks: [...staged.pastedLinks, { paste, recordId: record.id }],
  }
  // An issue can be resolved without further reading, but a pull request has to wait until its
  // data is there.
  const isKnown = !state.reposLoading && (paste.kind === 'issue' || pullRequest !== undefined)
  const target = isKnown ? resolvePastedLaunchTarget(paste, state, pullRequest, strategy) : undefined
  return target ? settlePaste(next, record.id, target) : next
}

/** The place that a link needs was found while its task is still being written. */
export function settlePaste(staged: StagedResources, recordId: string, target: PasteTarget): StagedResources {
  const record = staged.pasteRecords.find(({ id }) => id === recordId)
  // The link may have been removed while its place was looked up, and a settled record isn't
  // settled twice.
  if (!record || record.state === 'ready') return staged
  const stage = toStage(staged)
  const settled = settlePastedRecord(stage, record, target)
  // Takes the old `owns` off, so that it doesn't linger when `findOwned` finds nothing.
  const { owns: earlier, ...link } = record
  const owns = findOwned(stage, settled, target, earlier)
  const ready: PasteRecord = { ...link, state: 'ready', location: target, ...(owns && { owns }) }
  // The ready record is added at the end, so sorting by `order` puts it back in its place.
  return {
    ...staged,
    repos: settled.repos,
    pendingClones: settled.clones,
    pasteRecords: [...settled.records, ready].toSorted((one, other) => one.order - other.order),
  }
}

/** The chip or clone that the link has changed, or brought. */
function findOwned(
  before: PasteStage,
  after: PasteStage,
  target: PasteTarget,
  earlier: PasteOwnership | undefined,
): PasteOwnership | undefined {
  if (target.kind === 'clone') {
    const isChanged = after.clones.some((each) => !before.clones.includes(each))
    return isChanged ? { kind: 'clone', cloneUrl: target.cloneUrl } : undefined
  }
  // Compares by identity: a chip that isn't one of the old objects was added or changed.
  const chip = after.repos.find((each) => !before.repos.includes(each))
  if (!chip) return undefined
  // Keeps the first note, since its `before` holds the config from before the link touched the
  // chip. Taking the current config instead would make removal restore the link's own provisional
  // one.
  if (earlier?.kind === 'repo' && earlier.chipId === chip.id) return earlier
  const changed = before.repos.find(({ id }) => id === chip.id)
  // Without `before` the link added the chip, and `removeStaged` drops it instead of restoring a
  // config.
  return { kind: 'repo', chipId: chip.id, ...(changed && { before: changed.config }) }
}
