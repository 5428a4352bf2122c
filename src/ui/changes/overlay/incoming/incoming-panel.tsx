/*
 * Draws the list of the target's new commits and files from an `IncomingView` that is worked out
 * elsewhere. Clicks on a group or a filter go out through `choose`, and the changed view comes
 * back as props with other files, counts and fates. The fate of a file decides its icon and note
 * in the tree, and a folder takes the worst fate found below it. Leaving for the branch's own
 * changes, by hand or by starting a rebase, goes through `onLeave`.
 */
import { CircleAlert, Files, GitPullRequest, Layers2, TriangleAlert } from 'lucide-react'
import { useMemo, type ReactNode, type Ref } from 'react'
import type { LandedCommit, LandedGroup } from '#common/git/branch-sync.ts'
import { shortenRevision } from '#common/git/revisions.ts'
import { commitPageUrl, pullRequestPageUrl, type HostedRepository } from '#common/providers/addresses/host-pages.ts'
import { providerNames } from '#common/providers/provider-ids.ts'
import { formatDate } from '#common/text/format-date.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { CommitRow } from '#ui/changes/branch-line/commit-row.tsx'
import { useTargetRemote } from '#ui/work/git/hosted-repository.ts'
import { listLayout } from '#ui/changes/panel/list-layout.ts'
import { useRebaseWithGit } from '#ui/work/git/git-update.ts'
import { ChangedFilesTree, type ChangedFilesTreeHandle } from '#ui/changes/tree/view/changed-files-tree.tsx'
import { useFolderExpansion } from '#ui/changes/tree/view/folder-expansion.ts'
import { SegmentedControl, type Segment } from '#ui/components/inputs/segmented-control.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass, type IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { Spinner } from '#ui/components/primitives/status/spinner.tsx'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'
import type { FileKey } from '#ui/foundation/helpers/diff-view-state.ts'
import type { ListSelection, ListSelectionAction } from '#ui/foundation/helpers/list-selection.ts'
import { openExternalAddress } from '#ui/foundation/links/external-address.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ProviderMark } from '#ui/shell/marks/provider-mark.tsx'
import { findGroup, groupKey, type IncomingFate, type IncomingFilter } from './incoming-files.ts'
import styles from './incoming.module.css'
import type { IncomingView } from './use-incoming.ts'

interface IncomingPanelProps {
  repoPath: string
  incoming: IncomingView
  selection: ListSelection<FileKey>
  select: (action: ListSelectionAction<FileKey>) => void
  list: Ref<ChangedFilesTreeHandle>
  onLeave: () => void
}

