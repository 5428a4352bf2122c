/*
 * Draws the toolbar over a session: its name and status where no tab names it, then the agent and
 * its state, the place, the account's usage and the toggles for side panes. The session and the
 * toggles come from the caller, while the account list is queried here, for the badge and the name
 * at the usage meter. A place, graph or browser that isn't given leaves out its element.
 */
import { useQuery } from '@tanstack/react-query'
import { GitBranch, Globe, Waypoints } from 'lucide-react'
import type { ReactNode } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { AccountUsageMeter } from '#ui/work/usage/usage-meter.tsx'
import { IconToggleButton } from '#ui/components/primitives/button/icon-button.tsx'
import { PaneToolbar } from '#ui/components/primitives/toolbar/pane-toolbar.tsx'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { accountPlainName, withLabel } from '#ui/work/agents/use-account-data.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { agentAccountsQuery } from '#ui/work/agents/adapter-queries.ts'
import { describeSessionAgent } from '#ui/work/agents/session-agent.ts'
import { signInAttemptOf, useOpenAttemptDialog } from '#ui/work/agents/attempt-dialog.ts'
import { agentStateLabel } from '#ui/session/view/status/state-label.ts'
import { SessionAgentBadge } from '#ui/work/rows/session-agent-badge.tsx'
import { SessionStatusDot } from '../rail/session-status-dot.tsx'
import styles from './content.module.css'

/**
 * `SessionWorkspace` takes these props too and hands them to the header without reading them.
 */
export interface PaneHeaderParts {
  /** The tab above doesn't name it. */
  isNamed: boolean
  /** The name of the session's place; nothing where it has none. */
  placeName?: string | undefined
  /** The session's menu, and what closes its pane. */
  controls?: ReactNode
}

/** The button for something that stands beside the conversation. */
interface SideToggle {
  /**
   * Held by whoever renders the header. The button only reflects it and asks for the change
   * through `toggle`.
   */
  isShown: boolean
  toggle: () => void
}

interface SessionHeaderProps extends PaneHeaderParts {
  session: SessionRecord
  /**
   * Left out where no graph can be drawn, and the button is then missing too.
   */
  graph?: SideToggle
  /** The pages that the session's agent and the person look at. */
  browser?: SideToggle | undefined
}

/** Who works here, where, and on whose account. */
export function SessionHeader({ session, isNamed, placeName, controls, graph, browser }: SessionHeaderProps) {
  const t = useTranslation()
  const { accountId, adapterId, adapterName, label } = session
  // Can be missing, and the usage meter then gets no `onSignIn`. When present, it is given the
  // element that has the focus at the time of the call, not the one at render.
  const openAttempt = useOpenAttemptDialog()
  // Undefined until it is answered. Until then, and when no account matches, the meter shows the
  // adapter's name.
  const { data: accounts } = useQuery(agentAccountsQuery(useBackendClient()))
  // The session marks the CLI's own account with null, so that entry is compared as null whatever
  // its `id` is. With `accountId` null the entry with `isCli` is found; with `a1` it is the entry
  // whose `id` is `a1`, provided it isn't the CLI's. The adapter has to match in both cases.
  const account = accounts?.find(
    ({ baseAdapterId, id, isCli }) => baseAdapterId === adapterId && (isCli ? null : id) === accountId,
  )
  // The label stays the toolbar's accessible name even when the heading is left out.
  return (
    <PaneToolbar aria-label={label} className={styles.header}>
      {isNamed && (
        <>
          <SessionStatusDot session={session} />
          <TruncationTooltip content={label}>
            <h2 className={styles.name}>{label}</h2>
          </TruncationTooltip>
        </>
      )}
      <span className={styles.fact}>
        <SessionAgentBadge identity={describeSessionAgent(session, accounts)} size={13} /> {adapterName} ·{' '}
        {agentStateLabel(t, session)}
      </span>
      {placeName && (
        <TruncationTooltip content={placeName}>
          <span className={styles.place}>
            <GitBranch aria-hidden size={12} />
            <span>{placeName}</span>
          </span>
        </TruncationTooltip>
      )}
      <span className={styles.spacer} />
      <AccountUsageMeter
        adapterId={adapterId}
        accountId={accountId}
        accountName={account ? accountPlainName(withLabel(account, adapterName)) : adapterName}
        onSignIn={openAttempt && (() => openAttempt(signInAttemptOf(session), document.activeElement))}
      />
      {graph && (
        <IconToggleButton label={t('agentGraph.title')} pressed={graph.isShown} onClick={graph.toggle}>
          <Waypoints aria-hidden />
        </IconToggleButton>
      )}
      {browser && (
        <IconToggleButton label={t('browser.pane.title')} pressed={browser.isShown} onClick={browser.toggle}>
          <Globe aria-hidden />
        </IconToggleButton>
      )}
      {controls}
    </PaneToolbar>
  )
}
