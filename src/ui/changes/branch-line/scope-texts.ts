import { shortenRevision } from '#common/git/revisions.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { DiffScope } from '#ui/foundation/helpers/diff-scope.ts'

/** How many commits a run holds, from the branch's newest one on. */
const countRun = (oldest: string, commits: readonly { hash: string }[]) =>
  commits.findIndex(({ hash }) => hash === oldest) + 1

/** In the middle of a sentence, such as "Changes in main, all changes". */
export function describeScope(t: Translator, scope: DiffScope, commits: readonly { hash: string }[]): string {
  switch (scope.kind) {
    case 'all':
      return t('changesOverlay.allChangesDescription')
    case 'working':
      return t('git.workingChanges').toLocaleLowerCase(t.locale)
    case 'working-run':
      return t('changesOverlay.workingRunDescription', { count: countRun(scope.oldest, commits) })
    case 'commits': {
      const { pick } = scope
      if (!pick) return t('changesOverlay.allCommitsDescription')
      const [from, to] = [pick.oldest, pick.newest].map(shortenRevision) as [string, string]
      return from === to
        ? t('changesOverlay.commitDescription', { sha: to })
        : t('changesOverlay.commitsDescription', { from, to })
    }
  }
}

/** Names a scope where nothing else does, such as on a button. */
export function scopeLabel(t: Translator, scope: DiffScope, commits: readonly { hash: string }[]): string {
  switch (scope.kind) {
    case 'all':
      return t('changesOverlay.modeAllChanges')
    case 'working':
      return t('git.workingChanges')
    case 'working-run':
      return t('changesOverlay.runWorkingPlus', { count: countRun(scope.oldest, commits) })
    case 'commits': {
      if (!scope.pick) return t('changesOverlay.allCommits')
      const [from, to] = [scope.pick.oldest, scope.pick.newest].map(shortenRevision)
      return from === to ? to! : `${from}..${to}`
    }
  }
}
