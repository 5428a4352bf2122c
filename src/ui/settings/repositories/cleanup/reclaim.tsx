/*
 * Takes a list of worktrees through a removal request and turns the answer into toasts, callbacks
 * and, if the person insists, a second request with force. `runReclaim` drives this: it sends the
 * request, has `reclaimSkipToast` word what was skipped, and offers a button that calls it again
 * for the skipped ones at risk. `inSteps` wraps a request in another of the same signature that
 * works through the list in slices and reports progress, so `runReclaim` can be given either.
 * Answers are matched back to entries by path.
 */
import { Bot } from 'lucide-react'
import {
  innerFirst,
  type ReclaimAnswer,
  type ReclaimOptions,
  type ReclaimSkip,
  type ReclaimTarget,
  type WorktreeInventoryEntry,
} from '#common/git/worktree-inventory.ts'
import { baseName } from '#common/text/base-name.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { ToastItem, ToastOptions } from '#ui/components/toasts/toast-options.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { nameSome } from '#ui/foundation/helpers/name-some.ts'
import { fateIcons } from '#ui/changes/worktrees/fate-icons.ts'
import { lossesAsText } from '#ui/changes/worktrees/fate-texts.ts'

export type ReclaimEntry = Pick<WorktreeInventoryEntry, 'repoId' | 'repoName' | 'worktreeId' | 'path' | 'branch'>

interface Reclaim {
  t: Translator
  request: (targets: ReclaimTarget[], options: ReclaimOptions) => Promise<ReclaimAnswer>
  onRemoved: (worktreeIds: ReadonlySet<string>) => void
  /**
   * Runs after each attempt, failed ones too, and its result is not awaited.
   */
  refresh: () => unknown
}

/** How many worktrees are removed side by side, while the next ones wait. */
const removedAtOnce = 8

export interface ReclaimProgress {
  /**
   * Counts what finished before the current step, so it moves in strides of eight and stays below
   * `total`.
   */
  done: number
  total: number
  /** The paths of those that go now. */
  current: readonly string[]
  /**
   * True once `cancel` was called, while the step already sent runs to its end.
   */
  isCancelled: boolean
  /** What has not begun yet stays. */
  cancel: () => void
}

/** Sends a request for a few worktrees at a time, and answers for those that were reached. */
export const inSteps =
  (request: Reclaim['request'], tell: (progress: ReclaimProgress | undefined) => void): Reclaim['request'] =>
  async (chosen, options) => {
    // Gets the whole list before it is sliced, so that its order holds across steps and not just
    // within one.
    const targets = innerFirst(chosen)
    const ending = new AbortController()
    const answer: ReclaimAnswer = { removed: [], skipped: [] }
    try {
      // With 20 targets the steps start at 0, 8 and 16 and hold 8, 8 and 4. The signal is looked
      // at only between steps and isn't handed to the request, so a step under way finishes and
      // its answer still counts. Targets that were not reached are in neither list.
      for (let done = 0; done < targets.length && !ending.signal.aborted; done += removedAtOnce) {
        const step = targets.slice(done, done + removedAtOnce)
        const current = step.map(({ worktreePath }) => worktreePath)
        // Refers to `cancel`, which is declared after it. This works because the first call comes
        // once both are set; an earlier call would throw.
        const tellStep = (isCancelled: boolean) => tell({ done, total: targets.length, current, isCancelled, cancel })
        const cancel = () => {
          ending.abort()
          tellStep(true)
        }
        tellStep(false)
        const { removed, skipped } = await request(step, options)
        answer.removed.push(...removed)
        answer.skipped.push(...skipped)
      }
      return answer
    } finally {
      // Runs after success, cancellation and rejection alike, so no progress is left standing.
      tell(undefined)
    }
  }

/**
 * Removes worktrees from the disk and tells which of them and of their branches were kept, and why. Answers whether the request
 * succeeded. `agreed`: with what the person said that they may go. When more would be lost by now, they are asked anew.
 */
