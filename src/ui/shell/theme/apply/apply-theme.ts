import { isPaletteToken } from '#common/themes/colors/palettes.ts'
import { syntaxVariablePrefix } from '#common/themes/syntax/slots.ts'
import { defaultSyntaxVariables } from '#common/themes/syntax/syntax-table.ts'
import { bootVariables, type BootColors } from './boot-blob.ts'

/** All that a theme writes on the root of a page. */
export interface AppliedTheme {
  /** Null leaves the bare root, the palette of `midnight`. */
  baseClass: 'dark' | 'light' | null
  /** Values by palette token; the others come from the class. */
  vars: Readonly<Record<string, string>>
  /** Colours by syntax variable; without them code has Orvane's own. */
  syntax?: Readonly<Record<string, string>>
  boot?: Readonly<BootColors>
}

/** Replaces the theme before it, and leaves alone what other code keeps on the element. */
export function applyThemeVariables(root: HTMLElement, theme: AppliedTheme): void {
  const { baseClass, vars, syntax = defaultSyntaxVariables[baseClass === 'light' ? 'light' : 'dark'], boot } = theme
  for (const name of ['dark', 'light']) root.classList.toggle(name, name === baseClass)

  const { style } = root
  for (let index = style.length - 1; index >= 0; index--) {
    const property = style.item(index)
    if (!property.startsWith('--')) continue
    const token = property.slice(2)
    const isStale = property.startsWith(syntaxVariablePrefix)
      ? !Object.hasOwn(syntax, property)
      : isPaletteToken(token) && !Object.hasOwn(vars, token)
    if (isStale) style.removeProperty(property)
  }
  for (const [token, value] of Object.entries(vars)) style.setProperty(`--${token}`, value)
  for (const [property, value] of Object.entries(syntax)) style.setProperty(property, value)
  for (const key of ['bg', 'fg', 'accent', 'accentHead'] as const) {
    if (boot) style.setProperty(bootVariables[key], boot[key])
    else style.removeProperty(bootVariables[key])
  }
}
