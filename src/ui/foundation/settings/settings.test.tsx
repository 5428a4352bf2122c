/*
 * Runs the choice settings and the locale provider in a real page over a back end that is one
 * array in memory. Each test seeds that array through `startPage`, clicks, and then looks at the
 * rendered text and at what was passed on to be stored. The language and the mocked `loadLocale`
 * belong to the module and outlive a test, so the order of the tests matters. Tests of a window on
 * another machine put a host bridge on `globalThis` before they render.
 */
import { QueryClientProvider } from '@tanstack/react-query'
import { afterEach, expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
// The page asks for these texts in 140 files, which takes the busy server of the tests longer than a test waits.
import '#contract/messages/spanish.ts'
import { loadLocale } from '#contract/messages/locales.ts'
import { createEventHub } from '#ui/foundation/client/event-hub.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { createPageQueryClient } from '../cache/query-client.ts'
import { BackendClientProvider } from '../client/backend-client.ts'
import type { HostBridge } from '../host-bridge.ts'
import { readStartingLine } from '../start/starting-line.ts'
import { readKnownSetting, useChoiceSetting, type StoredSetting } from './app-settings.ts'
import { LocaleProvider, translate, useLocale, useTranslation } from './locale.tsx'

// With `spy` the real functions still run, but a test can make `loadLocale` fail.
vi.mock(import('#contract/messages/locales.ts'), { spy: true })
// Fixed to Spanish, so that the result doesn't depend on the browser that runs the tests.
vi.mock(import('./preferred-locale.ts'), () => ({ preferredLocale: { tag: 'es', name: 'Español' } as const }))

/**
 * Puts both choices and one translated text into a single line, so that one expectation such as
 * `narrow system Close` covers all three.
 */
function Settings() {
  const t = useTranslation()
  const { setLocale } = useLocale()
  const [choice, choose] = useChoiceSetting('transcript.width', ['narrow', 'wide'], 'narrow')
  const [look, chooseLook] = useChoiceSetting('themeMode', ['system', 'dark', 'light'], 'system')
  return (
    <>
      <p>{`${choice} ${look} ${t('common.close')}`}</p>
      <button onClick={() => choose('wide')}>widen</button>
      <button onClick={() => chooseLook('dark')}>darken</button>
      <input type="radio" aria-label="light" checked={look === 'light'} onChange={() => chooseLook('light')} />
      <button onClick={() => setLocale('es')}>Spanish</button>
    </>
  )
}

function startPage(...stored: StoredSetting[]) {
  const setSetting = vi.fn<(key: string, value: string) => Promise<void>>(async (key, value) => {
    stored.push({ key, value })
  })
  // Writes are only appended, so a key can occur twice. The map keeps the last value: `"enormous"`
  // followed by `"wide"` for one key is read as `"wide"`.
  const getSettings = vi.fn<() => Promise<StoredSetting[]>>(async () => [
    ...new Map(stored.map((setting) => [setting.key, setting])).values(),
  ])
  const { events, emit } = createEventHub()
  const client = fakeClient({ app: { getSettings, setSetting }, events })
  const queryClient = createPageQueryClient()
  const page = (
    <QueryClientProvider client={queryClient}>
      <BackendClientProvider value={client}>
        <LocaleProvider>
          <Settings />
        </LocaleProvider>
      </BackendClientProvider>
    </QueryClientProvider>
  )
  return { page, getSettings, setSetting, emit, known: (key: string) => readKnownSetting({ client, queryClient }, key) }
}

// Otherwise the next test would start as a window on another machine too.
afterEach(() => void Reflect.deleteProperty(globalThis, '__native'))

// The first test here, because a page keeps the language that it has shown.
test('texts that failed to load are tried again with the connection, and when the language is asked for', async () => {
  // Rejects at every call, until the real implementation is put back further down.
  const load = vi.mocked(loadLocale).mockRejectedValue(new Error('offline'))
  const { page, emit } = startPage({ key: 'locale', value: '"es"' })
  const screen = await render(page)
  await vi.waitFor(() => expect(load).toHaveBeenCalledWith('es'))
  // Forgets the calls but not the failing implementation, so the next wait can only be met by a
  // new attempt.
  load.mockClear()
  emit('reconnect')
  await vi.waitFor(() => expect(load).toHaveBeenCalledWith('es'))
  await expect.element(screen.getByText('narrow system Close')).toBeVisible()
  // The mocked module's own `loadLocale` would still reject here, so the real one has to come from
  // `importActual`.
  const actual = await vi.importActual<typeof import('#contract/messages/locales.ts')>('#contract/messages/locales.ts')
  load.mockImplementation(actual.loadLocale)
  // The setting is `"es"` already, so storing it again changes nothing that the provider's effect
  // depends on. The new attempt comes from `setLocale`, which sees that the page is still in
  // English.
  await screen.getByText('Spanish').click()
  await expect.element(screen.getByText('narrow system Cerrar')).toBeVisible()
})

test('a choice and the language show at once, are stored as text, and unknown values count as the default', async () => {
  const { page, setSetting } = startPage({ key: 'transcript.width', value: '"enormous"' })
  const screen = await render(page)
  // The page's translator may still be Spanish from the test before. `Close` shows once the texts
  // for no stored language are there.
  await expect.element(screen.getByText('narrow system Close')).toBeVisible()
  await screen.getByText('widen').click()
  await screen.getByText('darken').click()
  await expect.element(screen.getByText('wide dark Close')).toBeVisible()
  await screen.getByText('Spanish').click()
  await expect.element(screen.getByText('wide dark Cerrar')).toBeVisible()
  expect([translate('common.close'), document.documentElement.lang]).toEqual(['Cerrar', 'es'])
  expect(readStartingLine()).toEqual({ locale: 'es', text: 'Iniciando Orvane', newTask: 'Nueva tarea' })
  // The back end gets the theme as the bare word, the other two as JSON text.
  expect(setSetting.mock.calls).toEqual([
    ['transcript.width', '"wide"'],
    ['themeMode', 'dark'],
    ['locale', '"es"'],
  ])
})

test('a radio button is on as soon as it is pressed, whatever the back end takes', async () => {
  const screen = await render(startPage().page)
  await expect.element(screen.getByText('narrow system Close')).toBeVisible()
  const radio = screen.getByRole('radio', { name: 'light' }).element() as HTMLInputElement
  // A plain DOM click, checked in the same tick. An awaited expectation would try again and so
  // hide a delay, and React sets a controlled radio back if its state hasn't changed with the
  // event.
  radio.click()
  expect(radio.checked).toBe(true)
})

test('a choice stays while it waits to be stored, whatever is read meanwhile', async () => {
  const { page, setSetting } = startPage()
  const screen = await render(page)
  await expect.element(screen.getByText('narrow system Close')).toBeVisible()
  const [first, second] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  // Taken before the one-time implementations are queued, as both end in it.
  const store = setSetting.getMockImplementation()!
  setSetting.mockImplementationOnce(async (key, value) => {
    await first.promise
    await store(key, value)
    // A marker that only a new read can bring to the page. Once `wide` shows, the stored `dark`
    // has been read as well, and `light` must still stand although its own write is waiting.
    await store('transcript.width', '"wide"')
  })
  setSetting.mockImplementationOnce((key, value) => second.promise.then(() => store(key, value)))
  await screen.getByText('darken').click()
  await screen.getByRole('radio', { name: 'light' }).click()
  first.resolve()
  await expect.element(screen.getByText('wide light Close')).toBeVisible()
  second.resolve()
})

test('a window that shows another machine keeps the look and the language of this one', async () => {
  const own = [{ key: 'locale', value: '"es"' }]
  const set = vi.fn<(key: string, value: string) => Promise<void>>(async (key, value) => void own.push({ key, value }))
  // Hands out a copy, so that a later `push` doesn't change a result that the query already holds.
  const preferences: HostBridge['preferences'] = { getAll: async () => [...own], set }
  Object.assign(globalThis, { __native: { bindingKind: 'remote', preferences } })
  const { page, setSetting, known } = startPage({ key: 'themeMode', value: 'light' }, { key: 'locale', value: '"en"' })
  const screen = await render(page)
  // The other machine has `light` and English. `system` shows that its theme isn't used even where
  // this device has stored none.
  await expect.element(screen.getByText('narrow system Cerrar')).toBeVisible()
  await screen.getByText('widen').click()
  await screen.getByText('darken').click()
  await expect.element(screen.getByText('wide dark Cerrar')).toBeVisible()
  // The theme goes to this device alone, here as JSON text, and the width to the other machine
  // alone.
  expect([set.mock.calls, setSetting.mock.calls]).toEqual([[['themeMode', '"dark"']], [['transcript.width', '"wide"']]])
  expect([known('themeMode'), known('transcript.width')]).toEqual(['dark', 'wide'])
})

test("the other machine's settings count while this one's cannot be read", async () => {
  const preferences = { getAll: () => Promise.reject(new Error('gone')) }
  Object.assign(globalThis, { __native: { bindingKind: 'remote', preferences } })
  const screen = await render(startPage({ key: 'themeMode', value: 'light' }).page)
  // `light` can only come from the other machine, since reading this device's settings fails.
  await expect.element(screen.getByText('narrow light Close')).toBeVisible()
})

test('who may not read the settings is told so in the language of their browser', async () => {
  const { page, getSettings } = startPage()
  getSettings.mockRejectedValue(new Error('Unauthorized'))
  const screen = await render(page)
  // The failed read leaves the choices at their defaults, while the language falls back to the
  // mocked `preferredLocale`.
  await expect.element(screen.getByText('narrow system Cerrar')).toBeVisible()
})
