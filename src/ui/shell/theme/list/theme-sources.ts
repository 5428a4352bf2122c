/*
 * Lays theme families out as tiles for one group of the theme list. A family with at most one dark
 * and one light theme shares a tile; one with more of either gets a tile for each theme.
 */
import type { PageThemeFamily } from './theme-families.ts'
import type { ThemeFileProblems } from './theme-problems.ts'

/** One tile of the theme list. */
export interface ThemeSource {
  id: string
  group: 'built-in' | 'yours'
  label: { text: string }
  /** The ids of the themes for the two slots. */
  dark?: string
  light?: string
  /** Stands for a file that gave no themes. */
  placeholder?: true
  file?: string
  problems?: ThemeFileProblems
}

export function buildThemeSources(families: readonly PageThemeFamily[], group: ThemeSource['group']): ThemeSource[] {
  return families.flatMap(({ name, file, themes, problems }) => {
    const tile = (id: string, fields: Partial<ThemeSource>): ThemeSource => ({
      id: group === 'yours' ? `user:${id}` : id,
      group,
      label: { text: name },
      ...fields,
      ...(file !== undefined && { file }),
      ...(problems && { problems }),
    })
    const { dark = [], light = [] } = Object.groupBy(themes, ({ polarity }) => polarity)
    const first = dark[0] ?? light[0]
    // A family without themes stays visible only if it has both a file and problems to show.
    if (!first) return file !== undefined && problems ? [tile(`file:${file}`, { placeholder: true })] : []
    // Two dark themes and a light one give three tiles, each with one slot filled.
    if (dark.length > 1 || light.length > 1) return themes.map(({ id, polarity }) => tile(id, { [polarity]: id }))
    // Dark `a` and light `b` become one tile, `user:a` among the person's own, with both slots
    // filled.
    return [tile(first.id, Object.fromEntries(themes.map(({ id, polarity }) => [polarity, id])))]
  })
}
