import { useState } from 'react'
import type { MessageKey } from '#contract/messages/english.ts'
import type { MessageValues } from '#contract/messages/format-message.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useRotatingIndex } from '#ui/shell/hooks/use-rotating-index.ts'
import type { OnboardingLine } from './onboarding-lines.ts'

const tipMs = 7_000

export interface Narration {
  line: string | null
  /** What was to be said, where `line` is a tip. */
  lead?: string
  rotation?: { lines: readonly string[]; index: number }
  /** Whoever reads a tip isn't shown the next one. */
  hold: (held: boolean) => void
}

/** The line in the person's language, with one tip after another. `single` keeps to the first. */
export function useNarrationRotation({ lineKey, vars, tips = [] }: OnboardingLine, single = false): Narration {
  const t = useTranslation()
  const [paused, hold] = useState(false)
  const shown = single ? tips.slice(0, 1) : tips
  const index = useRotatingIndex(shown.length, { intervalMs: tipMs, paused })
  // The key is one of many, and each has the values that it takes beside it.
  const translate = t as (key: MessageKey, values?: MessageValues) => string
  const main = lineKey && translate(lineKey, vars)
  if (main === null || shown.length === 0) return { line: main, hold }
  const lines = shown.map((key) => translate(key))
  return { line: lines[0]!, lead: main, rotation: { lines, index }, hold }
}