export async function runReclaim(
  entries: readonly ReclaimEntry[],
  options: ReclaimOptions,
  reclaim: Reclaim,
  agreed: readonly ReclaimSkip[] = [],
): Promise<boolean> {
  const { t, request, onRemoved, refresh } = reclaim
  try {
    const targets = entries.map(({ repoId, path }) => ({ repoId, worktreePath: path }))
    const { removed, skipped } = await request(targets, options)
    // A confirmed removal is first sent without force, to learn what would be lost now. Only if
    // the answer equals what the person was shown, compared as JSON and so in order and fields
    // too, is it forced. Any difference falls through to a new toast.
    if (agreed.length > 0 && JSON.stringify(skipped) === JSON.stringify(agreed)) {
      const losses = agreed.flatMap((skip) => (skip.kind === 'at-risk' ? [[skip.worktreeId, skip.agreed]] : []))
      // Passes no `agreed`, so the nested call can't come back to this branch. What it skips is
      // told as forced, which offers no further button.
      return await runReclaim(entries, { ...options, force: true, agreed: Object.fromEntries(losses) }, reclaim)
    }
    if (skipped.length > 0) {
      const { variant, forceable, ...toastOptions } = reclaimSkipToast(t, skipped, entries, options.force ?? false)
      toast[variant]({
        ...toastOptions,
        ...(forceable.length > 0 && {
          duration: Infinity,
          actions: [
            {
              label: t('settings.worktrees.forceDelete', { count: forceable.length }),
              emphasis: 'danger',
              effect: 'in-place',
              // The options are still unforced here, since the button exists only when
              // `options.force` was not set.
              onClick: () => {
                const paths = new Set(forceable.map(({ path }) => path))
                // The retry sends just the forceable entries, so the other skips must be left out
                // or its answer could never equal this list.
                const told = skipped.filter(({ worktreePath }) => paths.has(worktreePath))
                void runReclaim(forceable, options, reclaim, told)
              },
            },
          ],
        }),
      })
    }
    // A branch that could not be deleted doesn't undo the removal: its worktree still goes to
    // `onRemoved`.
    const branchesLeft = removed.filter(({ branchError }) => branchError !== undefined)
    if (branchesLeft.length > 0) {
      toast.warning({
        title: t('settings.branches.deleteFailed'),
        items: branchesLeft.map(({ worktreePath, branchError }): ToastItem => {
          const entry = entries.find(({ path }) => path === worktreePath)
          return { primary: entry?.branch ?? baseName(worktreePath), secondary: entry?.repoName, detail: branchError }
        }),
      })
    }
    // Reached even when everything was skipped. The set is then empty and the answer still true,
    // because the request itself went through.
    onRemoved(new Set(removed.map(({ worktreeId }) => worktreeId)))
    return true
  } catch (err) {
    toast.error({ title: t('settings.worktrees.reclaimFailed'), cause: err })
    return false
  } finally {
    // Needed after a failure as well: with `inSteps`, earlier steps may have removed worktrees
    // before a later one rejected.
    void refresh()
  }
}

interface SkipToast extends ToastOptions {
  variant: 'error' | 'warning'
  /** Skipped worktrees that go as soon as the person confirms it. */
  forceable: readonly ReclaimEntry[]
}

/**
 * Only skips at risk that have an entry, and only on an unforced run, become forceable. The rest
 * are listed without a button.
 */
export function reclaimSkipToast(
  t: Translator,
  skips: readonly ReclaimSkip[],
  entries: readonly ReclaimEntry[],
  forced: boolean,
): SkipToast {
  const entryOf = ({ worktreePath }: ReclaimSkip) => entries.find(({ path }) => path === worktreePath)
  const atRisk = skips.flatMap((skip) => {
    const entry = entryOf(skip)
    return !forced && skip.kind === 'at-risk' && entry ? [{ skip, entry }] : []
  })
  // A null `loss` adds nothing to the warning, yet its worktree stays forceable.
  const hasLoss = atRisk.some(({ skip }) => skip.loss !== null && skip.loss.length > 0)
  const hasSessions = atRisk.some(({ skip }) => skip.liveSessions + skip.programs.length > 0)
  const message = hasLoss
    ? [t('settings.worktrees.forceWarning.loss'), hasSessions && t('settings.worktrees.forceWarning.sessions')]
        .filter(Boolean)
        .join(' ')
    : hasSessions
      ? t('settings.worktrees.forceWarning.sessionsOnly')
      : undefined
  return {
    variant: skips.some(({ kind }) => kind === 'failed' || kind === 'unlock-failed') ? 'error' : 'warning',
    title: t('settings.worktrees.reclaimSkipped', { count: skips.length }),
    message,
    items: skips.map((skip): ToastItem => {
      const entry = entryOf(skip)
      const isFailure = skip.kind === 'failed' || skip.kind === 'unlock-failed'
      // The first loss picks the icon, and `Bot` stands in when there is none, as when only
      // sessions are at work. Skips of other kinds show no icon.
      const [loss] = (skip.kind === 'at-risk' && skip.loss) || []
      const Icon = loss ? fateIcons[loss.kind] : Bot
      return {
        primary: entry?.branch ?? baseName(skip.worktreePath),
        secondary: entry?.repoName,
        detail: skipText(t, skip),
        ...(skip.kind === 'at-risk' && { icon: <Icon aria-hidden /> }),
        ...(isFailure && { tone: 'danger' }),
      }
    }),
    forceable: atRisk.map(({ entry }) => entry),
  }
}

function skipText(t: Translator, skip: ReclaimSkip): string {
  switch (skip.kind) {
    case 'main-worktree':
      return t('settings.worktrees.skip.mainWorktree')
    case 'unlock-failed':
      return t('settings.worktrees.skip.unlockFailed')
    case 'failed':
      return skip.error
    case 'locked': {
      const { reason, orvaneTask } = skip
      // Comes before the plain texts, so such a lock keeps its own wording even without a reason.
      if (orvaneTask) return t('settings.worktrees.skip.lockedByOrvane', { reason: reason ?? '' })
      return reason ? t('settings.worktrees.skip.locked', { reason }) : t('settings.worktrees.skip.lockedNoReason')
    }
    case 'at-risk': {
      const { loss, liveSessions, programs } = skip
      // Each loss is worded on its own, so that losses, sessions and programs become equal parts
      // of one list. Two losses and some running programs give three parts, joined in English as
      // "a, b, and c".
      const texts = [
        ...(loss ?? []).map((each) => lossesAsText(t, [each])),
        ...(liveSessions > 0 ? [t('settings.worktrees.skip.liveSessions', { count: liveSessions })] : []),
        ...(programs.length > 0 ? [t('settings.worktrees.skip.programs', { names: nameSome(t, programs) })] : []),
      ]
      return new Intl.ListFormat(t.locale, { type: 'conjunction' }).format(texts)
    }
  }
}
