import type { SessionConfigOption } from '#common/session/acp.ts'

const isModelOption = ({ category }: SessionConfigOption) => category === 'model'
const choicesOf = (option: SessionConfigOption) => ('options' in option ? option.options : [])
const listing = (option: SessionConfigOption) => JSON.stringify(choicesOf(option))

/**
 * Gives every account of an agent the same list of models, so that switching between accounts does not change what can be
 * chosen. Answers the same map when nothing differs.
 */
export function alignAccountConfigOptions(
  byAccount: ReadonlyMap<string, readonly SessionConfigOption[]>,
  reference: readonly SessionConfigOption[],
): ReadonlyMap<string, readonly SessionConfigOption[]> {
  const longest = () =>
    [...byAccount.values()]
      .map((options) => options.find(isModelOption))
      .reduce(
        (best, option) => (option && (!best || choicesOf(option).length > choicesOf(best).length) ? option : best),
        undefined,
      )
  const model = reference.find(isModelOption) ?? longest()
  if (!model) return byAccount
  const differs = (option: SessionConfigOption) => isModelOption(option) && listing(option) !== listing(model)
  if (![...byAccount.values()].some((options) => options.some(differs))) return byAccount
  const align = (option: SessionConfigOption) =>
    differs(option) ? ({ ...option, options: choicesOf(model) } as SessionConfigOption) : option
  return new Map(
    [...byAccount].map(([account, options]) => [account, options.some(differs) ? options.map(align) : options]),
  )
}
