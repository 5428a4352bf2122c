import { useEffect, useEffectEvent, useState } from 'react'
import { isSameScope, reconcileDiffScope, type DiffRows, type DiffScope } from '#ui/foundation/helpers/diff-scope.ts'

interface ScopeFollowingOptions {
  scope: DiffScope
  line: DiffRows
  /** Not where somebody asked for this very scope. */
  enabled: boolean
  onScope: (scope: DiffScope) => void
}

/**
 * Keeps the scope in step with the branch, whose commits come and go. What the person chose stays until the branch has a
 * new commit. Answers what to call when they choose.
 */
export function useScopeFollowing({ scope, line, enabled, onScope }: ScopeFollowingOptions) {
  const [choice, setChoice] = useState<{ scope: DiffScope; newest: string | undefined } | null>(null)
  const newest = line.commits[0]
  const isChosen = choice !== null && choice.newest === newest && isSameScope(choice.scope, scope)
  const next = enabled ? reconcileDiffScope(scope, line, !isChosen) : undefined
  const apply = useEffectEvent(() => {
    if (next) onScope(next)
  })
  const nextKey = next && JSON.stringify(next)
  useEffect(() => apply(), [nextKey])
  return (chosen: DiffScope) => setChoice({ scope: chosen, newest })
}
