import { Suspense, use } from 'react'
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { useEndsWithView } from '#ui/foundation/kept-view.ts'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import { KeptViews } from './kept-views.tsx'

const busy = createPageValue<string | null>(null)
const loading = createPageValue<string | null>(null)
const never = new Promise(() => {})

function View({ id }: { id: string }) {
  useEndsWithView(usePageValue(busy) === id)
  if (usePageValue(loading) === id) use(never)
  return <input aria-label={id} />
}

const views = (shownId: string, ids = ['a', 'b', 'c', 'd']) => (
  <Suspense>
    <KeptViews shownId={shownId} ids={new Set(ids)}>
      <View id={shownId} />
    </KeptViews>
  </Suspense>
)

test('the last views stay as they were, unless they are gone or something begins in them', async () => {
  const { rerender } = await render(views('a'))
  const field = (name: string) => page.getByRole('textbox', { name, exact: true })
  const goTo = async (id: string, ids?: string[]) => {
    await rerender(views(id, ids))
    await expect.element(field(id)).toBeVisible()
    return (field(id).element() as HTMLInputElement).value
  }
  await userEvent.fill(field('a'), 'of a')
  await goTo('b')
  await userEvent.fill(field('b'), 'of b')
  expect(await goTo('a')).toBe('of a')
  expect(document.activeElement).toBe(document.body)

  // What a view has to load while nobody sees it hides no other one.
  loading.set('b')
  await new Promise((resolve) => requestAnimationFrame(resolve))
  await expect.element(field('a')).toBeVisible()
  loading.set(null)
  expect(await goTo('b')).toBe('of b')

  busy.set('a')
  await expect.poll(() => document.querySelectorAll('input').length).toBe(1)
  busy.set(null)
  expect(await goTo('a')).toBe('')
  expect(await goTo('c', ['a', 'c'])).toBe('')
  expect(await goTo('b')).toBe('')

  await userEvent.fill(field('b'), 'of b')
  for (const id of ['a', 'c', 'd']) await goTo(id)
  expect(await goTo('b')).toBe('')
})
