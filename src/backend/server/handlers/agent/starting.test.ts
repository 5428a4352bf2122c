import { expect, test } from 'vitest'
import { openAgentPage } from './test-agent-page.ts'

test('a page says what to start, but not on whose behalf', async () => {
  const { start, root } = await openAgentPage()
  const first = await start({ scope: 'panel', origin: 'agent' })
  const second = await start({ sourceSessionId: first })
  const [one, two] = [first, second].map((id) => root.db.getSessionMetadata(id)!)
  expect([one!.origin, two!.origin]).toEqual(['manual-sibling', 'from-session'])
  expect(one!.scope).toBeUndefined()
}, 60_000)
