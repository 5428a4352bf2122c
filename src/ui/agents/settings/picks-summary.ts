import type { OptionGroups } from './option-groups.ts'

/** The text, or null when it only names the default and so needn't be shown. */
export const nonDefaultValue = (text: string | null | undefined): string | null =>
  !text || text.toLowerCase() === 'default' ? null : text

/** The choices that differ from the defaults, in few words. */
export const summarizePicks = ({ groups }: Pick<OptionGroups, 'groups'>): string =>
  groups
    .flatMap(({ options, selected, selectedLabel }) => {
      if (selectedLabel !== undefined) return []
      return nonDefaultValue(options.find(({ value }) => value === selected)?.name) ?? []
    })
    .join(' · ')
