/*
 * Checks in a real browser how a theme reaches the page's root element. The first tests hand
 * variables straight to `applyThemeVariables` and read them back as computed colours, so the style
 * sheet takes part in the result. The later ones derive terminal colours from the page or from
 * bare values, and mount `ThemeProvider` over a fake backend whose settings change midway. The
 * root element and `localStorage` are shared by all of them, which is why both are emptied around
 * each test.
 */
import { QueryClientProvider } from '@tanstack/react-query'
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest'
import { cdp } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { BackendClientProvider } from '#ui/foundation/client/backend-client.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import '../base.css'
import { formatPaletteCss } from '../colors/palette-css.ts'
import { builtInPalettes } from '#common/themes/colors/palettes.ts'
import { listTheme } from '#common/themes/files/listed-theme.ts'
import { readThemeFile } from '#common/themes/files/theme-file.ts'
import paletteCss from '../palette.css?raw'
import { applyThemeVariables } from './apply-theme.ts'
import { blobFrom, isBootThemeBlob } from './boot-blob.ts'
import { settleColors } from './compose-theme.ts'
import { quoteFontNames } from './font-names.ts'
import { defaultTerminalColors, probeThemePalette, themeTerminalColors } from './terminal-colors.ts'
import { ThemeProvider, useTheme } from './theme-provider.tsx'

const root = document.documentElement

/**
 * Runs before as well as after a test, since a class or inline variable left on the root would
 * change the next computed colour.
 */
const resetPage = () => {
  localStorage.clear()
  root.removeAttribute('class')
  root.removeAttribute('style')
}
beforeEach(resetPage)
afterEach(resetPage)

/**
 * Tokens hold bare channels such as `.5 0 0`, which are no colour until wrapped in `oklch()`.
 * Letting the browser compute a real element's colour also follows `var()` references through the
 * style sheet, which reading the property would not.
 */
const colorOf = (token: string) => {
  const probe = document.body.appendChild(document.createElement('i'))
  probe.style.color = `oklch(var(--${token}))`
  const { color } = getComputedStyle(probe)
  probe.remove()
  return color
}

test('the style sheet holds the palettes as they are', () => {
  // Else `node print-palette-css.ts > ../palette.css` makes it anew.
  expect(paletteCss).toBe(formatPaletteCss())
})

test('a theme replaces the one before it, and nothing else on the root', () => {
  const boot = { bg: '0 0 0', fg: '1 0 0', accent: '1 0 0', accentHead: '1 0 0' }
  // Stands for a variable on the root that is no part of a theme: it must outlive both calls
  // below.
  root.style.setProperty('--code-ch', '7px')
  applyThemeVariables(root, { baseClass: 'light', vars: { brand: '.5 0 0' }, syntax: { '--syntax-odd': 'red' }, boot })
  expect([root.className, colorOf('brand'), root.style.getPropertyValue('--boot-fg')]).toEqual([
    'light',
    'oklch(0.5 0 0)',
    '1 0 0',
  ])
  // The second theme sets no `brand`, so the first one's must go: `ai` then finds the `brand` of
  // the `:root` rule, which holds because no base class is set either.
  applyThemeVariables(root, { baseClass: null, vars: { ai: 'var(--brand)' } })
  expect(root.className).toBe('')
  expect(['--brand', '--syntax-odd', '--boot-fg'].map((name) => root.style.getPropertyValue(name))).toEqual([
    '',
    '',
    '',
  ])
  expect(root.style.getPropertyValue('--code-ch')).toBe('7px')
  // Read from the inline style, so syntax colours are written even for a theme that brings none.
  expect(root.style.getPropertyValue('--syntax-keyword')).toBe('#70a6f5')
  expect(colorOf('ai')).toBe('oklch(0.74 0.106 178.8)')
})