/** What is new on the merge target: its commits, and the files that they changed. */
export function IncomingPanel({ repoPath, incoming, selection, select, list, onLeave }: IncomingPanelProps) {
  const t = useTranslation()
  // `choice.filter` is the filter in effect, which can be `all` although another one was picked:
  // `useIncoming` has already put it through `offeredFilter`.
  const { choice, choose, target, landed, files, counts, isChecking, unpredicted, fateOf } = incoming
  // Without a known remote all three are undefined: the compare button is left out, and group
  // links become plain text.
  const { compareUrl, hosted, providerId } = useTargetRemote(repoPath) ?? {}
  const layout = usePageValue(listLayout)
  const expansion = useFolderExpansion(`incoming:${repoPath}`, true)
  // Undefined for `all`, and for a key that no group has any more; the row for all commits is then
  // the pressed one and no commit list is shown.
  const group = findGroup(landed?.groups ?? [], choice.group)
  const shownFiles = files.summary?.files
  // Built again only when the files change, so that other renders hand the tree the same array.
  // The keys have the same form as those from `incomingScope`.
  const treeFiles = useMemo(
    () => (shownFiles ?? []).map((file) => ({ ...file, key: { path: file.path, section: 'incoming' } })),
    [shownFiles],
  )
  /** The worst of what is inside. */
  const folderFate = (folder: string): IncomingFate => {
    // Looks only at the files that pass the filter. One `overlap` among three `theirs` makes the
    // folder `overlap`, and a single `conflict` outweighs both; a folder with no such files comes
    // out as `theirs`.
    const fates = (shownFiles ?? []).flatMap(({ path }) => (path.startsWith(folder) ? [fateOf(path)] : []))
    return fates.includes('conflict') ? 'conflict' : fates.includes('overlap') ? 'overlap' : 'theirs'
  }
  // Facts and groups wait for `landed`, while the filter and the tree are there from the start.
  // During a check the conflict count stays open, since a 0 isn't final yet, and the reason for a
  // missing prediction shows only once the check is over. The chosen group is recognised by
  // identity, which holds because `findGroup` returns an element of the same array.
  return (
    <div className={styles.panel}>
      <header className={styles.header}>
        <OptionalTooltip content={t('changesOverlay.incoming.description', { target })}>
          <strong className={styles.title}>{t('changesOverlay.incoming.title', { target })}</strong>
        </OptionalTooltip>
        {compareUrl && providerId && (
          <IconButton
            label={t('dashboard.preview.worktree.compareOnProvider', { provider: providerNames[providerId] })}
            onClick={() => openExternalAddress(compareUrl)}
          >
            <ProviderMark providerId={providerId} />
          </IconButton>
        )}
        <RebaseAction repoPath={repoPath} label={t('changesOverlay.incoming.rebase')} onStart={onLeave} />
      </header>
      {landed && (
        <dl className={styles.facts}>
          <Fact icon={Files} label={t('changesOverlay.incoming.files')} value={counts.all} />
          <Fact icon={Layers2} label={t('changesOverlay.incoming.overlap')} value={counts.overlap} />
          {unpredicted && !isChecking ? (
            <p className={styles.since}>{t('changesOverlay.incoming.unpredicted', { reason: unpredicted })}</p>
          ) : (
            <Fact
              icon={TriangleAlert}
              label={t(
                !isChecking && counts.conflict === 0
                  ? 'changesOverlay.incoming.noConflicts'
                  : 'changesOverlay.incoming.mayConflict',
              )}
              value={isChecking ? undefined : counts.conflict}
              isAlarming={counts.conflict > 0}
            />
          )}
          <p className={styles.since}>
            {landed.mergeBaseDate === null
              ? t('changesOverlay.incoming.fromForkTipNoDate', { target, sha: shortenRevision(landed.mergeBaseSha) })
              : t('changesOverlay.incoming.since', { date: formatDate(landed.mergeBaseDate, null, t.locale) })}
          </p>
        </dl>
      )}
      {landed && landed.groups.length > 0 && (
        <ul aria-label={t('changesOverlay.incoming.groupsLabel', { target })} className={styles.groups}>
          <GroupRow isChosen={false} onChoose={onLeave}>
            {t('changesOverlay.incoming.groupYours')}
          </GroupRow>
          <GroupRow isChosen={!group} onChoose={() => choose({ group: 'all' })}>
            {t(allTexts[choice.filter])}
          </GroupRow>
          {landed.groups.map((each) => (
            <GroupRow
              key={groupKey(each)}
              isChosen={each === group}
              onChoose={() => choose({ group: groupKey(each) })}
              tip={groupTip(t, each)}
              link={groupLink(t, hosted, each)}
            >
              {each.title}
            </GroupRow>
          ))}
          {landed.truncated && (
            <li className={styles.note}>
              {t('changesOverlay.incoming.truncated', {
                count: landed.groups.flatMap(({ commits }) => commits).length,
              })}
            </li>
          )}
        </ul>
      )}
      {group && <GroupCommits commits={group.commits} />}
      <div className={styles.filter}>
        <SegmentedControl
          aria-label={t('changesOverlay.incoming.filterLabel')}
          value={choice.filter}
          options={filterOptions(t, counts, isChecking)}
          onChange={(filter) => choose({ filter })}
        />
      </div>
      <ChangedFilesTree
        ref={list}
        label={t('changesOverlay.incoming.title', { target })}
        layout={layout}
        files={treeFiles}
        expansion={expansion}
        selection={selection.selection}
        select={select}
        onOpen={() => {}}
        onShowFolder={() => {}}
        parts={{
          renderKey: ({ kind, path }) => (kind === 'file' ? fateOf(path) : folderFate(path)),
          notes(path) {
            const fate = fateOf(path)
            if (fate === 'theirs') return []
            return [
              t(fate === 'conflict' ? 'changesOverlay.incoming.rowMayConflict' : 'changesOverlay.incoming.rowYoursToo'),
            ]
          },
          leading({ kind, path }) {
            const fate = kind === 'file' ? fateOf(path) : folderFate(path)
            if (fate === 'theirs') return null
            const icon = <CircleAlert aria-hidden className={mergeClassNames(iconClass('sm'), styles[fate])} />
            // A file's icon stays hidden from screen readers, since `notes` puts the same fate
            // into words; for a folder, the name goes on the icon itself.
            if (kind === 'file') return icon
            const isConflict = fate === 'conflict'
            const name = t(
              isConflict ? 'changesOverlay.incoming.folderMayConflict' : 'changesOverlay.incoming.folderOverlap',
            )
            return (
              <OptionalTooltip content={name}>
                <span role="img" aria-label={name}>
                  {icon}
                </span>
              </OptionalTooltip>
            )
          },
        }}
      />
    </div>
  )
}

