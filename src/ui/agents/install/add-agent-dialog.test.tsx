import { QueryClientProvider } from '@tanstack/react-query'
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { customAgentsKey, readCustomAgents } from '#common/agents/custom-agents.ts'
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { BackendClientProvider } from '#ui/foundation/client/backend-client.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { AddAgentDialog } from './add-agent-dialog.tsx'

test('a new agent leaves those that another device has added since the page heard of them', async () => {
  const stored = new Map([
    [customAgentsKey, JSON.stringify([{ id: 'theirs', name: 'Theirs', command: 'their-agent' }])],
  ])
  const client = fakeClient({
    app: {
      getSettings: async () => [...stored].map(([key, value]) => ({ key, value })),
      setSetting: async (key, value) => void stored.set(key, value),
    },
  })
  const queryClient = createPageQueryClient()
  queryClient.setQueryDefaults(queryKeys.settings(), { staleTime: Infinity })
  queryClient.setQueryData(queryKeys.settings(), [])
  const onAdded = vi.fn<(adapterId: string) => void>()
  const screen = await render(
    <QueryClientProvider client={queryClient}>
      <BackendClientProvider value={client}>
        <AddAgentDialog open onClose={() => {}} onAdded={onAdded} />
      </BackendClientProvider>
    </QueryClientProvider>,
  )
  await screen.getByRole('textbox', { name: 'Name' }).fill('Ours')
  await screen.getByRole('textbox', { name: 'Command' }).fill('our-agent')
  await screen.getByRole('button', { name: 'Add agent' }).click()
  await vi.waitFor(() => expect(onAdded).toHaveBeenCalled())
  expect(readCustomAgents(stored.get(customAgentsKey)).map(({ name }) => name)).toEqual(['Theirs', 'Ours'])
})
