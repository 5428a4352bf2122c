/*
 * Checks in a browser that a mutation's pending state reaches the rendered button within one
 * microtask.
 */
import { QueryClientProvider, useMutation } from '@tanstack/react-query'
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { createPageQueryClient } from './query-client.ts'

test('a second press finds the control busy, however soon it comes', async () => {
  const queryClient = createPageQueryClient()
  function Send() {
    // This promise never settles, so the mutation is still pending at the second click.
    const { isPending, mutate } = useMutation({ mutationFn: () => new Promise(() => {}) })
    return <button onClick={() => isPending || mutate()}>Send</button>
  }
  const screen = await render(
    <QueryClientProvider client={queryClient}>
      <Send />
    </QueryClientProvider>,
  )
  const button = screen.getByRole('button').element() as HTMLElement
  button.click()
  // Between two presses, the browser runs no more than this.
  await Promise.resolve()
  button.click()
  // Each `mutate` call adds an entry to the cache, so a second one would show here.
  expect(queryClient.getMutationCache().getAll()).toHaveLength(1)
})
