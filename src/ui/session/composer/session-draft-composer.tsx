import { createContext, use, useLayoutEffect, type ReactNode } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { useSessionFacts } from '#ui/session/transcript/requests/session-record.ts'
import { sessionDrafts } from './drafts/session-drafts.ts'
import { PromptComposer, type PromptComposerProps } from './prompt-composer.tsx'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'

/** Which dictation keys reach the composer and what stands in it; null for none. */
const DictationHotkeyScope = createContext<string | null>(null)
export const useDictationHotkeyScope = (): string | null => use(DictationHotkeyScope)

const labelOf = ({ label }: SessionRecord) => label

export interface SessionDraftComposerProps extends Omit<PromptComposerProps, 'draft' | 'dictationTarget'> {
  sessionId: string
  /** Hears of the draft's text at first and after each change, before it is painted. */
  onTextCommitted?: (text: string) => void
  dictationHotkeyScope?: string | null
}

/** A composer that writes a session's stored draft. */
export function SessionDraftComposer({
  sessionId,
  onTextCommitted,
  dictationHotkeyScope = null,
  ...composer
}: SessionDraftComposerProps) {
  const draft = sessionDrafts.draftOf(sessionId)
  const committed = useLatest(onTextCommitted)
  const target = useSessionFacts(sessionId, labelOf) ?? null
  useLayoutEffect(() => {
    const tell = () => committed.current?.(draft.read().text)
    tell()
    return draft.subscribe(tell)
  }, [draft, committed])
  return (
    <DictationHotkeyScope value={dictationHotkeyScope}>
      <PromptComposer {...composer} draft={draft} dictationTarget={target} />
    </DictationHotkeyScope>
  )
}

/** How much of the agent's memory a session takes, as its record tells it. */
export interface SessionUsage {
  contextUsage: unknown
  contextCost: unknown
  contextPromptCache: unknown
}

export interface SessionComposerWithUsageProps extends SessionDraftComposerProps {
  /** Of an earlier reading, until the session tells its own. */
  lastUsage?: unknown
  renderUsage: (usage: SessionUsage) => ReactNode
}

const usageOf = ({ usage, promptCache }: SessionRecord) => ({ usage, promptCache })

/** The same with the session's live usage beside the send button. */
export function SessionComposerWithUsage({
  lastUsage,
  renderUsage,
  children,
  ...composer
}: SessionComposerWithUsageProps) {
  const live = useSessionFacts(composer.sessionId, usageOf)
  const usage = { contextUsage: live?.usage ?? lastUsage, contextPromptCache: live?.promptCache }
  return (
    <SessionDraftComposer {...composer}>
      {renderUsage({ ...usage, contextCost: costOf(usage.contextUsage) })}
      {children}
    </SessionDraftComposer>
  )
}

const costOf = (usage: unknown) => (usage as { cost?: unknown } | null | undefined)?.cost
