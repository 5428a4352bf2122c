/*
 * Checks two sets of rules on small made-up families: which tiles count as selected, pressed and
 * in use, and which status a host's theme file gets next to the file that is here. Both call the
 * plain functions directly, without rendering anything.
 */
import { expect, test } from 'vitest'
import { buildThemeSources } from '../list/theme-sources.ts'
import { familyOf, listingOf, themeOf } from '../testing/listed-themes.ts'
import { hostThemeOffers } from './host-offers.ts'
import { themeTileStates, type ThemeValues } from './tile-states.ts'

test('a tile shows the slots that it fills', () => {
  // The first family fills both slots, the second only the dark one.
  const families = [familyOf('pair', [themeOf('night'), themeOf('day', 'light')]), familyOf('lone', [themeOf('dusk')])]
  const catalog = new Map(families.flatMap(({ themes }) => themes.map((theme) => [theme.id, theme] as const)))
  const states = (values: Partial<ThemeValues>) =>
    themeTileStates(
      buildThemeSources(families, 'yours'),
      { appearance: 'system', darkTheme: 'gone', lightTheme: 'day', systemIsDark: true, ...values },
      catalog,
    )
  // 'gone' is not in the catalog, so the dark slot falls back to the id 'dark', which no tile here
  // has. The pair then holds only the light slot: it is selected, but not in use while the system
  // is dark, and not pressed because its dark theme is not assigned.
  expect(states({})[0]).toMatchObject({
    preview: { theme: { id: 'day' } },
    inUse: false,
    selected: true,
    pressed: false,
  })
  expect(states({ darkTheme: 'night' })[0]).toMatchObject({ preview: { kind: 'split' }, inUse: true, pressed: true })
  // The second tile holds no slot and has no light theme to show for a light system, so its
  // preview falls back to its dark one.
  expect(states({ systemIsDark: false })[1]).toMatchObject({ preview: { theme: { id: 'dusk' } }, selected: false })
  // An array in toMatchObject must match in length as well, so this also proves that the dark-only
  // family is left out.
  expect(states({ appearance: 'light' })).toMatchObject([{ tile: { id: 'user:night' }, inUse: true, pressed: true }])
})

// The file here holds theme 'a' in version 2. Version 10 must count as higher, which a comparison
// as text would get wrong. 'midnight' clashes although the file here has no theme of that id.
test.each([
  { ids: ['a'], version: '2', isEdited: false, isOwned: true, status: undefined },
  { ids: ['a'], version: '10', isEdited: false, isOwned: true, status: 'update' },
  { ids: ['a'], version: '2', isEdited: true, isOwned: true, status: 'update' },
  { ids: ['a'], version: '1', isEdited: true, isOwned: true, status: 'older' },
  { ids: ['a'], version: '3', isEdited: false, isOwned: false, status: 'newer' },
  { ids: ['a'], version: '2', isEdited: true, isOwned: false, status: 'differs' },
  { ids: ['a', 'b'], version: '2', isEdited: true, isOwned: false, status: 'clash' },
  { ids: ['midnight'], version: '2', isEdited: false, isOwned: false, status: 'clash' },
  { ids: ['b'], version: '2', isEdited: false, isOwned: false, status: 'install' },
])("the host's $ids in version $version is offered as $status", ({ ids, version, isEdited, isOwned, status }) => {
  const here = familyOf('here', [themeOf('a')], { version: '2', contentHash: 'here' })
  // An edit changes one variable, which makes the content of the theme differ while its id stays.
  const themes = ids.map((id) => themeOf(id, 'dark', isEdited ? { brand: '0 0 0' } : {}))
  // The two content hashes differ in every row, so the first row shows that another hash alone is
  // no reason for a status.
  const offers = hostThemeOffers(
    [familyOf('there', themes, { version, contentHash: 'there' })],
    listingOf(here),
    (id) => here.themes.find((theme) => theme.id === id),
    'dark',
    isOwned ? ['here.json'] : [],
  )
  expect(offers[0]?.status).toBe(status)
})
