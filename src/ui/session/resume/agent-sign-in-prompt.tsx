/*
 * Fills the sign-in dialog from a sign-in attempt and carries on once the person is authenticated.
 * An attempt without an account means the program's own login.
 */
import { AdapterAuthModal } from '../sign-in/adapter-auth-modal.tsx'
import { useReconnectSession } from '#ui/session/view/actions/lifecycle.ts'
import type { SignInAttempt } from '#ui/work/agents/attempt-dialog.ts'

interface AgentSignInPromptProps extends SignInAttempt {
  onClose: () => void
}

/** Asks the person to sign in the agent of a session, and then reconnects the session. */
export function AgentSignInPrompt(props: AgentSignInPromptProps) {
  const { prompt, accountId = null, reconnectSessionId, onSignedIn, onClose } = props
  const { adapterId, adapterName, authMethods, agentMessage } = prompt
  const { mutate } = useReconnectSession()
  return (
    <AdapterAuthModal
      open
      attemptScope={reconnectSessionId ?? adapterId}
      adapterId={adapterId}
      adapterName={adapterName}
      accountId={accountId}
      methods={authMethods}
      agentMessage={agentMessage}
      onClose={onClose}
      onAuthenticated={() => {
        // The dialog closes first. `onSignedIn` doesn't wait for the reconnection, which is
        // started only when the attempt names a session.
        onClose()
        if (reconnectSessionId) mutate({ sessionId: reconnectSessionId })
        onSignedIn?.()
      }}
    />
  )
}
