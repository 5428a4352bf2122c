import type { OptionGroups } from './option-groups.ts'

/** Null for what says nothing, because it is the default. */
export const nonDefaultValue = (text: string | null | undefined): string | null =>
  !text || text.toLowerCase() === 'default' ? null : text

/** What is chosen beside the defaults, in few words. */
export const summarizePicks = ({ groups }: Pick<OptionGroups, 'groups'>): string =>
  groups
    .flatMap(({ options, selected, selectedLabel }) => {
      if (selectedLabel !== undefined) return []
      return nonDefaultValue(options.find(({ value }) => value === selected)?.name) ?? []
    })
    .join(' · ')
