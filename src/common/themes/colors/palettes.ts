/** The themes that Orvane brings. `midnight` is the bare page; the others are a class on its root. */
export const builtInThemeIds = ['midnight', 'dark', 'light'] as const
/**
 * Derived from the list, so a new id there makes the records keyed by this type, `builtInPalettes`
 * and `bootColors`, fail to compile until they have an entry for it.
 */
export type BuiltInThemeId = (typeof builtInThemeIds)[number]

/** A value of a colour variable by its token: `L C H` of an OKLCH colour or `var(--token)`, each perhaps with ` / opacity`. */
export type Palette = Readonly<Record<string, string>>

/**
 * The order has to match the indexes that `column` is called with: 0 for midnight, 1 for dark, 2
 * for light. All three are plain strings, so the compiler does not notice two swapped values.
 * `findAlphaBase` looks at the midnight value alone, so a token that is written as `var(--ink) /
 * .07` there has to be a translucent version of the same token in the other two as well.
 */
type Row = readonly [midnight: string, dark: string, light: string]

/**
 * The same text does not mean the same colour. A reference is resolved in the palette of its own
 * theme: `tab-open` points to `surface-raised` everywhere, which is `.205 .007 264` in midnight
 * and `.992 .002 264` in light.
 */
const inAll = (value: string): Row => [value, value, value]

/**
 * Chroma and hue of each group; the lightness is left to the rows below, so that all groups of a
 * theme are equally light. A key becomes part of three token names: `blue` gives `group-blue`,
 * `group-ink-blue` and `group-text-blue`. Some of these are referred to by name further down, as
 * `lane-1` does with `group-blue`, so renaming a key here leaves such a reference without a
 * target.
 */
const groupHues = {
  grey: [0.012, 264],
  blue: [0.12, 252],
  pink: [0.13, 352],
  yellow: [0.115, 92],
  green: [0.125, 148],
  purple: [0.125, 305],
  cyan: [0.095, 215],
  orange: [0.125, 58],
  teal: [0.09, 182],
  indigo: [0.125, 277],
  brown: [0.065, 62],
  red: [0.14, 24],
} as const

/** The plain colour is a fill (a dot, a tab), `ink` what is written on that fill, `text` the same hue as words. */
const groupRows = Object.entries(groupHues).flatMap(([name, [chroma, hue]]): [string, Row][] => {
  // Midnight and dark share this value. For blue it reads `.74 0.12 252`.
  const dark = `.74 ${chroma} ${hue}`
  // Strong hues are toned down in the light theme and weak ones stay as they are: red goes from
  // 0.14 to 0.105, while grey keeps 0.012. The hue is not touched.
  const lightChroma = Math.min(chroma, 0.105)
  // Fill and ink are a pair: in the dark themes a light fill carries a nearly black ink, in the
  // light theme a darker fill carries a nearly white one. Moving the lightness of one without the
  // other costs contrast. Words are a step further from the ground than the fill, lighter in the
  // dark themes and darker in the light one, where their chroma is also capped at 0.09: red words
  // there are `.46 0.09 24`.
  return [
    [`group-${name}`, [dark, dark, `.52 ${lightChroma} ${hue}`]],
    [`group-ink-${name}`, [`.19 .02 ${hue}`, `.19 .02 ${hue}`, `.99 .004 ${hue}`]],
    [`group-text-${name}`, [`.8 ${chroma} ${hue}`, `.8 ${chroma} ${hue}`, `.46 ${Math.min(chroma, 0.09)} ${hue}`]],
  ]
})

/**
 * Every colour of the pages, for the three built-in themes. The pages read them from
 * `palette.css`, which `node print-palette-css.ts > ../palette.css` writes again after a change here.
 */
