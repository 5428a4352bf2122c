import { hashKey } from '@tanstack/react-query'

/**
 * `theirs`, with every field that `ours` has changed since both were `base`. Fields of one of `parts` make sense only
 * together: when one of them was changed, all are taken from `ours`.
 */
export function mergeFields<Fields extends object>(
  base: Fields,
  theirs: Fields,
  ours: Fields,
  parts: readonly (readonly (keyof Fields)[])[] = [],
): Fields {
  const isChanged = (field: keyof Fields) => hashKey([ours[field]]) !== hashKey([base[field]])
  const changed = (Object.keys({ ...base, ...ours }) as (keyof Fields)[]).filter(isChanged)
  const merged = { ...theirs }
  for (const field of [...changed, ...parts.filter((part) => part.some(isChanged)).flat()]) {
    if (ours[field] === undefined) delete merged[field]
    else merged[field] = ours[field]
  }
  return merged
}
