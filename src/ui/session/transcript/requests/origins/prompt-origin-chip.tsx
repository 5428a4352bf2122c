/*
 * Shows where a prompt came from if the person didn't type it, and names the kind of such prompts.
 * `PromptOriginChip` picks a chip by the origin's kind, and TypeScript narrows the origin for
 * each. The session and subagent chips can lead to a conversation: the first through the
 * `onOpenSender` prop, the second through `OpenSubagentContext`. Without these, the same text is
 * shown but can't be pressed. `CutText` draws both forms.
 */
import { useQuery } from '@tanstack/react-query'
import { createContext, use, type ReactNode } from 'react'
import type { SessionOrigin, SystemPromptReason } from '#common/records/session-origin.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import { describeSessionAgent } from '#ui/work/agents/session-agent.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { agentAccountsQuery } from '#ui/work/agents/adapter-queries.ts'
import { shortSessionId } from '#ui/session/view/status/session-facts.ts'
import { SessionAgentBadge } from '#ui/work/rows/session-agent-badge.tsx'
import { useSessionRecord } from '../session-record.ts'
import styles from './prompt-origin-chip.module.css'

/**
 * Picks the member of the union with this `kind`, so that each chip can read the fields which only
 * its origin has.
 */
type OriginOf<Kind extends SessionOrigin['kind']> = Extract<SessionOrigin, { kind: Kind }>

export interface PromptOriginChipProps {
  origin: SessionOrigin
  /** Opens the session that sent the prompt. */
  onOpenSender: ((sender: SessionRecord) => void) | undefined
  /** Whether the chip begins with "From:". */
  showFrom?: boolean
}

/** Shows who sent a prompt that the person didn't write. */
export function PromptOriginChip({ origin, onOpenSender, showFrom = true }: PromptOriginChipProps): ReactNode {
  switch (origin.kind) {
    case 'orvane':
      return <OrvaneOriginChip origin={origin} showFrom={showFrom} />
    case 'automation':
      return <AutomationOriginChip item={origin.item} showFrom={showFrom} />
    case 'session':
      return <SessionOriginChip origin={origin} onOpenSender={onOpenSender} showFrom={showFrom} />
    case 'subagent':
      return <SubagentOriginChip origin={origin} />
    // An origin of another kind has no chip.
    default:
      return null
  }
}

function From() {
  const t = useTranslation()
  return <strong>{t('chat.promptOrigin.from')}</strong>
}

/**
 * `satisfies` makes a reason without a text a type error, while `as const` keeps the exact message
 * keys.
 */
const reasonKeys = {
  limit_continue: 'chat.promptOrigin.orvaneLimitContinue',
  turn_retry: 'chat.promptOrigin.orvaneTurnRetry',
  command_run: 'chat.promptOrigin.orvaneCommandRun',
} as const satisfies Record<SystemPromptReason, PlainMessageKey>

/**
 * `showFrom` also governs the reason here: without it, only the sender's name is left.
 */
export function OrvaneOriginChip({ origin, showFrom }: { origin: OriginOf<'orvane'>; showFrom: boolean }) {
  const t = useTranslation()
  return (
    <span data-chat-search-skip className={styles.chip}>
      {showFrom && <From />}
      <span>{t('chat.promptOrigin.orvane')}</span>
      {showFrom && <CutText className={styles.quiet}>{t(reasonKeys[origin.reason])}</CutText>}
    </span>
  )
}

export function AutomationOriginChip({ item, showFrom }: { item: string; showFrom: boolean }) {
  const t = useTranslation()
  // The item appears in the tooltip, which needs a pointer or focus, so the chip also holds it as
  // hidden text for screen readers.
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <span data-chat-search-skip className={styles.chip}>
          {showFrom && <From />}
          <span>{t('chat.promptOrigin.automation')}</span>
          <VisuallyHidden>{item}</VisuallyHidden>
        </span>
      </TooltipTrigger>
      <TooltipContent className={styles.item}>{item}</TooltipContent>
    </Tooltip>
  )
}

