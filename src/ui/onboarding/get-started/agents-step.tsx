/*
 * Shows the agents that can be started and offers ways to get more. `useAgentScan` supplies the
 * list and the state of the search, and the body follows from them: a card while scanning, a row
 * for each startable agent, and install rows for the rest when asked for or when nothing was
 * found. Installing and adding both report to `welcomeAgent`, while each `FoundAgent` reads its
 * own sign-in status. `onNext` is handed to the stage in each state, so an empty result changes
 * the button's label and weight, not the way on.
 */
import { useQuery } from '@tanstack/react-query'
import { Check, Laptop, Plus, RefreshCw } from 'lucide-react'
import { useState } from 'react'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { AddAgentDialog } from '#ui/agents/install/add-agent-dialog.tsx'
import { AgentToInstall } from '#ui/agents/install/agent-to-install.tsx'
import { AdapterAuthModal } from '#ui/session/sign-in/adapter-auth-modal.tsx'
import { isStartable } from '#ui/agents/startable-agents.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { Spinner } from '#ui/components/primitives/status/spinner.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { getRemoteBridge } from '#ui/work/machines/remote-member.ts'
import { adapterAuthStatusQuery } from '#ui/work/agents/adapter-queries.ts'
import { AgentMark } from '#ui/shell/marks/agent-mark.tsx'
import { useGuidedOnboarding } from '../guide/guided-onboarding.ts'
import { useMascotHint, usePulseMascot } from '../narration/mascot-hints.tsx'
import { resolveOnboardingLine } from '../narration/onboarding-lines.ts'
import { AgentPreviewTerminal } from './agent-preview-terminal.tsx'
import type { StepProps } from './get-started-page.tsx'
import { Stage } from './stage.tsx'
import { useAgentScan } from './use-agent-scan.ts'
import styles from './get-started.module.css'

/**
 * `onBack` does double duty: if it is undefined, the button for another machine and the
 * `machinesBelow` part of the spoken line go with it.
 */
export function AgentsStep({ onNext, onBack }: StepProps) {
  const t = useTranslation()
  // The empty default lets both filters below run before there is data. `found` decides whether
  // the step counts as empty and which agent the preview shows, while the rows come from `agents`.
  const { agents = [], found, scanning, isLooking, rescan, rescannedEmpty } = useAgentScan()
  // Nothing sets this back while the step is mounted: once opened, the install list stays for as
  // long as an agent is missing, and the preview stays hidden. Leaving the step unmounts it and
  // resets this.
  const [isInstalling, setInstalling] = useState(false)
  const [isAdding, setAdding] = useState(false)
  // A count rather than a flag, so that a second success is a change too: 0, 1, 2.
  const [finished, setFinished] = useState(0)
  const pulse = usePulseMascot()
  // Called after an install and after an agent was added by hand. The updater form makes two
  // successes in quick succession count as two.
  const welcomeAgent = () => {
    pulse('found')
    setFinished((count) => count + 1)
  }
  // False without a bridge as well as with one that lacks `openTargetHere`. It affects the spoken
  // line alone.
  const canConnect = getRemoteBridge()?.openTargetHere !== undefined
  const returning = useGuidedOnboarding()?.isReturningUser === true
  // Stays false during the scan even with nothing found yet. Otherwise the install list and the
  // "continue without" label would show before the answer is in.
  const isEmpty = !scanning && found.length === 0
  // `missing` and `listed` split `agents` by the same test, so an agent is in exactly one of them.
  // With one startable agent of three, and that one found, there is one row and a button that
  // reveals the other two.
  const missing = agents.filter((agent) => !isStartable(agent))
  const listed = agents.filter(isStartable)
  return (
    <Stage
      title={t('onboarding.guided.step.agents')}
      line={resolveOnboardingLine({
        step: 'agents',
        scanning,
        found: found.map(({ name }) => name),
        returning,
        rescannedEmpty,
        machinesBelow: onBack !== undefined,
        machinesTip: canConnect,
      })}
      next={{
        label: t(isEmpty ? 'onboarding.guided.agents.continueWithout' : 'onboarding.guided.continue'),
        onSelect: onNext,
        isSecondary: isEmpty,
      }}
      onBack={onBack}
      finished={finished}
      below={
        !scanning && (
          <div className={styles.ways}>
            {!isEmpty && !isInstalling && missing.length > 0 && (
              <Button size="sm" onClick={() => setInstalling(true)}>
                {t('onboarding.guided.agents.more')}
              </Button>
            )}
            <Button size="sm" onClick={() => setAdding(true)}>
              <Plus aria-hidden />
              {t('onboarding.guided.agents.addOwn')}
            </Button>
            {isEmpty && onBack && (
              <Button size="sm" onClick={onBack}>
                <Laptop aria-hidden />
                {t('onboarding.guided.agents.otherMachine')}
              </Button>
            )}
            <Button size="sm" loading={isLooking} onClick={rescan}>
              <RefreshCw aria-hidden />
              {t('onboarding.guided.agents.rescan')}
            </Button>
          </div>
        )
      }
    >
      {scanning && <AgentsScanningCard />}
      {listed.length > 0 && (
        <ul aria-label={t('onboarding.guided.step.agents')} className={styles.rows}>
          {listed.map((agent) => (
            <FoundAgent key={agent.id} agent={agent} />
          ))}
        </ul>
      )}
      {(isEmpty || isInstalling) && missing.length > 0 && (
        <ul aria-label={t('agentInstall.title')} className={styles.rows}>
          {missing.map((agent) => (
            <AgentToInstall key={agent.id} agent={agent} onInstalled={welcomeAgent} />
          ))}
        </ul>
      )}
      {found[0] && !isInstalling && <AgentPreviewTerminal agent={found[0]} />}
      <AddAgentDialog open={isAdding} onClose={() => setAdding(false)} onAdded={welcomeAgent} />
    </Stage>
  )
}

