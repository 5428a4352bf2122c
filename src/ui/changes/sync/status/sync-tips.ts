import type { StatusAnswer } from '#common/git/status.ts'
import type { PublishTarget } from '#common/git/network.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { liveUpstreamOf } from './branch-summary.ts'

interface TipFacts extends Pick<StatusAnswer, 'upstream' | 'upstreamMissing'> {
  publishTarget: PublishTarget | null | undefined
  /** Their names. */
  remotes: readonly string[]
}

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
  return {
    push: live
      ? t('sync.tip.pushTo', { upstream: live })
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
