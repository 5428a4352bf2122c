/*
 * Tests the settings search at two levels. Entries made by hand pin down matching, ranking and the
 * merging of doubles, while two small pages with the settings of the catalogue exercise the
 * listing and the links. The expected labels are real messages in English and Spanish, so a change
 * of wording there shows up here.
 */
import { expect, test } from 'vitest'
import { listSettings } from '#contract/settings/catalog.ts'
import { loadLocale } from '#contract/messages/locales.ts'
import { createTranslator, translateToEnglish as t } from '#contract/messages/translator.ts'
import type { SettingsPage } from '#ui/foundation/settings/settings-registry.ts'
import {
  listSearchEntries,
  searchSettings,
  settingDeepLinkResult,
  type SettingsSearchEntry,
} from './search-settings.ts'

/**
 * Simpler than `toSearchWords`: accents and punctuation stay in, which is why the accent case
 * below sets its title words itself.
 */
const words = (text: string) => text.toLowerCase().split(' ')

/**
 * Builds an entry from plain text. Controls and synonyms are split into words for the haystack,
 * and the other given fields are spread last, so they override the defaults.
 */
const entry = (
  label: string,
  place: Partial<SettingsSearchEntry> & { controls?: string[]; synonyms?: string } = {},
): SettingsSearchEntry => {
  const { controls = [], synonyms = '', ...given } = place
  return {
    page: 'general',
    pageTitle: 'General',
    label,
    haystack: {
      title: words(label),
      controls: controls.map((control) => ({ label: control, words: words(control) })),
      synonyms: synonyms ? words(synonyms) : [],
    },
    ...given,
  }
}

/**
 * One more than the default limit of twelve. Each has a section of its own, as entries of the same
 * page and section would be merged into one result.
 */
const many = Array.from({ length: 13 }, (_, index) => entry(`Font ${index}`, { sectionId: `s${index}` }))

// Where the ranking is tested, the entries are given in reverse: 'fon' begins a synonym of the
// first, a control of the second and the title of the third, so the tiers 3, 2 and 1 have to turn
// them round.
test.each<{ name: string; entries: SettingsSearchEntry[]; query: string; found: string[] }>([
  { name: 'a blank query finds nothing', entries: many, query: ' … ', found: [] },
  {
    name: 'a thirteenth result is not shown',
    entries: many,
    query: 'font',
    found: many.slice(0, 12).map((e) => e.label),
  },
  {
    name: 'titles come before controls, and those before synonyms',
    entries: [
      entry('Voice', { sectionId: 'a', synonyms: 'talk font' }),
      entry('Terminals', { sectionId: 'b', controls: ['Line height', 'Terminal font'] }),
      entry('Code font', { sectionId: 'c', settingId: 'code.font' }),
    ],
    query: 'fon',
    found: ['Code font', 'Terminal font (General)', 'Voice'],
  },
  {
    name: 'a setting takes the place of a section that shows the same',
    entries: [
      entry('Language', { sectionId: 'language' }),
      entry('Language', { sectionId: 'language', settingId: 'general.language', key: 'setting#general.language' }),
    ],
    query: 'language',
    found: ['Language = general.language'],
  },
  {
    name: 'of two equal ones, the earlier stays',
    entries: [entry('Font one', { sectionId: 'a' }), entry('Font two', { sectionId: 'a' })],
    query: 'FONT',
    found: ['Font one'],
  },
  { name: 'every word has to be found', entries: [entry('Font size')], query: 'font height', found: [] },
  {
    name: 'accents may be left out',
    entries: [entry('página')].map((e) => ({ ...e, haystack: { ...e.haystack, title: ['pagina'] } })),
    query: 'PÁGINA',
    found: ['página'],
  },
])('$name', ({ entries, query, found }) => {
  // Adds the breadcrumb in brackets when there is one, which shows that a control's label was
  // used. For Language it adds the setting's id, since the section and the setting would otherwise
  // read the same.
  const shown = searchSettings(entries, query).map(
    ({ label, breadcrumb, settingId }) =>
      label + (breadcrumb && ` (${breadcrumb})`) + (settingId && label === 'Language' ? ` = ${settingId}` : ''),
  )
  expect(shown).toEqual(found)
})

/**
 * Each page has a section with the page's own title, which must not show up as a second result.
 * Only 'keep-running' has a view, which a link has to carry along.
 */
const pages: SettingsPage[] = [
  {
    id: 'keyboard-shortcuts',
    path: '/settings/keyboard-shortcuts',
    titleKey: 'settings.page.keyboard-shortcuts',
    group: 'app',
    sections: [{ id: 'shortcuts-general', titleKey: 'settings.page.keyboard-shortcuts' }],
  },
  {
    id: 'agents',
    path: '/settings/agents',
    titleKey: 'settings.page.agents',
    group: 'work',
    sections: [
      { id: 'agents', titleKey: 'settings.page.agents' },
      { id: 'keep-running', titleKey: 'settings.limitFallback.modeLabel', view: 'limits' },
    ],
  },
]
const adapters = [{ id: 'codex', name: 'Codex' }]
const sources = { t, pages, adapters, entries: listSettings({ adapterIds: ['codex'], production: true }) }

// The first id comes back as another: the catalogue resolves it, in spite of its capitals, to
// `agents.limit-fallback`.
test.each([
  {
    id: 'AGENTS.auto-continue',
    found: {
      key: 'setting#agents.limit-fallback',
      view: 'limits',
      breadcrumb: 'Agents › When an agent reaches a usage limit',
    },
  },
  { id: 'agents.codex.enabled', found: { label: 'Codex: Offer this agent', breadcrumb: 'Agents' } },
  { id: 'keyboard-shortcuts', found: { page: 'keyboard-shortcuts', breadcrumb: 'Keyboard shortcuts' } },
])('a link to $id', ({ id, found }) => {
  // The array must hold exactly one result, but only the fields named in `found` are compared.
  expect(settingDeepLinkResult(sources, id)).toMatchObject([found])
})

test('what stands on no page is not found, and a page only once', () => {
  // Neither page has the section of the language setting, so both ways come back empty. For
  // 'keyboard', the page and its section of the same title share a key, which leaves one result.
  const entries = listSearchEntries(sources)
  expect([searchSettings(entries, 'language'), settingDeepLinkResult(sources, 'general.language')]).toEqual([[], []])
  expect(searchSettings(entries, 'keyboard').map(({ label }) => label)).toEqual(['Keyboard shortcuts'])
})

test('the English names find settings in other languages, too, as the guides have no others', async () => {
  // Titles are Spanish here while the queries are English, so matches have to come through the
  // synonyms. The last query mixes both: 'codex' begins a word of the title, 'offer' only one of
  // the English name.
  const entries = listSearchEntries({ ...sources, t: createTranslator(await loadLocale('es')) })
  const found = ['keyboard shortcuts', 'reaches a usage', 'codex offer'].flatMap((name) =>
    searchSettings(entries, name),
  )
  expect(found.map(({ label }) => label)).toEqual([
    'Atajos de teclado',
    'Cuando un agente alcanza un límite de uso',
    'Codex: Ofrecer este agente',
  ])
})