/**
 * `role="status"` lets a screen reader announce the wait without moving the focus.
 */
function AgentsScanningCard() {
  const t = useTranslation()
  return (
    <div role="status" className={styles.card}>
      <Spinner />
      <div>
        <strong>{t('onboarding.guided.agents.loading')}</strong>
        <p>{t('onboarding.guided.agents.loadingDetail')}</p>
      </div>
    </div>
  )
}

/**
 * Three cases, tried in this order: not installed, signed out, ready. Without a status, as while
 * it loads, an installed agent falls through to ready with the general label, since a sign-in is
 * offered only on an explicit `authenticated: false`.
 */
function FoundAgent({ agent: { id, name, installed } }: { agent: AgentListEntry }) {
  const t = useTranslation()
  const { data: status, refetch } = useQuery(adapterAuthStatusQuery(useBackendClient(), id, null))
  const [isSigningIn, setSigningIn] = useState(false)
  const hint = useMascotHint('listening')
  // Of an agent of the person's own nothing is known, and it says itself when it wants a sign-in.
  const isSignedOut = status?.authenticated === false && !id.startsWith('custom:')
  return (
    <li className={styles.row} {...hint}>
      <AgentMark adapterId={id} />
      <span className={styles.name}>{name}</span>
      {!installed ? (
        <small>{t('settings.agents.binaryPicker.notFound')}</small>
      ) : isSignedOut ? (
        <>
          <small>{t('onboarding.guided.agents.signedOut')}</small>
          <Button
            size="sm"
            aria-label={t('onboarding.guided.agents.signInTo', { name })}
            onClick={() => setSigningIn(true)}
          >
            {t('onboarding.guided.agents.signIn')}
          </Button>
        </>
      ) : (
        <small className={styles.ready}>
          {status?.identity?.label ?? t('onboarding.guided.agents.ready')}
          <Check aria-hidden />
        </small>
      )}
      <AdapterAuthModal
        open={isSigningIn}
        adapterId={id}
        adapterName={name}
        accountId={null}
        attemptScope="get-started"
        onClose={() => setSigningIn(false)}
        onAuthenticated={() => {
          setSigningIn(false)
          // The status at hand is from before the sign-in, so the row would go on saying signed
          // out without this. The dialog closes without waiting for the answer, and a failed read
          // ends up in the query's state instead of being thrown here.
          void refetch()
        }}
      />
    </li>
  )
}