const rows: Readonly<Record<string, Row>> = {
  'surface-canvas': ['.17 .006 264', '.232 .006 264', '.958 .004 264'],
  'surface-raised': ['.205 .007 264', '.266 .007 264', '.992 .002 264'],
  'surface-sunken': ['.14 .005 264', '.203 .006 264', '.932 .005 264'],
  'surface-overlay': ['.235 .008 264', '.296 .008 264', '1 0 264'],
  field: ['.15 .005 264', '.212 .006 264', '1 0 264'],
  'tab-open': inAll('var(--surface-raised)'),
  scrim: ['.06 .005 264 / .6', '.1 .006 264 / .55', '.25 .014 264 / .34'],

  'content-strong': ['.965 .004 264', '.965 .004 264', '.205 .014 264'],
  content: ['.875 .005 264', '.89 .005 264', '.3 .014 264'],
  'content-muted': ['.74 .01 264', '.78 .01 264', '.44 .016 264'],
  'content-subtle': ['.655 .012 264', '.7 .012 264', '.505 .016 264'],
  'content-on-brand': ['.18 .025 185', '.18 .025 185', '.99 .004 180'],
  'content-on-accent': ['.17 .01 264', '.17 .01 264', '.995 .002 264'],
  ink: ['.98 .004 264', '.98 .004 264', '.2 .014 264'],

  'fill-subtle': ['var(--ink) / .045', 'var(--ink) / .045', 'var(--ink) / .035'],
  'fill-muted': ['var(--ink) / .075', 'var(--ink) / .08', 'var(--ink) / .06'],
  'fill-strong': ['var(--ink) / .125', 'var(--ink) / .13', 'var(--ink) / .1'],
  'edge-subtle': ['var(--ink) / .07', 'var(--ink) / .07', 'var(--ink) / .075'],
  edge: ['var(--ink) / .12', 'var(--ink) / .12', 'var(--ink) / .13'],
  'edge-strong': ['var(--ink) / .4', 'var(--ink) / .42', 'var(--ink) / .5'],
  'edge-decor': ['var(--ink) / .18', 'var(--ink) / .18', 'var(--ink) / .18'],
  'control-track': ['var(--ink) / .4', 'var(--ink) / .42', 'var(--ink) / .5'],

  brand: ['.74 .106 178.8', '.76 .106 178.8', '.45 .078 178.2'],
  'brand-hover': ['.8 .11 178.8', '.82 .11 178.8', '.38 .066 178.2'],
  'brand-fill': ['.72 .106 178.8', '.74 .106 178.8', '.46 .08 178.2'],
  'brand-fill-hover': ['.77 .11 178.8', '.79 .11 178.8', '.41 .071 178.2'],
  'brand-fill-active': ['.67 .1 178.8', '.69 .1 178.8', '.36 .063 178.2'],
  ai: ['.76 .105 300', '.78 .1 300', '.48 .14 300'],
  'selected-bg': ['var(--brand) / .16', 'var(--brand) / .16', 'var(--brand) / .13'],
  'selected-border': ['var(--brand) / .55', 'var(--brand) / .55', 'var(--brand) / .6'],
  'selected-ink': inAll('var(--content-strong)'),
  'focus-ring': inAll('var(--brand)'),
  'composer-working': inAll('var(--ai)'),

  'status-success': ['.76 .13 152', '.78 .13 152', '.47 .105 152'],
  'status-info': ['.75 .105 245', '.77 .1 245', '.48 .11 250'],
  'status-warning': ['.81 .125 85', '.82 .125 85', '.5 .095 78'],
  'status-attention': ['.76 .13 55', '.78 .125 55', '.5 .115 50'],
  'status-danger': ['.73 .14 24', '.75 .13 24', '.5 .17 26'],
  'status-merged': ['.74 .12 305', '.76 .115 305', '.48 .15 305'],
  'status-dormant': ['.68 .015 264', '.7 .015 264', '.5 .018 264'],

  ...Object.fromEntries(groupRows),

  'channel-staging': inAll('var(--status-warning)'),
  'channel-dev': inAll('var(--status-info)'),
  'channel-source': inAll('var(--status-merged)'),
  'diff-added': inAll('var(--status-success)'),
  'diff-removed': inAll('var(--status-danger)'),
  'lane-1': inAll('var(--group-blue)'),
  'lane-2': inAll('var(--group-orange)'),
  'lane-3': inAll('var(--group-purple)'),
  'lane-5': inAll('var(--group-pink)'),
  'lane-6': inAll('var(--group-yellow)'),
  'provider-github': inAll('var(--content-strong)'),
  'provider-gitlab': ['.74 .14 48', '.74 .14 48', '.52 .13 45'],
  'provider-jira': ['.72 .125 257', '.74 .12 257', '.5 .16 260'],
  'provider-linear': ['.72 .11 280', '.74 .105 280', '.49 .14 278'],
  'usage-track': ['var(--ink) / .16', 'var(--ink) / .16', 'var(--ink) / .15'],
  'usage-consumed': inAll('var(--content-muted)'),
  'usage-track-toned': ['var(--brand) / .25', 'var(--brand) / .25', 'var(--brand) / .22'],
}

/**
 * Takes one theme's value out of every row, so the three palettes have the same tokens. References
 * stay unresolved: `column(2)` gives `var(--brand)` for `focus-ring`, and `.45 .078 178.2` for
 * `brand` itself.
 */
const column = (index: 0 | 1 | 2): Palette =>
  Object.fromEntries(Object.entries(rows).map(([token, row]) => [token, row[index]]))

/**
 * Built once, when the module loads. It has to stand after `rows`, which it reads, and before
 * `bootColors`, which copies some of its values.
 */
export const builtInPalettes: Readonly<Record<BuiltInThemeId, Palette>> = {
  midnight: column(0),
  dark: column(1),
  light: column(2),
}

/**
 * Takes the name without its leading hyphens: `brand` is a token, `--brand` is not. Only own keys
 * count, so a name that every object inherits, such as `constructor`, is not mistaken for a token.
 */
export const isPaletteToken = (token: string): boolean => Object.hasOwn(rows, token)

/** The token that this one is a translucent version of. Only such tokens take a bare opacity. */
export const findAlphaBase = (token: string): string | undefined =>
  Object.hasOwn(rows, token) ? /^var\(--([a-z0-9-]+)\) \/ /.exec(rows[token]![0])?.[1] : undefined

/** The full-window picture before any page code runs; a page's own style is all it can use. */
export const bootColors: Readonly<Record<BuiltInThemeId, Palette>> = {
  midnight: {
    'boot-bg': '.17 .006 264',
    'boot-fg': '.965 .004 264',
    'boot-accent': '.66 .099 178.8',
    'boot-accent-head': '.71 .106 178.8',
    'boot-ai': builtInPalettes.midnight.ai!,
    'boot-sunken': builtInPalettes.midnight['surface-sunken']!,
    'boot-warning': builtInPalettes.midnight['status-warning']!,
  },
  dark: {
    'boot-bg': '.232 .006 264',
    'boot-fg': '.92 .004 264',
    'boot-accent': '.73 .106 178.8',
    'boot-accent-head': '.78 .112 178.8',
    'boot-ai': builtInPalettes.dark.ai!,
    'boot-sunken': builtInPalettes.dark['surface-sunken']!,
    'boot-warning': builtInPalettes.dark['status-warning']!,
  },
  light: {
    'boot-bg': '.958 .004 264',
    'boot-fg': '.205 .014 264',
    'boot-accent': '.45 .098 178.2',
    'boot-accent-head': '.36 .082 178.2',
    'boot-ai': builtInPalettes.light.ai!,
    'boot-sunken': builtInPalettes.light['surface-sunken']!,
    'boot-warning': builtInPalettes.light['status-warning']!,
  },
}
