/*
 * Saves which branch a worktree's branch is to merge into, and tells how that went.
 * `useMergeTargetState` reads the target through a cached query. `useSetMergeTarget` writes it,
 * reads it back and puts the phase of the change into a value kept per path.
 * `useMergeTargetAnnouncements` picks that value up, speaks it and clears it, so the component
 * that starts a change need not be the one that reports it.
 */
import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect, useEffectEvent, useRef, type RefObject } from 'react'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { gitWriteKey } from '#ui/work/git/git-writes.ts'
import { useKeyedPageValue } from '#ui/changes/data/keyed-page-value.ts'
import type { KnownMergeTarget } from '#ui/work/git/ref-rows.ts'

/** The merge target that the person asked for, until it is said what came of it. */
interface MergeTargetChange {
  ref: string
  intent: 'save' | 'reset' | 'back'
  /** `dropped`: another one is in force all the same. */
  phase: 'pending' | 'caught-up' | 'dropped' | 'failed'
}

/**
 * The hook and the read after a write share this key, so the fresh answer lands in the cache entry
 * that the hook shows.
 */
const mergeTargetQuery = ({ git }: Pick<BackendClient, 'git'>, path: string, branch: string) => ({
  queryKey: queryKeys.gitMergeTargetState(path, branch),
  queryFn: () => git.getMergeTargetState(path, branch),
})

const useChange = (path: string) => useKeyedPageValue<MergeTargetChange>(path, 'merge-target-change')

export function useMergeTargetState(path: string, branch: string): KnownMergeTarget | undefined {
  // An empty branch name switches the query off, and the result is then undefined unless the cache
  // already holds an answer under that key.
  const { data } = useQuery({ ...mergeTargetQuery(useBackendClient(), path, branch), enabled: branch !== '' })
  return data?.kind === 'known' ? data : undefined
}

/** Answers how to save where the branch is to land; null goes back to the target that is found by itself. */
export function useSetMergeTarget(path: string, branch: string): (target: string | null) => void {
  const t = useTranslation()
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const state = useMergeTargetState(path, branch)
  const [, setChange] = useChange(path)
  const { mutate } = useMutation({
    mutationKey: gitWriteKey(path),
    async mutationFn(target: string | null) {
      const ref = target ?? state?.automatic ?? ''
      // With `origin/main` found automatically, null gives `reset` with ref `origin/main`, picking
      // `origin/main` gives `back`, and picking `origin/dev` gives `save`. Only the wording of the
      // announcement depends on it.
      const intent = target === null ? 'reset' : target === state?.automatic ? 'back' : 'save'
      setChange({ ref, intent, phase: 'pending' })
      try {
        await client.git.setMergeTarget(path, branch, target)
        // A stale time of 0 forces a real read, as a cached answer from before the write would
        // make the comparison below meaningless.
        const after = await queryClient.fetchQuery({ ...mergeTargetQuery(client, path, branch), staleTime: 0 })
        // A missing effective target counts as the empty ref, so a reset where nothing is found
        // automatically still matches.
        const isInForce = after.kind === 'known' && (after.effective ?? '') === ref
        setChange({ ref, intent, phase: isInForce ? 'caught-up' : 'dropped' })
      } catch (err) {
        setChange({ ref, intent, phase: 'failed' })
        // Thrown again so that the mutation fails and `onError` shows the toast; the phase set
        // above only feeds the announcement.
        throw err
      }
    },
    onError: (err) => toast.error({ title: t('mergeTarget.saveFailed'), cause: err }),
  })
  return mutate
}

interface AnnouncementPlace {
  path: string
  effective: string | null | undefined
  /** The row that shows the target, and what in it gets the focus once the change is over. */
  row: RefObject<HTMLElement | null>
  focusTarget: RefObject<HTMLElement | null>
}

/** Says once what came of each change of a branch's merge target. */
export function useMergeTargetAnnouncements({ path, effective, row, focusTarget }: AnnouncementPlace): void {
  const t = useTranslation()
  const [change, setChange] = useChange(path)
  const announced = useRef<string>(undefined)
  // An effect event reads the latest `effective` and translation without making either a
  // dependency, so a change in them does not run the effect again.
  const announce = useEffectEvent(({ phase, ref, intent }: MergeTargetChange) => {
    if (phase === 'caught-up') {
      const key = { save: 'saved', reset: 'reset', back: 'back' } as const
      announceText(t(`mergeTarget.announce.${key[intent]}`, { ref }))
    } else if (phase !== 'pending' && effective) {
      announceText(t(`mergeTarget.announce.${phase}`, { ref, effective }))
    }
  })
  useEffect(() => {
    if (!change || change.phase === 'pending') {
      announced.current = undefined
      return
    }
    const said = `${change.phase} ${change.ref}`
    // The effect can run again with the same outcome before the cleared value arrives; the
    // remembered text keeps it from being spoken twice. A pending or cleared change resets that
    // memory, so the same outcome can be told again later.
    if (said === announced.current) return
    announced.current = said
    // Focus moves only if it is inside the row, so someone who has gone on to work elsewhere is
    // not pulled back.
    if (row.current?.contains(document.activeElement)) focusTarget.current?.focus()
    announce(change)
    setChange(undefined)
  }, [change, setChange, row, focusTarget])
}
