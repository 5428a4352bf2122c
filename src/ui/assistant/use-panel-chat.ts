/*
 * Gathers the facts from which resolvePanelChat decides what the panel shows: the roster, the
 * archived chats, and the result of reading both again. The archive is wanted only after the
 * roster has loaded without the chat, and the second reading starts only while neither list has
 * it. State kept between renders bridges the gaps while lists change.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useEffect, useState } from 'react'
import type { ArchivedSession } from '#common/session/archived-session.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { changeAssistantPanel, useAssistantPanel } from '#ui/foundation/assistant-panel.ts'
import { useAgentSessions, useArchivedPanelChats } from '#ui/session/data/roster.ts'
import { resolvePanelChat, type PanelChatFacts, type PanelChatTarget } from './resolve-panel-chat.ts'

const panelChats = (sessions: readonly SessionRecord[]) =>
  sessions
    .filter(({ scope }) => scope === 'panel')
    .toSorted((one, other) => other.createdAt.localeCompare(one.createdAt))

/** The chats with the assistant, and the one that its panel shows. */
export function usePanelChat(): { chats: readonly SessionRecord[]; target: PanelChatTarget; lookAgain: () => void } {
  const queryClient = useQueryClient()
  const { chatId, restoredChatId } = useAssistantPanel()
  const { data: chats = [], isSuccess: isRosterLoaded } = useAgentSessions(panelChats)
  const live = chats.find(({ id }) => id === chatId)
  const archivedChats = useArchivedPanelChats(chatId !== null && isRosterLoaded && !live)
  const archived = archivedChats.chats.find(({ sessionId }) => sessionId === chatId)
  const [held, setHeld] = useState<ArchivedSession>()
  // Setting state while rendering is fine here because the comparison stops it on the next pass.
  // The copy lets a chat that is being restored stay visible after the archive has dropped it.
  if (archived && archived !== held) setHeld(archived)
  // The chat's id is kept with the state, so that an answer about one chat doesn't count for the
  // next one chosen.
  const [lookup, setLookup] = useState<{ chatId: string; state: PanelChatFacts['lookup'] }>()
  const [attempt, setAttempt] = useState(0)

  const isMissing = chatId !== null && isRosterLoaded && !live && !archived
  useEffect(() => {
    if (!isMissing) return
    let isWanted = true
    // Without `throwOnError`, refetchQueries swallows a failure, and a chat would be called gone
    // although a list was never read.
    const read = (queryKey: readonly unknown[]) =>
      queryClient.refetchQueries({ queryKey, exact: true }, { throwOnError: true })
    const settle = (state: PanelChatFacts['lookup']) => {
      if (!isWanted) return
      setLookup({ chatId, state })
      // While the mark stands, resolvePanelChat never gets as far as 'gone' for this chat.
      if (state === 'answered') changeAssistantPanel({ restoredChatId: null })
    }
    Promise.all([read(queryKeys.agentSessions()), read(queryKeys.archivedSessions.panel())]).then(
      () => settle('answered'),
      () => settle('failed'),
    )
    return () => void (isWanted = false)
  }, [isMissing, chatId, queryClient, attempt])

  const isRestoredLive = live !== undefined && live.id === restoredChatId
  useEffect(() => {
    if (isRestoredLive) changeAssistantPanel({ restoredChatId: null })
  }, [isRestoredLive])

  const target = resolvePanelChat({
    chatId,
    live,
    isRosterLoaded,
    archived,
    archivedRead: archivedChats.failed ? 'failed' : archivedChats.settled ? 'settled' : 'pending',
    lookup: lookup?.chatId === chatId ? lookup.state : 'pending',
    held,
    restoredChatId,
  })
  return {
    chats,
    target,
    // Clearing the lookup brings back 'looking', and the raised attempt makes the effect read both
    // lists again if the chat is still missing.
    lookAgain() {
      setLookup(undefined)
      setAttempt((before) => before + 1)
    },
  }
}