/**
 * Names the row for all commits after the filter in effect, so that the row says which files it
 * leads to.
 */
const allTexts = {
  all: 'changesOverlay.incoming.allNew',
  conflict: 'changesOverlay.incoming.allMayConflict',
  overlap: 'changesOverlay.incoming.allOverlap',
} as const

/** The filters that may be wanted, in the order of their urgency. */
export function filterOptions(
  t: Translator,
  counts: Record<IncomingFilter, number>,
  isChecking: boolean,
): Segment<IncomingFilter>[] {
  // A filter with nothing to show is left out. With 2 files in conflict, 3 more that overlap and 5
  // that only the target changed, `countFates` gives 2, 5 and 10, because conflicts count as
  // overlap too, and three options come out. With 0, 3 and 10, only overlap and all remain once
  // the check is over.
  const options: Segment<IncomingFilter>[] = []
  const text = (count: number) => count.toLocaleString(t.locale)
  // Offered during a check whatever the count is, as `offeredFilter` lets `conflict` stay chosen
  // then; without it the control would have a value that isn't among its options.
  if (isChecking) {
    options.push({
      value: 'conflict',
      label: t('changesOverlay.incoming.filterMayConflict'),
      title: t('changesOverlay.incoming.checking'),
      short: <Spinner size="sm" />,
    })
  } else if (counts.conflict > 0) {
    options.push({
      value: 'conflict',
      label: t('changesOverlay.incoming.filterMayConflictCount', { count: text(counts.conflict) }),
      title: t('changesOverlay.incoming.filterMayConflictTitle'),
    })
  }
  if (counts.overlap > 0) {
    options.push({
      value: 'overlap',
      label: t('changesOverlay.incoming.filterOverlapCount', { count: text(counts.overlap) }),
      title: t('changesOverlay.incoming.filterOverlapTitle'),
    })
  }
  // `all` can't be left out: `offeredFilter` falls back to it when the chosen kind has no files.
  return [
    ...options,
    {
      value: 'all',
      label:
        counts.all === 0
          ? t('changesOverlay.incoming.filterAll')
          : t('changesOverlay.incoming.filterAllCount', { count: text(counts.all) }),
      title: t('changesOverlay.incoming.filterAllTitle'),
    },
  ]
}

/**
 * Three commits with neither a pull request nor a range give all three parts. The last one matters
 * because `groupOf` then shows the files of the whole range instead of the group's own.
 */
const groupTip = (t: Translator, { commits, range, pullRequest }: LandedGroup): string =>
  [
    t('changesOverlay.incoming.commitCount', { count: commits.length }),
    ...(pullRequest === null && commits.length > 1 ? [t('changesOverlay.incoming.mergedTogether')] : []),
    ...(range ? [] : [t('changesOverlay.incoming.noRange')]),
  ].join(' · ')

interface GroupLink {
  label: string
  ariaLabel: string
  address: string | undefined
}

