import { createContext, use, useEffect, useId, useState, type FocusEvent, type ReactNode } from 'react'
import type { MascotMood } from '#ui/components/mascot/moods.ts'
import { createPageValue, usePageValue, type PageValue } from '#ui/foundation/page-value.ts'

interface Claim {
  id: string
  mood: MascotMood
  /** What it thinks of the control. */
  thought: string | null
}

interface Pulse {
  mood: MascotMood
  /** On its way back to what it was. */
  settling: boolean
}

const pulseDelayByMood: Readonly<Record<MascotMood, number>> = {
  idle: 600,
  thinking: 1200,
  found: 1600,
  attention: 1400,
  asleep: 1200,
  listening: 1200,
  wistful: 1200,
  loading: 1200,
}
const settleMs = 200

/** Lets the controls of a page change the mood of its mascot. The last one counts. */
export function createMascotMoods() {
  const claimed = createPageValue<Claim | null>(null)
  const pulse = createPageValue<Pulse | null>(null)
  let timer: ReturnType<typeof setTimeout> | undefined
  return {
    claimed: claimed as Pick<PageValue<Claim | null>, 'read' | 'subscribe'>,
    pulsing: pulse as Pick<PageValue<Pulse | null>, 'read' | 'subscribe'>,
    claim(id: string, mood: MascotMood, thought: string | null = null): void {
      const now = claimed.read()
      if (now?.id !== id || now.mood !== mood || now.thought !== thought) claimed.set({ id, mood, thought })
    },
    release(id: string): void {
      if (claimed.read()?.id === id) claimed.set(null)
    },
    /** For a moment. */
    pulse(this: void, mood: MascotMood): void {
      clearTimeout(timer)
      pulse.set({ mood, settling: false })
      timer = setTimeout(() => {
        pulse.set({ mood, settling: true })
        timer = setTimeout(() => pulse.set(null), settleMs)
      }, pulseDelayByMood[mood])
    },
    stop: (): void => clearTimeout(timer),
  }
}

export type MascotMoods = ReturnType<typeof createMascotMoods>

const MascotMoodContext = createContext<MascotMoods | null>(null)
const NarrationContext = createContext({ isShown: false, speaks: false })

export const useNarration = () => use(NarrationContext)

interface NarrationProviderProps {
  /** Whether there is a mascot. */
  orv: boolean
  /** The mascot says nothing. */
  quiet?: boolean
  children: ReactNode
}

export function OnboardingNarrationProvider({ orv, quiet = false, children }: NarrationProviderProps) {
  const [moods] = useState(createMascotMoods)
  useEffect(() => moods.stop, [moods])
  return (
    <NarrationContext value={{ isShown: orv, speaks: orv && !quiet }}>
      <MascotMoodContext value={orv ? moods : null}>{children}</MascotMoodContext>
    </NarrationContext>
  )
}

const nothing = createPageValue<null>(null)

/** How the mascot feels now, when it would feel `mood` by itself. */
export function useHintedMood(mood: MascotMood): { mood: MascotMood; thought: string | null } {
  const moods = use(MascotMoodContext)
  const claim = usePageValue(moods?.claimed ?? nothing)
  const pulse = usePageValue(moods?.pulsing ?? nothing)
  const pulsed = pulse && !pulse.settling ? pulse.mood : undefined
  return { mood: pulsed ?? claim?.mood ?? mood, thought: claim?.thought ?? null }
}

export const usePulseMascot = (): ((mood: MascotMood) => void) => use(MascotMoodContext)?.pulse ?? ignore
const ignore = () => {}

interface HintHandlers {
  onPointerEnter?: () => void
  onPointerLeave?: () => void
  onFocus?: (event: FocusEvent) => void
  onBlur?: () => void
}

const noHandlers: HintHandlers = {}

/** For a control: the mascot has this mood while the pointer or the keyboard is on it. */
export function useMascotHint(mood: MascotMood, thought?: string): HintHandlers {
  const moods = use(MascotMoodContext)
  const id = useId()
  useEffect(() => () => moods?.release(id), [moods, id])
  if (!moods) return noHandlers
  const claim = () => moods.claim(id, mood, thought)
  const release = () => moods.release(id)
  return {
    onPointerEnter: claim,
    onPointerLeave: release,
    // A press focuses too, and the pointer has claimed already.
    onFocus: ({ target }) => target.matches(':focus-visible') && claim(),
    onBlur: release,
  }
}
