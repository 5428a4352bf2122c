/*
 * Changes the read connection by a click in a test window and checks which saved scopes remain.
 * The removal has to work on what is stored at that moment, not on what the page loaded at first.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { useSetReadConnection } from './connection-changes.ts'
import { savedScopesSetting } from './saved-scopes.ts'

function Choose() {
  const { mutate } = useSetReadConnection()
  return <button onClick={() => mutate({ providerId: 'github', tokenId: 'b' })}>Choose</button>
}

test('another connection forgets the scope of its provider, and nothing that another window has saved meanwhile', async () => {
  let saved = '{"github":1,"linear":2}'
  await openTestWindow({
    pages: { dashboard: Choose },
    client: {
      provider: { setReadConnection: async () => ({ allVisibleDropToken: undefined }) as never },
      app: {
        getSettings: async () => [{ key: savedScopesSetting, value: saved }],
        setSetting: async (_key, value) => void (saved = value),
      },
    },
  })
  await expect.element(page.getByText('Choose')).toBeVisible()
  // Plays another window that saves a scope after this page has opened.
  saved = '{"github":1,"linear":2,"jira":3}'
  await page.getByText('Choose').click()
  // The setting is written only after the mutation has been answered, hence the poll.
  await expect.poll(() => JSON.parse(saved)).toEqual({ linear: 2, jira: 3 })
})
