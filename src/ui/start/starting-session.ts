import { useMutation, type UseMutationResult } from '@tanstack/react-query'
import { useNavigate } from '@tanstack/react-router'
import { useEffect } from 'react'
import type { StartSessionRequest, StartSessionResult } from '#common/session/start-request.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useSessions } from './sessions.ts'

type StartRequest = StartSessionRequest & { sessionId: string }
type StartingSession = UseMutationResult<StartSessionResult, Error, StartRequest>

/**
 * Starts sessions for the form, which the person leaves as soon as the session is there: agents may take their time. They
 * come back to it when nothing is left of the session, as for an agent that wants a sign-in first.
 */
export function useStartingSession(): StartingSession {
  const { agent } = useBackendClient()
  const navigate = useNavigate()
  const start = useMutation({
    mutationFn: (request: StartRequest) => agent.startSession(request),
    onError: () => navigate({ to: '/dashboard' }),
  })
  const { data: sessions } = useSessions()
  const startedId = start.isIdle || start.isError ? undefined : start.variables?.sessionId
  const isThere = sessions?.some(({ id }) => id === startedId) ?? false
  useEffect(() => {
    if (startedId && isThere) void navigate({ to: '/dashboard', search: { session: startedId } })
  }, [startedId, isThere, navigate])
  return start
}
