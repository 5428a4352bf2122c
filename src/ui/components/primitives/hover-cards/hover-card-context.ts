import { createContext } from 'react'
import type { HoverCardParticipant } from './hover-card-coordinator.ts'

/** The hover card that a component stands in, in its trigger or in its panel. */
export const HoverCardContext = createContext<HoverCardParticipant | null>(null)
