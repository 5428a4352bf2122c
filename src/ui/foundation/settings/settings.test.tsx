import { QueryClientProvider } from '@tanstack/react-query'
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { createPageQueryClient } from '../cache/query-client.ts'
import { BackendClientProvider, type BackendClient } from '../client/backend-client.ts'
import { useChoiceSetting, type StoredSetting } from './app-settings.ts'
import { LocaleProvider, translate, useLocale, useTranslation } from './locale.tsx'

function Settings() {
  const t = useTranslation()
  const { setLocale } = useLocale()
  const [choice, choose] = useChoiceSetting('transcript.width', ['narrow', 'wide'], 'narrow')
  return (
    <>
      <p>{`${choice} ${t('common.close')}`}</p>
      <button onClick={() => choose('wide')}>widen</button>
      <button onClick={() => setLocale('es')}>Spanish</button>
    </>
  )
}

test('a choice and the language show at once, are stored as JSON, and unknown values count as the default', async () => {
  const stored: StoredSetting[] = [{ key: 'transcript.width', value: '"enormous"' }]
  const setSetting = vi.fn<(key: string, value: string) => Promise<void>>(async (key, value) => {
    stored.push({ key, value })
  })
  const getSettings = async () => [...new Map(stored.map((setting) => [setting.key, setting])).values()]
  const client = { app: { getSettings, setSetting } } as unknown as BackendClient
  const screen = await render(
    <QueryClientProvider client={createPageQueryClient()}>
      <BackendClientProvider value={client}>
        <LocaleProvider>
          <Settings />
        </LocaleProvider>
      </BackendClientProvider>
    </QueryClientProvider>,
  )
  await expect.element(screen.getByText('narrow Close')).toBeVisible()
  await screen.getByText('widen').click()
  await expect.element(screen.getByText('wide Close')).toBeVisible()
  await screen.getByText('Spanish').click()
  await expect.element(screen.getByText('wide Cerrar')).toBeVisible()
  expect([translate('common.close'), document.documentElement.lang]).toEqual(['Cerrar', 'es'])
  expect(setSetting.mock.calls).toEqual([
    ['transcript.width', '"wide"'],
    ['locale', '"es"'],
  ])
})
