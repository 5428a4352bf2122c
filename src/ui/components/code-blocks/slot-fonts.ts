import { createContext } from 'react'

/** The slant and weight of each syntax slot. Colours are style variables, and follow the theme by themselves. */
export type SlotFonts = Readonly<Record<string, { font_style?: 'italic'; font_weight?: number }>>

/** The theme provides the fonts. Outside of it, code is upright and regular. */
export const SlotFontsContext = createContext<SlotFonts>({})
