/*
 * Checks the gallery's pure rules: the sort order, the match between entries and files, the plan
 * for the slots and the moves between cards. Most cases are tables whose rows differ in just the
 * values that matter.
 */
import { expect, test } from 'vitest'
import type { GalleryEntry } from '#common/themes/theme-listing.ts'
import { familyOf, themeOf } from '../testing/listed-themes.ts'
import { galleryGridMove, matchInstalledGalleryThemes, planGallerySlots, sortGalleryEntries } from './gallery-rules.ts'

const [night, dusk, day] = [themeOf('night'), themeOf('dusk'), themeOf('day', 'light')]

/**
 * All names are equal, so the slug decides wherever names would. The hash `now` is the current one
 * and `then` belongs to version 1.0.
 */
const entryOf = (slug: string, fields: Partial<GalleryEntry> = {}): GalleryEntry => ({
  slug,
  name: 'Same',
  sha256: 'now',
  versions: { '1.0': 'then' },
  themes: [night, day],
  ...fields,
})

test.each([
  { order: 'featured', expected: ['d', 'c', 'b', 'a'] },
  { order: 'name', expected: ['b', 'c', 'd', 'a'] },
])('in the order $order, what needs a newer version comes last', ({ order, expected }) => {
  // `a` has the best rank and the lowest slug, yet comes last in both orders. The unranked `b`
  // follows the ranked entries in one order and leads by its slug in the other.
  const entries = [
    entryOf('c', { featured: 2 }),
    entryOf('a', { featured: 0, needsNewerOrvane: true }),
    entryOf('d', { featured: 1 }),
    entryOf('b'),
  ]
  expect(sortGalleryEntries(entries, order, (a, b) => a.localeCompare(b)).map(({ slug }) => slug)).toEqual(expected)
})

test("an entry's copy is the first file that has all of its themes", () => {
  // `A.json` sorts first but lacks `day`. `Z.json` comes before `a.json` because capitals have
  // lower character codes, so it is the copy found.
  const match = (contentHash: string, fields = {}) =>
    matchInstalledGalleryThemes(
      [entryOf('x', fields)],
      [familyOf('a', [night, day]), familyOf('Z', [night, day], { contentHash }), familyOf('A', [night])],
    ).get('x')
  expect(match('now')).toEqual({ file: 'Z.json', state: 'installed' })
  expect(match('then')).toEqual({ file: 'Z.json', state: 'outdated', version: '1.0' })
  // The same old hash no longer counts as outdated once the entry needs a newer version.
  expect(match('then', { needsNewerOrvane: true })?.state).toBe('modified')
  expect(match('now', { themes: [night, dusk] })).toBeUndefined()
})

test.each([
  { themes: [day], mode: 'dark', plan: { slots: { light: 'day' }, appearance: 'light', label: 'named' } },
  { themes: [day], mode: 'system', plan: { slots: { light: 'day' }, label: 'named' } },
  { themes: [night, dusk, day], mode: 'system', plan: { slots: { dark: 'night', light: 'day' }, label: 'both' } },
  { themes: [night, day], mode: 'dark', plan: { slots: { dark: 'night' }, label: 'plain' } },
  { themes: [night, dusk], mode: 'light', plan: { slots: { dark: 'dusk' }, appearance: 'dark', label: 'plain' } },
] as const)('with the appearance $mode the slots become $plan.slots', ({ themes, mode, plan }) => {
  // The last theme of each row plays the clicked one, which is why the final row yields `dusk` and
  // not `night`.
  expect(planGallerySlots(themes.at(-1)!, { themes }, mode)).toEqual(plan)
})

test.each([
  ['ArrowDown', 4, 6],
  ['ArrowDown', 6, undefined],
  ['ArrowUp', 2, undefined],
  ['ArrowLeft', 0, undefined],
  ['End', 6, undefined],
  ['Home', 5, 0],
])('%s leads from card %i of seven to %s', (key, index, target) => {
  // Seven cards in three columns leave card 6 alone in the last row. Down from 4 aims at 7 and is
  // held at 6.
  expect(galleryGridMove(key, index, 7, 3)).toBe(target)
})