// A token that already carries an alpha cannot simply get a second one behind it, as `L C H / a /
// b` is no valid colour. The alphas have to be multiplied: `ai` takes half of a `brand` at 0.5 and
// ends at 0.25, and `selected-bg` ends at 0.08.
test('a translucent colour stays a colour where other tokens thin it out further', () => {
  const vars = settleColors('dark', {
    brand: '0.6 0.1 20 / 0.5',
    ai: 'var(--focus-ring) / 0.5',
    content: 'var(--content)',
  })
  applyThemeVariables(root, { baseClass: 'dark', vars })
  expect(colorOf('selected-bg')).toBe('oklch(0.6 0.1 20 / 0.08)')
  expect(colorOf('ai')).toBe('oklch(0.6 0.1 20 / 0.25)')
  // It led back to itself, so the base's colour stands.
  expect(colorOf('content')).toBe('oklch(0.89 0.005 264)')
})

test('a terminal gets colours that it can read', async () => {
  const shown = probeThemePalette(document)
  // Emulation belongs to the browser page and not to the test, so it is switched off at the end
  // even if an expectation fails halfway.
  const forceColors = async (value: string) => {
    await cdp().send('Emulation.setEmulatedMedia', { features: [{ name: 'forced-colors', value }] })
  }
  onTestFinished(() => forceColors('none'))
  await forceColors('active')
  // Without this check the next comparison would also pass if the emulation had not taken hold.
  expect(matchMedia('(forced-colors: active)').matches).toBe(true)
  expect(probeThemePalette(document)).toEqual(shown)
  await forceColors('none')
  expect(defaultTerminalColors(shown, {})).toEqual({
    background: '#08090b',
    foreground: '#d4d6d9',
    cursor: '#52c1ac',
    selectionBackground: '#132625',
  })
  // Worked out from the same values, without the page.
  expect(defaultTerminalColors(undefined, builtInPalettes.midnight)).toMatchObject({ background: shown!.surfaceSunken })
  // The probe measures with an element of its own, which must be gone afterwards.
  expect(document.querySelector('span[hidden]')).toBeNull()
  // A fully transparent background gives a terminal nothing to draw on, so the whole probe counts
  // as failed.
  root.style.setProperty('--surface-sunken', '0 0 0 / 0')
  expect(probeThemePalette(document)).toBeUndefined()
  // Without a probe, values are converted one by one: `1 0 0` is white, while a reference that
  // leads nowhere leaves its colour out instead of spoiling the rest.
  expect(defaultTerminalColors(undefined, { content: '1 0 0', brand: 'var(--gone)' })).toEqual({
    foreground: '#ffffff',
  })

  // Index 0 gives `#000000` and index 15 gives `#ffffff`, so the first and last names below show
  // that the order is kept.
  const ansi = Array.from({ length: 16 }, (_, index) => `#${index.toString(16).repeat(6)}`)
  expect(themeTerminalColors({ selection: '#111111', ansi })).toMatchObject({
    selectionBackground: '#111111',
    black: '#000000',
    brightWhite: '#ffffff',
  })
  // With 15 colours the names would no longer line up, so the list is dropped as a whole and the
  // cursor stays.
  expect(themeTerminalColors({ cursor: '#222222', ansi: ansi.slice(1) })).toEqual({ cursor: '#222222' })
})

/**
 * Comments, trailing commas and a number among the colours are part of what the reader has to
 * accept.
 */
const themeFile = `{
  // The colours of the sea at night.
  "schemaVersion": 2, "name": "Sea",
  "themes": [{
    "id": "sea", "name": "Sea", "extends": "dark",
    "colors": { "surface-canvas": "#001a2b", "brand": "#4fc3f7", "edge": 0.2, },
    "syntax": { "base": "github-dark", "tokens": { "comment": { "font_style": "normal" } } },
  }],
}`

/**
 * `getSettings` reads `stored` anew on each call, so the caller's object acts as the backend's
 * settings and changes along with them.
 */
