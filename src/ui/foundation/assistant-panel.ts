import { parseJson, recordOf, textOf } from '#common/json/read.ts'
import { leaveLauncherFor, readLauncherState } from './launcher/launcher-state.ts'
import { createPageValue, usePageValue } from './page-value.ts'

export type PanelTab = 'chat' | 'terminal'

/** The docked assistant of this window. */
export interface AssistantPanel {
  /** The panel was open once, and keeps what is in it. */
  mounted: boolean
  open: boolean
  tab: PanelTab
  /** Null for a chat that hasn't begun. */
  chatId: string | null
  /** The chat that an earlier run of the page showed. It may be gone by now. */
  restoredChatId: string | null
  docked: boolean
  /** Each new number asks for the focus. */
  openRequest: number
}

/** Names the draft of a chat that hasn't begun. */
export const askOrvaneDraft = 'ask-orvane'

const storageKey = 'orvane.askOrvane'

function readStored(): AssistantPanel {
  const { open, tab, chatId, docked } = recordOf(parseJson(localStorage.getItem(storageKey) ?? '')) ?? {}
  const restoredChatId = textOf(chatId) ?? null
  return {
    mounted: open === true,
    open: open === true,
    tab: tab === 'terminal' ? 'terminal' : 'chat',
    chatId: restoredChatId,
    restoredChatId,
    docked: docked !== false,
    openRequest: 0,
  }
}

const panel = createPageValue(readStored())

export const useAssistantPanel = (): AssistantPanel => usePageValue(panel)

export function changeAssistantPanel(changes: Partial<AssistantPanel>): void {
  const next = { ...panel.read(), ...changes }
  panel.set(next)
  const { open, tab, chatId, docked } = next
  try {
    localStorage.setItem(storageKey, JSON.stringify({ open, tab, chatId, docked }))
  } catch (err) {
    // Only the next page doesn't know it.
    reportError(err)
  }
}

/** Without a session it shows the chat that it showed last; null begins a new one. */
export function openAskOrvane({ tab = 'chat', sessionId }: { tab?: PanelTab; sessionId?: string | null } = {}): void {
  leaveLauncherFor()
  const { openRequest } = panel.read()
  const chat = sessionId === undefined ? {} : { chatId: sessionId }
  changeAssistantPanel({ mounted: true, open: true, tab, ...chat, openRequest: openRequest + 1 })
}

/** Shows a chat that has just begun, unless the person has gone on to another one by then. */
export function showStartedChat(sessionId: string): void {
  if (panel.read().chatId === null) changeAssistantPanel({ chatId: sessionId })
}

/** For a chat that was put away. The person may look at another one by then. */
export function leaveChat(sessionId: string): void {
  if (panel.read().chatId === sessionId) changeAssistantPanel({ chatId: null })
}

export const closeAskOrvane = (): void => changeAssistantPanel({ open: false })

/** The key of a tab closes the panel while that tab is shown. Under the launcher it isn't. */
export function toggleAskOrvane(tab: PanelTab): void {
  const shown = panel.read()
  if (shown.open && shown.tab === tab && !readLauncherState().launcherOpen) closeAskOrvane()
  else openAskOrvane({ tab })
}
