import { useCallback, useMemo, useRef, useState } from 'react'
import type { AvailableCommand } from '#common/session/acp.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { isAtRest } from '#ui/session/view/cards/facts-of-session.ts'
import { listOpenMs, useRepoCommands } from '#ui/work/composer/repo-commands.ts'
import { useSessionCommands } from '#ui/work/composer/session-commands.ts'

/** Slash commands that are read when somebody begins to type one. */
export interface SlashCommands {
  commands: readonly AvailableCommand[]
  request: () => void
}

const none: readonly AvailableCommand[] = []

/**
 * The slash commands of a session's agent. A running chat reports its own; for others, those of the folder are read.
 */
export function useSlashCommands(session: SessionRecord): SlashCommands {
  const { adapterId, id, strategy, worktreePath } = session
  const isLiveChat = strategy !== 'terminal' && !isAtRest(session)
  const [version, setVersion] = useState<number>()
  const askedAt = useRef(-Infinity)
  const live = useSessionCommands(id, version, { enabled: isLiveChat })
  const ofRepo = useRepoCommands(isLiveChat ? undefined : adapterId, worktreePath, { onDemand: true })

  const { request: requestOfRepo } = ofRepo
  const request = useCallback(() => {
    if (!isLiveChat) return requestOfRepo()
    const now = performance.now()
    if (now - askedAt.current < listOpenMs) return
    askedAt.current = now
    setVersion((before = 0) => before + 1)
  }, [isLiveChat, requestOfRepo])
  const commands = (isLiveChat ? live : ofRepo).commands ?? none
  return useMemo(() => ({ commands, request }), [commands, request])
}
