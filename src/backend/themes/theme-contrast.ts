import {
  checkSyntaxContrast,
  checkTerminalContrast,
  type ContrastReporter,
} from '#common/themes/colors/contrast-checks.ts'
import { findTokenColor } from '#common/themes/colors/color-values.ts'
import { builtInPalettes } from '#common/themes/colors/palettes.ts'
import { buildThemeTokenSets, type ThemeTokenSet } from '#common/themes/files/token-sets.ts'
import { syntaxSlotOwners } from '#common/themes/syntax/slot-owners.ts'
import { defaultSyntaxColors } from '#contract/syntax-colours/default-syntax-colors.ts'

/** Names, for each theme of a file, the colours of its terminal and its code that are hard to read. */
export async function findLowContrast(file: string, text: string): Promise<string[]> {
  const { readThemeFile } = await import('#common/themes/files/theme-file.ts')
  const { family } = readThemeFile(file, text)
  const findings = new Set<string>()
  const reporter: ContrastReporter = {
    lowContrast({ themeId, label, contrast, minContrast }) {
      findings.add(`${themeId}: ${label} has a contrast of ${contrast.toFixed(1)}, below ${minContrast}`)
    },
    // Reading the file has named it already.
    invalidColor() {},
  }
  const sets = buildThemeTokenSets(
    family ? [family] : [],
    builtInPalettes,
    defaultSyntaxColors,
    () => {},
    () => undefined,
  )
  for (const set of sets) {
    if (set.terminal) checkTerminalContrast(set.theme, set.tokens, set.polarity, set.terminal, reporter)
    checkSyntaxContrast(set.theme, set.tokens, ownSyntaxColors(set), codePlatesOf(set), undefined, reporter, 'syntax')
  }
  return [...findings]
}

/**
 * The syntax colours that the author of a theme wrote themselves. What a named highlight theme or Orvane brings isn't
 * theirs to mend.
 */
function ownSyntaxColors({ orvaneSyntax, baseSyntax, syntax }: ThemeTokenSet) {
  const slots = syntaxSlotOwners(orvaneSyntax, baseSyntax, syntax?.tokens)
  return Array.from(slots, ([usedFor, { owner, value }]) => (owner === 'own' ? [{ color: value, usedFor }] : [])).flat()
}

const codePlatesOf = ({ tokens }: ThemeTokenSet) =>
  ['--surface-raised', '--surface-sunken', '--surface-canvas'].flatMap((name) => {
    const color = findTokenColor(tokens, `var(${name})`)
    return color ? [{ name, color }] : []
  })