/** Where the git host shows how the commits came to the target. */
export function groupLink(
  t: Translator,
  hosted: HostedRepository | undefined,
  { pullRequest, commits }: Pick<LandedGroup, 'pullRequest' | 'commits'>,
): GroupLink | undefined {
  // Without `hosted` the name doesn't matter: there is no address either, and `GroupRow` uses
  // `ariaLabel` only on a real link.
  const provider = hosted ? providerNames[hosted.providerId] : ''
  // A pull request goes before the commits, as in `groupKey`, so number 12 gives the label `#12`
  // however many commits the group has.
  if (pullRequest !== null) {
    return {
      label: `#${pullRequest}`,
      ariaLabel: t('changesOverlay.incoming.openPullRequest', { number: pullRequest, provider }),
      address: hosted && pullRequestPageUrl(hosted, pullRequest),
    }
  }
  // The first commit stands for the group, the same one that `groupKey` uses; a group without
  // commits gets no link.
  const [first] = commits
  if (!first) return undefined
  const sha = shortenRevision(first.sha)
  return {
    label: sha,
    ariaLabel: t('changesOverlay.incoming.openCommit', { sha, provider }),
    address: hosted && commitPageUrl(hosted, first.sha),
  }
}

interface GroupRowProps {
  isChosen: boolean
  onChoose: () => void
  tip?: string | undefined
  link?: GroupLink | undefined
  children: ReactNode
}

/**
 * The link stands beside the button, not in it, because HTML allows no link inside a button and
 * following it shouldn't choose the group as well.
 */
const GroupRow = ({ isChosen, onChoose, tip, link, children }: GroupRowProps) => (
  <li className={styles.group}>
    <button type="button" aria-pressed={isChosen} title={tip} className={styles.choice} onClick={onChoose}>
      {children}
    </button>
    {link &&
      (link.address ? (
        <a href={link.address} target="_blank" rel="noreferrer" aria-label={link.ariaLabel} className={styles.link}>
          {link.label}
        </a>
      ) : (
        <span className={styles.link}>{link.label}</span>
      ))}
  </li>
)

/**
 * `CommitRow` takes other names for the same data, so `sha` becomes `hash` and `date` becomes an
 * ISO string. The date has to be a valid one, since `toISOString` throws otherwise.
 */
const GroupCommits = ({ commits }: { commits: readonly LandedCommit[] }) => (
  <ul className={styles.commits}>
    {commits.map(({ sha, date, ...commit }) => (
      <CommitRow key={sha} commit={{ ...commit, hash: sha, committedAt: new Date(date).toISOString() }} />
    ))}
  </ul>
)

interface FactProps {
  icon: IconComponent
  label: string
  /** Absent while it is counted. */
  value: number | undefined
  isAlarming?: boolean
}

/**
 * Undefined and 0 differ here: the first shows a placeholder, the second is a result. `||
 * undefined` drops the attribute when nothing is alarming; React would otherwise write it out as
 * `false`, and a selector for its presence would still match.
 */
function Fact({ icon: Icon, label, value, isAlarming = false }: FactProps) {
  const t = useTranslation()
  return (
    <div className={styles.fact}>
      <dt>
        <Icon aria-hidden className={iconClass('sm')} />
        <span>{label}</span>
      </dt>
      <dd data-alarming={isAlarming || undefined}>
        {value === undefined ? <span className={styles.pending} /> : value.toLocaleString(t.locale)}
      </dd>
    </div>
  )
}

interface RebaseActionProps {
  repoPath: string
  label: string
  /** The person is led to where the rebase shows. */
  onStart: () => void
}

function RebaseAction({ repoPath, label, onStart }: RebaseActionProps) {
  const t = useTranslation()
  const action = useRebaseWithGit(repoPath)
  if (!action) return null
  return (
    <Button
      size="xs"
      loading={action.isPending}
      aria-label={t('dashboard.preview.worktree.rebaseOnto', { target: action.target })}
      onClick={() => {
        // Leaves first, then starts the rebase. The rebase isn't awaited here; the button follows
        // it through `isPending`.
        onStart()
        void action.rebase()
      }}
    >
      <GitPullRequest aria-hidden />
      {label}
    </Button>
  )
}
