/*
 * Builds the cards that open from the worktree pills, one component for each state a pill can tell
 * of. They fetch nothing: status, counts and names come in as props, and each component picks the
 * wording, tone and icon that suit them. A missing target or upstream selects a different sentence
 * rather than leaving a gap in one, and a null branch becomes a general phrase through
 * BranchPhrase. In the sentence callbacks the empty strings are defaults for the translator's
 * parameters, and the slot names spread after them take their place.
 */
import {
  CircleCheck,
  CircleHelp,
  CloudUpload,
  FilePen,
  GitCommitHorizontal,
  GitMerge,
  ListEnd,
  TriangleAlert,
  Undo2,
} from 'lucide-react'
import type { OperationStatus, StatusAnswer } from '#common/git/status.ts'
import { shortenRevision } from '#common/git/revisions.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { operationNameKeys, type PausedOperation } from '#ui/work/git/worktree-git-state.ts'
import { pausedOperationTitle } from '#ui/work/git/paused-operation.ts'
import { kindCountText, listFileKinds, type ChangedFileKind } from './file-kinds.ts'
import { uncommittedText } from './pill-counts.ts'
import { BranchPhrase, DeltaLine, RefName, TipCard, TipLine } from './tip-card.tsx'
import styles from './pills.module.css'

/**
 * Caps the list in ChangesTip so that a large change does not stretch the card. With 11 files, 8
 * paths are listed and a last entry tells of 3 more.
 */
const mostFilesShown = 8

interface ChangesTipProps {
  status: StatusAnswer
  /**
   * Used with uncounted for the title only. The paths and the kinds come from status, so both must
   * describe the same state.
   */
  count: number
  uncounted: boolean
  branch: string | null
}

/** The uncommitted files, by what became of them. */
export function ChangesTip({ status, count, uncounted, branch }: ChangesTipProps) {
  const t = useTranslation()
  const files = listFileKinds(status)
  // A Map keeps insertion order, so the kinds are later listed in the order in which they first
  // turn up among the files.
  const byKind = new Map<ChangedFileKind, number>()
  for (const { kind } of files) byKind.set(kind, (byKind.get(kind) ?? 0) + 1)
  // A kind for which there is no text gives an empty array, which flatMap drops, so no blank
  // stands between the commas.
  const kinds = [...byKind].flatMap(([kind, number]) => kindCountText(t, kind, number) ?? [])
  // Is zero or negative when all files fit: 5 files give -3, and the entry for the rest is left
  // out.
  const hidden = files.length - mostFilesShown
  return (
    <TipCard icon={FilePen} tone="warning" title={uncommittedText(t, count, uncounted)}>
      <TipLine
        text={(names) => t('dashboard.preview.worktree.tipChangesLine', { branch: '', ...names })}
        names={{ branch: <BranchPhrase branch={branch} /> }}
      />
      {kinds.length > 0 && <p className={styles.note}>{kinds.join(', ')}</p>}
      <ul className={styles.files}>
        {files.slice(0, mostFilesShown).map(({ path }) => (
          <li key={path}>{path}</li>
        ))}
        {hidden > 0 && <li>{t('sync.update.moreFiles', { count: hidden })}</li>}
      </ul>
    </TipCard>
  )
}

interface CommitsTipProps {
  branch: string | null
  target: string
  count: number
  files: number
  additions: number
  deletions: number
  /**
   * When the branch has a namesake, the caller passes the number of commits ahead of that one.
   */
  unpushed: number
  upstream: string | null
  /** The remote branch of the same name, for a branch without an upstream. */
  namesake: string | null
}

/** What a branch would bring to its target. */
export function CommitsTip(props: CommitsTipProps) {
  // The note appears for unpushed commits or for a namesake, even if nothing is ahead of it. Its
  // wording is chosen in order: an upstream gives the count, otherwise a namesake is named as not
  // linked, otherwise the branch is called not published. So 3 unpushed commits with neither
  // upstream nor namesake read as not published. The delta line gets no text for zero files, and
  // may then vanish altogether.
  const { branch, target, count, files, additions, deletions, unpushed, upstream, namesake } = props
  const t = useTranslation()
  return (
    <TipCard icon={GitCommitHorizontal} title={t('dashboard.preview.worktree.commitsChip', { count })}>
      <TipLine
        text={(names) => t('dashboard.preview.worktree.tipCommitsLine', { branch: '', target: '', ...names })}
        names={{ branch: <BranchPhrase branch={branch} leading />, target: <RefName>{target}</RefName> }}
      />
      <DeltaLine
        text={files > 0 ? t('git.commitDetail.filesChangedCount', { count: files }) : undefined}
        additions={additions}
        deletions={deletions}
      />
      {(unpushed > 0 || namesake) && (
        <p className={styles.note}>
          {upstream
            ? t('dashboard.preview.worktree.tipCommitsUnpushedLine', { count: unpushed })
            : namesake
              ? t('worktreeTab.sync.notLinked', { upstream: namesake })
              : t('worktreeTab.sync.notPublished')}
        </p>
      )}
    </TipCard>
  )
}

interface BranchTipProps {
  branch: string | null
  target: string | null
}

