import type { Construct, Effects, Extension, TokenizeContext } from 'micromark-util-types'
import type { WorkBudget } from './work-budget.ts'

/**
 * Makes the parser charge a budget, without a change to what it reads. The parser has no hook for that, but it shows
 * every construct the tools it works with: this one recognises nothing, and gives the tools a meter.
 */
export function meterParser(budget: WorkBudget): Extension {
  const meteredTools = new WeakSet<Effects>()

  const createMeter = (charge: (context: TokenizeContext) => void): Construct => ({
    name: 'workMeter',
    // It runs where another construct makes the parser stop, and is no reason to stop itself.
    previous: () => false,
    tokenize(effects, _ok, nok) {
      if (!meteredTools.has(effects)) {
        meteredTools.add(effects)
        meterTools(effects, this, budget)
      }
      charge(this)
      return nok
    },
  })

  // What failed here may have looked back over all that was read of this piece of text.
  const failure = createMeter(({ events }) => budget.spend(1 + events.length / 64))
  // Each run of markers is compared with all before it in the end.
  const emphasis = createMeter(({ events }) => budget.spend(events.length / 16))
  const labelEnd = createMeter((context) =>
    budget.spend((readLength(context) + context.parser.defined.length + context.events.length) / 64),
  )
  const definition = createMeter(({ parser }) => budget.spend(parser.defined.length / 64))
  // Setext underlines and lazy lines make the parser move all that it has.
  const setextUnderline = createMeter(({ events }) => budget.spend(events.length / 32))
  const line = createMeter((context) => {
    const followsLazyLine = context.parser.lazy[context.now().line - 1]
    if (followsLazyLine) budget.spend(context.events.length / 16)
  })
  const nothing = createMeter(() => {})

  const on = (characters: string, construct: Construct) =>
    Object.fromEntries(characters.split('').map((character) => [character.charCodeAt(0), construct]))
  return {
    document: { ...on('>*+-0123456789', nothing), null: line },
    contentInitial: on('[', definition),
    flow: { ...on('=-', setextUnderline), null: nothing },
    string: { ...on('&\\', nothing), null: failure },
    text: { ...on('!$&<[\\`', nothing), ...on('*_~', emphasis), ...on(']', labelEnd), null: failure },
  }
}

/** Every piece that the parser tells apart passes through several lists. */
const unitsPerToken = 8

/** A line shows one of them for every quote and list item that it lies in. */
const containerMarks = new Set(['blockQuotePrefix', 'listItemIndent', 'listItemPrefix'])

function meterTools(effects: Effects, context: TokenizeContext, budget: WorkBudget): void {
  const { consume, enter } = effects
  let line = 0
  let depth = 0
  effects.consume = (code) => {
    budget.spend(1)
    consume(code)
  }
  // The parser joins neighbouring pieces of plain text at the end, and moves all that follows for each of them. Joined
  // at once, they cost nothing, and the parser finds none.
  effects.enter = (type, fields) => {
    budget.spend(unitsPerToken)
    if (containerMarks.has(type)) {
      const { line: current } = context.now()
      depth = current === line ? depth + 1 : 1
      line = current
      budget.enterNode(depth)
    }
    const previous = type === 'data' ? context.events.at(-1)?.[1] : undefined
    if (previous?.type !== 'data') return enter(type, fields)
    context.events.length -= 2
    const joined = enter(type, fields)
    joined.start = previous.start
    return joined
  }
}

/** How many characters of the current piece of text are read. */
function readLength(context: TokenizeContext): number {
  const { offset } = context.now()
  return offset - (context.events[0]?.[1].start.offset ?? offset)
}
