/*
 * Combines texts from the caller, or translated ones, with a mascot whose mood follows `typing`
 * and whose snow scene depends on the outfit, reduced motion and a random roll.
 */
import { useState, type ReactNode } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { Mascot } from '#ui/components/mascot/mascot.tsx'
import { chooseSnowScene, useMascotOutfit } from '#ui/components/mascot/season/outfit.ts'
import { useReducedMotion } from '#ui/components/primitives/use-reduced-motion.ts'
import { ConversationEmptyState } from '../elements/message.tsx'

interface TranscriptEmptyStateProps {
  /**
   * Null or undefined falls back to the translated title; an empty string is kept.
   */
  title?: ReactNode
  description?: ReactNode
  /** The person is typing the first prompt. */
  typing: boolean
  /** Stands below the description, such as the session's origin. */
  children?: ReactNode
}

/** Shown before the first prompt. */
export function TranscriptEmptyState({ title, description, typing, children }: TranscriptEmptyStateProps) {
  const t = useTranslation()
  const { snow, snowEvery } = useMascotOutfit()
  // React calls `Math.random` only for the first render, so the roll stays the same when typing
  // renders the component again.
  const [roll] = useState(Math.random)
  const snowScene = chooseSnowScene(snow, useReducedMotion(), snowEvery ? 0 : roll)
  return (
    <ConversationEmptyState
      title={title ?? t('chat.emptyState.title')}
      description={description ?? t('chat.emptyState.description')}
      icon={<Mascot mood={typing ? 'listening' : 'idle'} size={112} followPointer snowScene={snowScene} />}
    >
      {children}
    </ConversationEmptyState>
  )
}
