import { agentDefaultValue } from './config-options.ts'

/** A model's name without the provider or address that qualifies it. */
const shortForm = (value: string) => value.replace(/^.*[/#]/, '').toLowerCase()

/** Status lines add to a model's name, as in "Opus (1M context)". */
const withoutRemark = (name: string) => name.replace(/[([][^()[\]]*[)\]]\s*$/, '')

const folded = (name: string) => name.trim().toLowerCase()

/** The catalogue's value that an agent means when it reports `reported`, as an id, a part of one or a name. */
export function matchCatalogValue(
  reported: string | null | undefined,
  offered: readonly { value: string; name: string }[],
): string | null {
  if (!reported) return null
  const options = offered.filter(({ value }) => value !== agentDefaultValue)
  const lowered = reported.toLowerCase()
  const named = (spelling: string) => options.find(({ name }) => folded(name) === folded(spelling))
  const pieces = lowered.split('-')
  const match =
    options.find(({ value }) => value === reported) ??
    options.find(({ value }) => shortForm(value) === lowered) ??
    named(reported) ??
    named(withoutRemark(reported)) ??
    options
      .filter(({ value }) => pieces.includes(shortForm(value)))
      .toSorted((a, b) => shortForm(b.value).length - shortForm(a.value).length)[0]
  return match?.value ?? null
}