export function SessionOriginChip({
  origin: { sessionId },
  onOpenSender,
  showFrom,
}: {
  origin: OriginOf<'session'>
  onOpenSender: ((sender: SessionRecord) => void) | undefined
  showFrom: boolean
}) {
  // Can be undefined, for instance when no record of the session is at hand. The chip then shows
  // the short id without a badge and can't be pressed.
  const sender = useSessionRecord(sessionId)
  // `||` lets an empty label fall back to the short id too. The text is a button only if the
  // sender has a `taskId` and `onOpenSender` is given.
  const label = sender?.label || shortSessionId(sessionId)
  return (
    <span data-chat-search-skip className={styles.chip}>
      {showFrom && <From />}
      {showFrom && sender && <SenderBadge sender={sender} />}
      <CutText onPress={sender?.taskId && onOpenSender ? () => onOpenSender(sender) : undefined}>{label}</CutText>
    </span>
  )
}

function SenderBadge({ sender }: { sender: SessionRecord }) {
  // `accounts` is undefined until the query has answered, so the badge is first described without
  // them and drawn again afterwards.
  const { data: accounts } = useQuery(agentAccountsQuery(useBackendClient()))
  const identity = describeSessionAgent(sender, accounts)
  // The badge is a picture without text, so it is announced by the name of the harness.
  return <SessionAgentBadge identity={identity} size={13} role="img" aria-label={identity.harnessName} />
}

/** Opens the conversation of a subagent, by its tool call. Null in views that have no place for it. */
export const OpenSubagentContext = createContext<((toolCallId: string) => void) | null>(null)

export function SubagentOriginChip({ origin: { action, name, toolCallId } }: { origin: OriginOf<'subagent'> }) {
  const t = useTranslation()
  // Null where no provider is above, and then the text is not a button.
  const openSubagent = use(OpenSubagentContext)
  // Any action other than `stop` reads as a prompt to the subagent.
  const key = action === 'stop' ? 'chat.promptOrigin.subagentStop' : 'chat.promptOrigin.subagentTo'
  return (
    <span data-chat-search-skip className={styles.chip}>
      <CutText onPress={openSubagent ? () => openSubagent(toolCallId) : undefined}>{t(key, { name })}</CutText>
    </span>
  )
}

interface CutTextProps {
  /**
   * Must be a plain string, because it is used twice: as the visible text and as the tooltip's
   * content.
   */
  children: string
  /**
   * Applies to the plain text only; a button has the link style instead.
   */
  className?: string | undefined
  /** When given, the text is a button. */
  onPress?: (() => void) | undefined
}

/** A text on one line, whose tooltip shows what is cut off. */
const CutText = ({ children, className, onPress }: CutTextProps) => (
  <TruncationTooltip content={children}>
    {onPress ? (
      <button type="button" className={styles.link} onClick={onPress}>
        {children}
      </button>
    ) : (
      <span className={className ? `${styles.text} ${className}` : styles.text}>{children}</span>
    )}
  </TruncationTooltip>
)

/**
 * Used only for prompts with which a session was started; see `promptOriginKindKey`.
 */
const roleKeys = {
  delegate: 'chat.promptOrigin.kind.delegate',
  reviewer: 'chat.promptOrigin.kind.reviewer',
  handoff: 'chat.promptOrigin.kind.handoff',
} as const

/** The name for prompts of this origin. @uncalled */
export function promptOriginKindKey(origin: SessionOrigin): PlainMessageKey {
  switch (origin.kind) {
    case 'automation':
      // A phase other than `first` counts as a follow-up.
      return origin.phase === 'first'
        ? 'chat.promptOrigin.kind.automationFirst'
        : 'chat.promptOrigin.kind.automationFollowUp'
    case 'orvane':
      return reasonKeys[origin.reason]
    case 'session':
      // Has to come before the role: a message sent to a running session by a reviewer is still a
      // message, not a review request.
      if (origin.via === 'session_send') return 'chat.promptOrigin.kind.message'
      // A session that was started without a role gets the general name for a first prompt.
      return origin.role ? roleKeys[origin.role] : 'chat.promptOrigin.kind.starter'
    // Covers subagent prompts too, which have no name of their own here.
    default:
      return 'chat.promptOrigin.kind.starter'
  }
}
