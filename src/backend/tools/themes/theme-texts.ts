/*
 * Holds the texts with which the theme tools answer an agent: a guide to the file format, a
 * listing of the themes folder, and advice for a refused file. The guide takes theme ids, colour
 * tokens and syntax slots from the lists it imports, so it changes along with them. Listing and
 * advice are put together anew for each call.
 */
import { builtInPalettes, builtInThemeIds } from '#common/themes/colors/palettes.ts'
import { syntaxSlots } from '#common/themes/syntax/slots.ts'
import { ThemeFileRefusal, type ThemeRefusalCode } from '#backend/themes/theme-errors.ts'
import type { ThemeFolderEntry } from '#backend/themes/user-themes.ts'
import { ToolError } from '../tool-error.ts'

/**
 * Goes into the guide as JSON, so it has to stay a theme file that agents can copy.
 */
const example = {
  schemaVersion: 2,
  name: 'Harbor',
  themes: [
    {
      id: 'harbor-dark',
      name: 'Harbor Dark',
      extends: 'dark',
      colors: { 'surface-canvas': '#10202b', brand: '#5cc8e8' },
      terminal: { background: '#0b171f', foreground: '#d5e3ea' },
      syntax: { base: 'github-dark', tokens: { comment: '#7d97a5' } },
    },
  ],
}

/**
 * Put together once, when the module loads. The token names are read from the dark palette alone.
 */
export const themeGuide = `## Theme files
A file is JSON, and holds a family of themes, mostly a dark and a light one:
${JSON.stringify(example)}
- id: lower-case words joined by hyphens. extends: ${builtInThemeIds.join(', ')}. What a theme leaves out comes from there.
- colors: CSS colours by token. Keep text at a contrast of 4.5 to its surface. Tokens: ${Object.keys(builtInPalettes.dark).join(', ')}.
- terminal (optional): background, foreground, cursor, selection, and ansi, a list of 16 colours.
- syntax (optional): base, the name of a Shiki theme, and tokens, colours by slot: ${syntaxSlots.join(', ')}.
Save it with theme_save.`

const counted = (count: number, word: string) => `${count} ${word}${count === 1 ? '' : 's'}`

/**
 * A line reads like `- harbor.json: "Harbor"; harbor-dark (dark); 1 error, 0 notices`. The counts
 * appear as soon as one of them is above zero.
 */
export function themeFolderListing(entries: readonly ThemeFolderEntry[]): string {
  const lines = entries.map(({ file, name, themes, errors, notices }) => {
    const parts = [
      name === undefined ? 'not a valid family' : `"${name}"`,
      themes.map(({ id, polarity }) => `${id} (${polarity})`).join(', ') || 'no themes loaded',
      ...(errors + notices > 0 ? [`${counted(errors, 'error')}, ${counted(notices, 'notice')}`] : []),
    ]
    return `- ${file}: ${parts.join('; ')}`
  })
  const lead =
    entries.length === 0
      ? 'None yet.'
      : 'Give yours a file name and theme ids none of these use. To fix one, call theme_get with its file.'
  return ['## Theme files in the folder now', lead, ...lines].join('\n')
}

/**
 * The `Record` type makes a new refusal code fail to compile until it has advice here.
 */
const advice: Record<ThemeRefusalCode, string> = {
  THEME_FILE_INVALID: 'Correct that and try again; theme_get without a file tells the format.',
  THEME_FILE_EXISTS:
    'Pass replace: true to overwrite it (the old file goes to the Trash, or Orvane asks the user first where there is none), or another file.',
  THEME_FOLDER_FULL: 'Ask the user which one to remove, or save over an existing file with replace: true.',
  THEME_FILE_NAME_NEEDED:
    'Pass file, a name such as harbor.json, or give the family a name with letters or digits in it.',
}

/** The advice where there is no Trash. The old file is then kept beside the themes, so nobody is asked. */
const adviceWithoutTrash = {
  ...advice,
  THEME_FILE_EXISTS:
    'Pass replace: true to overwrite it (the old file is kept in .removed, in the themes folder), or another file.',
}

/**
 * Returns the error instead of throwing it, and hands back anything but a theme refusal unchanged,
 * so a caller can throw the result in either case. The refusal's code is carried over.
 */
export function withAdvice(err: unknown, { hasTrash }: { hasTrash: boolean }): unknown {
  if (!(err instanceof ThemeFileRefusal)) return err
  return new ToolError(`${err.message}. ${(hasTrash ? advice : adviceWithoutTrash)[err.code]}`, err.code)
}