function startPage(stored: Record<string, string>) {
  const queryClient = createPageQueryClient()
  const themes = readThemeFile('sea.json', themeFile).family!.themes.map((theme) => listTheme(theme).theme)
  const app = {
    getSettings: async () => Object.entries(stored).map(([key, value]) => ({ key, value })),
    listUserThemes: async () => ({ families: [{ file: 'sea.json', name: 'Sea', themes }], errors: [], notices: [] }),
  }
  // An `output` element has the role `status`, by which the test finds it. One line of text shows
  // id, polarity and syntax style together, so they cannot be matched from different renders.
  const ShownTheme = () => {
    const { id, polarity, highlighter } = useTheme()
    return <output>{`${id} ${polarity} ${highlighter.style.syntax.comment!.font_style ?? 'upright'}`}</output>
  }
  const page = (
    <QueryClientProvider client={queryClient}>
      <BackendClientProvider value={fakeClient({ app })}>
        <ThemeProvider>
          <ShownTheme />
        </ThemeProvider>
      </BackendClientProvider>
    </QueryClientProvider>
  )
  // Empties and refills the same object, because `getSettings` holds on to it. Invalidating the
  // query then makes the mounted page fetch again.
  const choose = (settings: Record<string, string>) => {
    for (const key of Object.keys(stored)) delete stored[key]
    Object.assign(stored, settings)
    return queryClient.invalidateQueries({ queryKey: queryKeys.settings() })
  }
  return { page, choose }
}

test("the page takes the person's own theme, goes on to others, and leaves what the next start needs", async () => {
  // Differs from the theme that is coming, so that the change of class can be observed.
  root.classList.add('light')
  const { page, choose } = startPage({ themeMode: 'dark', themeDark: 'sea', 'code.fontSize': '16' })
  const screen = await render(page)
  const seen: string[] = []
  // Observers are called once the running code has finished, so this sees the classes that could
  // reach a frame and not steps within one update.
  const observer = new MutationObserver(() => seen.push(root.className))
  observer.observe(root, { attributeFilter: ['class'] })
  await expect.element(screen.getByRole('status')).toHaveTextContent('sea dark upright')
  // One step from what the boot script painted to the theme: no frame of any other in between.
  expect(new Set(seen)).toEqual(new Set(['dark']))
  // The canvas was given as hex, so the pattern leaves room for rounding in the conversion.
  expect(colorOf('surface-canvas')).toMatch(/^oklch\(0\.2\d+ 0\.0\d+ 2\d+/)
  expect(root.style.getPropertyValue('--syntax-keyword').toUpperCase()).toBe('#F97583')
  expect(root.style.getPropertyValue('--code-font-family')).toContain('var(--font-mono)')
  expect(root.style.getPropertyValue('--diffs-font-size')).toBe('16px')
  expect(Number.parseFloat(root.style.getPropertyValue('--code-ch'))).toBeGreaterThan(7)
  // The boot script reads these two entries at the next start: the chosen id, and the blob stored
  // under that id.
  expect(localStorage.getItem('themeDark')).toBe('sea')
  const blob = blobFrom(localStorage.getItem('themeBlobs'), 'sea')
  expect(isBootThemeBlob(blob)).toBe(true)
  expect(blob!.vars['surface-canvas']).toBe(blob!.boot.bg)

  // The new settings have no `themeDark`, so its copy in the storage has to go too, or the next
  // start would still paint it.
  await choose({ themeMode: 'light' })
  await expect.element(screen.getByRole('status')).toHaveTextContent('light light italic')
  expect([root.className, colorOf('surface-canvas')]).toEqual(['light', 'oklch(0.958 0.004 264)'])
  expect(localStorage.getItem('themeDark')).toBeNull()
  await screen.unmount()
  expect(root.style.getPropertyValue('--code-ch')).toBe('')
})

// Names that are no CSS identifiers, such as those that start with a digit or contain `+`, need
// quotes. Quotes that came with a name are taken off first, even a lone one, and empty entries
// vanish.
test.each([
  ["'Fira Code', Menlo", 'Fira Code, Menlo'],
  ['0xProto, M+ 1m, Menlo', '"0xProto", "M+ 1m", Menlo'],
  ["'Fira Code", 'Fira Code'],
  [' , ', ''],
])('the fonts %j are asked for as %j', (names, asked) => expect(quoteFontNames(names)).toBe(asked))
