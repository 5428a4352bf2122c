/*
 * Turns a session into the model of a list row: badge, name, status line and dot. The state text
 * is computed once and used for the visible line, its plain-text twin and the dot's label, so the
 * three agree. The line ends with a place, which the caller may give and which otherwise comes
 * from the session's folder.
 */
import { Clock, MonitorUp } from 'lucide-react'
import type { ListedAgentAccount } from '#common/agents/accounts.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { baseName } from '#common/text/base-name.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { StatusDot } from '#ui/components/primitives/badges/badge.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { describeSessionAgent } from '#ui/work/agents/session-agent.ts'
import { sessionStatusDot } from '../status/status-dot.ts'
import { sessionWaitReason } from '../view/status/attention.ts'
import { agentStateLabel, turnRetryWaitText, usageLimitWait } from '../view/status/state-label.ts'
import type { ResourceRowModel } from '#ui/work/menus/resource-row-model.ts'
import styles from '#ui/work/rows/rows.module.css'
import { SessionAgentBadge } from '#ui/work/rows/session-agent-badge.tsx'
import { homeKindOf } from '#ui/work/rows/session-home.ts'
import { toneClass } from './tone-class.ts'

interface SessionRowContext {
  t: Translator
  accounts?: readonly ListedAgentAccount[] | undefined
  /** Shown instead of the folder in which the session works. */
  place?: string | undefined
  now?: number | undefined
}

/**
 * Takes `now` from the caller so that several rows can be worked out for the same moment; without
 * it, each call reads the clock.
 */
export function sessionRowModel(session: SessionRecord, context: SessionRowContext): ResourceRowModel {
  // The defaults apply to undefined alone, so an empty `place` is kept as given.
  const { t, accounts, place = placeOf(session, t), now = Date.now() } = context
  const state = agentStateLabel(t, session, now)
  const { tone, pulse } = sessionStatusDot(session)
  // A clock marks the states that have a retry or a usage limit to wait for; either function
  // answers null when there is no such wait.
  const isTimed = turnRetryWaitText(t, session, now) !== null || usageLimitWait(t, session, now) !== null
  return {
    tone: 'session',
    icon: <SessionAgentBadge identity={describeSessionAgent(session, accounts)} size={16} />,
    name: session.label,
    emphasis: sessionWaitReason(session).waiting,
    meta: (
      <span className={styles.meta}>
        {isTimed && <Clock aria-hidden className={iconClass('sm')} />}
        <span className={toneClass(tone)}>{state}</span>
        {` · ${place}`}
      </span>
    ),
    metaText: `${state} · ${place}`,
    dot: (
      <span className={styles.meta}>
        {session.external && <MonitorUp aria-hidden className={iconClass('sm')} />}
        <StatusDot size="sm" role="img" aria-label={state} pulse={pulse} tone={tone} />
      </span>
    ),
  }
}

/**
 * The task folder is checked first, so such a session is called global even if it has a path.
 * Otherwise the last part of the path is shown, and an empty or absent path gets its own text.
 */
function placeOf(session: SessionRecord, t: Translator): string {
  if (homeKindOf(session) === 'task-folder') return t('taskDetail.session.global')
  return session.worktreePath ? baseName(session.worktreePath) : t('taskDetail.worktree.noPath')
}
