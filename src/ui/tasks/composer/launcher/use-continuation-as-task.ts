/*
 * Turns an existing session into a seed for the launcher: its draft, a reference to the session,
 * the agent picks and the worktree it belongs to. The hook hands out a callback that changes only
 * when the repository list does.
 */
import { useMemo } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { openLauncher } from '#ui/foundation/launcher/launcher-state.ts'
import { sessionDrafts } from '#ui/session/composer/drafts/session-drafts.ts'
import type { SessionTarget } from '#ui/session/view/session-pane.ts'
import { picksToGoOnWith } from '#ui/session/workspace/sources/new-session-from-source.ts'
import { useRepositoryList } from '#ui/work/tasks/places.ts'
import { toLauncherSeed } from './launcher-seeds.ts'

/** Opens the launcher with everything filled in but the prompt, and with what was written for it. */
export function useContinuationAsTask() {
  const { data: repos } = useRepositoryList()
  return useMemo(
    () => (source: SessionRecord, target?: SessionTarget) => {
      const { id: sessionId, label: title, repoId, worktreeId } = source
      // Read when the callback runs, not while rendering, so the seed carries the draft as it
      // stands then.
      const { text, attachments } = sessionDrafts.draftOf(sessionId).read()
      // Undefined while the list is loading or does not hold the repository. The seed then has no
      // `repos` at all.
      const repo = repos?.find(({ id }) => id === repoId)
      const seed = {
        prompt: text,
        attachments,
        sourceSession: { sessionId, title, include: true, adapterId: source.adapterId },
        agent: picksToGoOnWith(source, target),
        agentChosen: true as const,
        ...(repo && {
          repos: [{ repoId, repoPath: repo.path, strategy: 'existing-worktree' as const, worktreeId }],
        }),
      }
      openLauncher('scratch', toLauncherSeed(seed))
    },
    [repos],
  )
}
