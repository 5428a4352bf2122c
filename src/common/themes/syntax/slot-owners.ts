import { isRecord } from '#common/json/read.ts'
import { listSlotChain } from './slots.ts'

/** The layers of code colours, highest first. */
const owners = ['own', 'base', 'orvane'] as const

export interface SlotOwner {
  owner: (typeof owners)[number]
  /** The colour as that layer writes it. */
  value: string
}

/** Colours by slot, each a text or a record with a `color`. */
export type SyntaxColors = Readonly<Record<string, unknown>>

/** Whose colour each slot shows. The ground is no colour of words. */
export function syntaxSlotOwners(
  orvane: SyntaxColors,
  base: SyntaxColors = {},
  own: SyntaxColors = {},
): Map<string, SlotOwner> {
  const layers = { own, base, orvane }
  const colorOf = (layer: SyntaxColors, name: string) => {
    const entry = Object.hasOwn(layer, name) ? layer[name] : undefined
    const color = isRecord(entry) ? entry.color : entry
    return typeof color === 'string' ? color : undefined
  }
  const find = (slot: string): SlotOwner | undefined => {
    for (const owner of owners) {
      for (const name of listSlotChain(slot)) {
        const value = colorOf(layers[owner], name)
        if (value !== undefined) return { owner, value }
      }
    }
    return undefined
  }
  const found = new Map<string, SlotOwner>()
  for (const layer of [orvane, base, own]) {
    for (const slot of Object.keys(layer)) {
      const owner = slot !== 'background' && colorOf(layer, slot) !== undefined ? find(slot) : undefined
      if (owner) found.set(slot, owner)
    }
  }
  return found
}
