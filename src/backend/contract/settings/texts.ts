/** Rules for settings that hold free text. */

export const maxFontFamilyLength = 256
export const maxBranchPrefixLength = 64

/**
 * Whether a text can be a list of fonts. It goes into style sheets, so only letters, marks, digits, white space and the
 * characters that font lists use are allowed.
 */
export const isFontFamily = (text: string): boolean => /^[\p{L}\p{M}\p{Nd}\s,'"._+-]*$/u.test(text)

export const isHttpAddress = (text: string): boolean => /^https?:\/\//i.test(text) && URL.canParse(text)

/** Whether a text can be the id of a theme: lower-case words joined by single hyphens. */
export const isThemeId = (text: string): boolean => /^[a-z0-9]+(?:-[a-z0-9]+)*$/.test(text)

export const isDictationLanguage = (text: string): boolean => /^(?:auto|[a-z]{2,3})$/.test(text)

export const isHexColor = (text: string): boolean => /^#[0-9a-f]{6}$/i.test(text)

/**
 * Whether a branch name may begin with the text, by git's rules for names. Empty means no prefix. A leading hyphen
 * would turn the branch name into an option of the git commands that take it.
 */
export function isBranchPrefix(text: string): boolean {
  // oxlint-disable-next-line no-control-regex -- git refuses control characters in names
  const refused = /[\x00-\x20\x7f~^:?*[\\]|\.\.|@\{|\/\/|^[-/]|(?:^|\/)\.|\.lock(?:\/|$)/
  return !refused.test(text)
}
