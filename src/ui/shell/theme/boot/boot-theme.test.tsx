/*
 * Runs the built boot script, not its source, in fresh frames and looks at the classes and inline
 * variables it leaves on their root. What the script decides from is put in place beforehand: the
 * address, the stored settings, the system's preference and the host's answers. The frames share
 * the test page's origin and therefore its `localStorage`, so entries written here are found
 * there, and what the script stores can be read back here. The last test covers the starting line,
 * which the script translates once the document is parsed.
 */
import { afterEach, expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { loadLocale } from '#contract/messages/locales.ts'
import { createTranslator, translateToEnglish } from '#contract/messages/translator.ts'
import { BootFallback } from '#ui/foundation/start/boot-fallback.tsx'
import { rememberStartingLine } from '#ui/foundation/start/starting-line.ts'
import bootScript from '#ui/public/boot-theme.js?raw'

/**
 * Covers the three forms a boot colour may take: plain channels, a reference to a token, and
 * channels with an alpha.
 */
const boot = { bg: '.2 .01 264', fg: '.9 0 0', accent: 'var(--brand)', accentHead: '.8 .1 20 / .5' }
/**
 * Valid unless an argument spoils it, so a test changes just the part it is about.
 */
const blobOf = (id: string, baseClass: string | null = 'dark', vars: object = { brand: '.7 .1 20' }) => ({
  v: 1,
  id,
  baseClass,
  vars,
  boot,
})
/**
 * The storage holds one JSON object with the blobs under their ids, not a list.
 */
const mapOf = (...blobs: { id: string }[]) => JSON.stringify(Object.fromEntries(blobs.map((blob) => [blob.id, blob])))

// Frames are removed together with the storage they share, so neither reaches the next test.
afterEach(() => {
  localStorage.clear()
  for (const frame of document.querySelectorAll('iframe')) frame.remove()
})

/**
 * What a starting page finds. Left alone, it is a first start on a dark system without a host;
 * `host` appears to the script as `__native.window`.
 */
interface Start {
  address?: string
  stored?: Record<string, string>
  isSystemDark?: boolean
  host?: { getThemeBoot?: () => unknown; getSystemDark?: () => boolean }
}

/** Runs the script in a page of its own, as the first thing there. */
function startPage({ address = '', stored = {}, isSystemDark = true, host }: Start) {
  // Has to come before the script runs, since it reads the storage once and at once.
  for (const [key, value] of Object.entries(stored)) localStorage.setItem(key, value)
  const frame = document.body.appendChild(document.createElement('iframe'))
  const page = frame.contentWindow!
  page.document.open()
  page.document.write('<!doctype html><html><head></head></html>')
  page.document.close()
  // Changes the address without loading anything, so the document written above stays.
  page.history.replaceState(null, '', `/${address}`)
  // The script asks for both while it runs, so they must be in place before it is appended.
  Object.assign(page, {
    matchMedia: () => ({ matches: isSystemDark }),
    ...(host && { __native: { window: host } }),
  })
  const script = page.document.createElement('script')
  script.textContent = bootScript
  // An inline classic script runs during the insertion, so the root is finished on the next line.
  page.document.head.append(script)
  const root = page.document.documentElement
  return { classes: root.className, brand: root.style.getPropertyValue('--brand'), style: root.style }
}

// `classes` is compared as a whole string, so the order counts: window classes come before the
// theme's. A missing `brand` means that no theme variable may be set inline, which tells a
// built-in theme, painted by class alone, from a stored one. An empty `classes` is the bare root,
// which is how midnight looks.
test.each<{ name: string; start: Start; classes: string; brand?: string }>([
  { name: 'a first start follows a light system', start: { isSystemDark: false }, classes: 'light' },
  { name: 'a first start follows a dark system', start: {}, classes: 'dark' },
  { name: 'the host knows the system better', start: { host: { getSystemDark: () => false } }, classes: 'light' },
  {
    name: 'midnight is the bare root, whatever the system has',
    start: { stored: { themeMode: 'midnight' }, isSystemDark: false },
    classes: '',
  },
  {
    name: 'midnight as a mode gives way to the theme of the dark slot',
    start: { stored: { themeMode: 'midnight', themeDark: 'dark' } },
    classes: 'dark',
  },
  {
    name: 'a dark theme never shows in the light slot',
    start: { stored: { themeMode: 'light', themeLight: 'midnight' } },
    classes: 'light',
  },
  {
    name: 'nor a light one of the person in the dark slot',
    start: { stored: { themeMode: 'dark', themeDark: 'sea', themeBlobs: mapOf(blobOf('sea', 'light')) } },
    classes: 'dark',
  },
  {
    name: 'a theme that an earlier build stored as the mode paints before the slot of its polarity',
    start: { stored: { themeMode: 'sea', themeLight: 'other', themeBlobs: mapOf(blobOf('sea', 'light')) } },
    classes: 'light',
    brand: '.7 .1 20',
  },
  {
    name: 'a theme on the bare root takes no class',
    start: { stored: { themeDark: 'sea', themeBlobs: mapOf(blobOf('sea', null)) } },
    classes: '',
    brand: '.7 .1 20',
  },
  {
    name: 'the theme of the address wins',
    start: { address: '?theme=sea', stored: { themeMode: 'light', themeBlobs: mapOf(blobOf('sea')) } },
    classes: 'dark',
    brand: '.7 .1 20',
  },
  {
    name: 'unless it has another polarity than the address says',
    start: { address: '?theme=sea&themePolarity=light', stored: { themeBlobs: mapOf(blobOf('sea')) } },
    classes: 'light',
  },
  {
    name: 'an address that names no theme is passed over',
    start: { address: '?theme=Sea_1', stored: { themeMode: 'light' } },
    classes: 'light',
  },
  {
    name: 'the developer tools get the theme, and no loading picture',
    start: { address: '?mode=devtools#/settings-window' },
    classes: 'devtools-mode overlay-window-mode dark',
  },
  { name: 'a window of changes', start: { address: '#/changes/task-1?x=1' }, classes: 'overlay-window-mode dark' },
  { name: 'changes of nothing', start: { address: '#/changes/' }, classes: 'dark' },
  { name: 'a page below the changes', start: { address: '#/changes/a/b' }, classes: 'dark' },
])('$name', ({ start, classes, brand = '' }) => {
  expect(startPage(start)).toMatchObject({ classes, brand })
})

// A blob that fails in one place must leave no trace, since half a theme could put text on a
// background it was not made for.
test('a stored theme is painted whole or not at all', () => {
  const many = Object.fromEntries(Array.from({ length: 301 }, (_, index) => [`a-${index}`, '0 0 0']))
  // Each entry departs from a valid blob in one respect: too many variables, a value that is no
  // channel list, a token name with a semicolon, a `url()`, an overlong value, an unknown base
  // class, another version, a boot colour in hex. The second also has a good `ink`, which must not
  // be painted either.
  const broken = [
    blobOf('sea', 'dark', many),
    blobOf('sea', 'dark', { ink: '.5 .1 20', brand: 'red' }),
    blobOf('sea', 'dark', { 'brand;': '0 0 0' }),
    blobOf('sea', 'dark', { brand: 'url(https://example.org)' }),
    blobOf('sea', 'dark', { brand: `0 0 ${'0'.repeat(33_000)}` }),
    blobOf('sea', 'blue'),
    { ...blobOf('sea'), v: 2 },
    { ...blobOf('sea'), boot: { ...boot, fg: '#fff' } },
  ]
  for (const blob of broken) {
    const { classes, style } = startPage({ stored: { themeDark: 'sea', themeBlobs: mapOf(blob) } })
    // A length of 0 means no inline property at all. The class `dark` comes from the built-in
    // theme that takes over.
    expect([classes, style.length]).toEqual(['dark', 0])
  }
  // The blob is valid, but its own id is not the key it is stored under.
  const misplaced = startPage({ stored: { themeDark: 'sea', themeBlobs: JSON.stringify({ sea: blobOf('lake') }) } })
  expect(misplaced.style.length).toBe(0)

  // The counterpart to the cases above: the same blob unspoiled is painted, so they did not pass
  // merely because nothing ever is.
  const { style } = startPage({ stored: { themeDark: 'sea', themeBlobs: mapOf(blobOf('sea')) } })
  expect([style.getPropertyValue('--boot-bg'), style.getPropertyValue('--boot-accent-head')]).toEqual([
    '.2 .01 264',
    '.8 .1 20 / .5',
  ])
})

test("the host's settings win and are left in the storage, beside themes that only the storage knows", () => {
  // Both sides know `sea`, with different brands, and `lake` is in the storage alone. The result
  // must take `sea` from the host and keep `lake`.
  const host = { themeMode: 'dark', themeDark: 'sea', themeBlobs: mapOf(blobOf('sea', 'dark', { brand: '.1 .1 1' })) }
  const stored = { themeMode: 'light', themeBlobs: mapOf(blobOf('sea'), blobOf('lake')) }
  expect(startPage({ stored, host: { getThemeBoot: () => host } })).toMatchObject({ classes: 'dark', brand: '.1 .1 1' })
  expect(localStorage.getItem('themeMode')).toBe('dark')
  expect(JSON.parse(localStorage.getItem('themeBlobs')!)).toEqual({
    sea: blobOf('sea', 'dark', { brand: '.1 .1 1' }),
    lake: blobOf('lake'),
  })
})

test('a host that fails counts as none, and the launcher has the theme of the other windows', () => {
  const stored = { themeMode: 'light' }
  // The script catches this and goes on with the stored settings, so the page still gets its
  // `light`.
  const failing = () => {
    throw new Error('no answer')
  }
  expect(startPage({ stored, host: { getThemeBoot: failing } }).classes).toBe('light')
  // The host says dark and the storage light, so the launcher's class shows that it asks the host
  // as well.
  const host = { getThemeBoot: () => ({ themeMode: 'dark' }) }
  expect(startPage({ address: '?mode=launcher', stored, host }).classes).toBe('launcher-mode dark')
})

test('a starting page speaks the language that the last one had, before any other script runs', async () => {
  const spanish = createTranslator(await loadLocale('es'))
  const frame = document.createElement('iframe')
  // Loads a whole document from markup, because the line is translated when the parser is done,
  // which a script appended by hand would miss. The load listener is added before the content is
  // set, so the event cannot slip by.
  const readLine = async () => {
    const loaded = new Promise((resolve) => frame.addEventListener('load', resolve, { once: true }))
    frame.srcdoc = `<script>${bootScript}</script><p class="boot-line">Starting Orvane</p>`
    document.body.append(frame)
    await loaded
    const { lang, textContent } = frame.contentDocument!.querySelector<HTMLElement>('.boot-line')!
    return [lang, textContent, frame.contentDocument!.documentElement.style.getPropertyValue('--new-task')]
  }
  rememberStartingLine(spanish)
  // The inner quotes belong to the value: the script writes the text as a JSON string, which CSS
  // can use as a string.
  expect(await readLine()).toEqual(['es', 'Iniciando Orvane', '"Nueva tarea"'])
  // The page's own fallback must show the same words, or the line would change when React takes
  // over.
  const { container } = await render(<BootFallback />)
  expect(container.querySelector('.boot-line')?.textContent).toBe('Iniciando Orvane')

  // For English nothing is set: the markup's own text stays, with no `lang` and no variable.
  rememberStartingLine(translateToEnglish)
  expect(await readLine()).toEqual(['', 'Starting Orvane', ''])
})
