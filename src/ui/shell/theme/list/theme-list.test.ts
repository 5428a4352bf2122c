/*
 * Covers the way from a listing to the tiles, the reuse of unchanged objects and the copying of a
 * host's themes. The last test runs on fake timers and plays the host through variables that its
 * stubs read at each call.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { familyOf, listingOf, themeOf } from '../testing/listed-themes.ts'
import { followHostThemes, type HostThemeOperations } from './host-theme-sync.ts'
import { reuseThemeFamilies, separateTakenThemes } from './theme-families.ts'
import { buildThemeSources } from './theme-sources.ts'

test('a pair is one tile, a larger family one for each theme, and a broken file a placeholder', () => {
  const error = { file: 'old.json', message: 'Value expected', line: 1, column: 2 }
  const { families } = separateTakenThemes({
    families: [
      familyOf('pair', [themeOf('day', 'light'), themeOf('harbor')]),
      familyOf('many', [themeOf('a'), themeOf('b'), themeOf('dark')]),
    ],
    errors: [error, error],
    notices: [{ file: 'pair.json', kind: 'newer-version' }],
  })
  const partial = { severity: 'error', outcome: 'partial', leftOut: ['dark'] }
  // The pair takes its id from its dark theme. `dark` is a built-in id, so `many` keeps two tiles,
  // both with the partial problem. `toMatchObject` wants arrays of equal length, so the single
  // item shows that the doubled error is reported once.
  expect(buildThemeSources(families, 'yours')).toMatchObject([
    { id: 'user:harbor', dark: 'harbor', light: 'day', problems: { severity: 'warning', outcome: 'notices' } },
    { id: 'user:a', dark: 'a', problems: partial },
    { id: 'user:b', dark: 'b', problems: partial },
    { id: 'user:file:old.json', placeholder: true, problems: { outcome: 'not-loaded', items: [{ line: 1 }] } },
  ])
})

test('what did not change keeps its object', () => {
  // Builds the families anew at each call, so that the same object in the result points to reuse.
  const read = (vars = {}) => [
    familyOf('one', [themeOf('a')]),
    familyOf('two', [themeOf('b'), themeOf('c', 'dark', vars)]),
  ]
  const before = read()
  const [one, two] = reuseThemeFamilies(read({ brand: '0 0 0' }), before)
  expect(one).toBe(before[0])
  // `c` changed and `b` did not, so the second family is new but still holds the old `b`.
  expect(two!.themes[0]).toBe(before[1]!.themes[0])
  expect(two!.themes[1]!.vars).toEqual({ brand: '0 0 0' })
})

test("a host's changes settle into one sync, which tries a busy file again and ends with its disposer", async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  let contentHash = 'first'
  let status: 'busy' | 'skipped' = 'busy'
  let signal = () => {}
  const install = vi.fn<HostThemeOperations['install']>(async () => ({ status }))
  const stop = followHostThemes({
    list: async () => listingOf(familyOf('same', []), familyOf('edited', [], { contentHash })),
    read: async (file) => `text of ${file}`,
    install,
    // Hands the listener out as `signal`, so the test can announce a change itself.
    subscribe: (listener) => ((signal = listener), () => {}),
  })
  const installsAfter = async (ms: number) => {
    signal()
    await vi.advanceTimersByTimeAsync(ms)
    return install.mock.calls.length
  }
  // Lets the first listing settle as the baseline.
  await vi.advanceTimersByTimeAsync(0)
  contentHash = 'second'
  // Each call signals first and so restarts the wait of 1000 ms. The pauses of 300 and 999 ms are
  // both too short, and the three signals end in one install.
  expect(await installsAfter(300)).toBe(0)
  expect(await installsAfter(999)).toBe(0)
  expect(await installsAfter(1000)).toBe(1)
  expect(install).toHaveBeenCalledWith('text of edited.json', 'edited.json', { follow: true })
  status = 'skipped'
  // The hash is the same as before, but the `busy` answer left the file marked as changed, so it
  // is tried again. `skipped` settles it, and the next signal adds no call.
  expect(await installsAfter(1000)).toBe(2)
  expect(await installsAfter(1000)).toBe(2)
  contentHash = 'third'
  signal()
  // Stops during the wait, so the third change is not copied and the count stays at 2.
  stop()
  await vi.runAllTimersAsync()
  expect(install).toHaveBeenCalledTimes(2)
})
