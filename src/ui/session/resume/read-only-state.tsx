/*
 * Explains in place of a conversation why there is nothing to read. The kind of session selects
 * the icon and both message keys, which `ReadOnlyState` translates and draws.
 */
import { Bot, Radio, SquareTerminal } from 'lucide-react'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { iconClass, type IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ConversationEmptyState } from '#ui/session/transcript/rows/elements/message.tsx'

export type ReadOnlyKind = 'terminal' | 'external' | 'agent'

const icons: Record<ReadOnlyKind, IconComponent> = { terminal: SquareTerminal, external: Radio, agent: Bot }

/**
 * The kind is part of the keys: "agent" gives `taskDetail.chat.readOnlyEmpty.agent.title`. A new
 * kind therefore needs an icon and two messages, and the type check fails until they exist.
 */
export const readOnlyEmptyState = (
  kind: ReadOnlyKind,
): { titleKey: PlainMessageKey; descriptionKey: PlainMessageKey; icon: IconComponent } => ({
  titleKey: `taskDetail.chat.readOnlyEmpty.${kind}.title`,
  descriptionKey: `taskDetail.chat.readOnlyEmpty.${kind}.description`,
  icon: icons[kind],
})

/** Shown for a session that has no conversation to read. */
export function ReadOnlyState({ kind }: { kind: ReadOnlyKind }) {
  const t = useTranslation()
  const { titleKey, descriptionKey, icon: Icon } = readOnlyEmptyState(kind)
  return (
    <ConversationEmptyState
      icon={<Icon aria-hidden className={iconClass('md')} />}
      title={t(titleKey)}
      description={t(descriptionKey)}
    />
  )
}
