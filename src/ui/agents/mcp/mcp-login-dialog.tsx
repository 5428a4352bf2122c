/*
 * Runs the sign-in to one MCP server: asks the backend to start it, follows its phases and shows
 * the consent, the link or the failure they call for. The dialog holds only the failure and an
 * attempt counter, while the inner flow owns one sign-in from start to end. Login states come from
 * the answer to the start, from change events and from a status check after a reconnect. They meet
 * in one record keyed by login id, and an effect on the adopted entry reports the outcome to the
 * dialog through callbacks.
 */
import { useQueryClient } from '@tanstack/react-query'
import { KeyRound } from 'lucide-react'
import { useEffect, useEffectEvent, useState } from 'react'
import type { McpLogin, McpServerAddress } from '#common/agents/mcp-servers.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { Dialog, DialogContent, DialogHeader, DialogTitle } from '#ui/components/primitives/dialog/dialog.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { CallbackForm } from '../sign-in/callback-form.tsx'
import { useSignInFlowLatch } from '../sign-in/flow-latch.ts'
import { AuthStepFooter, SignInFailureDetails, SignInLinkRow } from '../sign-in/sign-in-parts.tsx'
import { mcpAuthStatusQuery } from './mcp-queries.ts'

interface McpLoginDialogProps {
  server: McpServerAddress
  onClose: () => void
}

/** Signs in to one MCP server. The agent's program does it, and ends with the dialog. */
export function McpLoginDialog({ server, onClose }: McpLoginDialogProps) {
  const t = useTranslation()
  const [attempt, setAttempt] = useState(0)
  // Null means that a flow is shown. The check is against null, so a failure with an empty message
  // still counts as one.
  const [failure, setFailure] = useState<string | null>(null)
  const { name } = server
  const finish = () => {
    toast.success({ title: t('mcp.manager.signedIn', { name }) })
    onClose()
  }
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent aria-describedby={undefined}>
        <DialogHeader icon={KeyRound}>
          <DialogTitle>{t('mcp.manager.signInTo', { name })}</DialogTitle>
        </DialogHeader>
        {failure === null ? (
          <McpLoginFlow key={attempt} server={server} onSignedIn={finish} onFailed={setFailure} />
        ) : (
          <>
            <SignInFailureDetails message={failure} />
            <AuthStepFooter
              autoFocusPrimary
              primaryLabel={t('agent.retry')}
              primaryOnClick={() => {
                setFailure(null)
                // Clearing the failure mounts a new flow, whose mount effect starts another
                // sign-in. The new key makes sure that it begins with no state of the failed one.
                setAttempt(attempt + 1)
              }}
            />
          </>
        )}
      </DialogContent>
    </Dialog>
  )
}

interface McpLoginFlowProps {
  server: McpServerAddress
  /**
   * Either callback ends the flow: the parent closes the dialog or puts the failure in the flow's
   * place.
   */
  onSignedIn: () => void
  onFailed: (message: string) => void
}

function McpLoginFlow({ server, onSignedIn, onFailed }: McpLoginFlowProps) {
  const { name, adapterId, cwd, accountId = null } = server
  const t = useTranslation()
  const client = useBackendClient()
  const { agent, events } = client
  const { flowId, adopt, canceled, ...latch } = useSignInFlowLatch({
    cancel: (loginId) => logFailure('cancelling the sign-in to a server', agent.cancelMcpLogin(loginId)),
  })
  // The program may be faster than the answer to its start, so all sign-ins are heard of.
  const [states, setStates] = useState<Readonly<Record<string, McpLogin | undefined>>>({})
  // An event replaces only the entry of its own login id. Sign-ins started elsewhere land here
  // too, but only the entry under flowId is read.
  useEffect(
    () => events.onMcpLoginChanged((login) => setStates((known) => ({ ...known, [login.loginId]: login }))),
    [events],
  )
  const queryClient = useQueryClient()
  // Read once from the cache, before this sign-in can change anything. If the server was signed in
  // already, a later "signed-in" proves nothing about this attempt, so catchUp then leaves it
  // alone. A status that isn't cached counts as not signed in.
  const [wasSignedIn] = useState(
    () => queryClient.getQueryData(mcpAuthStatusQuery(client, server).queryKey)?.[name] === 'signed-in',
  )
  // A phone cuts the page off while its person signs in on another one, and nobody repeats how that ended.
  const catchUp = useEffectEvent(async () => {
    if (flowId === null || wasSignedIn) return
    // A failed check becomes null and changes nothing, so the flow goes on waiting.
    const statuses = await agent.listMcpAuthStatus({ adapterId, cwd, accountId }, true).catch(() => null)
    if (statuses?.[name] !== 'signed-in') return
    setStates((known) => ({ ...known, [flowId]: known[flowId] && { ...known[flowId], phase: 'succeeded' } }))
  })
  useEffect(() => events.onReconnect?.(() => void catchUp()), [events])

  const start = useEffectEvent(() =>
    agent.startMcpLogin(server).then(
      (login) => {
        // The known entries are spread last, so an event that came before this answer wins. If
        // "succeeded" is already stored under the id, a late answer of "waiting" can't put it
        // back.
        if (adopt(login.loginId)) setStates((known) => ({ [login.loginId]: login, ...known }))
      },
      (err: unknown) => {
        if (!canceled()) onFailed(errorMessage(err))
      },
    ),
  )
  useEffect(() => void start(), [])

  // The program asks once, and a second answer would be refused.
  const [hasAgreed, setAgreed] = useState(false)
  function agree(loginId: string): void {
    setAgreed(true)
    agent.approveMcpLoginConsent(loginId).catch((err: unknown) => onFailed(errorMessage(err)))
  }

  // Undefined until a start has been adopted and its state is known, which shows the loading line.
  const login = flowId === null ? undefined : states[flowId]
  const settle = useEffectEvent(({ message, phase }: McpLogin) => {
    if (phase === 'succeeded') {
      latch.succeed()
      onSignedIn()
    } else if (phase === 'failed' || phase === 'cancelled') {
      latch.fail()
      onFailed(message ?? t('mcp.manager.signInFailed', { name }))
    }
  })
  // Other sign-ins' events leave this entry the same object, so the effect runs only when the
  // state of this one is replaced. "consent" and "waiting" pass through settle without effect.
  useEffect(() => {
    if (login) settle(login)
  }, [login])

  if (login?.phase === 'consent') {
    return (
      <>
        <p>{login.message}</p>
        <AuthStepFooter
          autoFocusPrimary
          busy={hasAgreed}
          primaryLabel={t('mcp.manager.consent')}
          primaryOnClick={() => agree(login.loginId)}
        />
      </>
    )
  }
  // A login that waits without a link yet stays on the loading line, as does one that has ended
  // until the parent takes the flow away.
  if (login?.phase !== 'waiting' || !login.url) return <LoadingStatus label={t('agentSignIn.waiting', { name })} />
  return (
    <>
      <SignInLinkRow url={login.url} openLabel={t('agentSignIn.openPage')} />
      <LoadingStatus label={t('agentSignIn.waitingHint')} />
      <CallbackForm
        send={async (address) => {
          // The answer isn't used: how the sign-in ended is read from the login state. A rejected
          // call goes on to the form.
          await agent.submitMcpLoginCallback(login.loginId, address)
          return null
        }}
      />
    </>
  )
}
