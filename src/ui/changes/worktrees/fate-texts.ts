/*
 * Puts the fate of a worktree into words: a full sentence, a short tag and, where work is lost, a
 * phrase to build into another sentence. The switch narrows the fate, so each case reads only the
 * fields its kind has. lossesAsText collects the phrases of several fates and joins them by the
 * rules of the translator's locale. It depends on `loss` being absent wherever nothing is lost.
 */
import type { Translator } from '#contract/messages/translator.ts'
import { nameSome } from '#ui/foundation/helpers/name-some.ts'
import type { WorktreeFate } from './deletion-plan.ts'

interface FateTexts {
  /** A whole sentence. */
  sentence: string
  /** A few words beside a name. */
  tag: string
  /** What is lost, as a part of a sentence. */
  loss?: string
}

/** How a fate is told, wherever it is told. */
export function fateTexts(t: Translator, fate: WorktreeFate): FateTexts {
  switch (fate.kind) {
    case 'uncommitted': {
      // Ignored files are named in the sentence only. The tag and the loss give just the count, as
      // in "2 uncommitted files" for a count of 2.
      const { count, ignored } = fate
      const lost = t('taskDetail.wtDelete.uncommitted', { count })
      return {
        sentence: ignored ? `${lost} ${t('taskDetail.wtDelete.ignored', { names: nameSome(t, ignored) })}` : lost,
        tag: t('dashboard.cleanup.tag.uncommitted', { count }),
        loss: t('dashboard.cleanup.loss.uncommitted', { count }),
      }
    }
    case 'detached': {
      const { count } = fate
      // Null is a count that is not known and gets words without a number. The test is for null
      // itself, so 0 would still take the counted texts.
      if (count === null) {
        return {
          sentence: t('taskDetail.wtDelete.unpushedDetached'),
          tag: t('dashboard.cleanup.tag.detached'),
          loss: t('dashboard.cleanup.loss.detached'),
        }
      }
      return {
        sentence: t('taskDetail.wtDelete.unpushedDetachedCount', { count }),
        tag: t('dashboard.cleanup.tag.detachedCount', { count }),
        loss: t('dashboard.cleanup.loss.detachedCount', { count }),
      }
    }
    case 'branchLoss': {
      const { count } = fate
      return {
        sentence: t('dashboard.cleanup.fate.branchLoss', { count }),
        tag: t('dashboard.cleanup.tag.branchLoss', { count }),
        loss: t('dashboard.cleanup.loss.branchLoss', { count }),
      }
    }
    case 'statusUnavailable':
    case 'branchUnpublished': {
      // The keys are built from the kind, so both kinds need a message under fate, tag and loss.
      const sentence = t(`dashboard.cleanup.fate.${fate.kind}`)
      // Only statusUnavailable can carry a reason. It is added after the sentence as it comes,
      // without going through the translator.
      const reason = fate.kind === 'statusUnavailable' && fate.reason
      return {
        sentence: reason ? `${sentence} ${reason}` : sentence,
        tag: t(`dashboard.cleanup.tag.${fate.kind}`),
        loss: t(`dashboard.cleanup.loss.${fate.kind}`),
      }
    }
    // No loss from here on: the commits outlive the worktree, so lossesAsText has nothing to take
    // from these fates.
    case 'branchCoveredByPullRequest':
    case 'branchMergedByPullRequest': {
      const { kind, prNumber } = fate
      return {
        sentence: t(`dashboard.cleanup.fate.${kind}`, { prNumber }),
        tag: t(`dashboard.cleanup.tag.${kind}`, { prNumber }),
      }
    }
    case 'branchLanded': {
      const { base } = fate
      return {
        sentence: t('dashboard.cleanup.fate.branchLanded', { base }),
        tag: t('dashboard.cleanup.tag.branchLanded', { base }),
      }
    }
    // Left for this case are branchPushed, branchLocalSafe, branchKept and clean, whose texts take
    // no values. A new kind whose text needs a value has to get a case of its own.
    default:
      return {
        sentence: t(`dashboard.cleanup.fate.${fate.kind}`),
        tag: t(`dashboard.cleanup.tag.${fate.kind}`),
      }
  }
}

/** All that the fates of a worktree lose, as a part of a sentence. */
export const lossesAsText = (t: Translator, fates: readonly WorktreeFate[]): string =>
  new Intl.ListFormat(t.locale, { type: 'conjunction' }).format(fates.flatMap((fate) => fateTexts(t, fate).loss ?? []))
