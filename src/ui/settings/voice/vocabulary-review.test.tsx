import { QueryClientProvider } from '@tanstack/react-query'
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import { BackendClientProvider } from '#ui/foundation/client/backend-client.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { addTerm, type Vocabulary } from '#ui/voice/vocabulary/vocabulary.ts'
import { VocabularyReview } from './vocabulary-review.tsx'

test('words that are deleted right after one another all go', async () => {
  const key = 'voice.vocabulary'
  const words = ['Orvane', 'Quib', 'rebase'].reduce<Vocabulary>((before, word) => addTerm(before, word, 1), new Map())
  let value = JSON.stringify(Object.fromEntries(words))
  const client = fakeClient({
    app: {
      getSettings: async () => [{ key, value }],
      setSetting: async (_key, next) => void (value = next),
    },
  })
  const screen = await render(
    <QueryClientProvider client={createPageQueryClient()}>
      <BackendClientProvider value={client}>
        <VocabularyReview dictating="whisper" />
      </BackendClientProvider>
    </QueryClientProvider>,
  )
  await expect.element(screen.getByText('Orvane')).toBeVisible()
  const buttons = ['Orvane', 'Quib'].map((word) => screen.getByRole('button', { name: word }).element() as HTMLElement)
  buttons.forEach((button) => button.click())
  await vi.waitFor(() => expect(value).not.toMatch(/Orvane|Quib/))
  expect(value).toContain('rebase')
})
