import { AdapterAuthModal } from '#ui/agents/sign-in/adapter-auth-modal.tsx'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { useReconnectSession } from '#ui/session/view/actions/lifecycle.ts'
import type { SignInAttempt } from './attempt-dialog.ts'

interface AgentSignInPromptProps extends SignInAttempt {
  onClose: () => void
}

const reconnect = ({ agent }: Pick<BackendClient, 'agent'>, sessionId: string) => agent.reconnectSession(sessionId)

/** Signs in the agent that a session can't go on without, and takes the session up again. */
export function AgentSignInPrompt(props: AgentSignInPromptProps) {
  const { prompt, accountId = null, reconnectSessionId, onSignedIn, onClose } = props
  const { adapterId, adapterName, authMethods, agentMessage } = prompt
  const { mutate } = useReconnectSession(reconnect)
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
        onClose()
        if (reconnectSessionId) mutate({ sessionId: reconnectSessionId })
        onSignedIn?.()
      }}
    />
  )
}
