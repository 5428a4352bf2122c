import type { StatusAnswer } from '#common/git/status.ts'
import type { ProposedTarget } from '#common/git/network.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { liveUpstreamOf } from '#ui/work/git/branch-summary.ts'

interface TipFacts extends Pick<StatusAnswer, 'upstream' | 'upstreamMissing'> {
  publishTarget: ProposedTarget | null | undefined
  /** The names of the remotes. */
  remotes: readonly string[]
}

/** The remote branch that a branch without an upstream has all the same, as after a plain `git push`. */
export const namesakeOf = (target: ProposedTarget | null | undefined): string | null =>
  target?.exists ? `${target.remote}/${target.branch}` : null

/** Where each action goes; absent where there is nothing to say. */
export interface SyncTips {
  push?: string | undefined
  pull?: string | undefined
  fetch?: string | undefined
}

export function syncTips(t: Translator, facts: TipFacts): SyncTips {
  const { upstream, publishTarget, remotes } = facts
  const live = liveUpstreamOf(facts)
  const publish = upstream === null && publishTarget ? publishTarget : undefined
  const [remote] = remotes
  const pushedTo = live ?? namesakeOf(publish)
  return {
    push: pushedTo
      ? t('sync.tip.pushTo', { upstream: pushedTo })
      : publish && t('worktreeTab.sync.publishCreates', { ...publish }),
    pull: live ? t('sync.tip.pullFrom', { upstream: live }) : undefined,
    fetch:
      remotes.length > 1
        ? t('sync.tip.fetchFromAll', {
            remotes: new Intl.ListFormat(t.locale, { type: 'conjunction' }).format(remotes),
          })
        : remote && t('sync.tip.fetchFrom', { remote }),
  }
}
