/*
 * Runs the vocabulary list in a browser against a fake client that has a single setting. The tests
 * cover what happens around a slow or failing save: deletions that follow one another without a
 * pause, and a word whose first save is rejected.
 */
import { QueryClientProvider } from '@tanstack/react-query'
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import { BackendClientProvider, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { addTerm, type Vocabulary } from '#ui/voice/vocabulary/vocabulary.ts'
import { VocabularyReview } from './vocabulary-review.tsx'

const key = 'voice.vocabulary'

/**
 * The read callback is called for each getSettings, so a refetch sees what setSetting has stored
 * since.
 */
const open = (setSetting: BackendClient['app']['setSetting'], read: () => string) =>
  render(
    <QueryClientProvider client={createPageQueryClient()}>
      <BackendClientProvider
        value={fakeClient({ app: { getSettings: async () => [{ key, value: read() }], setSetting } })}
      >
        <VocabularyReview dictating="whisper" />
      </BackendClientProvider>
    </QueryClientProvider>,
  )

test('words that are deleted right after one another all go', async () => {
  const words = ['Orvane', 'Quib', 'rebase'].reduce<Vocabulary>((before, word) => addTerm(before, word, 1), new Map())
  let value = JSON.stringify(Object.fromEntries(words))
  const screen = await open(
    async (_key, next) => void (value = next),
    () => value,
  )
  await expect.element(screen.getByText('Orvane')).toBeVisible()
  // Both elements are looked up beforehand, so that the clicks below run in one go, the second
  // before the first save can settle.
  const buttons = ['Orvane', 'Quib'].map((word) => screen.getByRole('button', { name: word }).element() as HTMLElement)
  buttons.forEach((button) => button.click())
  await vi.waitFor(() => expect(value).not.toMatch(/Orvane|Quib/))
  expect(value).toContain('rebase')
})

test('a word stays in its field until it is stored', async () => {
  // Only the first save is rejected; later calls return undefined and count as stored.
  const setSetting = vi.fn<BackendClient['app']['setSetting']>().mockRejectedValueOnce(new Error('The disk is full'))
  const screen = await open(setSetting, () => '{}')
  const field = screen.getByRole('textbox', { name: 'Word' })
  await field.fill('Quib')
  await userEvent.keyboard('{Enter}')
  await expect.element(screen.getByText('Unable to save: The disk is full')).toBeVisible()
  // The keys land behind the "Quib" that the failed save left in the field, so the second save has
  // to contain "Quibble".
  await userEvent.keyboard('ble{Enter}')
  await expect.element(field).toHaveValue('')
  expect(setSetting.mock.lastCall?.[1]).toContain('Quibble')
})
