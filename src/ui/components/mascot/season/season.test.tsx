/*
 * Checks the limits of the season and the choice of a snow scene as plain functions, and the scarf
 * in a whole test window. The window's client keeps settings in a map, so what a click stores can
 * be read back.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { useSetSetting } from '#ui/foundation/settings/app-settings.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { Mascot } from '../mascot.tsx'
import { chooseSnowScene, isSnowSeason } from './outfit.ts'
import outfits from './seasonal-outfit.provider.tsx'

// Times without a zone are read as local, and so is the season, so this holds in every time zone.
test.each([
  ['2026-11-30T23:59', false],
  ['2026-12-01T00:00', true],
  ['2027-01-06T23:59', true],
  ['2027-01-07T00:00', false],
])('on %s it is winter for the mascot: %s', (day, expected) => expect(isSnowSeason(new Date(day))).toBe(expected))

test('it snows now and then, and lies still for who wants no motion', () => {
  expect([chooseSnowScene(true, false, 0), chooseSnowScene(true, true, 0), chooseSnowScene(true, false, 0.9)]).toEqual([
    'falling',
    'lying',
    null,
  ])
})

test('a mascot wears its scarf in winter, until the person wants none', async () => {
  // Must come before the window opens, because the provider reads the date only once. Only the
  // date is faked, so polling still works.
  vi.setSystemTime('2026-12-24')
  onTestFinished(() => void vi.useRealTimers())
  const settings = new Map<string, string>()
  function Dashboard() {
    const { mutate } = useSetSetting()
    return (
      <button onClick={() => mutate({ key: 'orv.seasonalTouches', value: 'false' })}>
        <Mascot mood="idle" size={144} />
      </button>
    )
  }
  await openTestWindow({
    pages: { dashboard: Dashboard },
    providers: [outfits],
    client: {
      app: {
        getSettings: async () => [...settings].map(([key, value]) => ({ key, value })),
        setSetting: async (key, value) => void settings.set(key, value),
        listFeatureFlags: async () => [],
      },
    },
  })
  const scarves = () => document.querySelectorAll('.orv-scarf').length
  // One for each half of the ring.
  await expect.poll(scarves).toBe(2)
  document.querySelector('button')!.click()
  await expect.poll(scarves).toBe(0)
})
