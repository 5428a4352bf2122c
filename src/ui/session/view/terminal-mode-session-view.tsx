/*
 * Draws a session through the terminal that its record points to. The terminal is looked up by id
 * in the shared terminals query. Until an entry matches, an empty state with the adapter's name is
 * shown; from then on the terminal view gets the terminal's own state together with the session's
 * folder, repository and task.
 */
import { useQuery } from '@tanstack/react-query'
import { SquareTerminal } from 'lucide-react'
import type { SessionRecord } from '#common/session/record.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { terminalsQuery } from '#ui/foundation/terminals/terminals-query.ts'
import { TerminalSessionView } from '#ui/session/terminal/terminal-session-view.tsx'
import { ConversationEmptyState } from '#ui/session/transcript/rows/elements/message.tsx'

interface TerminalModeSessionViewProps {
  session: SessionRecord
  active: boolean
  collapsed: boolean
}

/** A session whose agent runs as its own program in a terminal. */
export function TerminalModeSessionView({ session, active, collapsed }: TerminalModeSessionViewProps) {
  const { id, terminalId, adapterName, worktreePath, repoId, taskId } = session
  const t = useTranslation()
  const { data: terminal } = useQuery({
    ...terminalsQuery(useBackendClient()),
    // Narrowing here means this view gets one entry or undefined, not the whole list.
    select: (terminals) => terminals.find((each) => each.id === terminalId),
  })
  // Undefined covers a list that is still loading as well as one without this id, so both end in
  // the same empty state.
  if (!terminal) {
    return (
      <ConversationEmptyState
        icon={<SquareTerminal aria-hidden className={iconClass('md')} />}
        title={t('session.terminalMode.title', { name: adapterName })}
        description={t('session.terminalMode.body')}
      />
    )
  }
  return (
    <TerminalSessionView
      terminalId={terminal.id}
      exited={terminal.exited}
      active={active}
      collapsed={collapsed}
      label={t('session.terminalMode.title', { name: adapterName })}
      cwd={worktreePath}
      repoId={repoId}
      {...(taskId && { taskId })}
      sessionId={id}
    />
  )
}
