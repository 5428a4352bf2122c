/*
 * Checks the message tables against each other and the look-up that reads them. The first group
 * compares English and Spanish as data, the second runs translators on real keys, and the last
 * test covers how a stored language is read. Type errors expected of wrong calls are kept in a
 * function that only the compiler looks at.
 */
import { describe, expect, test } from 'vitest'
import { HotkeyCatalog } from '#contract/hotkeys/catalog.ts'
import { listSettings } from '#contract/settings/catalog.ts'
import type { MessageCatalog, MessageEntry } from './catalog.ts'
import * as englishFamilies from './en/families.ts'
import { english, type MessageKey } from './english.ts'
import { formatMessage } from './format-message.ts'
import { loadLocale } from './locales.ts'
import { spanish } from './spanish.ts'
import { createTranslator, translateToEnglish, type Translator } from './translator.ts'

/**
 * Awaited at the top level because the `test.each` tables below need the translator while the
 * tests are being collected.
 */
const toSpanish = createTranslator(await loadLocale('es'))
const keys = Object.keys(english) as MessageKey[]
const textsOf = (entry: MessageEntry) => (typeof entry === 'string' ? [entry] : [entry.one, entry.other])
/**
 * Names are made unique and sorted, so translations may reorder or repeat them. Both plural forms
 * are pooled, which lets "Comment sent" leave out the count.
 */
const namesOf = (entry: MessageEntry) =>
  [...new Set(textsOf(entry).flatMap((text) => text.match(/\{\w+\}/g) ?? []))].toSorted().join(' ')
const wordsOf = (entry: MessageEntry) =>
  textsOf(entry)
    .join(' ')
    .replace(/\{\w+\}/g, '')

describe('the tables', () => {
  test('no key stands in two families', () => {
    const all = Object.values(englishFamilies).flatMap((family) => Object.keys(family))
    expect(all.filter((key, index) => all.indexOf(key) !== index)).toEqual([])
  })

  test('both languages name the same values and are plural together', () => {
    // A key that Spanish lacks has the type "undefined" and is listed before `namesOf` could fail
    // on it.
    const differing = keys.filter(
      (key) => typeof english[key] !== typeof spanish[key] || namesOf(english[key]) !== namesOf(spanish[key]),
    )
    expect(differing).toEqual([])
    // The filter walks English keys only, so the equal totals rule out extra Spanish ones.
    expect(Object.keys(spanish).length).toBe(keys.length)
  })

  test.each<{ language: string; catalog: MessageCatalog }>([
    { language: 'English', catalog: english },
    { language: 'Spanish', catalog: spanish },
  ])('every $language text is one line of words for people', ({ catalog }) => {
    // Rejects empty texts, texts equal to their key, line breaks, tags and HTML entities. Braces
    // may only enclose a name with a lower-case start: `{name}` is removed before the check,
    // `{Name}` is not.
    const faulty = Object.entries(catalog).filter(([key, entry]) =>
      textsOf(entry).some(
        (text) =>
          text === '' || text === key || /\n|<\/?\w|&\w+;/.test(text) || /[{}]/.test(text.replace(/\{[a-z]\w*\}/g, '')),
      ),
    )
    expect(faulty).toEqual([])
  })

  test('no family is left in English', () => {
    const copied = Object.entries(englishFamilies).filter(([, family]) => {
      const entries = Object.entries(family as MessageCatalog)
      const copies = entries.filter(
        ([key, entry]) => /\p{L}/u.test(wordsOf(entry)) && wordsOf(entry) === wordsOf(spanish[key as MessageKey]),
      )
      // Some words are the same in both languages, so a few copies are allowed: 2 in a family of
      // 3, 10 in a family of 30. Texts without letters don't count.
      return copies.length > Math.max(2, entries.length / 3)
    })
    expect(copied.map(([name]) => name)).toEqual([])
  })

  test.each<{ language: string; translate: Translator }>([
    { language: 'English', translate: translateToEnglish },
    { language: 'Spanish', translate: toSpanish },
  ])('every setting and hotkey has its $language texts', ({ translate }) => {
    const named = [
      ...listSettings({ adapterIds: ['codex'], production: false }).flatMap((entry) => [
        entry.labelKey,
        entry.descriptionKey ?? entry.labelKey,
        entry.synonymsKey ?? entry.labelKey,
      ]),
      ...HotkeyCatalog.flatMap(({ label, group }) => [label, `hotkey.group.${group}` as const]),
    ]
    // A look-up that finds nothing returns the key itself, so equality reveals a missing text.
    expect(named.filter((key) => translate(key) === key)).toEqual([])
  })
})

describe('a look-up', () => {
  test.each([
    { count: 0, en: '0 comments sent', es: '0 comentarios enviados' },
    { count: 1, en: 'Comment sent', es: 'Comentario enviado' },
    { count: 2, en: '2 comments sent', es: '2 comentarios enviados' },
  ])('chooses the form for $count', ({ count, en, es }) => {
    expect(translateToEnglish('changesOverlay.commentsSentAnnounce', { count })).toBe(en)
    expect(toSpanish('changesOverlay.commentsSentAnnounce', { count })).toBe(es)
  })

  test('chooses by the plain count and prints the formatted one', () => {
    // The form needs the plain number, since `Number('1,234')` is NaN and would select `other` for
    // whatever it stands for.
    const values = { count: 1234, countText: '1,234' }
    expect(translateToEnglish('changesOverlay.filterMatches', values)).toBe('1,234 matches')
  })

  test('never scans what it inserts, so that callers can put elements in place of names', () => {
    expect(toSpanish('time.unitPair', { first: '{second}', second: '{first}' })).toBe('{second} y {first}')
    // `constructor` is inherited by every plain object. It stays in braces because only own
    // members count as values.
    expect(formatMessage('{constructor} {name}', {})).toBe('{constructor} {name}')
  })

  test('takes English where a language has no text of its own', () => {
    const partial = createTranslator({ locale: 'es', overrides: { 'common.add': 'Añadir' } })
    expect([partial('common.add'), partial('common.cancel')]).toEqual(['Añadir', 'Cancel'])
  })
})

test.each([
  { stored: 'es', locale: 'es' },
  { stored: '"es"', locale: 'es' },
  { stored: '"fr"', locale: 'en' },
  { stored: undefined, locale: 'en' },
])('the stored language $stored is read as $locale', async ({ stored, locale }) => {
  expect((await loadLocale(stored)).locale).toBe(locale)
})

/** Never called: the compiler itself fails when it accepts one of these lines. */
export function refusedByTheCompiler(translate: Translator): string[] {
  // Each directive covers just the next line and is itself an error if that line compiles, so it
  // must stay directly above its call.
  return [
    // @ts-expect-error -- no such key
    translate('common.nothing'),
    // @ts-expect-error -- a value is missing
    translate('common.positionCounter', { current: 1 }),
    // @ts-expect-error -- a plural text always takes the count
    translate('changesOverlay.filterMatches', { countText: '1,234' }),
  ]
}
