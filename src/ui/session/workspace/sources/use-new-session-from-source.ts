/*
 * Returns a function that starts a session which continues another one. Each request gets its id
 * at once, and waits in a ref until the folders of the task are known. From there the path is the
 * same for all: the start is sent, the id is reported, and the request is built from the stored
 * choice, the presets and the known folders. When the start succeeds, the draft of the source
 * session moves to the new one. When it fails, signing in or a retry leads back to the same entry
 * point with the same id.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useEffect, useEffectEvent, useRef } from 'react'
import { agentPresetsKey, parseAgentPresets, type AgentPreset } from '#common/agents/selection/launch-options.ts'
import type { StartSessionRequest } from '#common/session/start-request.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { errorCodeOf } from '#ui/foundation/client/errors.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useAppSetting } from '#ui/foundation/settings/app-settings.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { moveDraft } from '#ui/session/composer/drafts/move-draft.ts'
import { sessionDrafts } from '#ui/session/composer/drafts/session-drafts.ts'
import {
  overridesFromSelection,
  startOptionsOf,
  withPresetAsSaved,
  type StoredLaunchChoice,
} from '#ui/work/agents/launch-choice.ts'
import { startOnce } from '#ui/session/data/start-once.ts'
import { useStoredLaunchChoice } from '#ui/agents/settings/stored-launch-choice.ts'
import { signInAttemptOfRefusal, useOpenAttemptDialog } from '#ui/work/agents/attempt-dialog.ts'
import { isQuiet } from '#ui/work/agents/error-kinds.ts'
import type { CopiedOverrides, NewSessionFromSourceRequest } from './new-session-from-source.ts'
import { useSessionPlaces, type SessionPlaceRow } from './session-places.ts'

/** Starts sessions that continue others, in the order of the requests, once the task's folders are known. */
export function useQueuedNewSessionFromSource(taskId: string, onStarted: (sessionId: string) => void) {
  const { agent } = useBackendClient()
  const queryClient = useQueryClient()
  const choice = useStoredLaunchChoice()
  const { value: presets } = useAppSetting(agentPresetsKey)
  const openSignIn = useOpenAttemptDialog()
  const { workdirs, ready } = useSessionPlaces(taskId)
  // A ref, because queueing a request changes nothing that is drawn. Each entry already carries
  // its id.
  const waiting = useRef<{ sessionId: string; request: NewSessionFromSourceRequest }[]>([])

  async function start(sessionId: string, request: NewSessionFromSourceRequest): Promise<void> {
    try {
      await startOnce(
        agent,
        toStartRequest(taskId, sessionId, request, { choice, presets: parseAgentPresets(presets), workdirs }),
      )
      // Reached only when the start succeeded, so after a failure the text stays with the source
      // session, where a retry can still take it. The move isn't awaited.
      const written = sessionDrafts.draftOf(request.sourceSessionId)
      logFailure('moving what was written to another session', moveDraft(written, sessionDrafts.draftOf(sessionId)))
    } catch (err) {
      const error = err as Error
      if (isQuiet(error)) return
      if (errorCodeOf(error) === 'auth_failed' && openSignIn) {
        return openSignIn({
          ...signInAttemptOfRefusal(error, request),
          onSignedIn: () => begin(sessionId, request),
        })
      }
      // The second call has the same id: if the first one did arrive, its session is the one that was asked for.
      const again = () => begin(sessionId, request)
      toast.error({
        title: translate('taskAction.failed.startSession'),
        cause: error,
        actions: [{ label: translate('agent.retry'), effect: 'in-place', onClick: again }],
        retry: { run: again },
      })
    } finally {
      // Runs after success, after failure and after the early returns above, so the list of
      // sessions is fetched anew in each case.
      void queryClient.invalidateQueries({ queryKey: queryKeys.agentSessions() })
    }
  }
  /** Begins a start. A later attempt is shown too, because the tab of the failed one has disappeared. */
  function begin(sessionId: string, request: NewSessionFromSourceRequest): void {
    void start(sessionId, request)
    // Called before the backend has answered: the caller gets an id whose session may not exist
    // yet.
    onStarted(sessionId)
  }
  const startWaiting = useEffectEvent(() => {
    // `splice(0)` empties the queue before the first start, so no request is begun twice. As an
    // effect event, this reads the choice, presets and folders of the latest render, while the
    // effect depends on `ready` alone.
    for (const { sessionId, request } of waiting.current.splice(0)) begin(sessionId, request)
  })
  useEffect(() => {
    if (ready) startWaiting()
  }, [ready])

  return (request: NewSessionFromSourceRequest): void => {
    const sessionId = crypto.randomUUID()
    if (!ready) return void waiting.current.push({ sessionId, request })
    begin(sessionId, request)
  }
}

interface StartFacts {
  choice: StoredLaunchChoice | null
  presets: readonly AgentPreset[]
  workdirs: readonly SessionPlaceRow[]
}

/** Makes the start request. Another agent gets the options that were last used with it. */
function toStartRequest(
  taskId: string,
  sessionId: string,
  request: NewSessionFromSourceRequest,
  { choice, presets, workdirs }: StartFacts,
): StartSessionRequest & { sessionId: string } {
  const { adapterId, accountId, strategy, boundary, firstPrompt, sourceSessionId } = request
  // Overrides in the request replace the stored choice as a whole; the two aren't merged. Even an
  // empty object counts as given.
  const copied: CopiedOverrides =
    request.overrides ?? withPresetAsSaved(overridesFromSelection({ adapterId, accountId }, choice), presets)
  // A listed folder wins over the path and repository in the request. If its id isn't in the list,
  // the request's own three values are used.
  const known = workdirs.find(({ worktreeId }) => worktreeId === request.worktreeId)
  const { worktreeId, worktreePath, repoId } = known ?? request
  // An empty first prompt is still sent, because only `undefined` drops it. `boundary` is spread
  // last, so its fields would win over equal names above.
  return {
    taskId,
    sessionId,
    adapterId,
    accountId,
    ...(strategy && { strategy }),
    ...startOptionsOf(copied),
    ...(firstPrompt !== undefined && { initialPrompt: firstPrompt }),
    worktreeId,
    worktreePath,
    repoId,
    origin: 'from-session',
    sourceSessionId,
    ...boundary,
  }
}
