import type { MascotMood } from './moods.ts'

export type MascotReaction =
  | 'press'
  | 'giggle'
  | 'excite'
  | 'dizzy'
  | 'tiny'
  | 'startle'
  | 'glance'
  | 'cheer'
  | 'ignore'

/** For how long a poke counts. */
const pokeWindowMs = 4000
const coolDownMs = 5000

const tickles = ['boop', 'roll', 'wiggle', 'hop', 'squeeze'] as const
export type Tickle = (typeof tickles)[number]
/** Tickles that hardly move the mascot. */
const gentleTickles: readonly Tickle[] = ['boop', 'squeeze']

const reactionTo: Record<MascotMood, MascotReaction | 'escalate'> = {
  idle: 'escalate',
  thinking: 'escalate',
  listening: 'escalate',
  wistful: 'escalate',
  found: 'cheer',
  attention: 'glance',
  asleep: 'startle',
  loading: 'tiny',
}

/** What a mascot makes of being poked: the more often, the more of it, until it gets dizzy. Times are milliseconds. */
export class Tickler {
  #pokes: number[] = []
  #isDizzy = false
  #cooldownUntil = 0
  #bag: Tickle[] = []
  #last: Tickle | undefined
  #rolledLeft = true
  readonly #random: () => number

  constructor(random: () => number = Math.random) {
    this.#random = random
  }

  poke(now: number, mood: MascotMood): MascotReaction {
    const fixed = reactionTo[mood]
    if (fixed !== 'escalate') return fixed
    if (this.#isDizzy) return 'ignore'
    if (now < this.#cooldownUntil) return 'tiny'
    this.#pokes = [...this.#pokes.filter((at) => now - at < pokeWindowMs), now]
    const reaction = (['press', 'giggle', 'excite'] as const)[this.#pokes.length - 1]
    if (reaction) return reaction
    this.#isDizzy = true
    return 'dizzy'
  }

  dizzyOver(now: number): void {
    this.#isDizzy = false
    this.#cooldownUntil = now + coolDownMs
  }

  /** Every one comes once before any comes again, and none twice in a row. */
  draw(style: 'full' | 'gentle'): Tickle {
    const fits = (tickle: Tickle) => style === 'full' || gentleTickles.includes(tickle)
    if (!this.#bag.some(fits)) this.#bag = this.#refill()
    const other = this.#bag.findLastIndex((tickle) => fits(tickle) && tickle !== this.#last)
    const [drawn = 'boop'] = this.#bag.splice(other < 0 ? this.#bag.length - 1 : other, 1)
    this.#last = drawn
    return drawn
  }

  #refill(): Tickle[] {
    const bag = [...tickles]
    for (let index = bag.length - 1; index > 0; index -= 1) {
      const other = Math.floor(this.#random() * (index + 1))
      ;[bag[index], bag[other]] = [bag[other]!, bag[index]!]
    }
    if (bag.at(-1) === this.#last) [bag[0], bag[bag.length - 1]] = [bag.at(-1)!, bag[0]!]
    return bag
  }

  /** To one side, then to the other. */
  rollDirection(): 1 | -1 {
    this.#rolledLeft = !this.#rolledLeft
    return this.#rolledLeft ? -1 : 1
  }
}
