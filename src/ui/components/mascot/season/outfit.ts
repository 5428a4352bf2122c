import { createContext, use } from 'react'

export type SeasonKit = typeof import('./season-kit.tsx')

/** What mascots wear, and what falls around them. */
export interface MascotOutfit {
  outfit: { knit: 'winter' } | null
  /** Missing until it is loaded; nothing is worn before. */
  kit: SeasonKit | null
  /** Whether there is any snow. */
  snow: boolean
  /** Snow falls each time, and not only now and then. */
  snowEvery: boolean
}

export const plainOutfit: MascotOutfit = { outfit: null, kit: null, snow: false, snowEvery: false }

const OutfitContext = createContext(plainOutfit)
export const OutfitProvider = OutfitContext.Provider
export const useMascotOutfit = (): MascotOutfit => use(OutfitContext)

/** From the first of December until the sixth of January, by the person's own calendar. */
export function isSnowSeason(now: Date): boolean {
  const [month, day] = [now.getMonth(), now.getDate()]
  return month === 11 || (month === 0 && day <= 6)
}

export type SnowScene = 'falling' | 'lying' | null

/** Every third time. `roll` is drawn once for a view, from 0 to 1. Whoever wants no motion sees it lie. */
export function chooseSnowScene(snow: boolean, reducedMotion: boolean, roll: number): SnowScene {
  if (!snow || roll >= 1 / 3) return null
  return reducedMotion ? 'lying' : 'falling'
}
