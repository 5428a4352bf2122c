import { createContext, use, useLayoutEffect, type ReactNode } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { useSessionFacts } from '#ui/session/transcript/requests/session-record.ts'
import { sessionDrafts } from './drafts/session-drafts.ts'
import { PromptComposer, type PromptComposerProps } from './prompt-composer.tsx'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'

/** The hotkey zone in which the dictation key works for composers below; null for none. */
const DictationHotkeyScope = createContext<string | null>(null)
export const useDictationHotkeyScope = (): string | null => use(DictationHotkeyScope)

const labelOf = ({ label }: SessionRecord) => label

export interface SessionDraftComposerProps extends Omit<PromptComposerProps, 'draft' | 'dictationTarget'> {
  sessionId: string
  /** Called with the draft's text at first and after each change, before it is painted. */
  onTextCommitted?: (text: string) => void
  dictationHotkeyScope?: string | null
}

/** A composer for a session's stored draft. */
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

/** How much of the model's context a session uses, from its record. */
export interface SessionUsage {
  contextUsage: unknown
  contextCost: unknown
  contextPromptCache: unknown
}

export interface SessionComposerWithUsageProps extends SessionDraftComposerProps {
  /** An earlier reading, shown until the session reports its usage. */
  lastUsage?: unknown
  renderUsage: (usage: SessionUsage) => ReactNode
}

const usageOf = ({ usage, promptCache }: SessionRecord) => ({ usage, promptCache })

/** A `SessionDraftComposer` with the session's context usage beside the send button. */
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
