/*
 * Checks in a real browser when `useComposerFocus` may take the focus from another field. Plain
 * textareas play the editor, and each rerender adds one composer to the page, so that only the new
 * one runs the hook's effect for the first time.
 */
import { useRef } from 'react'
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { PromptComposerHandle } from './prompt-composer.tsx'
import { useComposerFocus } from './use-composer-focus.ts'

function Composer({ label }: { label: string }) {
  const composer = useRef<PromptComposerHandle>(null)
  // React attaches refs before it runs effects, so the handle is there when the hook looks for it.
  // It has just the parts of the editor that the hook reads.
  const hold = (dom: HTMLTextAreaElement | null) => {
    composer.current =
      dom && ({ editor: () => ({ view: { dom, contentDOM: dom, focus: () => dom.focus() } }) } as never)
  }
  useComposerFocus(composer, true)
  return <textarea ref={hold} aria-label={label} />
}

const Page = ({ composers = [] }: { composers?: string[] }) => (
  <>
    <input aria-label="Search" />
    {composers.map((label) => (
      <Composer key={label} label={label} />
    ))}
  </>
)

test('a composer that appears late leaves the person where they write, unless a key has asked for it', async () => {
  const screen = await render(<Page />)
  const search = screen.getByRole('textbox', { name: 'Search' })
  await search.click()
  await screen.rerender(<Page composers={['clicked']} />)
  await expect.element(search).toHaveFocus()
  // Typing a letter in the search field is writing, not a request for a composer. Enter, further
  // down, does count as one.
  await userEvent.keyboard('w')
  await screen.rerender(<Page composers={['clicked', 'typed']} />)
  await expect.element(search).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await screen.rerender(<Page composers={['clicked', 'typed', 'asked']} />)
  await expect.element(screen.getByRole('textbox', { name: 'asked' })).toHaveFocus()
})