export function NoChangesTip({ branch, target }: BranchTipProps) {
  const t = useTranslation()
  // Shared by both sentences; the one with a target adds its own slot to these.
  const names = { branch: <BranchPhrase branch={branch} leading /> }
  return (
    <TipCard icon={CircleCheck} tone="success" title={t('dashboard.preview.worktree.noChanges')}>
      {target === null ? (
        <TipLine
          text={(given) => t('dashboard.preview.worktree.tipNoChangesLineNoTarget', { branch: '', ...given })}
          names={names}
        />
      ) : (
        <TipLine
          text={(given) => t('dashboard.preview.worktree.tipNoChangesLine', { branch: '', target: '', ...given })}
          names={{ ...names, target: <RefName>{target}</RefName> }}
        />
      )}
    </TipCard>
  )
}

interface UnpushedTipProps {
  branch: string | null
  /**
   * May also be the namesake, which the caller passes when there is no upstream. Null therefore
   * means that neither was found, and the card speaks of publishing instead of pushing.
   */
  upstream: string | null
  count: number
}

export function UnpushedTip({ branch, upstream, count }: UnpushedTipProps) {
  const t = useTranslation()
  // The commit count is a slot of its own, so that it can be set in bold within the sentence.
  const names = {
    branch: <BranchPhrase branch={branch} />,
    commits: <strong>{t('dashboard.preview.worktree.commitsChip', { count })}</strong>,
  }
  return (
    <TipCard
      icon={CloudUpload}
      tone="success"
      title={t('dashboard.preview.worktree.tipUnpushedTitle')}
      note={t(
        upstream === null
          ? 'dashboard.preview.worktree.tipUnpushedHintPublish'
          : 'dashboard.preview.worktree.tipUnpushedHintPush',
      )}
    >
      {upstream === null ? (
        <TipLine
          text={(given) =>
            t('dashboard.preview.worktree.tipUnpushedLineNoUpstream', { branch: '', commits: '', ...given })
          }
          names={names}
        />
      ) : (
        <TipLine
          text={(given) =>
            t('dashboard.preview.worktree.tipUnpushedLine', { branch: '', commits: '', upstream: '', ...given })
          }
          names={{ ...names, upstream: <RefName>{upstream}</RefName> }}
        />
      )}
    </TipCard>
  )
}

export function MergeTargetFailedTip({ branch, target }: BranchTipProps) {
  const t = useTranslation()
  // Both wordings need the branch. The target can be unknown here, as the comparison that names it
  // may be what failed.
  const names = { branch: <BranchPhrase branch={branch} /> }
  return (
    <TipCard icon={CircleHelp} title={t('dashboard.preview.worktree.tipMergeTargetFailedTitle')}>
      {target === null ? (
        <TipLine
          text={(given) => t('dashboard.preview.worktree.tipMergeTargetFailedLineUnnamed', { branch: '', ...given })}
          names={names}
        />
      ) : (
        <TipLine
          text={(given) =>
            t('dashboard.preview.worktree.tipMergeTargetFailedLine', { branch: '', target: '', ...given })
          }
          names={{ ...names, target: <RefName>{target}</RefName> }}
        />
      )}
    </TipCard>
  )
}

interface DetachedTipProps {
  sha: string
  /**
   * Zero also stands for a comparison that is not there, so the card then says nothing of being
   * behind instead of claiming to be level.
   */
  behind: number
  target: string | null
}

export function DetachedTip({ sha, behind, target }: DetachedTipProps) {
  // The second sentence needs both a positive count and a target to name. Behind by 4 without a
  // target shows the first sentence only.
  const t = useTranslation()
  return (
    <TipCard
      icon={TriangleAlert}
      tone="warning"
      title={t('dashboard.preview.worktree.tipDetachedTitle')}
      note={t('dashboard.preview.worktree.tipDetachedHint')}
    >
      <TipLine
        text={(given) => t('dashboard.preview.worktree.tipDetachedLine', { sha: '', ...given })}
        names={{ sha: <RefName>{shortenRevision(sha)}</RefName> }}
      />
      {behind > 0 && target !== null && (
        <TipLine
          text={(given) => t('dashboard.preview.worktree.tipDetachedBehind', { count: behind, target: '', ...given })}
          names={{ target: <RefName>{target}</RefName> }}
        />
      )}
    </TipCard>
  )
}

/**
 * Keyed by the type of the paused operation. A new type needs an entry here, or the card has no
 * icon to render.
 */
const operationIcons = {
  rebase: ListEnd,
  merge: GitMerge,
  'cherry-pick': GitCommitHorizontal,
  revert: Undo2,
  am: GitCommitHorizontal,
}

interface PausedOperationTipProps {
  operation: PausedOperation
  branch: string | null
  /**
   * Absent until the operation's details have loaded; the card then leaves out the line on steps.
   */
  steps?: OperationStatus['steps'] | undefined
}

export function PausedOperationTip({ operation, branch, steps }: PausedOperationTipProps) {
  const t = useTranslation()
  // Conflicts decide both the sentence and the tone: 2 conflicted files give the conflict line in
  // danger, none gives the paused line in warning.
  const { type, conflicts } = operation
  // Spread after the given slots in the sentence below, so that this translated name wins over a
  // slot of the same key.
  const name = t(operationNameKeys[type])
  const key = conflicts > 0 ? 'tipOpConflictLine' : 'tipOpPausedLine'
  return (
    <TipCard
      icon={operationIcons[type]}
      tone={conflicts > 0 ? 'danger' : 'warning'}
      title={pausedOperationTitle(t, operation)}
    >
      <TipLine
        text={(given) => t(`dashboard.preview.worktree.${key}`, { branch: '', ...given, operation: name })}
        names={{ branch: <BranchPhrase branch={branch} /> }}
      />
      {steps && <p className={styles.note}>{t('dashboard.preview.worktree.tipOpSteps', steps)}</p>}
    </TipCard>
  )
}
