import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { useDraftField } from './setting-text.tsx'

function NameField({ commit }: { commit: (text: string) => void }) {
  return <input aria-label="Name" {...useDraftField('shop', commit)} />
}

test('what was typed is committed when the page goes while the field has the focus, and only once', async () => {
  const commit = vi.fn<(text: string) => void>()
  const screen = await render(<NameField commit={commit} />)
  await screen.getByLabelText('Name').fill('Corner shop')
  await screen.rerender(<p>Another page</p>)
  expect(commit.mock.calls).toEqual([['Corner shop']])
})
