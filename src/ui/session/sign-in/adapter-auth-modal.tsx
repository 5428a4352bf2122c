import { useState } from 'react'
import type { AuthMethodDescriptor } from '#common/agents/auth-methods.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { late } from '#ui/foundation/start/lazy-module.tsx'

export interface AdapterAuthModalProps {
  open: boolean
  adapterId: string
  adapterName: string
  /** Null for the program's own login. */
  accountId: string | null
  /** Identifies what the sign-in is for, such as a session. When it changes, the sign-in starts again. */
  attemptScope: string
  /** The sign-in methods that the agent's error named, used when its own list can't be read. */
  methods?: readonly AuthMethodDescriptor[] | undefined
  /** The agent's own message about why it needs a sign-in. */
  agentMessage?: string | undefined
  onClose: () => void
  onAuthenticated: () => void
}

const SignInDialog = late(() => import('./sign-in-dialog.tsx'), 'SignInDialog')

/** The dialog that signs in an agent's account. Closing it ends whatever the sign-in has started. */
export function AdapterAuthModal(props: AdapterAuthModalProps) {
  const [wasOpen, setWasOpen] = useState(props.open)
  if (props.open && !wasOpen) setWasOpen(true)
  if (!wasOpen) return null
  return <AdapterAuthModalKeyed {...props} />
}

function AdapterAuthModalKeyed(props: AdapterAuthModalProps) {
  const { open, adapterId, accountId, attemptScope } = props
  const client = useBackendClient()
  const [attempt, setAttempt] = useState({ attemptScope, client, revision: 0 })
  if (attempt.attemptScope !== attemptScope || attempt.client !== client) {
    setAttempt({ attemptScope, client, revision: attempt.revision + 1 })
  }
  const identity = [open, adapterId, accountId, getHostBridge()?.bindingKind ?? null, attempt.revision]
  return <SignInDialog {...props} identity={JSON.stringify(identity)} />
}
